// CMVCacheManager: making sources, and reaching them by id.

#include <algorithm>
#include <utility>

#include "common/osal/file_name.h"
#include "media/libnetcache/manager/manager_log.h"
#include "media/libnetcache/manager/mv_cache_manager.h"
#include "media/libnetcache/url/file_id.h"

namespace {
using SourceKind = MVMakers::SourceMaker MVMakers::*;

// Handed to the storage in each open, before the source itself is opened.
constexpr std::chrono::seconds kFirstScanWait{1};

// Values of the option "url_type".
constexpr int32_t kPlaylist = 1;
constexpr int32_t kSegment = 2;
constexpr int32_t kOtherSegment = 4;

// Matches anywhere in the URL, so also in a query string, and minds upper and lower case.
bool Contains(const std::string& url, const char* text) { return url.find(text) != url.npos; }

SourceKind ChooseKind(const SliceUrl& slice, const MVMessage& options) {
  const bool keepAlive = options.int32Or("keep_alive", 0) != 0;
  const int32_t type = options.int32Or("url_type", 0);
  const std::string& url = slice.url;
  const struct {
    bool holds;
    SourceKind kind;
    const char* name;
  } rules[] = {
      {keepAlive && (type == kSegment || type == kOtherSegment), &MVMakers::generalSource,
       "CMVGeneralSource first"},
      {Contains(url, "rtmpe://") || Contains(url, "rtmp://"), &MVMakers::timedSource,
       "CMVTimedSource"},
      {Contains(url, "m3u8") && type != kSegment, &MVMakers::timedSource, "CMVTimedSource"},
      {(keepAlive || slice.singleSlice != 0) && Contains(url, ".ts") && type != kPlaylist,
       &MVMakers::generalSource, "CMVGeneralSource"},
      {true, &MVMakers::cacheSource, "CMVCacheSource"},
  };
  // The last row holds for any input, so the search can't reach the end and the result may be
  // dereferenced unchecked.
  const auto* rule = std::ranges::find_if(rules, [](const auto& row) { return row.holds; });
  kManagerLog.report(LOG_INFO, REPORT_NO_PLAYER, "createFromUri Create %s url_type:%d", rule->name,
                     type);
  return rule->kind;
}

// An absent option gives -1. The value goes to the source as "preload_size", and createSource uses
// it to decide whether a preload task is dropped.
int64_t PreloadSizeOf(const MVMessage& options) { return options.int64Or("preload_source", -1); }

MVMessage ParametersOf(const SliceUrl& slice, const std::string& fileId, const MVMessage& options) {
  MVMessage parameters;
  parameters.setInt32("ads", slice.ads);
  parameters.setInt32("playerid", slice.playerId);
  parameters.setInt32("sliceid", slice.sliceId);
  // The larger one wins: slice.hd 2 with res_hd 3 gives 3, and without res_hd it stays 2.
  parameters.setInt32("hd", std::max(slice.hd, options.int32Or("res_hd", -1)));
  parameters.setString("url", slice.url);
  parameters.setString("fileid", fileId);
  parameters.setInt32("source_duration", slice.duration);
  parameters.setInt32("is_hls", slice.isHls);
  parameters.setInt32("sigle_slice", slice.singleSlice);
  parameters.setInt32("slice_gear_index", options.int32Or("slice_gear_index", -1));
  parameters.setInt64("preload_size", PreloadSizeOf(options));
  // Copied only when the caller set them. An absent key stays absent here, while
  // "slice_gear_index" above is filled in with -1.
  for (const char* key : {"first_slice", "dl_timeout"}) {
    if (int32_t value = 0; options.findInt32(key, &value)) parameters.setInt32(key, value);
  }
  return parameters;
}

bool IsPreloading(MVSource& source) {
  MVMessage query;
  // The question and the answer share one message. If the source leaves the key alone, the -1
  // stays and counts as not preloading, as does a size of 0.
  query.setInt64("preload_size", -1);
  source.getInfo(query);
  return query.int64Or("preload_size", -1) > 0;
}
}  // namespace

int32_t CMVCacheManager::createFromUri(const std::string& uri, MVMessage* options) {
  return createSource(uri, options, nullptr);
}

// Parses the URL, settles the file id, then lets placeSource find or make the source under
// mSourceLock. That lock is free again when the preload task is dropped at the end.
int32_t CMVCacheManager::createSource(const std::string& uri, MVMessage* options,
                                      MVRefPtr<IMVCacheListener> listener) {
  kManagerLog.report(LOG_INFO, REPORT_NO_PLAYER, "createFromUri url[ %s ]", uri.c_str());
  SliceUrl slice;
  const int32_t parsed = parseSliceUrl(uri, &slice);
  if (parsed < 0) {
    kManagerLog.report(LOG_ALWAYS, REPORT_NO_PLAYER, "parse url failed");
    return parsed;
  }
  // A plain URL is identified by a hash of the whole string, a slice URL by what the parsers find
  // in its inner URL.
  const std::string fileId =
      parsed == kPlainUrl ? mv_file_id_from_hash(uri) : fileIdOfSlice(slice.url);
  kManagerLog.report(LOG_INFO, REPORT_NO_PLAYER, "fileid = %s", fileId.c_str());

  MVMessage none;
  // Without options an empty local message takes their place, so the code below needs no null
  // checks; a "reuse_source" written to it is lost with it.
  MVMessage& given = options ? *options : none;
  kManagerLog.log(LOG_INFO, "createFromUri url_type = %d", given.int32Or("url_type", 0));
  kManagerLog.log(LOG_INFO, "createFromUri gear_index = %d", given.int32Or("slice_gear_index", -1));
  const int32_t id = placeSource(slice, fileId, given, std::move(listener));
  // placeSource has one failure value, so a manager that isn't initialised also ends up as
  // MVERR_NOMEM here.
  if (id < 0) {
    kManagerLog.report(LOG_ALWAYS, REPORT_NO_PLAYER, "cannot alloc source");
    return MVERR_NOMEM;
  }
  // Without the option the size is -1 and the task for this id goes; with 1024 it stays.
  if (PreloadSizeOf(given) < 1) dropPreloadTask(id);
  kManagerLog.report(LOG_INFO, id, "eXit creatFromUri, ret value[%d]", id);
  return id;
}

// Two things can make it empty: no parser knows the URL, or the id found isn't fit to be a file
// name.
std::string CMVCacheManager::fileIdOf(const std::string& url) const {
  std::string fileId;
  return mParsers->parse(url, &fileId) && IsFileName(fileId) ? fileId : "";
}

// Unlike preloadSource, which gives up without an id, a slice goes on with a made-up one and can
// still be played.
std::string CMVCacheManager::fileIdOfSlice(const std::string& url) const {
  if (std::string fileId = fileIdOf(url); !fileId.empty()) return fileId;
  kManagerLog.report(LOG_INFO, REPORT_NO_PLAYER, "parse fileid failed");
  return mv_make_fallback_file_id();
}

// Holds mSourceLock from the search until the source is configured. releaseSource decides under
// the same lock, so it sees a preloading source either before it is taken over or fully configured
// for its player, not in between.
int32_t CMVCacheManager::placeSource(const SliceUrl& slice, const std::string& fileId,
                                     MVMessage& options, MVRefPtr<IMVCacheListener> listener) {
  const bool playlist = Contains(slice.url, "m3u8");
  const std::scoped_lock lock(mSourceLock);
  // A playlist skips the search and gets a new source each time, and makeSource is then asked for
  // a fresh id.
  int32_t id = playlist ? -1 : findSource(slice.playerId, fileId);
  const bool reused = id >= 0;
  if (reused) {
    kManagerLog.report(LOG_INFO, id, "find source!");
    options.setInt32("reuse_source", 1);
  } else {
    id = makeSource(ChooseKind(slice, options),
                    {.playerId = slice.playerId, .url = slice.url, .fileId = fileId}, playlist);
    if (id < 0) return -1;
  }
  // deleteSource takes sources out of the table only under this lock, so the id just found or made
  // still has its source.
  const MVRefPtr<MVSource> source = mSources.get(id);
  MVMessage parameters = ParametersOf(slice, fileId, options);
  source->config(parameters);
  // A source taken over keeps the listener it has, if any; the one passed in is dropped.
  if (listener && !reused) source->setListener(std::move(listener));
  return id;
}

// Matches by file id alone. The player id only goes to the log, so it doesn't matter who asks.
int32_t CMVCacheManager::findSource(int32_t playerId, const std::string& fileId) const {
  const int32_t id = mSources.findPreloading(fileId);
  if (id >= 0)
    kManagerLog.report(LOG_INFO, id, "source exists, reuse it.(%d)(%s)", playerId, fileId.c_str());
  return id;
}

// Reserves an id, has the source made and puts it into the table. Returns -1 with nothing left
// reserved when a step fails.
int32_t CMVCacheManager::makeSource(SourceKind kind, MVSourceRequest request, bool freshId) {
  request.context = context();
  // The context is null before initManager and from the moment finishManager clears it under
  // mSourceLock. This check is what keeps new sources out of the table while the old ones are
  // being deleted.
  if (!request.context || !(mMakers.*kind)) return -1;
  // The id must exist before the source does, because the request carries it to the maker.
  request.sourceId = mSources.reserve(freshId);
  MVRefPtr<MVSource> source = (mMakers.*kind)(request);
  if (!source) {
    mSources.free(request.sourceId);
    return -1;
  }
  mSources.put(request.sourceId, std::move(source));
  return request.sourceId;
}

// Works on its own references to both parts, so finishManager may run meanwhile. Does nothing when
// either is missing; the deletion is asynchronous unless the setting is 0.
void CMVCacheManager::dropPreloadTask(int32_t id) {
  const auto preloads = preloadManager();
  const auto config = getConfig();
  if (!preloads || !config) return;
  const int32_t async = config->getInt32("delete_preload_task_async", 1);
  kManagerLog.report(LOG_INFO, id, "delete preload task, async? %d", async);
  preloads->delPreloadTask(id, async != 0);
}

int32_t CMVCacheManager::preloadSource(const std::string& url, MVPreloadCallback callback,
                                       void* context) {
  kManagerLog.log(LOG_INFO, "Enter preloadSource, url[%s], context[%p]", url.c_str(), context);
  const std::string fileId = fileIdOf(url);
  if (fileId.empty()) {
    kManagerLog.log(LOG_ALWAYS, "preloadSource failed, cannot parse fileid, url[%s]", url.c_str());
    return -1;
  }

  // Covers finding or making the source and taking a reference to it. It is let go before the
  // open, which may wait and would otherwise hold up everyone who creates or releases a source.
  std::unique_lock lock(mSourceLock);
  int32_t id = findSource(MV_PLAYER_PRELOAD, fileId);
  if (id < 0) {
    id = makeSource(
        &MVMakers::preloadSource,
        {.url = url, .fileId = fileId, .callback = callback, .callbackContext = context}, false);
  }
  // If makeSource failed, the id is -1 and this gives null, which is reported after the unlock.
  const MVRefPtr<MVSource> source = mSources.get(id);
  lock.unlock();
  if (!source) {
    kManagerLog.log(LOG_ALWAYS, "cannot alloc preloadsource, url[%s]", url.c_str());
    return MVERR_NOMEM;
  }

  // Any result but 0 counts as a failure here, whereas open accepts positive ones.
  if (const int32_t result = openSource(id, source, false); result != 0) {
    kManagerLog.report(LOG_ALWAYS, id, "preload source open failed, ret[%d]", result);
    lock.lock();
    // The lock was free during the open, so the id may have been released and given to another
    // source by now. Only the source opened here may be deleted; otherwise the lock simply ends
    // with the block.
    if (mSources.get(id) == source) deleteSource(id, std::move(lock));
    return -1;
  }
  kManagerLog.log(LOG_INFO, "eXit preloadSource, url[%s], context[%p], ret[%d]", url.c_str(),
                  context, id);
  return id;
}

// The reference it returns keeps the source alive for the caller's whole call, even if another
// thread releases the id in between.
MVRefPtr<MVSource> CMVCacheManager::sourceFor(const char* operation, int32_t id) const {
  MVRefPtr<MVSource> source = mSources.get(id);
  if (!source) {
    kManagerLog.report(LOG_ALWAYS, id, "%s invalid param, fid(%d), size(%d)", operation, id,
                       mSources.size());
  }
  return source;
}

MVRefPtr<MVSource> CMVCacheManager::getSource(int32_t id) {
  TRACE_CALL("fid[%d]", id);
  return sourceFor("close", id);
}

void CMVCacheManager::setListener(int32_t id, MVRefPtr<IMVCacheListener> listener) {
  TRACE_CALL("fid[%d]", id);
  if (const auto source = sourceFor("setListener", id)) source->setListener(std::move(listener));
}

// A bad id fails before any waiting. Without a storage, as when the manager isn't initialised, the
// wait is skipped.
int32_t CMVCacheManager::open(int32_t id, bool preload) {
  kManagerLog.report(LOG_INFO, id, "Enter open, fid[%d], preload[%d]", id, preload);
  const auto source = sourceFor("open", id);
  if (!source) return MVERR_IO;
  // Else the first film after a start would be fetched again, and not be kept.
  if (const auto storage = getStorage()) storage->waitUntilReady(kFirstScanWait);
  int32_t result = openSource(id, source, preload);
  if (result < 0) {
    kManagerLog.report(LOG_ALWAYS, id, "open failed: %d", result);
    return result;
  }
  if (!preload) {
    int64_t size = 0;
    // Only the result counts: a source that opens but can't tell its size makes the whole call
    // fail. The size itself is not used.
    result = source->getSize(&size);
    if (result < 0) kManagerLog.report(LOG_ALWAYS, id, "getSize failed, ret(%d)", result);
  }
  kManagerLog.report(LOG_INFO, id, "eXit open, fid[%d], preload[%d]", id, preload);
  return result;
}

int32_t CMVCacheManager::openSource(int32_t id, const MVRefPtr<MVSource>& source, bool preload) {
  const int32_t result = source->open(preload);
  // Checked after the open, since no lock stops a release while it runs. If id 3 was released and
  // reused meanwhile, the table holds a different source, so this one is closed and the caller
  // gets MVERR_IO.
  if (mSources.get(id) == source) return result;
  // Its release may have closed it too early, and nobody else can reach it any more.
  source->close();
  return MVERR_IO;
}

int32_t CMVCacheManager::read(int32_t id, std::span<uint8_t> buffer) {
  const auto source = sourceFor("read", id);
  return source ? source->read(buffer) : MVERR_IO;
}

int64_t CMVCacheManager::seek(int32_t id, int64_t offset, int32_t whence) {
  kManagerLog.report(LOG_INFO, id, "Enter seek, fid[%d], off[%ld], whence[%d]", id, offset, whence);
  const auto source = sourceFor("read", id);
  if (!source) return MVERR_IO;
  const int64_t result = source->seek(offset, whence);
  kManagerLog.report(LOG_INFO, id, "eXit seek, fid[%d], off[%ld], whence[%d]", id, offset, whence);
  return result;
}

int64_t CMVCacheManager::read_seek(int32_t id, int64_t timeMs, int32_t flags) {
  kManagerLog.report(LOG_INFO, id, "Enter read_seek, fid[%d], timestamp[%ld], flags[%d]", id,
                     timeMs, flags);
  const auto source = sourceFor("read", id);
  if (!source) return MVERR_IO;
  const int64_t result = source->read_seek(timeMs, flags);
  kManagerLog.report(LOG_INFO, id, "eXit read_seek, fid[%d], timestamp[%ld], flags[%d]", id, timeMs,
                     flags);
  return result;
}

// The source stays in the table and its id stays taken until releaseSource.
void CMVCacheManager::close(int32_t id) {
  kManagerLog.report(LOG_INFO, id, "Enter close");
  if (const auto source = sourceFor("close", id)) source->close();
  kManagerLog.report(LOG_INFO, id, "eXit close");
}

void CMVCacheManager::interruptSource(int32_t id) {
  kManagerLog.report(LOG_INFO, id, "Enter interruptSource");
  if (const auto source = sourceFor("close", id)) source->interrupt();
  kManagerLog.report(LOG_INFO, id, "eXit interruptSource");
}

void CMVCacheManager::releaseSource(int32_t id, int32_t onlyIfPreloading) {
  kManagerLog.report(LOG_INFO, id, "Enter releaseSource");
  // Taken before the lookup, so that the test for preloading and the removal are one step for
  // placeSource.
  std::unique_lock lock(mSourceLock);
  const auto source = sourceFor("release", id);
  if (!source) return;
  if (onlyIfPreloading == 1 && !IsPreloading(*source)) {
    kManagerLog.report(LOG_INFO, id, "this id(%d) is not preloading, maybe has been playing", id);
    return;
  }
  // Hands the lock over, since deleteSource must let go of it before it closes the source.
  deleteSource(id, std::move(lock));
  kManagerLog.report(LOG_INFO, id, "eXit releaseSource");
}

void CMVCacheManager::deleteSource(int32_t id, std::unique_lock<std::mutex> lock) {
  // Taking the source out under the lock settles who releases it: a second caller gets null and
  // leaves without closing or freeing anything.
  const MVRefPtr<MVSource> source = mSources.take(id);
  lock.unlock();
  if (!source) return;
  // Others may still hold a reference, which must not keep the download going.
  source->close();
  // Freed only after the close, so that no new source gets this id while the old one is still
  // shutting down.
  mSources.free(id);
}
