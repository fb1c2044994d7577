// MVStreamDataSource: what its owner changes while it runs.

#include <algorithm>
#include <utility>

#include "common/osal/clock_time.h"
#include "media/streams/datasource/mv_stream_data_source.h"
#include "media/streams/datasource/mv_stream_log.h"

namespace {
constexpr int64_t kLongWaitMs = 500;

int32_t ItemOr(const AMessage& message, const char* name, int32_t absent) {
  message.findInt32(name, &absent);
  return absent;
}
}  // namespace

int32_t MVStreamDataSource::Config(const AMessage& message) {
  const auto sliceOf = [&](const AString& url, int32_t absentId) {
    return Slice{url.c_str(), SliceIdOf(url.c_str(), absentId), ItemOr(message, "url_type", 0),
                 ItemOr(message, "slice_gear_index", -1)};
  };
  std::deque<Slice> dropped;
  std::unique_lock lock(mQueueLock);
  if (message.findInt32("first slice", &mFirstSlice)) return 0;
  if (AString url; message.findString("append new url", &url))
    AppendSlice(sliceOf(url, 0), message);
  if (AString url; message.findString("flush slices", &url)) {
    if (mSettings.keepAlive) return 0;
    FlushSlices(sliceOf(url, -1), &dropped);
  }
  if (int32_t id = 0; message.findInt32("max_segment_no", &id)) SetLastSlice(id, message);
  if (int32_t id = 0; message.findInt32("action for slice id", &id)) HintCancel(id, message);
  lock.unlock();
  std::ranges::for_each(dropped, Release);
  return 0;
}

int32_t MVStreamDataSource::Action(const AMessage&) {
  kStreamLog.log(LOG_INFO, "Action");
  return 0;
}

void MVStreamDataSource::AppendSlice(Slice slice, const AMessage& message) {
  const bool hasTimeout = message.findInt32("download timeout", &slice.downloadTimeout);
  if (mSettings.keepAlive && mCurrentSource) {
    MVMessage next;
    next.setString("append_new_url", slice.url);
    next.setInt32("append_new_url_chunkid", slice.id);
    next.setInt32("slice_gear_index", slice.gearIndex);
    next.setInt32("chunk_size", ItemOr(message, "chunk_size", -1));
    if (hasTimeout) next.setInt32("download timeout", slice.downloadTimeout);
    mCurrentSource->config(next);
  } else {
    kStreamLog.log(LOG_INFO, "current task count(%zu), max task cout(%zu)", mSlices.size(),
                   mSettings.maxTaskCount);
    mSlices.push_back(std::move(slice));
    if (mSlices.size() <= mSettings.maxTaskCount) OpenNewNetcacheItem(mSlices.back(), true);
  }
  const int64_t since = std::exchange(mCompletion.timeMs, 0);
  if (const int64_t waited = SteadyMs() - since; since != 0 && waited > kLongWaitMs)
    kStreamLog.log(LOG_INFO, "append new url wait too long (%ld)", waited);
}

void MVStreamDataSource::FlushSlices(Slice slice, std::deque<Slice>* dropped) {
  for (; !mSlices.empty() && mSlices.front().id != slice.id; mSlices.pop_front())
    dropped->push_back(std::move(mSlices.front()));
  if (mSlices.empty()) mSlices.push_back(std::move(slice));

  Slice& front = mSlices.front();
  if (!front.source) return OpenNewNetcacheItem(front, false);
  kStreamLog.log(LOG_INFO, "already in queue, slice id(%d), status(%d)", front.id, front.status);
  front.status = Slice::kOpened;
  front.source->seek(0, SEEK_SET);
}

void MVStreamDataSource::SetLastSlice(int32_t sliceId, const AMessage& message) {
  mLastSliceId = sliceId;
  mLive = ItemOr(message, "is_live", mLive) != 0;
  if (!mSettings.keepAlive || !mCurrentSource) return;
  MVMessage end;
  end.setInt32("max_segment_no", mLastSliceId);
  end.setInt32("is_live", mLive);
  mCurrentSource->config(end);
}

void MVStreamDataSource::HintCancel(int32_t sliceId, const AMessage& message) {
  MVRefPtr<MVSource> target = mSettings.keepAlive ? mCurrentSource : nullptr;
  for (const Slice& slice : mSlices) {
    if (!mSettings.keepAlive && slice.source) target = slice.source;
  }
  if (!target) return;
  const int32_t cancel = ItemOr(message, "cancel download", 0);
  const int32_t buffer = ItemOr(message, "current buffer", -1);
  MVMessage hint;
  hint.setInt32("action for slice id", sliceId);
  hint.setInt32("cancel download", cancel);
  hint.setInt32("current buffer", buffer);
  target->config(hint);
  kStreamLog.log(LOG_INFO, "cancel download config(%d,%d,%d)", sliceId, cancel, buffer);
}
