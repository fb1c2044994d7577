// Whether the daemon is there, what it knows of the viewer, and what follows when it is gone.

#include "app/DownloadCenter/download_page/download_page.h"
#include "app/DownloadCenter/facade/download_wrap_interface.h"
#include "app/DownloadCenter/records/task_states.h"
#include "app/NUVNotification/commands.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/values/url_encode.h"

using namespace task_states;
using Page = MediaDownloadViewController;

void Page::setDownloadNum(int count) {
  downloadNum = count;
  NUVNotification::syncPostNotify(commands::kShowDownloadTaskNum,
                                  QVariantMap{{command_keys::kNum, count}});
  QTimer::singleShot(0, this, [this] { updateDownloadNumMainThread(downloadNum); });
}

void Page::updateDownloadNumMainThread(int count) {
  const bool isLoading = mSavedHistory && !mDaemonIsReady;
  const bool awaitsDaemon = std::ranges::any_of(videoArray, [](const VideoPtr& video) {
    return video->isBeingAdded || video->state == kMerging;
  });
  if (count > 0 || havePauseTask() || awaitsDaemon || isLoading) {
    startMxgetTimer();
  } else {
    stopMxgetTimer();
  }
}

void Page::startMxgetTimer() {
  if (!isDestructoring && !mxegetTimer.isActive()) mxegetTimer.start();
}

void Page::mxgetIsExist() {
  stopMxgetTimer();
  if (!downloadWrapInterface) return;
  if (!downloadWrapInterface->onMxgetPidIsExist()) return updateMxgetExit();
  startMxgetTimer();
}

// Left to a command, the restart would happen behind our back, and our ids name other tasks.
void Page::checkDaemon() {
  if (!mSavedHistory || isDestructoring) return;
  if (!downloadWrapInterface->onMxgetPidIsExist()) updateMxgetExit();
}

void Page::updateMxgetExit() {
  stopMxgetTimer();
  for (const VideoPtr& video : std::as_const(videoArray)) {
    video->tid = VideoItem::kNone;  // The next daemon counts from 1 again.
    video->isBeingAdded = false;
    video->setAwaited(Awaited::kNothing);
    if (video->state != kFinished) video->fail(task_errors::kDaemonGone);
  }
  for (const TaskPtr& task : taskArray()) {
    if (task->taskState() == kFinished) continue;
    task->setTaskState(kFailed);
    task->setErrorCode(task_errors::kDaemonGone);
  }
  setDownloadNum(0);

  const int before = DownloadWrapInterface::daemonGeneration();
  downloadWrapInterface->onRestart();
  if (DownloadWrapInterface::daemonGeneration() == before) {
    // No more restarts in this run. Rows can still be deleted, and new ones show their failure.
    return runHeldActions();
  }
  handOverTokens();
  loadDaemonTasks();
}

void Page::loadDaemonTasks() {
  mDaemonIsReady = false;
  downloadWrapInterface->onLoad();
  startMxgetTimer();
}

void Page::whenDaemonIsReady(Action action) {
  checkDaemon();
  if (mDaemonIsReady) return action();
  if (!isDestructoring) mHeldActions.append(std::move(action));
}

void Page::runHeldActions() {
  mDaemonIsReady = true;
  for (const Action& action : std::exchange(mHeldActions, {})) action();
}

void Page::refreshMxgetMvtk() {
  if (!mSavedHistory) return;  // The start hands them over.
  checkDaemon();
  handOverTokens();
}

void Page::handOverTokens() {
  const UserManager* user = UserManager::sharedInstance();
  downloadWrapInterface->refreshMxgetMvtk(escape(user->mvtk()), escape(user->stoken()),
                                          escape(user->ptoken()));
}

// Those of a member go on, under the new tokens: each start signs the viewer in again, and a stop
// would cost what has come. So do those of a viewer whose membership the service couldn't tell.
void Page::refreshTaskStatus() {
  if (!mSavedHistory) return;
  refreshMxgetMvtk();
  whenDaemonIsReady([this] {
    const bool isMember = UserManager::sharedInstance()->mayBePowerVip();
    // The waiting ones first, or they would take the slots that the others give up.
    for (const VideoPtr& video : std::as_const(videoArray)) {
      if (!isMember && video->isForMembers() && video->state == kWaiting) stopMemberVideo(video);
    }
    for (const VideoPtr& video : std::as_const(videoArray)) {
      if (!video->isForMembers()) continue;
      if (!isMember && (video->state == kDownloading || video->state == kPaused)) {
        stopMemberVideo(video);
      } else if (const TaskPtr task = video->task.lock(); task && video->state == kFailed) {
        updateTaskState(*task, *video);
      }
    }
  });
}

void Page::stopMemberVideo(const VideoPtr& video) {
  video->fail(task_errors::kMembersOnly);
  dropFromDaemon(video);
}

void Page::dropFromDaemon(const VideoPtr& video) {
  const int tid = std::exchange(video->tid, VideoItem::kNone);
  if (tid != VideoItem::kNone) downloadWrapInterface->onDelete(tid);
  video->setAwaited(Awaited::kNothing);
  if (const TaskPtr task = video->task.lock()) updateTaskState(*task, *video);
}
