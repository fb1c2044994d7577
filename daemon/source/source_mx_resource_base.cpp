// The list of segments, and the scheduler that works through it.

#include "daemon/source/source_mx_resource_base.h"

#include <algorithm>
#include <ctime>

#include "daemon/config/config.h"
#include "daemon/net/cache_aggregation.h"
#include "daemon/net/http_connection.h"
#include "daemon/source/source_log.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

const config& settings() { return *xo::common::Singleton<config>::instance(); }

}  // namespace

source_mx_resource_base::source_mx_resource_base() : mByteRate(settings().bufferSize) {}

source_mx_resource_base::~source_mx_resource_base() = default;

std::string source_mx_resource_base::evid() const {
  const std::scoped_lock lock(mLock);
  return mEvid;
}

mvpn_video_info_ext source_mx_resource_base::get_seg_info() const {
  const std::scoped_lock lock(mLock);
  return mVideo;
}

int source_mx_resource_base::get_segment_meta_info(int index, segment_record& record) const {
  const std::scoped_lock lock(mLock);
  if (!has_segment(index) || !has_record(index)) return kOutOfRange;
  record = mVideo.files[index];
  return 0;
}

int64_t source_mx_resource_base::get_total_bytes() const {
  const std::scoped_lock lock(mLock);
  return mInfoReady ? static_cast<int64_t>(mVideo.totalSize) : 0;
}

int64_t source_mx_resource_base::get_download_offset() const {
  const std::scoped_lock lock(mLock);
  if (!mInfoReady) return 0;
  int64_t offset = 0;
  for (const auto& [index, file] : mSegments) offset += file.cache->write_bpos();
  return offset;
}

int source_mx_resource_base::update_segment_size(int segment, int64_t size) {
  const std::scoped_lock lock(mLock);
  if (!has_segment(segment) || !has_record(segment)) return kInvalidArgument;
  const int64_t before = std::exchange(mVideo.files[segment].size, size);
  if (before == size) return 0;
  logger().log(LM_INFO,
               "source_mx_resource_base::update_segment_size #%d %" PRId64 " -> %" PRId64 "\n",
               segment, before, size);
  return 0;
}

std::shared_ptr<cache_aggregation> source_mx_resource_base::cache_aggregation_at(int segment) {
  const std::scoped_lock lock(mLock);
  std::shared_ptr<cache_aggregation>& cache = mSegments[segment].cache;
  if (!cache) cache = std::make_shared<cache_aggregation>();
  return cache;
}

int source_mx_resource_base::set_cache_range(int segment, int64_t first, int64_t last) {
  if (segment < 0 || first > last) return -1;
  const std::scoped_lock lock(mLock);
  const auto cache = cache_aggregation_at(segment);
  cache->segment = segment;
  cache->start = first;
  cache->max_offset(last);
  cache->owner_ptr(this);
  return 0;
}

int source_mx_resource_base::clear_cache(int segment) {
  const std::scoped_lock lock(mLock);
  if (segment == kAllSegments) {
    segment_swap_filenames(mEarlierFiles);
    for (const auto& [nth, file] : mSegments) file.cache->save_head();
    mSegments.clear();
  } else {
    cache_aggregation_at(segment)->clear();
  }
  return 0;
}

bool source_mx_resource_base::is_plausible(const segment_record& file) {
  return file.no >= 0 && file.no <= kMaxSegmentNumber && file.seconds > 0 &&
         file.seconds <= kMaxSegmentSeconds && file.size > 0 && file.size <= kMaxSegmentSize;
}

bool source_mx_resource_base::is_whole_list(const std::vector<segment_record>& files) {
  int expected = 0;
  return !files.empty() && std::ranges::all_of(files, [&](const segment_record& file) {
    return file.no == expected++ && is_plausible(file);
  });
}

void source_mx_resource_base::publish_segments(const mvpn_video_info_ext& video) {
  if (video.duration > 0 && video.totalSize > 0) {
    const double rate = static_cast<double>(video.totalSize) / video.duration;
    mByteRate =
        rate >= 1 ? static_cast<int>(std::min<double>(rate, INT32_MAX)) : settings().bufferSize;
  }
  mSegmentCount = static_cast<int>(video.files.size());
  mPreloadMarks.assign(video.files.size() + 1, false);
  // Later ones follow refusals, which must come to an end.
  if (!std::exchange(mInfoReady, true)) mRetries.reset(get_download_offset());
  remove_earlier_files();
  mWasMadeBefore = !film_made_before().empty();
}

bool source_mx_resource_base::may_open(const open_ctx_ptr& context) const {
  return context && !context->resourceName.empty() && state() != OPENED;
}

void source_mx_resource_base::fail_task(int code, const std::string& description) {
  const auto owner = task();
  if (!owner) return;
  owner->error_code(code);
  owner->notify_error(description);
  state(FAILED);  // last, as the task then tells its status
  hold_on(true);
}

void source_mx_resource_base::count_attempt() {
  mServerWait.end();
  if (!mRetries.is_reached(get_download_offset())) return;
  const auto owner = task();
  if (owner && owner->error_code() == 0) fail_task(kServiceUnreachable, "no usable answer");
}

void source_mx_resource_base::count_missing_server() {
  mRetries.reset(get_download_offset());
  mServerWait.count_failure();
}

void source_mx_resource_base::schedule_soon() {
  host().post_to_main([self = shared_from_this()] {
    const auto owner = self->task();
    // Opening stays with the ticks, which pace its attempts.
    if (!owner || !owner->may_download() || self->state() != OPENED) return;
    self->timer(0);
    if (self->state() == FETCHED) owner->follow_source();
  });
}

int source_mx_resource_base::timer(int milliseconds) {
  if (!task()) return -1;
  if (milliseconds > 0) {
    mRetries.tick();
    if (!mServerWait.tick()) return 0;
  }
  const State now = state();
  if (now == IDLE || now == OPEN_FAILED) return begin_opening();
  return now == OPENED ? schedule_ranges() : -1;
}

int source_mx_resource_base::begin_opening() {
  const auto context = std::make_shared<source_async_open_ctx>();
  context->resourceName = resource_name();
  if (timestamp(0) == 0) timestamp(0, std::time(nullptr));
  mRefusals.clear();
  return open_i(context);
}

int source_mx_resource_base::schedule_ranges() {
  if (std::unique_lock lock(mLock); mWasMadeBefore) {
    lock.unlock();
    stop_in(FETCHED);
    return 0;
  }
  const int limit = settings().maxConcurrentSegments;
  bool complete = true;
  int segment = 0;
  for (int busy = 0; segment < mSegmentCount && busy < limit; ++segment) {
    const auto cache = cache_aggregation_at(segment);
    std::vector<buffer_list> gaps;
    int64_t present = 0;
    const bool checked = cache->check_cache_blocks(0, gaps, present) >= 0;
    if (checked && present > cache->write_bpos()) cache->write_bpos(present);

    if (cache->state == cache_aggregation::COMPLETE) continue;
    if (cache->state == cache_aggregation::FAILED) {
      stop_in(FAILED);
      return 0;
    }
    complete = false;
    if (!checked) continue;
    if (cache->state == cache_aggregation::DOWNLOADING) ++busy;
    for (const buffer_ptr& gap : gaps.front()) {
      if (start_range(segment, *gap) < 0) return -1;
      ++busy;
    }
  }
  if (complete && segment == mSegmentCount) stop_in(FETCHED);
  return 0;
}

int source_mx_resource_base::start_range(int segment, const buffer& gap) {
  const auto context = std::make_shared<source_async_read_ctx>();
  context->nth = segment;
  context->first = context->rd = gap.start;
  context->last = gap.end;
  // Before the start, as a range that ends at once makes the cache idle again.
  cache_aggregation_at(segment)->begin_download();
  if (download_i(context) < 0) {
    stop_in(FAILED);
    return -1;
  }
  logger().log(LM_INFO, "source_mx_resource_base::timer schedule #%d [%" PRId64 ", %" PRId64 "]\n",
               mWriterSegment.load(), gap.start, gap.end);
  return 0;
}

// No transfer may outlast OPENED: a merge reads the files, and a new opening replaces the caches.
void source_mx_resource_base::stop_in(State end) {
  hold_on(false);
  // A new list is no progress.
  if (end != OPEN_FAILED) mRetries.reset(get_download_offset());
  state(end);
}

int source_mx_resource_base::hold_on(bool post) {
  if (post) {
    // The task may go on only tomorrow.
    mServerWait.ask_at_next_tick();
    mRetries.reset(get_download_offset());
    host().post_to_main([self = shared_from_this()] { self->hold_on(false); });
    return 0;
  }
  for (const auto& [segment, registered] : std::exchange(mConnections, {})) {
    if (const auto connection = registered.lock()) connection->close(/*force=*/true, false);
  }
  const std::scoped_lock lock(mLock);
  for (const auto& [segment, file] : mSegments) file.cache->end_download();
  return 0;
}

int source_mx_resource_base::close(std::shared_ptr<source_async_close_ctx> context, bool post) {
  if (!context || state() != OPENED) return kInvalidArgument;
  if (post) {
    context->pending(true);
    host().post_to_main([self = shared_from_this(), context] {
      if (const int refusal = self->close(context, false)) {
        context->result = refusal;
        context->wakeup();
      }
    });
    context->wait();
    return context->result;
  }

  hold_on(false);
  const std::scoped_lock lock(mLock);
  for (const auto& [segment, file] : mSegments) {
    file.cache->clear();
    file.cache->close();
    file.cache->state = cache_aggregation::IDLE;
  }
  mCurrentSegment = mWriterSegment = 0;
  mReaderPosition = mWriterPosition = 0;
  state(IDLE);
  context->wakeup();
  return 0;
}

}  // namespace mxget
