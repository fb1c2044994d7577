// What the daemon's replies and events change in the tasks.

#include <QJsonDocument>
#include <QStorageInfo>

#include "app/DownloadCenter/dlcontroller/dlc_records.h"
#include "app/DownloadCenter/download_page/download_folders.h"
#include "app/DownloadCenter/download_page/download_page.h"
#include "app/DownloadCenter/facade/download_wrap_interface.h"
#include "app/DownloadCenter/records/task_states.h"
#include "app/NUVNotification/commands.h"
#include "app/kit/user_notifications.h"
#include "common/osal/product_folders.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/url_encode.h"

using namespace std::chrono_literals;
using namespace task_states;
using xo::svc::dlcontroller::dlcrequest;
using Page = MediaDownloadViewController;

namespace {

// The refusal of an add whose URL the daemon holds already.
constexpr char kAlreadyHeld[] = "1";

constexpr auto kSaveDelay = 100ms;
constexpr auto kProgressSaveDelay = 5s;

constexpr int kStepSucceeded = 1000;
constexpr int kMediaSteps[] = {107, 205};  // of both services: bytes of the film have come

// Without members when the text is no JSON object.
QVariantMap parse(const QString& json) {
  return QJsonDocument::fromJson(json.toUtf8()).toVariant().toMap();
}

// 0, which no task has, when the event names none.
int tidOf(const QVariant& event) { return qMax(0, MVHD_intValueForKey(event, "tid")); }

Awaited awaitedAfter(const QVariantMap& failedStep) {
  constexpr int kFirstServerError = 500;
  const int status = MVHD_intValueForKey(failedStep, "status");
  if (status >= kFirstServerError) return Awaited::kBusyServer;
  const bool refused = status > 0 || MVHD_intValueForKey(failedStep, "refused") == 1;
  return refused ? Awaited::kRefusingServer : Awaited::kNetwork;
}

QString pathOfStoreName(const QString& encodedName) {
  return QString::fromStdString(FolderPath(ProductFolder::kWorking)) + '/' +
         UrlEncode::decodeString(encodedName);
}

}  // namespace

void Page::callBackResponse(const QString& json) { queueUpdate(&Page::updateResponse, json); }

void Page::callBackLoadTaskResponse(const QString& json) {
  queueUpdate(&Page::updateLoadTaskResponse, json);
}

void Page::callBackFileInfoReady(const QString& json) {
  queueUpdate(&Page::updateFileInfoReady, json);
}

void Page::callBackStateChanged(const QString& json) {
  queueUpdate(&Page::updateStateChanged, json);
}

void Page::callBackProgressChanged(const QString& json) {
  queueUpdate(&Page::updateProgressChanged, json);
}

void Page::callBackErrInfo(const QString& json) { queueUpdate(&Page::updateErrInfo, json); }

void Page::callBackConnectInfo(const QString& json) { queueUpdate(&Page::updateConnectInfo, json); }

void Page::queueUpdate(Update handler, const QString& json) {
  const auto apply = [this, handler, json, generation = DownloadWrapInterface::daemonGeneration()] {
    // The ids of a daemon that has been replaced are void.
    if (isDestructoring || generation != DownloadWrapInterface::daemonGeneration()) return;
    (this->*handler)(json);
  };
  QMetaObject::invokeMethod(this, apply, Qt::QueuedConnection);
}

// Each writing takes as long as the list. So hundreds of replies, as to "pause all", share a few,
// and mere progress waits: a running task repeats its state and file each second. A single change
// is written at once, as a kill would lose a film that has just been added.
void Page::saveTasks(bool changed) {
  if (!mSavedHistory) return;
  if (changed && mSaveRest.hasExpired()) return writeTasks();
  const auto delay = changed ? kSaveDelay : kProgressSaveDelay;
  if (!mNextSave.isActive() || mNextSave.remainingTimeAsDuration() > delay) mNextSave.start(delay);
}

void Page::writeTasks() {
  if (!mSavedHistory) return;
  mNextSave.stop();
  if (mDaemonIsReady) downloadWrapInterface->onSave();
  saveHistory();
  mSaveRest.setRemainingTime(kSaveDelay);
}

void Page::updateResponse(const QString& json) {
  const QVariantMap reply = parse(json);
  const QString ec = MVHD_stringValueForKey(reply, "ec");
  const int command = reply.contains("cmd") ? MVHD_asInt(reply["cmd"]) : dlcrequest::kUnknown;
  const int tag = MVHD_intValueForKey(reply, "tag");
  const int tid = tidOf(reply);
  const bool answersAdd =
      command == dlcrequest::kAdd && reply.contains("tag") && reply.contains("tid");

  if (ec == "0") {
    if (answersAdd) add_response(tag, tid);
    if (command == dlcrequest::kDelete) del_response(tid);
    if (command == dlcrequest::kStart) start_response(tid);
    if (command == dlcrequest::kPause) stop_response(tid);
    saveTasks();
  } else {
    if (answersAdd) takeRefusedAdd(tag, ec == kAlreadyHeld ? tid : VideoItem::kNone);
    if (command == dlcrequest::kStart) takeRefusedStart(tid);
    qInfo("updateResponse:%s", qUtf8Printable(ec));
  }
  const QVariant count = reply["download_context_count"];
  if (count.isValid() && MVHD_asInt(count) >= 0) setDownloadNum(MVHD_asInt(count));
}

void Page::add_response(int tag, int tid) {
  const VideoPtr video = taskDownloadByTag(tag);
  if (!video) return;
  video->tid = tid;
  video->inkernel = true;
  video->isBeingAdded = false;
  downloadWrapInterface->onStart(tid);
  sendNotifMessage(*video, false);
}

void Page::start_response(int tid) {
  if (const VideoPtr video = taskDownloadBytid(tid)) video->isBeingAdded = false;
}

void Page::takeRefusedStart(int tid) {
  const VideoPtr video = taskDownloadBytid(tid);
  if (!video || !std::exchange(video->isBeingAdded, false)) return;
  startAnew(video);
}

// With the id of the task that is in its way, a retry deletes that first.
void Page::takeRefusedAdd(int tag, int heldTid) {
  const VideoPtr video = taskDownloadByTag(tag);
  if (!video) return;
  video->isBeingAdded = false;
  if (!taskDownloadBytid(heldTid)) video->tid = heldTid;
  video->fail(task_errors::kDaemonGone);
  if (const TaskPtr task = video->task.lock()) updateTaskState(*task, *video);
  saveTasks();
}

void Page::updateLoadTaskResponse(const QString& json) {
  for (const QVariant& entry : MVHD_arrayValueForKey(parse(json), "tasks").toList()) {
    if (const int tid = tidOf(entry)) matchReplayedTask(tid, MVHD_stringValueForKey(entry, "url"));
  }
  for (const VideoPtr& video : std::as_const(videoArray)) {
    if (video->tid != VideoItem::kNone || video->state == kFinished) continue;
    video->takeNewTag();
    video->state = kFailed;
    if (const TaskPtr task = video->task.lock()) task->setTaskState(kFailed);
  }
  runHeldActions();
  saveTasks();
  updateDownloadNumMainThread(downloadNum);
}

void Page::matchReplayedTask(int tid, const QString& url) {
  bool isKnown = false;
  for (const VideoPtr& video : std::as_const(videoArray)) {
    // A store that is older than the history must not take a finished film back.
    if (video->downurl != url || video->state == kFinished) continue;
    isKnown = true;
    video->tid = tid;
    const TaskPtr task = video->task.lock();
    if (video->state != kFailed) {
      video->state = kPaused;
      video->errorCode.clear();  // or it would never show as downloading again
      if (task && !task->hasEpisodes()) task->setErrorCode("");
    }
    if (task) updateTaskState(*task, *video);
  }
  if (!isKnown) downloadWrapInterface->onDelete(tid);
}

void Page::updateFileInfoReady(const QString& json) {
  const QVariantMap info = parse(json);
  const VideoPtr video = taskDownloadBytid(tidOf(info));
  if (!video) return saveTasks(false);
  const auto facts = [&] {
    return std::tuple(video->file_path, video->duration, video->filesize, video->format);
  };
  const auto before = facts();

  if (const QString name = info["sn"].toString(); !name.isEmpty())
    video->file_path = pathOfStoreName(name);
  if (const float seconds = MVHD_asFloat(info["duration"]); seconds != 0) video->duration = seconds;
  if (info.contains("filesize")) video->filesize = MVHD_asFloat(info["filesize"]);
  if (info.contains("format")) video->format = info["format"].toString();
  saveTasks(facts() != before);
}

void Page::updateStateChanged(const QString& json) {
  const QVariantMap event = parse(json);
  const VideoPtr video = taskDownloadBytid(tidOf(event));
  const TaskPtr task = video ? video->task.lock() : nullptr;
  if (!task || !event.contains("state")) return saveTasks(false);

  const QString before = video->state;
  const DaemonState code = downloadState(event["state"].toString());
  if (task->hasEpisodes()) {
    takeEpisodeState(video, task, code);
  } else {
    takeSingleState(video, task, code);
  }
  const bool changed = video->state != before;
  if (changed && video->state == kFinished) finishVideo(video);
  if (changed && video->state == kFailed) explainFailure(*video);
  if (!changed || video->state != kFinished) return saveTasks(changed);
  writeTasks();  // at once: the daemon has dropped its own note of the film
  NUVNotification::syncPostNotify(commands::kDownloadsChanged);
}

void Page::takeEpisodeState(const VideoPtr& video, const TaskPtr& task, int code) {
  showTaskState(*task, *video, code);
  const QString state = workingState(code);
  const TaskPtr row = video->showtask.lock();
  if (row) row->setTaskState(state);
  if (row || state == kFailed) video->state = state;
}

void Page::takeSingleState(const VideoPtr& video, const TaskPtr& task, int code) {
  const QString state = singleVideoState(code);
  // The daemon goes on "downloading" for a second after it has told of an error.
  if (state.isEmpty() || (code == DL_DOWNLOADING && !video->errorCode.isEmpty())) return;
  video->state = state;
  task->setTaskState(state);
}

// Only replies carry the count. The pause of a task that has ended is refused, and that is one.
void Page::askForCount(const VideoItem& ended) { downloadWrapInterface->onPause(ended.tid); }

void Page::explainFailure(VideoItem& video) {
  askForCount(video);
  updateSysSpace();
  // The daemon gives no code for this. The merge needs room for the film once more, and the folder
  // for films may lie on a disk of its own.
  const QStorageInfo disk(download_folders::videos());
  if (video.errorCode.isEmpty() && disk.isValid() && disk.bytesAvailable() < video.filesize) {
    video.showErrorCode(task_errors::kDiskFull);
  }
}

void Page::finishVideo(const VideoPtr& video) {
  askForCount(*video);
  sendNotifMessage(*video, false);
  updateSysSpace();
  fetchSubtitles(video);
}

void Page::updateProgressChanged(const QString& json) {
  const QVariantMap event = parse(json);
  const VideoPtr video = taskDownloadBytid(tidOf(event));
  const float size = MVHD_asFloat(event["filesize"]);
  if (!video || size == 0 || !event.contains("finish_filesize")) return;
  const float percent = MVHD_asFloat(event["finish_filesize"]) / size * 100;
  video->showProgress(QString::number(static_cast<int>(qBound(0.0f, percent, 100.0f))));
}

void Page::updateErrInfo(const QString& json) {
  const QVariantMap event = parse(json);
  if (const VideoPtr video = taskDownloadBytid(tidOf(event))) {
    video->showErrorCode(MVHD_stringValueForKey(event, "eclo"));
  }
}

// Each attempt begins with steps that succeed, so only the film's bytes end a wait.
void Page::updateConnectInfo(const QString& json) {
  const QVariantMap event = parse(json);
  const VideoPtr video = taskDownloadBytid(tidOf(event));
  if (!video) return;
  if (MVHD_intValueForKey(event, "bconnect") != kStepSucceeded) {
    video->setAwaited(awaitedAfter(event));
  } else if (std::ranges::count(kMediaSteps, MVHD_intValueForKey(event, "itype"))) {
    video->setAwaited(Awaited::kNothing);
  }
}

void Page::sendNotifMessage(const VideoItem& video, bool exitTaskSign) {
  kit::UserNotification notice{.subtitle = video.title,
                               .actionButtonTitle = "确定",
                               .otherButtonTitle = "取消",
                               .userInfo = {{"ulr", video.downurl}}};
  if (exitTaskSign) {
    notice.title = "任务已存在";
    notice.informativeText = video.title + "视频已在离线列表";
  } else if (video.state == kFinished) {
    notice.title = "下载完成";
    notice.informativeText = "已下载完成";
  } else if (video.state.isEmpty()) {
    notice.title = notice.informativeText = "开始下载";
  }
  kit::UserNotificationCenter::defaultUserNotificationCenter()->deliverNotification(notice);
}
