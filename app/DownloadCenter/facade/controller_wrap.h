#pragma once

#include <atomic>

#include "app/DownloadCenter/dlcontroller/dlc_records.h"
#include "app/DownloadCenter/dlcontroller/dlcontroller_entry.h"

class DownloadEvents;

// The bridge between the page and the daemon's controller: commands go down as request records,
// replies and events come up as texts. Main thread only, but for what IDLControllerCallback has.
// Every command but load and save restarts a daemon that is gone, and the new one knows no task.
class DlControllerWrap final : public xo::svc::dlcontroller::IDLControllerCallback {
 public:
  using dlcrequest = xo::svc::dlcontroller::dlcrequest;
  static constexpr int kMostRestarts = 10;

  // Starts the daemon. `events` must outlive this.
  DlControllerWrap(const std::string& workingPath, DownloadEvents& events);
  ~DlControllerWrap() { stopController(); }
  DlControllerWrap(const DlControllerWrap&) = delete;
  DlControllerWrap& operator=(const DlControllerWrap&) = delete;

  void onAdd(int tag, const std::string& url, bool encrypt);
  void onStart(int tid) { send({.kind = dlcrequest::kStart, .value = tid}); }
  void onPause(int tid) { send({.kind = dlcrequest::kPause, .value = tid}); }
  void onDelete(int tid) { send({.kind = dlcrequest::kDelete, .value = tid}); }
  void onLoad();
  void onSave() { request({.kind = dlcrequest::kSave}); }
  void onSetMaxConcurrentTasks(int limit);
  void onSetMaxDlSpeed(int limit) { send({.kind = dlcrequest::kSetMaxDlSpeed, .value = limit}); }
  void refreshMxgetMvtk(const std::string& mvtk, const std::string& stoken,
                        const std::string& ptoken);
  void onConnectMxget(const std::string& timeStamp);

  // Does nothing after kMostRestarts.
  void restartController();
  // In doubt it is.
  static bool isDaemonAlive();

  void onDLResponse(const dlcrequest& reply) override;
  void onDLNotify(const xo::svc::dlcontroller::dlcnotification& event) override;

  // In this run. It changes between the last event of one daemon and the first of the next.
  static inline std::atomic<int> restart_count{0};

 private:
  void startController();
  void stopController();
  void send(dlcrequest command);
  void request(dlcrequest command);

  static inline std::string working_path;
  DownloadEvents& mEvents;
  dlcontroller_entry_function entry = nullptr;
  void* handle = nullptr;
};
