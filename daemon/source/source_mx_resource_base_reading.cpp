// Reading the video while it arrives, on a thread that may wait.

#include <algorithm>
#include <chrono>
#include <cmath>

#include "daemon/net/cache_aggregation.h"
#include "daemon/source/source_log.h"
#include "daemon/source/source_mx_resource_base.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

constexpr int kPollMilliseconds = 10;
// The least that can_read_non_block wants ahead, however low the video's bitrate is.
constexpr float kLeastBytesAhead = 204800;

}  // namespace

// Only waits for an opening that goes on elsewhere. With zero or negative milliseconds there is no
// deadline, and the wait ends when the state settles, the task is gone or has reported an error,
// or the context is woken.
int source_mx_resource_base::open(open_ctx_ptr context, int milliseconds) {
  if (!context || context->resourceName.empty()) return -1;
  using Clock = std::chrono::steady_clock;
  const auto deadline = Clock::now() + std::chrono::milliseconds(milliseconds);
  const auto settled = [this] {
    const auto owner = task();
    const State now = state();
    return now == OPENED || now == FAILED || now == FETCHED || !owner || owner->error_reported();
  };

  context->pending(true);
  while (!settled()) {
    // Looked at once per poll, so a limit of 25 ms is noticed after about 30.
    if (milliseconds > 0 && Clock::now() >= deadline) {
      context->timedOut = true;
      return context->result = kTimedOut;
    }
    context->wait(kPollMilliseconds);
    // The flag is set when a poll merely ran out, and is cleared for the next turn. If it is still
    // false, somebody woke the context.
    if (!context->timedOut.exchange(false)) break;
  }
  return state() == OPEN_FAILED ? context->result = -1 : 0;
}

void source_mx_resource_base::set_segment_nth(int index) {
  if (!has_segment(index)) return;
  const int before = mCurrentSegment.exchange(index);
  // The reader's position is reset inside this call's arguments, so the log line can't be removed
  // without moving the exchange elsewhere.
  logger().log(LM_DEBUG, "source_mx_resource_base::set_segment_nth #%d %" PRId64 "-> #%d 0\n",
               before, mReaderPosition.exchange(0), index);
}

// Times before the start give the first segment, and times beyond the duration the last one. A
// time in a gap between the segments falls back to 0.
int source_mx_resource_base::deduce_segment_nth(int64_t seconds) const {
  if (seconds < 0) return 0;
  const std::scoped_lock lock(mLock);
  if (static_cast<float>(seconds) > mVideo.duration) return mSegmentCount - 1;
  const auto time = static_cast<double>(seconds);
  const auto found = std::ranges::find_if(mVideo.files, [&](const segment_record& file) {
    // Both ends count, so a border belongs to the earlier segment: with segments starting at 0 and
    // 10, each 10 seconds long, second 10 gives the first.
    return file.start <= time && time <= file.start + static_cast<double>(file.seconds);
  });
  return found == mVideo.files.end() ? 0 : found->no;
}

double source_mx_resource_base::seg_start_time() const {
  segment_record record;
  get_segment_meta_info(mCurrentSegment, record);
  return record.start;
}

// Nothing is stored when the current segment has no record, yet the given time is returned all the
// same.
double source_mx_resource_base::seg_start_time(double seconds) {
  change_segment(mCurrentSegment, [&](segment_record& record) { record.start = seconds; });
  return seconds;
}

int64_t source_mx_resource_base::segment_size(int segment) const {
  const std::scoped_lock lock(mLock);
  return has_record(segment) ? mVideo.files[segment].size : 0;
}

int source_mx_resource_base::fsize(int64_t& size) const {
  if (state() != OPENED) return -1;
  size = segment_size(mCurrentSegment);
  return 0;
}

// Advances the reader by what was really copied, which may be less than length. In the first two
// refusals got isn't touched, so the result must be looked at before it.
int source_mx_resource_base::read(char* destination, int length, int& got) {
  if (!destination || length <= 0) return kInvalidArgument;
  if (state() != OPENED) return kNotNow;
  got = 0;
  const int segment = mCurrentSegment;
  if (!has_segment(segment)) {
    logger().log(LM_DEBUG, "source_mx_resource_base::read reader pos #%d EOF encountered\n",
                 segment);
    return kOutOfRange;
  }

  const auto cache = cache_aggregation_at(segment);
  const int64_t from = mReaderPosition;
  size_t copied = 0;
  const int result = cache->get_cache_block(from, destination, length, copied);
  got = static_cast<int>(copied);
  // Reading 200 bytes from 1000 moves the position to 1200, and the log shows 1000-1199.
  const int64_t next = mReaderPosition = from + got;
  logger().log(LM_DEBUG,
               "source_mx_resource_base::read get_cache_block #%d need %d bytes range [%" PRId64
               "-%" PRId64 "] ret %d got %d rdpos %" PRId64 "\n",
               segment, length, from, next - 1, result, got, next);
  // Not before the last byte has been read, or a reader that moves on would lose it.
  if (result == kOutOfRange || next > cache->max_offset()) end_of_segment(1);
  if (result < 0 || got == 0) logger().log(LM_DEBUG, "source_mx_resource_base::read < 0\n");
  return result;
}

// Hands the question to the main thread and blocks until check_cache_i answers, so it must be
// called from another thread.
int source_mx_resource_base::check_cache(int segment, int64_t position, int& count, bool) {
  if (!has_segment(segment) || position < 0) return kInvalidArgument;
  const auto context = std::make_shared<source_async_check_cache_ctx>();
  context->segment = segment;
  context->position = position;
  // Set before the post, since the answer may come before the wait begins.
  context->pending(true);
  host().post_to_main([self = shared_from_this(), context] { self->check_cache_i(context); });
  context->wait();
  count = context->count;
  return context->result;
}

int source_mx_resource_base::check_cache_i(std::shared_ptr<source_async_check_cache_ctx> context) {
  int64_t count = 0;
  const auto cache = cache_aggregation_at(context->segment);
  if (const int result = cache->check_cache_blocks1(context->position, count); result < 0) {
    context->result = result;
  } else {
    // The caller's count is an int, so 3 GiB in a row are reported as 2147483647.
    context->count = static_cast<int>(std::min<int64_t>(count, INT32_MAX));
  }
  // Reached after a failure too, or check_cache would wait forever.
  return context->wakeup();
}

// Finds the first missing byte at or after position. When nothing is missing up to the end,
// segment is mSegmentCount and offset 0.
int source_mx_resource_base::check_cont_pos(int from, int64_t position, int& segment,
                                            int64_t& offset) {
  segment = mSegmentCount;
  offset = 0;
  // The position holds for the first segment only. Those after it are searched from their
  // beginning.
  for (int at = from; at < mSegmentCount; ++at, position = 0) {
    const auto cache = cache_aggregation_at(at);
    std::vector<buffer_list> gaps;
    int64_t missing = 0;
    if (const int result = cache->check_cache_blocks(position, gaps, missing)) return result;
    // A first gap behind the last byte means that the segment is complete: with a max_offset of
    // 999, that is 1000.
    if (missing > cache->max_offset()) continue;
    segment = at;
    offset = missing;
    break;
  }
  return 0;
}

bool source_mx_resource_base::can_read_non_block(int have, int seconds) {
  float wanted = kLeastBytesAhead;
  {
    // The lock ends with this block, before check_cache waits for the main thread, which may need
    // mLock itself.
    const std::scoped_lock lock(mLock);
    if (!mInfoReady) return false;
    const float ahead = static_cast<float>(seconds) * static_cast<float>(mVideo.totalSize);
    // The average bitrate times the seconds: 100,000,000 bytes over 1000 seconds make 500,000 for
    // 5 seconds. One second would make 100,000, so the minimum of 204,800 holds. An unknown
    // duration leaves the minimum too.
    if (mVideo.duration > 0) wanted = std::max(wanted, std::trunc(ahead / mVideo.duration));
  }
  const int segment = mCurrentSegment;
  const int64_t position = mReaderPosition;
  int present = 0;
  check_cache(segment, position, present, false);
  // Near the end the wanted amount can't be reached, so having the rest of the segment is enough:
  // at 250,000 of 300,000, the last 50,000 bytes will do.
  return position + present >= segment_size(segment) ||
         static_cast<double>(present) + have >= wanted;
}

}  // namespace mxget
