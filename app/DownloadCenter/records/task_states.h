#pragma once

#include "app/DownloadCenter/records/task_items.h"

// From the daemon's states to the page's, and from those of a task's videos to its own.

enum DaemonState {
  DL_INITIAL,
  DL_PAUSED,
  DL_WAITING,
  DL_ERRONEOUS,
  DL_DOWNLOADING,
  DL_DOWNLOADED,
  DL_DOWNLOAD_FAILED,
  DL_MEDIA_MERGING,
  DL_MEDIA_MERGED,
  DL_MEDIA_MERGE_FAILED,
  DL_SUCCEEDED,
  DL_STATUS_N,  // any other
};

DaemonState downloadState(const QString& name);
// For a row of the episode window.
QString workingState(int code);
// For a single video, and an episode's part in its task. Empty for a step that doesn't show.
QString singleVideoState(int code);
// The rank of a state text, from 0 for "finished" to 5 for "failed".
int stringToState(const QString& state);

// Sets the episode's state. The task takes that of the last episode that ranks higher, or this one.
void showTaskState(DownloadTaskItem& task, VideoItem& item, int code);
// The task takes the state of its last unfinished video, and for a failure the code of `video`.
void updateTaskState(DownloadTaskItem& task, const VideoItem& video);
