#pragma once

#include <QString>

#include <memory>

class DlControllerWrap;
class DownloadEvents;

// The page's one way to the daemon, which runs in the product's working folder from the
// construction to `destructor`. After that every method does nothing. Main thread only.
class DownloadWrapInterface {
 public:
  explicit DownloadWrapInterface(DownloadEvents& events);
  ~DownloadWrapInterface();
  void destructor();

  void onAdd(int tag, const QString& download_url, bool encrypt);
  void onStart(int tid);
  void onPause(int tid);
  void onDelete(int tid);
  void onLoad();
  void onSave();
  void onSetMaxConcurrentTasks(int limit);
  void onSetMaxDlSpeed(int limit);
  void onConnectMxget(const QString& timeStamp);
  void refreshMxgetMvtk(const QString& mvtk, const QString& stoken, const QString& ptoken);

  bool onMxgetPidIsExist() const;
  void onRestart();
  // Another after each restart: task ids hold only within one. Any thread may ask.
  static int daemonGeneration();

 private:
  std::unique_ptr<DlControllerWrap> downloader;
};
