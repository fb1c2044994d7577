// The list of data sources, and which of them is active.

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>

#include "common/osal/log_text.h"
#include "media/streams/input/media_input.h"
#include "player/corvaplayer/facade/corva_player.h"
#include "player/corvaplayer/facade/events/instance_pool.h"
#include "player/corvaplayer/facade/events/notify_handler.h"

namespace {
constexpr const char* kResolverOption = "source httpdns fp cb";

// No module takes a range of bytes, but FFmpeg's "subfile" does. An end of 0 is the file's.
std::string AddressOfRange(const std::string& path, int64_t offset, int64_t length) {
  // Offset 5000 and length 20000 on /a/b give "subfile,,start,5000,end,25000,,:/a/b". With offset
  // 0 the plain path is returned, and the length travels only in the options.
  if (offset <= 0) return path;
  // The sum is checked by subtraction because a signed overflow would be undefined; a length that
  // is not positive, or too large, gives 0.
  const int64_t end = length > 0 && length <= INT64_MAX - offset ? offset + length : 0;
  return "subfile,,start," + std::to_string(offset) + ",end," + std::to_string(end) + ",,:" + path;
}
}  // namespace

int32_t CorvaPlayer::getActiveId() { return mActiveId; }

// Creates the instance on first need and keeps it in the record. The result may be null, so
// callers check it before they use the record's instance.
CorvaPlayerInterface* CorvaPlayer::ensureInstance(PlayerInstance& record) {
  if (!record.instance) record.instance = mpInstancePool->createPlayer(record.id);
  return record.instance.get();
}

// The record must already have its instance, which is used here unchecked. The options are a copy,
// so the resolver entry does not get into the manager's stored header.
void CorvaPlayer::giveDataSource(PlayerInstance& record) {
  CDataSourceManager* const manager = mpInstancePool->getDataSourceManager();
  const std::optional<SourceOptions> header = manager->GetDataSourceHeader(record.id);
  SourceOptionMap options = SourceOptionsCopy(header ? &*header : nullptr);
  options.erase(kResolverOption);  // it is called, so no text from elsewhere may name it
  // Options are text, so the function pointer travels as a decimal number, valid only within this
  // process.
  if (const auto resolver = cdnIpCallback())
    options[kResolverOption] = std::to_string(reinterpret_cast<intptr_t>(resolver));
  record.instance->SetDataSource(manager->GetDataSourceUrl(record.id).c_str(), &options);
  // Lets activeDataSource skip a source that was already handed over.
  record.dataSourceSet = true;
}

int32_t CorvaPlayer::addDataSource(const char* url, const SourceOptions* options) {
  log().verbose("%s", __func__);
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CDataSourceManager* const manager = mpInstancePool->getDataSourceManager();
  const int32_t id = manager->AddDataSource(url, options);
  if (id < 0) {
    log().error("DataSourceManager addDataSource return (id:%d).", id);
    return PLAYER_NO_MEMORY;
  }
  mpInstancePool->addInstance({.id = id, .url = url});
  // Other ids stay a mere record here and get their instance when they are first activated,
  // switched to or otherwise needed.
  if (id == 0) {
    PlayerInstance& record = *mpInstancePool->getInstance(id);
    if (!ensureInstance(record)) {
      logMissing(id, __func__);
      return PLAYER_INVALID_OPERATION;
    }
    giveDataSource(record);
    mActiveId = id;
  }
  const char* preload = options ? options->valueOf("corvaplayer datasource preload") : nullptr;
  // valueOf may give null, so that is tested first; the string_view makes this a comparison of
  // text rather than of pointers.
  if (preload && preload == std::string_view("enable")) {
    log().verbose("DataSourceManager preload datasource(%d).", id);
    if (const sp<CDataSource> source = manager->GetDataSource(id)) source->Open(true);
  }
  log().verbose("addDataSource return id(%d)", id);
  return id;
}

int32_t CorvaPlayer::delDataSource(int32_t id) {
  log().verbose("%s enter", __func__);
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  // The pool is asked as well because mActiveId alone does not prove that the source still exists.
  if (id == mActiveId && mpInstancePool->hasInstance(id)) {
    log().error("Can't del the active DataSource(id:%d), call stop-reset-release to del.", id);
    return PLAYER_INVALID_OPERATION;
  }
  return mpInstancePool->delInstance(id);
}

// Gives the record, with its instance, unless there is nothing to do or it can't be done.
int32_t CorvaPlayer::admitActivation(int32_t id, PlayerInstance** record) {
  PlayerInstance* const found = mpInstancePool->getInstance(id);
  if (!found) {
    log().error("No find added DataSource(id:%d), reject activeDataSource.", id);
    return PLAYER_INVALID_OPERATION;
  }
  // Answers PLAYER_OK but leaves the record untouched. Callers must therefore start with a null
  // record and test that, not the result, to know whether to go on.
  if (id == mActiveId) {
    log().error("DataSource(id:%d) is already actived.", id);
    return PLAYER_OK;
  }
  if (!ensureInstance(*found)) {
    logMissing(id, "activeDataSource");
    return PLAYER_INVALID_OPERATION;
  }
  *record = found;
  return PLAYER_OK;
}

int32_t CorvaPlayer::activeDataSource(int32_t id) {
  log().verbose("%s (%d)", __func__, id);
  if (!mpInstancePool) return PLAYER_INVALID_OPERATION;
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  PlayerInstance* record = nullptr;
  if (const int32_t result = admitActivation(id, &record); !record) return result;
  // Id 0 was given its source in addDataSource, so a later activation must not set it again.
  if (!record->dataSourceSet) giveDataSource(*record);
  mActiveId = id;
  log().verbose("activeDataSource id(%d) done.", id);
  return PLAYER_OK;
}

int32_t CorvaPlayer::switchDataSource(int32_t id) {
  log().verbose("%s enter", __func__);
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  PlayerInstance* record = nullptr;
  if (const int32_t result = admitActivation(id, &record); !record) return result;
  renewIfStopped(*record);
  // Given regardless of dataSourceSet, unlike in activeDataSource, because the instance may just
  // have been renewed.
  giveDataSource(*record);
  // The mark and the replay event come before prepare, so that the events which preparing and
  // starting cause are not held back as those of an unprepared source.
  record->preparedByApp = true;
  mpNotifyHandler->notifyEvent({id, kEventReplayCached});
  record->instance->setVideoNativeWindow(mpNativeWindow, mpWindowFunction);
  record->instance->prepare();
  record->instance->start();
  // Changed last. getActiveId takes no lock, so it names the source before until prepare and start
  // have returned.
  mActiveId = id;
  return PLAYER_OK;
}

int32_t CorvaPlayer::setDataSource(const char* url, const SourceOptions* options) {
  log().verbose("%s enter", __func__);
  // The calls below take mApiLock again on this thread, so it has to be a recursive lock. Holding
  // it here keeps other callers from getting in between adding and activating.
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  const int32_t id = addDataSource(url, options);
  // For id 0, which addDataSource has already made active, this ends in the branch that answers
  // PLAYER_OK without doing anything.
  if (id >= 0) return activeDataSource(id);
  log().error("CorvaPlayer::setDataSource add datasource failed");
  return PLAYER_BAD_VALUE;
}

int32_t CorvaPlayer::setDataSource(int fd, int64_t offset, int64_t length) {
  log().verbose("%s enter", __func__);
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  if (fd <= 0) return PLAYER_BAD_VALUE;
  std::error_code error;
  // The engine opens sources by address, so the descriptor is turned back into the path it was
  // opened with.
  const std::string path =
      std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(fd), error);
  if (error) {
    log().error("get file path name failed: fd = %d\n", fd);
    return PLAYER_UNKNOWN_ERROR;
  }
  const SourceOptions options{{"source offset", std::to_string(offset)},
                              {"source length", std::to_string(length)}};
  if (const int32_t result = setDataSource(AddressOfRange(path, offset, length).c_str(), &options))
    return result;
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  if (!instance) return PLAYER_INVALID_OPERATION;
  // The instance gets a duplicate, so the caller may close its own descriptor at any time. The 1
  // is the lowest number the copy may have, which rules out 0.
  instance->setFileHandler(fcntl(fd, F_DUPFD_CLOEXEC, 1));
  return PLAYER_OK;
}

int32_t CorvaPlayer::getNextDataSourceId() {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  const PlayerInstance* const next = mpInstancePool->getNextInstance(mActiveId);
  return next ? next->id : -1;
}

// Near the end of the active source, once: the next one begins to load.
void CorvaPlayer::handleCompleting() {
  PlayerInstance* const active = mpInstancePool->getInstance(mActiveId);
  // The exchange marks the source on the first call, even if no next one exists yet, so a source
  // added afterwards is not loaded from here.
  if (!active || std::exchange(active->nextPreloaded, true)) return;
  const PlayerInstance* const next = mpInstancePool->getNextInstance(active->id);
  if (!next) return;
  const sp<CDataSource> source = mpInstancePool->getDataSourceManager()->GetDataSource(next->id);
  log().verbose("handleCompleting(acid:%d), preload the next datasource(id:%d, ds:%p).", active->id,
                next->id, static_cast<void*>(source.get()));
  if (source) source->Open(true);
}

int CorvaPlayer::isSourceFormatRight(const char* path) {
  const PlayerLog log = PlayerLog::OfThread(kInterfaceTag);
  log.info("isSourceFormatRight fileName = %s", LogText(TextOrNull(path)).c_str());
  if (!path || access(path, F_OK) != 0) {
    log.error("isSourceFormatRight file not exist");
    return 1;
  }
  setUpProcess();
  std::error_code ignored;  // a relative name with a colon would be taken for a URL
  const std::string absolute = std::filesystem::absolute(path, ignored);
  AVFormatContext* opened = nullptr;
  int32_t phase = 0;
  if (const int error = ZudFormatOpenInput(&opened, absolute.c_str(), nullptr, nullptr, &phase);
      error < 0) {
    log.error("isSourceFormatRight avformat_open_input error");
    return error;
  }
  const FormatContextPtr input(opened);
  const int result = ZudFormatFindStreamInfo(input.get());
  if (result < 0) log.error("isSourceFormatRight avformat_find_stream_info error");
  // A positive result from the stream search is success too; it is cut to 0 so that it can't be
  // mistaken for the 1 that means a missing file.
  return std::min(result, 0);
}
