// Starting, pausing, retrying and playing, and the episode window.

#include <QDesktopServices>
#include <QDialog>
#include <QFileInfo>
#include <QScrollBar>
#include <QUrl>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/DownloadCenter/download_page/download_folders.h"
#include "app/DownloadCenter/download_page/download_page.h"
#include "app/DownloadCenter/facade/download_wrap_interface.h"
#include "app/DownloadCenter/records/task_states.h"
#include "app/DownloadCenter/task_cells/episode_window.h"
#include "app/DownloadCenter/task_cells/task_collection.h"
#include "app/NUVNotification/commands.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/kit/user_notifications.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/time_texts.h"

using namespace task_states;
using Page = MediaDownloadViewController;

namespace {

// The service's refusal of a video that has to be paid for.
constexpr char kNotPaid[] = "2001-255";

bool isMember() { return UserManager::sharedInstance()->mayBePowerVip(); }

bool lacksMembership(const VideoItem& video) { return video.isForMembers() && !isMember(); }

bool awaitsMembership(const VideoItem& video) {
  return video.errorCode == task_errors::kMembersOnly && !isMember();
}

bool wasRefusedToGuest(const VideoItem& video) {
  return video.errorCode == kNotPaid && lacksMembership(video);
}

bool canPause(const VideoItem& video) {
  return video.tid != VideoItem::kNone && (video.state == kDownloading || video.state == kWaiting);
}

bool canResume(const VideoItem& video) {
  return video.tid != VideoItem::kNone && video.state == kPaused;
}

bool canStoreFilms() {
  const QFileInfo folder(download_folders::videos());
  return folder.isDir() && folder.isWritable();
}

// After a crash of the daemon, or when a whole film couldn't be merged. But the folder for films
// may also have been away then.
bool mayHaveBadFiles(const VideoItem& video) {
  if (!video.errorCode.isEmpty()) return video.errorCode == task_errors::kDaemonGone;
  return video.oldprogress == "100" && canStoreFilms();
}

// Whether a retry may keep what has been fetched. Not when the last one came to the same end.
bool canGoOn(const VideoItem& video) {
  if (video.tid == VideoItem::kNone || video.hasLostFile) return false;
  return !mayHaveBadFiles(video) || video.oldprogress != video.progressAtRetry;
}

bool hasFile(const VideoItem& video) { return QFileInfo(video.file_path).isFile(); }

void play(const VideoItem& video) {
  QVariantMap request{{"dataSourceType", "downloadVideos"},
                      {command_keys::kFilepath, presentText(video.file_path)},
                      {"seq", presentText(video.seq)}};
  if (const TaskPtr task = video.task.lock()) {
    if (!task->fid.isEmpty()) request[command_keys::kFid] = task->fid;
    if (!task->showid.isEmpty()) request[command_keys::kShowid] = task->showid;
  }
  NUVNotification::syncPostNotify(commands::kPlayLocalVideo, request);
}

void playOrTellOfLoss(const VideoItem& video) {
  if (video.file_path.isEmpty()) return;
  if (hasFile(video)) return play(video);
  kit::UserNotificationCenter::defaultUserNotificationCenter()->deliverNotification(
      {.title = "视频不存在请重试",
       .subtitle = video.title,
       .informativeText = video.title + "视频不存在请重试",
       .actionButtonTitle = "确定",
       .otherButtonTitle = "取消"});
}

TaskPtr makeEpisodeRow(const VideoPtr& video) {
  const auto row = std::make_shared<DownloadTaskItem>(DownloadTaskItem::kEpisodeRow);
  row->videos = {video};
  row->quality = video->quality;
  row->duration = TimeTool::stringForObjectValue(video->duration);
  row->setTitle(video->title);
  row->loadCardImage(video->thumb_url);
  row->setErrorCode(video->errorCode);
  row->setTaskState(video->state);
  row->setProgress(video->state == kFinished ? "" : video->oldprogress);
  video->showtask = row;
  return row;
}

}  // namespace

void Page::clickStartButton() {
  whenDaemonIsReady([this] {
    for (const VideoPtr& video : listedVideos()) {
      if (canResume(*video) && lacksMembership(*video)) {
        stopMemberVideo(video);
      } else if (canResume(*video)) {
        downloadWrapInterface->onStart(video->tid);
      } else if (video->state == kFailed && !awaitsMembership(*video) &&
                 !wasRefusedToGuest(*video)) {
        retry(video);
      }
    }
  });
}

void Page::clickPauseButton() {
  whenDaemonIsReady([this] {
    for (const VideoPtr& video : std::as_const(videoArray)) {
      if (canPause(*video)) downloadWrapInterface->onPause(video->tid);
    }
    saveHistory();
  });
}

void Page::retry(const VideoPtr& video) {
  if (video->isBeingAdded) return;  // a second click: the daemon would refuse the URL
  if (hasItsFileBack(*video)) return finishAgain(video);
  if (!canGoOn(*video)) return startAnew(video);
  video->progressAtRetry = mayHaveBadFiles(*video) ? video->oldprogress : "";
  video->showErrorCode("");
  video->isBeingAdded = true;
  downloadWrapInterface->onStart(video->tid);
  startMxgetTimer();
}

// Not for a task that the daemon has yet to end: it may take the file along when it is deleted.
bool Page::hasItsFileBack(const VideoItem& video) const {
  const bool hasEnded = video.hasLostFile || video.tid == VideoItem::kNone;
  if (!hasEnded || !hasFile(video)) return false;
  return std::ranges::count(videoArray, video.file_path, &VideoItem::file_path) == 1;
}

void Page::finishAgain(const VideoPtr& video) {
  video->hasLostFile = false;
  video->showErrorCode("");
  video->state = kFinished;
  if (const TaskPtr row = video->showtask.lock()) row->setTaskState(kFinished);
  if (const TaskPtr task = video->task.lock()) updateTaskState(*task, *video);
  saveTasks();
  NUVNotification::syncPostNotify(commands::kDownloadsChanged);
}

void Page::startAnew(const VideoPtr& video) {
  if (video->tid != VideoItem::kNone) dropFromDaemon(video);
  video->hasLostFile = false;
  video->takeNewTag();
  video->showErrorCode("");
  video->showProgress("");
  video->progressAtRetry.clear();
  addDownloadTask(video);
}

void Page::clickOpenFolderButton() {
  if (QFileInfo(download_folders::videos()).isDir()) {
    QDesktopServices::openUrl(QUrl::fromLocalFile(download_folders::videos()));
  } else {
    showAlertWithMessageText("缓存目录不存在", this);
  }
}

void Page::controlTask(const TaskPtr& task) {
  if (task->videos.isEmpty()) return;
  const QString seen = task->taskState();
  if (task->hasEpisodes() && seen != kPaused && seen != kDownloading) return clickTaskButton(task);
  if (seen == kFinished) return playOrTellOfLoss(*task->videos.first());

  whenDaemonIsReady([this, task, seen] {
    // A click on "pause" that finds the daemon gone must not become a retry.
    if (task->taskState() != seen || task->videos.isEmpty()) return;
    task->hasEpisodes() ? controlShow(task) : controlVideo(task);
  });
}

void Page::controlShow(const TaskPtr& task) {
  const bool resumes = task->taskState() == kPaused;
  for (const VideoPtr& video : std::as_const(task->videos)) {
    if (resumes && canResume(*video)) downloadWrapInterface->onStart(video->tid);
    if (!resumes && canPause(*video)) downloadWrapInterface->onPause(video->tid);
  }
}

void Page::controlVideo(const TaskPtr& task) {
  const VideoPtr video = task->videos.first();
  const QString state = task->taskState();
  if (state == kDownloading) return downloadWrapInterface->onPause(video->tid);
  if (state == kPaused) return downloadWrapInterface->onStart(video->tid);
  if (state != kFailed || awaitsMembership(*video)) return;
  wasRefusedToGuest(*video) ? stopMemberVideo(video) : retry(video);
}

void Page::clickTaskButton(const TaskPtr& task) {
  if (task->hasEpisodes()) return openEpisodeWindow(task);
  const VideoPtr video = task->videos.value(0);
  if (!video || task->taskState() != kFinished) return;
  const bool isEpisode = task->type == DownloadTaskItem::kEpisodeRow;
  if (!hasFile(*video)) {
    showAlertWithMessageText("亲～小维找不到该视频缓存请重试",
                             isEpisode ? showTaskCollection : downloadTaskCollection);
    return giveUpFile(video);
  }
  if (isEpisode) closeEpisodeWindow();  // first: while it is open, no other window gets the focus
  play(*video);
  MVJsonClient::sharedInstance()->reportPV("mac_download_vv");
}

// From then on a retry fetches it anew, unless the file has come back: its folder may have been on
// a disk that was away.
void Page::giveUpFile(const VideoPtr& video) {
  video->hasLostFile = true;
  video->fail("");
  if (const TaskPtr owner = video->task.lock()) owner->setTaskState(kFailed);
}

void Page::openEpisodeWindow(const TaskPtr& task) {
  closeEpisodeWindow();
  TaskList rows;
  for (const VideoPtr& video : std::as_const(task->videos)) rows.append(makeEpisodeRow(video));
  showArrayController->setContent(rows);
  showTaskCollection->verticalScrollBar()->setValue(0);  // not where the last show was left
  showWndControl = new ShowWndControl(task->title(), showTaskCollection);
  showWndControl->showWindow();
}

void Page::closeEpisodeWindow() {
  if (showWndControl) showWndControl->window()->reject();
  showWndControl = nullptr;
}

void Page::downloadExcute(const QVariant& request) {
  const VideoPtr video = taskDownloadByURL(MVHD_stringValueForKey(request, command_keys::kUrl));
  if (!video) return;
  if (video->state != kFinished)
    return NUVNotification::syncPostNotify(commands::kShowDownloadPage);
  closeEpisodeWindow();
  play(*video);
}
