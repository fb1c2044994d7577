// MVStreamDataSource: opening, reading and closing.

#include "media/streams/datasource/mv_stream_data_source.h"

extern "C" {
#include <libavutil/error.h>
}

#include <algorithm>
#include <utility>

#include "common/osal/ascii_text.h"
#include "common/osal/clock_time.h"
#include "media/libnetcache/api/mvcache.h"
#include "media/rezav/base/codes.h"
#include "media/streams/datasource/mv_stream_listener.h"
#include "media/streams/datasource/mv_stream_log.h"

namespace {
constexpr std::string_view kScheme = "mvstream://";
constexpr int32_t kMostTasks = 5;
constexpr int32_t kEndOfSlices = mv_error_tag("HEOF");
constexpr int64_t kLateUrlMs = 500;

bool IsEnd(int32_t result) { return result == kEndOfSlices || result == MVERR_EOF; }

int32_t ReadResultOf(int32_t result) {
  if (IsEnd(result)) return AVERROR_EOF;
  return result == MVERR_STALL ? AVERROR(EAGAIN) : result;
}

SMsg SliceMessage(int32_t code, int32_t sliceId) {
  SMsg message(code);
  message.param.setInt32("playlist slice id", sliceId);
  return message;
}

double AverageSpeedOf(MVSource& source) {
  MVMessage query;
  query.setDouble("download_avg_speed", 0);
  source.getInfo(query);
  return query.doubleOr("download_avg_speed", 0);
}
}  // namespace

sp<CDataSource> MVStreamDataSource::create(const char* url, const SourceOptions* options) {
  return std::make_shared<MVStreamDataSource>(url, options);
}

int32_t MVStreamDataSource::guess(const char* url) {
  const std::string_view text = url ? url : "";
  return text.starts_with(kScheme) && text != kScheme ? DataSourceFactory::kTakes : 0;
}

MVStreamDataSource::MVStreamDataSource(const char* url, const SourceOptions* options)
    : CDataSource(url, options, "MVStreamDataSource"),
      mSettings(ReadSettings(mDSUrl, mHeader)),
      mActualUrl(ParseActualUrl(mDSUrl)),
      mCacheListener(std::make_shared<CacheListener>()),
      mLastSliceId(mHeader.int32Of("max_segment_no", -1)),
      mLive(mHeader.int32Of("is_live") != 0) {
  QueueInitialSlice();
  if (mSettings.async)
    mMessages = std::make_unique<MessageProcessor>([this](SMsg& msg) { HandleMessage(msg); });
}

MVStreamDataSource::~MVStreamDataSource() {
  kStreamLog.report(LOG_INFO, mSettings.ownerId, "~MVStreamDataSource enter, (%d)", GetId());
  MVStreamDataSource::Destroy();
  if (mRedirectId >= 0) CDataSourceManager::GetInstance()->DelDataSource(mRedirectId);
}

MVStreamDataSource::Settings MVStreamDataSource::ReadSettings(const std::string& url,
                                                              const SourceOptions& options) {
  int32_t ownerId = options.int32Of("playlist_id", -1);
  if (int32_t id = -1; ownerId < 0 && MVSchemeParser(url).getInt("playerid", &id) && id >= 0)
    ownerId = id;
  const int32_t tasks = std::clamp(options.int32Of("max_task_count", kMostTasks), 1, kMostTasks);
  return {.ownerId = ownerId,
          .resHd = options.int32Of("res_hd", -1),
          .preloadBytes = int64_t{options.int32Of("preload_size", -1)} * 1024,
          .maxTaskCount = static_cast<size_t>(tasks),
          .async = options.int32Of("msg_process_async") != 0,
          .keepAlive = options.int32Of("keep_alive") != 0,
          .urlType = options.int32Of("url_type"),
          .gearIndex = options.int32Of("slice_gear_index", -1)};
}

std::string MVStreamDataSource::ParseActualUrl(const std::string& url) {
  return MVSchemeParser(url).realUrl();
}

int32_t MVStreamDataSource::SliceIdOf(const std::string& url, int32_t absent) {
  MVSchemeParser(url).getInt("sliceid", &absent);
  return absent;
}

void MVStreamDataSource::QueueInitialSlice() {
  mSlices.push_back({mDSUrl, SliceIdOf(mDSUrl, 0), mSettings.urlType, mSettings.gearIndex});
}

void MVStreamDataSource::AddPlayerId(std::string& url) const {
  const MVSchemeParser parser(url);
  if (std::string given; !parser.isValid() || parser.getString("playerid", &given)) return;
  url = std::string(Trimmed(url));
  MVSchemeParser::appendBlock(url, "playerid",
                              std::to_string(mSettings.ownerId >= 0 ? mSettings.ownerId : GetId()));
}

int32_t MVStreamDataSource::Open(bool preload) {
  const std::scoped_lock lock(mQueueLock);
  if (mSlices.empty() && mSettings.async) {
    kStreamLog.report(LOG_INFO, mSettings.ownerId,
                      "there has no download items, report eof, or add new url into the queue");
    return AVERROR_EOF;
  }
  if (mSlices.empty()) QueueInitialSlice();
  AddPlayerId(mSlices.front().url);
  return InitMVStream(preload);
}

int32_t MVStreamDataSource::InitMVStream(bool preload) {
  Slice& slice = mSlices.front();
  if (mOpenedForPlayback) {
    if (!slice.source || mLastOpenResult < 0) {
      kStreamLog.report(LOG_ERROR, mSettings.ownerId, "Invalid State of MVStream.");
      return -1;
    }
    MVMessage restart(MV_CMD_RESTART);
    mCurrentSource->config(restart);
    return 0;
  }

  mCacheListener->SetOwner(this);
  if (const int32_t error = slice.source ? 0 : CreateFirstSource(slice)) return error;
  mCurrentSource = slice.source;
  Attach(slice);
  MVMessage stream;
  stream.setInt32("max_segment_no", mLastSliceId);
  stream.setInt32("is_live", mLive);
  slice.source->config(stream);

  mLastOpenResult = mvcache_open(slice.cacheId, preload);
  if (mLastOpenResult < 0) {
    kStreamLog.report(LOG_ERROR, mSettings.ownerId,
                      "open mvstream failed, maybe not a valid mvstream, mFd(%d), ret(%d)",
                      slice.cacheId, mLastOpenResult);
    Release(slice);
    return mLastOpenResult;
  }
  slice.status = Slice::kOpened;
  mOpenedForPlayback = !preload;
  return mLastOpenResult;
}

int32_t MVStreamDataSource::CreateFirstSource(Slice& slice) {
  MVMessage options;
  options.setInt32("res_hd", mSettings.resHd);
  if (mSettings.preloadBytes >= 0) options.setInt64("preload_source", mSettings.preloadBytes);
  if (std::exchange(mFirstSlice, 0) == 1) options.setInt32("first_slice", 1);
  options.setInt32("keep_alive", mSettings.keepAlive);
  options.setInt32("url_type", slice.urlType);
  options.setInt32("slice_gear_index", slice.gearIndex);
  const int32_t id = mvcache_create_from_uri(slice.url, &options);
  if (id < 0) return mLastOpenResult = id;
  slice.source = mvcache_get_source(id);
  if (!slice.source) {
    kStreamLog.report(LOG_ERROR, mSettings.ownerId, "cannot get cache source by id[%d]", id);
    return -1;
  }
  slice.cacheId = id;
  return 0;
}

void MVStreamDataSource::OpenNewNetcacheItem(Slice& slice, bool preload) {
  if (slice.source) return;
  AddPlayerId(slice.url);
  MVMessage options;
  options.setInt32("res_hd", mSettings.resHd);
  options.setInt32("dl_timeout", slice.downloadTimeout);
  options.setInt32("url_type", slice.urlType);
  options.setInt32("slice_gear_index", slice.gearIndex);
  slice.cacheId = mvcache_create_from_uri(slice.url, &options);
  if (slice.cacheId >= 0) slice.source = mvcache_get_source(slice.cacheId);

  if (slice.source) {
    Attach(slice);
    slice.error = mvcache_open(slice.cacheId, preload);
    slice.status = Slice::kOpened;
    if (slice.error >= 0) return;
    kStreamLog.report(LOG_ERROR, mSettings.ownerId, "Open Error, slice id = %d", slice.id);
  } else {
    slice.error = MVERR_URL;
    kStreamLog.report(LOG_ERROR, mSettings.ownerId,
                      "Create Cache Source Error, slice id = %d, url = %s", slice.id,
                      slice.url.c_str());
  }
  slice.status = Slice::kFailed;
  SMsg failure(MSG_DATASOURCE_SLICE_OPEN_ERROR);
  failure.param.setInt32("error_code", slice.error);
  failure.param.setInt32("slice_id", slice.id);
  PostToSelf(std::move(failure));
}

void MVStreamDataSource::Attach(Slice& slice) {
  slice.source->setInterruptCB({WantsToStop, this});
  mvcache_set_listener(slice.cacheId, mCacheListener);
}

void MVStreamDataSource::Release(Slice& slice) {
  if (!slice.source) return;
  // After a restart of the cache the id may be another's.
  if (mvcache_get_source(slice.cacheId) == slice.source) {
    mvcache_close(slice.cacheId);
    mvcache_release(slice.cacheId, 0);
  }
  slice.source.reset();
  slice.cacheId = -1;
}

void MVStreamDataSource::SetInterruptCallback(const AVIOInterruptCB& interrupt) {
  const std::scoped_lock lock(mStateLock);
  mInterrupt = interrupt;
}

// An open that waits for a silent server holds the queue lock, so it gives way to Close.
int32_t MVStreamDataSource::WantsToStop(void* self) {
  auto& source = *static_cast<MVStreamDataSource*>(self);
  std::unique_lock lock(source.mStateLock);
  const AVIOInterruptCB interrupt = source.mInterrupt;
  lock.unlock();
  return source.mClosing > 0 || (interrupt.callback && interrupt.callback(interrupt.opaque));
}

int32_t MVStreamDataSource::Close() {
  kStreamLog.report(LOG_INFO, mSettings.ownerId, "close stream begin");
  ++mClosing;
  std::unique_lock lock(mQueueLock);
  --mClosing;
  std::deque<Slice> slices = std::exchange(mSlices, {});
  mCurrentSource.reset();
  mLastOpenResult = 0;
  mOpenedForPlayback = false;
  lock.unlock();
  std::ranges::for_each(slices, Release);
  mCacheListener->SetOwner(nullptr);  // only now: a source reports as it closes
  return 0;
}

void MVStreamDataSource::Destroy() {
  MVStreamDataSource::Close();
  if (mMessages) mMessages->Stop();
}

int32_t MVStreamDataSource::ReadAt(int64_t, uint8_t* buffer, int32_t size) {
  std::unique_lock lock(mQueueLock);
  if (mSlices.empty()) {
    kStreamLog.log(LOG_INFO, "there is no source, return eof");
    return AVERROR_EOF;
  }
  const Slice& front = mSlices.front();
  if (front.status == Slice::kFailed) return front.error;
  const MVRefPtr<MVSource> source = front.source;
  if (!source) {
    kStreamLog.log(LOG_INFO,
                   "%s, invalid request, please confirm the MVStream is valid, slice id = %d",
                   __func__, front.id);
    // Nobody will open a first slice whose opening has failed.
    return mLastOpenResult < 0 ? mLastOpenResult : AVERROR(EAGAIN);
  }
  CheckLateUrl();
  lock.unlock();

  const int32_t result = source->read({buffer, static_cast<size_t>(std::max(size, 0))});
  const bool endsSlice = IsEnd(result) && mSettings.async && !mSettings.keepAlive;
  return ReadResultOf(endsSlice ? EndSlice(source, result) : result);
}

void MVStreamDataSource::CheckLateUrl() {
  if (mCompletion.timeMs == 0 || SteadyMs() - mCompletion.timeMs <= kLateUrlMs) return;
  kStreamLog.log(LOG_INFO, "too long to update url.");
  SMsg late = SliceMessage(MSG_DATASOURCE_URL_UPDATE_LATE, mCompletion.sliceId);
  late.param.setDouble("download_speed", mCompletion.speed);
  PostToSelf(std::move(late));
  mCompletion.timeMs = 0;
}

int32_t MVStreamDataSource::EndSlice(const MVRefPtr<MVSource>& source, int32_t result) {
  std::unique_lock lock(mQueueLock);
  if (mSlices.empty() || mSlices.front().source != source) return MVERR_AGAIN;  // it was flushed
  Slice ended = std::move(mSlices.front());
  mSlices.pop_front();
  kStreamLog.log(LOG_INFO, "receive eof for slice id(%d) [%d]", ended.id, result);
  if (ended.status == Slice::kOpened) {
    SMsg complete = SliceMessage(MSG_DATASOURCE_DOWNLOAD_COMPLETE, ended.id);
    complete.param.setDouble("download_speed", AverageSpeedOf(*source));
    complete.param.setInt32("force report", 1);
    PostToSelf(std::move(complete));
  }
  const bool more = !mSlices.empty() || (mLastSliceId >= 0 && ended.id < mLastSliceId);
  lock.unlock();
  Release(ended);
  PostToSelf(SliceMessage(MSG_DATASOURCE_SLICE_CONSUMED, ended.id));
  return more ? MVERR_AGAIN : kEndOfSlices;
}

MVRefPtr<MVSource> MVStreamDataSource::FrontSource(const char* operation) {
  const std::scoped_lock lock(mQueueLock);
  if (!mSlices.empty()) return mSlices.front().source;
  kStreamLog.report(LOG_ERROR, mSettings.ownerId, "%s error: no valid source in queue", operation);
  return nullptr;
}

int64_t MVStreamDataSource::SeekTo(int64_t position) {
  const MVRefPtr<MVSource> source = FrontSource("seek");
  if (!source) return -1;
  const int64_t result = source->seek(position, SEEK_SET);
  if (result != position)
    kStreamLog.log(LOG_WARNING, "%s, seek maybe error, please check the inputs", __func__);
  return result;
}

int64_t MVStreamDataSource::SeekTime(int64_t timeMs, int32_t flags) {
  const MVRefPtr<MVSource> source = FrontSource(__func__);
  return source ? source->read_seek(timeMs, flags) : -1;
}

int64_t MVStreamDataSource::GetSize() {
  const MVRefPtr<MVSource> source = FrontSource(__func__);
  return source ? source->seek(0, MV_SEEK_SIZE) : MVERR_SIZE;
}

bool MVStreamDataSource::IsStreamed() {
  const std::scoped_lock lock(mQueueLock);
  const std::string& url = mSlices.empty() ? mDSUrl : mSlices.front().url;
  return url.find("rtmpe://") != url.npos || url.find("rtmp://") != url.npos;
}
