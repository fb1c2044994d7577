#pragma once

#include <QObject>
#include <QVariantMap>

#include <memory>

class DownloadWnd;
class VideoPlayInfo;

// Answers a wish to download with the add-download window. Main thread only.
class DownloadManager : public QObject {
 public:
  explicit DownloadManager(QObject* parent = nullptr);
  ~DownloadManager() override;
  void destructor() {}

  // By the first that is not empty of "fid", "showid", "videoid" and "vid".
  void downloadVideo(const QVariantMap& request);
  void downloadAlbum(const QString& fid);
  // Ignored while a window is open.
  void downloadShow(const QString& showid);
  void downloadSingleVideo(const QString& vid);
  void showDownloadWnd(const VideoPlayInfo& info, const QStringList& qualityArray,
                       const QString& type);

  std::unique_ptr<DownloadWnd> downloadWnd;  // the last one opened

 private:
  void takeAlbum(const QString& fid, const QVariantMap& answer, const QVariantMap& detail);
  void takeShow(const QString& showid, const QVariantMap& answer, const QVariantMap& detail);
  void takeSingleVideo(const QString& vid, const QVariantMap& answer);
};
