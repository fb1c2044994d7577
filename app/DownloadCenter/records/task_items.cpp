/*
 * Keeps a video and the cells that show it in step. VideoItem's methods change the video, then
 * lock its weak pointers and pass the news to whichever of its task and episode row still exist.
 * The cells' text setters share one helper that stores the value and emits the matching signal.
 */
#include "app/DownloadCenter/records/task_items.h"

#include "app/kit/images.h"

void VideoItem::takeNewTag() {
  static int32_t next = 0;
  tag = next++;
}

void VideoItem::showErrorCode(const QString& code) {
  errorCode = code;
  for (const TaskPtr& shown : {task.lock(), showtask.lock()}) {
    if (shown) shown->setErrorCode(code);
  }
}

void VideoItem::showProgress(const QString& percent) {
  oldprogress = percent;
  const TaskPtr owner = task.lock();
  // A show's cell stands for many videos, so one video's percentage goes to its episode row
  // instead.
  const TaskPtr shown = owner && owner->hasEpisodes() ? showtask.lock() : owner;
  if (shown) shown->setProgress(percent);
}

void VideoItem::fail(const QString& code) {
  state = task_states::kFailed;
  errorCode = code;
  const TaskPtr row = showtask.lock();
  if (!row) return;
  row->setTaskState(state);
  row->setErrorCode(code);
}

void VideoItem::setAwaited(Awaited what) {
  // A task computes what it awaits from its videos, so the signal is what makes a cell ask again.
  if (std::exchange(awaited, what) == what) return;
  for (const TaskPtr& shown : {task.lock(), showtask.lock()}) {
    if (shown) emit shown->taskStateChanged();
  }
}

Awaited DownloadTaskItem::awaited() const {
  std::optional<Awaited> least;
  for (const VideoPtr& video : videos) {
    if (video->state != task_states::kDownloading) continue;
    // Relies on the order of the enum: kNetwork beside kBusyServer gives kBusyServer, and one
    // video that waits for nothing gives kNothing.
    least = std::min(least.value_or(video->awaited), video->awaited);
  }
  return least.value_or(Awaited::kNothing);
}

// Stores before it emits, so a slot reads the new value, and a slot that sets the same value again
// ends here. QString compares null and empty as equal, so going from one to the other is no
// change.
void DownloadTaskItem::change(QString& member, const QString& value,
                              void (DownloadTaskItem::*signal)()) {
  if (member == value) return;
  member = value;
  emit(this->*signal)();
}

void DownloadTaskItem::setTaskState(const QString& state) {
  change(mTaskState, state, &DownloadTaskItem::taskStateChanged);
}

void DownloadTaskItem::setProgress(const QString& progress) {
  change(mProgress, progress, &DownloadTaskItem::progressChanged);
}

void DownloadTaskItem::setTitle(const QString& title) {
  change(mTitle, title, &DownloadTaskItem::titleChanged);
}

void DownloadTaskItem::setEpisode(const QString& count) {
  change(mEpisode, count, &DownloadTaskItem::episodeChanged);
}

void DownloadTaskItem::setCurrentDownloadedEpisode(const QString& count) {
  change(mCurrentDownloadedEpisode, count, &DownloadTaskItem::currentDownloadedEpisodeChanged);
}

void DownloadTaskItem::setErrorCode(const QString& code) {
  change(mErrorCode, code, &DownloadTaskItem::errorCodeChanged);
}

void DownloadTaskItem::loadCardImage(const QString& path) {
  // A failed load leaves a null pixmap, hence the replacement.
  if (!mCardImage.load(path)) mCardImage = kit::image("defaultbk");
  emit cardImageChanged();
}
