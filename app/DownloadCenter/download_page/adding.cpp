// From the viewer's choice to tasks, and to the daemon's add commands.

#include <QDir>
#include <QRegularExpression>
#include <QUrl>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/DownloadCenter/download_page/download_folders.h"
#include "app/DownloadCenter/download_page/download_page.h"
#include "app/DownloadCenter/facade/download_wrap_interface.h"
#include "app/DownloadCenter/records/cards_info.h"
#include "app/DownloadCenter/task_cells/task_collection.h"
#include "app/PlayCenter/video_tools/quality_tool.h"
#include "sdk/values/md5_util.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/time_texts.h"
#include "sdk/values/url_encode.h"

using Page = MediaDownloadViewController;

namespace {

constexpr char kDefaultQuality[] = "hd2";
// Separates the playlist's id at the end of a URL from the part that identifies the video.
constexpr char kPlaylistMark[] = "_id";
constexpr char kFolderMarker[] = " qvx不支持转码";

QString setting(const char* key) {
  return textOf(THDataManager::sharedManager()->exportWithObjectForKey(key));
}

// The request comes first, then the stored setting, then the constant.
QString qualityOrDefault(const QString& param) {
  if (!param.isEmpty()) return param;
  const QString stored = setting(settings_keys::kDownloadQuality);
  return stored.isEmpty() ? kDefaultQuality : stored;
}

// As it came, an id could add keys to the URL: the host that gets the tokens, or a folder to write
// to.
QString encodedId(const QString& id) { return QUrl::toPercentEncoding(id, "=", "-._~"); }

// The same video is one download, whatever playlist it was chosen from.
QString identityOf(const QString& url) {
  // Without the mark indexOf() gives -1, and left(-1) returns the whole URL. encodedId() writes
  // "_" as %5F, so a video's id can't be taken for the mark. Decoding lets two URLs match that
  // differ just in their escapes.
  return UrlEncode::decodeString(url.left(url.indexOf(kPlaylistMark)));
}

QVariant firstResult(const QVariantMap& answer) {
  // An answer without results gives an invalid QVariant, which callers see as an empty map or test
  // with isValid().
  return MVHD_arrayValueForKey(answer, "results").toList().value(0);
}

// Decides whether a video that has a show still gets a task of its own. It must have been asked
// for by "videoid" and not belong to a serial category; a film also needs a total below 2, so one
// with a total of 3 goes under its show.
bool standsAlone(const QVariantMap& request, int64_t total) {
  static const QStringList kSerials{"电视剧", "综艺", "动漫"};
  const QString category = request["category"].toString();
  return request["type"] == "videoid" && !kSerials.contains(category) &&
         (total < 2 || category != "电影");
}

// Fills what all kinds of task share. The episode number and the task are set by the callers.
// thumb_url starts as the picture's address and becomes a local path once the picture is there.
VideoPtr makeVideo(const QString& url, const QString& qualityParam, const QVariantMap& info) {
  const auto video = std::make_shared<VideoItem>();
  video->takeNewTag();
  video->title = MVHD_stringValueForKey(info, "title");
  video->quality = VideoQualityTool::qualityParam2Quality(qualityParam);
  video->thumb_url = MVHD_stringValueForKey(info, "thumburl");
  video->downurl = url;
  video->duration = MVHD_intValueForKey(info, "seconds");
  video->download_status = Page::downloadStatus(info);
  return video;
}

}  // namespace

// Splits one choice into a request per video. The quality is settled once, before the loop, so a
// setting that changes meanwhile can't give the episodes different ones.
void Page::downloadVideosArray(const QVariant& request) {
  const QString quality = qualityOrDefault(MVHD_stringValueForKey(request, "quality"));
  for (const QVariant& video : MVHD_arrayValueForKey(request, "vidArray").toList()) {
    QVariantMap one{{"quality", quality}};
    for (const char* key : {"vid", "title", "episode"}) {
      MVHD_setStringValueForKey(one, MVHD_stringValueForKey(video, key), key);
    }
    for (const char* key : {"category", "fid", "type"}) {
      MVHD_setStringValueForKey(one, MVHD_stringValueForKey(request, key), key);
    }
    addTask(one);
  }
}

// Takes a place in mTurns before asking the service, so the videos are added in the order chosen,
// whatever order the answers come in. Each answer must fill its turn, even a failed one: an empty
// turn holds up all those behind it.
void Page::addTask(const QVariantMap& request) {
  const QString vid = MVHD_stringValueForKey(request, "vid");
  if (vid.isEmpty()) return;
  const QPointer<Page> self(this);
  const auto turn = std::make_shared<Action>();
  mTurns.append(turn);
  const auto fail = [self, turn](const QString& cause) {
    qWarning("%s", qUtf8Printable(cause));
    if (!self) return;
    // One alert serves all episodes of a choice.
    static QPointer<QWidget> alert;
    if (!alert) alert = showAlertWithMessageText("小维走丢了，请重试");
    // An action that does nothing gives up the place and lets the later videos pass.
    self->addInTurn(turn, [] {});
  };
  MirvoOpenApi_V3::sharedClient()->openapiVideoInfoByVideoId(
      vid,
      [self, request, turn, fail](const QVariantMap& answer) {
        const QVariantMap info = firstResult(answer).toMap();
        // A missing result ends here too, since its map has no title. The title is needed for the
        // URL.
        if (!isText(info["title"])) return fail("openapiVideoInfoByVideoId 接口数据异常");
        if (!self) return;
        const int64_t total = MVHD_integerValueForKey(answer, "total");
        self->addInTurn(turn, [self, request, info, total] {
          self->whenDaemonIsReady(
              [self, request, info, total] { self->addVideo(request, info, total); });
        });
      },
      [fail](const ServiceError& error) {
        fail(error ? error->description() : "openapiVideoInfoByVideoId 接口数据异常");
      });
}

// Fills a turn, then runs turns from the front until it meets an empty one. With A, B and C
// waiting, an answer for B runs nothing; the answer for A then runs A and B and stops at C. A turn
// leaves the list before it runs, so an action that comes back here does not meet itself.
void Page::addInTurn(const std::shared_ptr<Action>& turn, Action add) {
  *turn = std::move(add);
  while (!mTurns.isEmpty() && *mTurns.first()) (*mTurns.takeFirst())();
}

// Looks for the same download first, then picks the kind of task. A playlist's id wins over the
// show; a video without a show, or one that stands alone, gets its own task; the rest are grouped
// by show.
void Page::addVideo(const QVariantMap& request, const QVariantMap& info, int64_t total) {
  const auto asked = [&](const char* key) { return MVHD_stringValueForKey(request, key); };
  const QString title = info["title"].toString();
  const QString url = creatDownloadUrl(asked("vid"), title, asked("fid"), asked("quality"));
  // Quality and title are part of the URL that is compared, so the same video in another quality
  // is a new download.
  if (const VideoPtr known = searchDowanloadTask(url)) {
    if (known->state != task_states::kFinished || QFile::exists(known->file_path)) {
      // Unfinished, or finished with its file in place: the viewer is told and nothing is added.
      return sendNotifMessage(*known, true);
    }
    giveUpFile(known);  // the viewer has deleted it by other means
    retry(known);
  } else if (!asked("fid").isEmpty()) {
    downloadFidVideo(url, asked("fid"), asked("episode"), asked("quality"), info);
  } else if (MVHD_stringValueForKey(info, "show_id").isEmpty() || standsAlone(request, total)) {
    downloadOneVideo(url, title, asked("quality"), info);
  } else {
    downloadShowVideo(url, asked("category"), asked("episode"), asked("quality"), info);
  }
}

QString Page::creatDownloadUrl(const QString& vid, QString title, const QString& fid,
                               const QString& qualityParam) {
  const QString quality = qualityOrDefault(qualityParam);
  QString url = "mvseg://" + encodedId(vid) + "?st=" + UrlEncode::encodeString(quality);
  if (const QString domain = setting(settings_keys::kServiceDomain); !domain.isEmpty()) {
    url += "&new_domain=" + domain;
  }
  // The history can't hold control characters, and would lose the way to a file named with one.
  static const QRegularExpression kUnfit(R"(["?\x00-\x1f\x{fffe}\x{ffff}])");
  title.replace(kUnfit, "_");
  url += "&sn=" +
         UrlEncode::encodeString(title + '_' + VideoQualityTool::qualityParam2Quality(quality));
  // Has to come last, because identityOf() cuts off everything from the mark on. An empty id that
  // is not null leaves a bare mark, which is cut off as well.
  if (!fid.isNull()) url += kPlaylistMark + encodedId(fid);
  return url;
}

// Gives null if no listed video has the same identity.
VideoPtr Page::searchDowanloadTask(const QString& url) const {
  const QString wanted = identityOf(url);
  for (const VideoPtr& video : videoArray) {
    if (identityOf(video->downurl) == wanted) return video;
  }
  return nullptr;
}

// Joins the playlist's task if there is one. Otherwise the new task is listed and its download
// started at once, and name, count and picture follow when the playlist's details arrive.
void Page::downloadFidVideo(const QString& url, const QString& fid, const QString& episode,
                            const QString& qualityParam, const QVariantMap& param) {
  const VideoPtr video = makeVideo(url, qualityParam, param);
  video->encodevid = MVHD_stringValueForKey(param, "videoid");
  video->seq = episode;
  if (addVideoToExistTask(video, url, true, fid)) return;

  const auto task = std::make_shared<DownloadTaskItem>(DownloadTaskItem::kPlaylist);
  task->fid = fid;
  addNewTask(task, video);
  // Holds the task and the video by shared pointers, so they outlive a removal from the lists, but
  // the page just by a QPointer, as it may be gone before the answer.
  const auto describe = [self = QPointer(this), task, video](const QVariantMap& detail) {
    if (!self) return;
    task->setTitle(MVHD_stringValueForKey(detail, "name"));
    task->setEpisode(MVHD_stringValueForKey(detail, "video_count"));
    self->downloadThumbImage(video->thumb_url, video, task);
  };
  MirvoOpenApi_V3::sharedClient()->openapiPlaylistsShow(fid, describe, nullptr);
}

// Works like downloadFidVideo(), with the show's id as the key. The details are the first of a
// list of results; if there is none, the task keeps running without them.
void Page::downloadShowVideo(const QString& url, const QString& /*category*/,
                             const QString& episode, const QString& qualityParam,
                             const QVariantMap& param) {
  const QString showId = MVHD_stringValueForKey(param, "show_id");
  const VideoPtr video = makeVideo(url, qualityParam, param);
  video->encodevid = MVHD_stringValueForKey(param, "id");
  video->seq = episode;
  if (addVideoToExistTask(video, url, false, showId)) return;

  const auto task = std::make_shared<DownloadTaskItem>(DownloadTaskItem::kShow);
  task->showid = showId;
  addNewTask(task, video);
  const auto describe = [self = QPointer(this), task, video](const QVariantMap& answer) {
    const QVariant detail = firstResult(answer);
    if (!self || !detail.isValid()) return;
    task->setTitle(MVHD_stringValueForKey(detail, "showname"));
    task->setEpisode(MVHD_stringValueForKey(detail, "episode_collected"));
    self->downloadThumbImage(video->thumb_url, video, task);
  };
  MirvoOpenApi_V3::sharedClient()->openapiShowDetailInfo(showId, describe, nullptr);
}

// Does not look for a task to join. The title is known already, so no second request is needed.
void Page::downloadOneVideo(const QString& url, const QString& videoTitle,
                            const QString& qualityParam, const QVariantMap& param) {
  const VideoPtr video = makeVideo(url, qualityParam, param);
  video->title = videoTitle;
  const auto task = std::make_shared<DownloadTaskItem>();
  task->setTitle(videoTitle);
  task->quality = video->quality;
  task->duration = TimeTool::stringForObjectValue(video->duration);
  downloadThumbImage(video->thumb_url, video, task);
  addNewTask(task, video);
}

// The links between task, video and page are complete before the daemon hears of the video. The
// task owns its videos, while a video refers back through a pointer that must be locked, so the
// two don't keep each other alive.
void Page::addNewTask(const TaskPtr& task, const VideoPtr& video) {
  task->videos.prepend(video);
  video->task = task;
  videoArray.prepend(video);
  taskArrayController->addObject(task);
  addDownloadTask(video);
}

// Returns false with nothing changed if no task has this id, and the caller then makes one. The
// member pointer lets one search serve both kinds of id.
bool Page::addVideoToExistTask(const VideoPtr& video, const QString& /*url*/, bool byFid,
                               const QString& idValue) {
  const auto idOf = byFid ? &DownloadTaskItem::fid : &DownloadTaskItem::showid;
  const auto task = std::ranges::find(taskArray(), idValue, idOf);
  if (task == taskArray().end()) return false;
  downloadThumbImage(video->thumb_url, video, *task);
  // Before the call below, which finds the task through the video and returns quietly without it.
  video->task = *task;
  addVideoToTaskByEpisodeOreder(video);
  addDownloadTask(video);
  saveHistory();
  return true;
}

// Inserts before the first video with a higher number: 4 goes between 3 and 5, and an equal number
// goes behind the one already there. The numbers are compared as integers, because as text "10"
// would come before "9".
void Page::addVideoToTaskByEpisodeOreder(const VideoPtr& video) {
  const TaskPtr task = video->task.lock();
  if (!task) return;
  const auto later = std::ranges::find_if(task->videos, [&](const VideoPtr& other) {
    return MVHD_asInt(other->seq) > MVHD_asInt(video->seq);
  });
  task->videos.insert(later, video);
  task->setCurrentDownloadedEpisode(QString::number(task->videos.size()));
  videoArray.prepend(video);
}

// Returns the local path at once, even while the picture is still loading; the video and the task
// take it over when the file exists. Returns an empty string if there is no address, video or
// task.
QString Page::downloadThumbImage(const QString& url, const VideoPtr& video, const TaskPtr& task) {
  if (url.isEmpty() || !video || !task) return "";
  const auto take = [self = QPointer(this), video, task](const QString& path) {
    video->thumb_url = path;
    task->loadCardImage(path);
    if (self) self->saveTasks(false);  // A task that waits or is paused has no other event.
  };
  QDir().mkpath(download_folders::thumbnails());
  // Many a service calls every picture "cover.jpg".
  const QString path = download_folders::thumbnails() + '/' + md5Digest(url);
  // The name is a digest of the whole address, so episodes that share a picture load it once.
  if (QFile::exists(path)) {
    take(path);
    return path;
  }
  MVJsonClient::sharedInstance()->downloadFileWithOption(
      url, path,
      [take, path](const auto&) {
        qInfo("downloadSuccess");
        take(path);
      },
      [task](const auto&) {
        // The empty path is loaded just for a task without a picture, so a failure for a later
        // episode keeps the one already shown.
        qInfo("downloadFailure");
        // The address stays, for the next start.
        if (task->cardImage().isNull()) task->loadCardImage("");
      });
  return path;
}

// The last run may have ended before they came.
void Page::fetchMissingPictures() {
  for (const VideoPtr& video : listedVideos()) {
    // A web address has a scheme and is still to be fetched. A local path or an empty string is
    // relative, so there is nothing to do.
    if (!QUrl(video->thumb_url).isRelative()) {
      downloadThumbImage(video->thumb_url, video, video->task.lock());
    }
  }
}

bool Page::addDownloadTask(const VideoPtr& video) {
  // The marker is written just when this call creates the folder, so it does not come back if the
  // viewer deletes it. Opening the file for writing is enough to create it empty.
  if (const QDir folder(download_folders::videos()); !folder.exists() && folder.mkpath(".")) {
    QFile(folder.filePath(kFolderMarker)).open(QIODevice::WriteOnly);
  }
  // Set before the command goes out, so a reply finds it in place.
  video->isBeingAdded = true;
  downloadWrapInterface->onAdd(video->tag, video->downurl, true);
  startMxgetTimer();  // A daemon that dies now never replies.
  return true;
}

// A status that the table lacks, or a missing one, gives 0, the default of QHash::value().
int Page::downloadStatus(const QVariantMap& videoInfo) {
  static const QHash<QString, int> kPermissions{{operation_limits::kAllow, kDownloadAllowed},
                                                {operation_limits::kVipAllow, kDownloadForMembers},
                                                {operation_limits::kDisabled, kDownloadDisabled}};
  return kPermissions.value(
      praseDownloadStatus(MVHD_arrayValueForKey(videoInfo, "download_status").toList()));
}
