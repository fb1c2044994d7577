// MVStreamDataSource: from the cache's notices to its own messages.

#include <algorithm>

#include "common/osal/clock_time.h"
#include "media/libnetcache/url/mv_scheme_parser.h"
#include "media/rezav/base/codes.h"
#include "media/streams/datasource/mv_stream_listener.h"
#include "media/streams/datasource/mv_stream_log.h"

namespace {
constexpr int32_t kPlaylistUrlType = 1;

// OnNotice forwards only the notices with a row here; any other code ends as a debug log line.
// Redirects need no row, since they are recognised by their item and taken out before the lookup.
constexpr struct Translation {
  int32_t notice;
  int32_t message;
} kTranslations[] = {
    {MV_NOTICE_COMPLETE, MSG_DATASOURCE_DOWNLOAD_COMPLETE},
    {MV_NOTICE_TIMEOUT, MSG_DATASOURCE_DOWNLOAD_TIMEOUT},
    {MV_NOTICE_CACHED_FILES, MSG_DATASOURCE_CACHED_FILES},
    {MV_NOTICE_INFO, MSG_DATASOURCE_INFO},
    {MV_NOTICE_REPORT, MSG_SWITCH_IP_START_TIME},
    {MV_NOTICE_SLICE_READ_END, MSG_DATASOURCE_READ_SEGMENT_COMPLETE},
    {MV_NOTICE_SLICE_READ_START, MSG_DATASOURCE_READ_SEGMENT_START},
    {MV_NOTICE_SLICES_SKIPPED, MSG_DATASOURCE_SKIP_SEGMENT},
};

// Visitor that copies one item of a notice under the same name, with the setter picked by the type
// of its value. std::visit needs an overload for every type an item can hold, so a new one must be
// handled here too.
struct ItemCopier {
  AMessage& to;
  std::string_view name;

  void operator()(int32_t value) const { to.setInt32(name, value); }
  void operator()(int64_t value) const { to.setInt64(name, value); }
  void operator()(double value) const { to.setDouble(name, value); }
  void operator()(void* value) const { to.setPointer(name, value); }
  void operator()(const std::string& text) const {
    // Empty text is passed on as a single space, so a receiver that tests for emptiness sees it as
    // present.
    to.setString(name, AString(text.empty() ? " " : text));
  }
  // Counted references are left out; the message does not carry them on.
  void operator()(const MVRefPtr<MVRefBase>&) const {}
};
}  // namespace

int32_t MVStreamDataSource::SetListener(IDataSourceListener* listener) {
  // The cache is cut off before the base class loses its listener. SetOwner takes the lock that
  // notify holds, so this waits for a notice that is running on another thread.
  if (!listener) mCacheListener->SetOwner(nullptr);
  return CDataSource::SetListener(listener);
}

void MVStreamDataSource::OnNotice(const MVMessage& notice) {
  if (std::string url; notice.findString("dl_session_redirect_url", &url)) return OnRedirect(url);
  const auto* const row = std::ranges::find(kTranslations, notice.msgCode, &Translation::notice);
  if (row == std::end(kTranslations)) {
    return kStreamLog.log(
        LOG_DEBUG, "message has been intercepted by mvstream_datasource, source message code: %d",
        notice.msgCode);
  }
  SMsg message(row->message);
  for (const auto& [name, value] : notice.entries())
    std::visit(ItemCopier{message.param, name}, value);
  // Without the message thread the report goes out right here, on the thread of the cache. It then
  // skips HandleMessage, so a completion neither changes a slice's status nor opens the next
  // slice.
  mSettings.async ? PostToSelf(std::move(message)) : Report(message);
}

// The first redirect is registered as a source and its manager URL becomes the effective one.
// Later redirects, playlist URLs and targets the manager already has an id for are stored as they
// came. If registering gives a negative id, mRedirectId stays negative and the next redirect tries
// again.
void MVStreamDataSource::OnRedirect(const std::string& url) {
  std::string effective = url;
  CDataSourceManager& manager = *CDataSourceManager::GetInstance();
  // Only the first target gets a source of its own.
  if (mSettings.urlType != kPlaylistUrlType && mRedirectId < 0 &&
      manager.GetDataSourceId(url) < 0) {
    const std::string sliceUrl = MVSchemeParser(mDSUrl).withRealUrl(url);
    kStreamLog.log(LOG_INFO, "redirect to new datasource, url=%s", sliceUrl.c_str());
    mRedirectId = manager.AddDataSource(sliceUrl.c_str(), nullptr);
    effective = manager.GetDataSourceUrl(mRedirectId);
    kStreamLog.log(LOG_INFO, "redirect to new datasource, ds_url=%s", effective.c_str());
  }
  // Taken only for the string that getInfo reads from other threads, not during the calls to the
  // manager above.
  const std::scoped_lock lock(mStateLock);
  mEffectiveUrl = std::move(effective);
}

int32_t MVStreamDataSource::getInfo(AMessage* query) {
  const std::scoped_lock lock(mStateLock);
  if (!mEffectiveUrl.empty()) query->setString("effective_url", AString(mEffectiveUrl));
  return ME_OK;
}

void MVStreamDataSource::PostToSelf(SMsg message) {
  if (mMessages) mMessages->Post(std::move(message));
}

void MVStreamDataSource::HandleMessage(SMsg& message) {
  if (message.code == MSG_DATASOURCE_DOWNLOAD_COMPLETE && !TakeCompletion(message)) return;
  if (message.code == MSG_DATASOURCE_SLICE_CONSUMED) {
    // The lock ends with this block, before Report runs, so the listener is not called with the
    // queue locked.
    const std::scoped_lock lock(mQueueLock);
    if (!mSettings.keepAlive && !mSlices.empty()) OpenNewNetcacheItem(mSlices.front(), true);
  }
  Report(message);
}

// Marks the slice as downloaded, opens the one behind it and notes the completion. False means
// that the message goes no further.
bool MVStreamDataSource::TakeCompletion(SMsg& message) {
  int32_t sliceId = -2, forced = 0;
  message.param.findInt32("playlist slice id", &sliceId);
  message.param.findInt32("force report", &forced);

  const std::scoped_lock lock(mQueueLock);
  // A slice that was cancelled and handed over again stands in the queue twice.
  auto slice = std::ranges::find_if(mSlices, [=](const Slice& queued) {
    // With slice 7 queued twice, first as kFailed and then as kOpened, the second one is meant.
    // Only when none is open does the first with that id count.
    return queued.id == sliceId && queued.status == Slice::kOpened;
  });
  if (slice == mSlices.end()) slice = std::ranges::find(mSlices, sliceId, &Slice::id);

  // The queue of a keep-alive stream knows its first slice only.
  bool wanted = mSettings.keepAlive || forced == 1;
  // A forced report is passed on but leaves the queue alone: no status changes and no slice is
  // opened.
  if (slice != mSlices.end() && forced != 1) {
    message.param.setInt32("slice id", sliceId);
    if (slice->status == Slice::kOpened) {
      slice->status = Slice::kDownloaded;
      wanted = true;
    }
    if (!wanted) kStreamLog.log(LOG_INFO, "status is not valid, status: %d", slice->status);
    // The next slice is opened even if the report is held back, as for a slice that is already
    // kDownloaded.
    if (++slice != mSlices.end()) OpenNewNetcacheItem(*slice, true);
  } else if (!wanted) {
    kStreamLog.log(LOG_INFO, "cannot find item");
  }
  if (!wanted) return false;

  mCompletion.timeMs = SteadyMs();
  mCompletion.sliceId = sliceId;
  message.param.findDouble("download_speed", &mCompletion.speed);
  kStreamLog.log(LOG_INFO,
                 "Send Download Complete message[%d], sliceid(%d), speed(%0.2f), msgcode(%d)",
                 mSettings.ownerId, sliceId, mCompletion.speed, message.code);
  return true;
}

void MVStreamDataSource::Report(SMsg& message) {
  message.identity = mSettings.ownerId;
  PostMessage(message);
}
