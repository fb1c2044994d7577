#include "app/DownloadCenter/download_manager/download_manager.h"

#include <QDialog>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/network/web_abstract_api.h"
#include "app/DownloadCenter/download_manager/download_window.h"
#include "app/PlayCenter/video_tools/quality_tool.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr int kPageSize = MPCardsInfo::kPageSize;

QVariantList listOf(const QVariant& dictionary, const char* key) {
  return MVHD_arrayValueForKey(dictionary, key).toList();
}

QStringList qualityLabels(const QVariant& item) {
  QStringList labels;
  for (const QVariant& type : listOf(item, "streamtypes")) {
    labels << VideoQualityTool::stream2Quality(MVHD_asString(type));
  }
  labels.removeAll(QString());
  return labels;
}

void reportLostService(const ServiceError& error) {
  showAlertWithMessageText("小维走丢了，请重试");
  if (error) qWarning("%s", qUtf8Printable(error->description()));
}

// With the code 0 the service has a word of its own.
void reportFailure(const ServiceError& error) {
  if (!error) return;
  if (error->code != 0) return reportLostService(error);
  if (const QVariant message = error->userInfo["msg"]; isText(message)) {
    showAlertWithMessageText(message.toString());
  }
}

}  // namespace

DownloadManager::DownloadManager(QObject* parent) : QObject(parent) {}

DownloadManager::~DownloadManager() = default;

void DownloadManager::downloadVideo(const QVariantMap& request) {
  static constexpr std::pair<const char*, void (DownloadManager::*)(const QString&)> kKinds[] = {
      {"fid", &DownloadManager::downloadAlbum},
      {"showid", &DownloadManager::downloadShow},
      {"videoid", &DownloadManager::downloadSingleVideo},
      {"vid", &DownloadManager::downloadSingleVideo},
  };
  for (const auto& [key, start] : kKinds) {
    const QString id = MVHD_stringValueForKey(request, key);
    if (!id.isEmpty()) return (this->*start)(id);
  }
}

void DownloadManager::downloadAlbum(const QString& fid) {
  WebAbstractAPI::sharedClient()->videosInfoByFid(
      fid, "1", QString::number(kPageSize),
      [self = QPointer(this), fid](const QVariantMap& answer, const QVariantMap& detail) {
        if (self) self->takeAlbum(fid, answer, detail);
      },
      reportFailure);
}

void DownloadManager::takeAlbum(const QString& fid, const QVariantMap& answer,
                                const QVariantMap& detail) {
  const QVariantList videos = listOf(answer, "videos");
  if (videos.isEmpty()) {
    showAlertWithMessageText("亲~当前播单暂无可下载视频，请尝试下载其他视频");
    return;
  }
  VideoPlayInfo info;
  info.showTitle = MVHD_stringValueForKey(detail, "name");
  info.category = "播单";
  info.fid = fid;
  info.cardList.emplace().parseFidVideos(answer, 1, kPageSize);

  QStringList labels;
  for (const QVariant& video : videos) labels << qualityLabels(video);
  labels.removeDuplicates();
  showDownloadWnd(info, labels, "fid");
}

void DownloadManager::downloadShow(const QString& showid) {
  if (downloadWnd && downloadWnd->window()->isVisible()) return;
  WebAbstractAPI::sharedClient()->videosInfoByShowid(
      showid,
      [self = QPointer(this), showid](const QVariantMap& answer, const QVariantMap& detail) {
        if (self) self->takeShow(showid, answer, detail);
      },
      reportFailure);
}

void DownloadManager::takeShow(const QString& showid, const QVariantMap& answer,
                               const QVariantMap& detail) {
  if (listOf(answer, "results").isEmpty()) {
    showAlertWithMessageText("亲~当前节目暂无可下载视频，请尝试下载其他视频");
    return;
  }
  VideoPlayInfo info;
  info.oldShowEncodeid = showid;
  info.showTitle = MVHD_stringValueForKey(detail, "showname");
  info.category = MVHD_stringValueForKey(detail, "showcategory");
  info.paid = MVHD_boolValueForKey(detail, "paid");
  info.cardList.emplace().parseShowsVideos(answer, 1, kPageSize);
  showDownloadWnd(info, qualityLabels(detail), "showid");
}

void DownloadManager::downloadSingleVideo(const QString& vid) {
  MirvoOpenApi_V3::sharedClient()->openapiVideoInfoByVideoId(
      vid,
      [self = QPointer(this), vid](const QVariantMap& answer) {
        if (self) self->takeSingleVideo(vid, answer);
      },
      reportLostService);
}

void DownloadManager::takeSingleVideo(const QString& vid, const QVariantMap& answer) {
  const QVariantMap video = listOf(answer, "results").value(0).toMap();
  if (!isText(video["title"])) return;
  VideoPlayInfo info;
  info.oldShowEncodeid = vid;
  info.showTitle = video["title"].toString();
  info.category = MVHD_stringValueForKey(video, "category");

  QVariantMap card{{"title", info.showTitle}, {"display", info.showTitle}, {"videoid", vid}};
  MVHD_setObject(card, info.category, "category");
  MVHD_setObject(card, video["thumburl"], "thumburl");
  MVHD_setObject(card, listOf(video, "audiolang").value(0), "lang");
  qInfo("%s", qUtf8Printable(toString(card)));
  info.cardList.emplace().parseOneVideo(card);
  showDownloadWnd(info, qualityLabels(video), "videoid");
}

void DownloadManager::showDownloadWnd(const VideoPlayInfo& info, const QStringList& qualityArray,
                                      const QString& type) {
  downloadWnd = std::make_unique<DownloadWnd>();
  downloadWnd->initData(info, qualityArray, type);
  downloadWnd->window()->setWindowFlag(Qt::WindowStaysOnTopHint);
  downloadWnd->center();
  downloadWnd->window()->show();
}
