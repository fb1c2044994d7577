// Taking tasks out of the lists, with their files.

#include <QDir>

#include "app/ComponentCenter/controls/alert.h"
#include "app/DownloadCenter/download_page/download_folders.h"
#include "app/DownloadCenter/download_page/download_page.h"
#include "app/DownloadCenter/records/task_states.h"
#include "app/DownloadCenter/task_cells/task_collection.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/models/film_subtitles.h"

using Page = MediaDownloadViewController;

namespace {

// In the episode window while that is open.
void confirm(Page* page, const QString& question, std::function<void()> action) {
  // The question may outlast the page, and the action holds a bare pointer to it, so the guard,
  // which turns null when the page is destroyed, is checked before the action runs.
  showAlertWithMessageText("提示", question, "取消", "确定", page->showTaskCollection, nullptr,
                           [guard = QPointer(page), action = std::move(action)] {
                             if (guard) action();
                           });
}

void removeFilm(const QString& path) {
  for (const auto& subtitle : downloadedSubtitles(path)) QFile::remove(subtitle.url);
  if (!path.isEmpty()) QFile::remove(path);
}

}  // namespace

void Page::clickDelButton() {
  if (taskArray().isEmpty()) return;
  confirm(this, "是否全部清空\n已下载的影片会从磁盘上删除", [this] { cleanAllDownloads(); });
}

// The work waits until the daemon has replayed its tasks: before that a video may have no tid, and
// its deletion would not reach the daemon.
void Page::cleanAllDownloads() {
  whenDaemonIsReady([this] {
    // Loops over a copy, as deleteWholeTask takes each task out of the list that taskArray()
    // gives.
    for (const TaskPtr& task : TaskList(taskArray())) deleteWholeTask(task);
    QDir(download_folders::thumbnails()).removeRecursively();
    endDeletion();
  });
}

// Runs once after the deletions. A single paused or failed video left in videoArray keeps the
// whole segments folder, as its parts may lie there.
void Page::endDeletion() {
  // A kill soon after a film's start has left parts that no list names.
  const bool needsParts = std::ranges::any_of(
      videoArray, [](const VideoPtr& video) { return video->state != task_states::kFinished; });
  if (!needsParts) QDir(download_folders::segments()).removeRecursively();
  saveHistory();
  updateSysSpace();
  NUVNotification::syncPostNotify(commands::kDownloadsChanged);
}

void Page::deleteTask(const TaskPtr& task) {
  if (task) deleteTask(task, true);
}

void Page::deleteTask(const TaskPtr& task, bool remind) {
  // A single video that is still unfinished goes without a question.
  const bool losesFilm = task->hasEpisodes() || task->taskState() == task_states::kFinished;
  if (remind && losesFilm) {
    return confirm(this, "是否删除节目", [this, task] { deleteTask(task, false); });
  }
  whenDaemonIsReady([this, task] {
    task->type == DownloadTaskItem::kEpisodeRow ? deleteEpisodeRow(task) : deleteWholeTask(task);
    endDeletion();
  });
}

void Page::deleteWholeTask(const TaskPtr& task) {
  // The copy also keeps each video alive while deleteVideo removes it from both lists.
  for (const VideoPtr& video : VideoList(task->videos)) deleteVideo(video);
  taskArrayController->removeObject(task);
}

void Page::deleteEpisodeRow(const TaskPtr& row) {
  // The local pointer holds the video to the end of this method, and is null for a row that was
  // emptied before.
  const VideoPtr video = std::exchange(row->videos, {}).value(0);
  const TaskPtr parent = video ? video->task.lock() : nullptr;
  showArrayController->removeObject(row);
  if (!parent) return;
  deleteVideo(video);
  if (parent->videos.isEmpty()) {
    taskArrayController->removeObject(parent);
    return closeEpisodeWindow();
  }
  // deleteVideo has already shortened the list: of three episodes, the count now shows 2.
  parent->setCurrentDownloadedEpisode(QString::number(parent->videos.size()));

  // The reason that the task shows must be that of an episode it still has.
  const auto failed = std::ranges::find(parent->videos, task_states::kFailed, &VideoItem::state);
  if (failed == parent->videos.end()) parent->setErrorCode("");
  // With no failed episode left, the state is worked out from the deleted video, which is out of
  // the lists but still held here.
  updateTaskState(*parent, failed == parent->videos.end() ? *video : **failed);
}

// An unfinished video is dropped from the daemon, a finished one loses its file. If two finished
// videos share a path, deleting the first leaves the file and deleting the second removes it.
void Page::deleteVideo(const VideoPtr& video) {
  // Two may name one film: the first was gone when the second got its name.
  const auto hasItsFilm = [&](const VideoPtr& other) {
    return other != video && other->state == task_states::kFinished &&
           other->file_path == video->file_path;
  };
  if (video->state != task_states::kFinished) {
    dropFromDaemon(video);
  } else if (std::ranges::none_of(videoArray, hasItsFilm)) {
    removeFilm(video->file_path);
  }
  if (const TaskPtr task = video->task.lock()) task->videos.removeOne(video);
  videoArray.removeOne(video);
}
