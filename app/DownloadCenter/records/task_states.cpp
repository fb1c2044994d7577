/*
 * Translates the daemon's status codes into the texts of the page and derives a task's state from
 * those of its videos. The lookups share one table, which holds a daemon name and two texts per
 * code. The last two functions write to the task: one as an episode's own state changes, the other
 * from all the videos, with an error code after a failure.
 */
#include "app/DownloadCenter/records/task_states.h"

namespace {

using namespace task_states;

struct StateRow {
  const char* name;
  QString working;
  QString shown;
};

// In the order of DaemonState.
const StateRow& rowOf(int code) {
  // A code is used as the index, so each enumerator needs its row at its own place. The last row
  // also takes what is out of range: -1 and 99 both work as failed and show nothing.
  static const StateRow kRows[] = {
      {"DL_INITIAL", kWaiting, ""},
      {"DL_PAUSED", kPaused, kPaused},
      {"DL_WAITING", kWaiting, kWaiting},
      {"DL_ERRONEOUS", kFailed, kFailed},
      {"DL_DOWNLOADING", kDownloading, kDownloading},
      {"DL_DOWNLOADED", kDownloading, ""},
      {"DL_DOWNLOAD_FAILED", kFailed, kFailed},
      {"DL_MEDIA_MERGING", kDownloading, kMerging},
      {"DL_MEDIA_MERGED", kDownloading, ""},
      {"DL_MEDIA_MERGE_FAILED", kFailed, kFailed},
      {"DL_SUCCEEDED", kFinished, kFinished},
      {"DL_STATUS_N", kFailed, ""},
  };
  return kRows[code >= 0 && code < DL_STATUS_N ? code : DL_STATUS_N];
}

}  // namespace

DaemonState downloadState(const QString& name) {
  for (int code = 0; code < DL_STATUS_N; ++code) {
    if (name == QLatin1String(rowOf(code).name)) return static_cast<DaemonState>(code);
  }
  return DL_STATUS_N;
}

QString workingState(int code) { return rowOf(code).working; }

QString singleVideoState(int code) { return rowOf(code).shown; }

int stringToState(const QString& state) {
  // The position is the rank. A text that isn't listed, such as the empty one of a step that
  // doesn't show, ranks as downloading, 4, so only a failed episode outranks it.
  static const QStringList kRanked{kFinished, kWaiting, kPaused, kMerging, kDownloading, kFailed};
  return static_cast<int>(kRanked.indexOf(kRanked.contains(state) ? state : kDownloading));
}

void showTaskState(DownloadTaskItem& task, VideoItem& item, int code) {
  item.state = rowOf(code).shown;
  const int rank = stringToState(item.state);
  QString state = item.state;
  for (const VideoPtr& other : std::as_const(task.videos)) {
    if (stringToState(other->state) > rank) state = other->state;
  }
  task.setTaskState(state);
}

void updateTaskState(DownloadTaskItem& task, const VideoItem& video) {
  QString state = kFinished;
  for (const VideoPtr& other : std::as_const(task.videos)) {
    if (other->state != kFinished) state = other->state;
  }
  task.setTaskState(state);
  // Any other state leaves the task's error code as it was.
  if (state != kFailed) return;
  task.setErrorCode("");  // The same code reads differently once the viewer is a member.
  task.setErrorCode(video.errorCode);
}
