// How events and notices find their video.

#include <algorithm>

#include "app/DownloadCenter/download_page/download_page.h"

using Page = MediaDownloadViewController;

namespace {

template <class Value>
VideoPtr firstWith(const VideoList& videos, Value VideoItem::*member, const Value& value) {
  const auto found = std::ranges::find(videos, value, member);
  return found == videos.end() ? nullptr : *found;
}

}  // namespace

VideoList Page::listedVideos() const {
  VideoList all;
  for (const TaskPtr& task : taskArray()) all.append(task->videos);
  return all;
}

bool Page::havePauseTask() const {
  return firstWith(videoArray, &VideoItem::state, task_states::kPaused) != nullptr;
}

VideoPtr Page::taskDownloadBytid(int tid) const {
  return firstWith(videoArray, &VideoItem::tid, tid);
}

VideoPtr Page::taskDownloadByTag(int tag) const {
  return firstWith(videoArray, &VideoItem::tag, tag);
}

VideoPtr Page::taskDownloadByURL(const QString& url) const {
  return firstWith(videoArray, &VideoItem::downurl, url);
}

VideoPtr Page::showTaskDownloadBytid(int tid) const {
  for (const TaskPtr& task : showItems()) {
    const VideoPtr video = task->videos.value(0);
    if (task->type == DownloadTaskItem::kSingleVideo && video && video->tid == tid) return video;
  }
  return nullptr;
}
