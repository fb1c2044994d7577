// Loading ahead of playback, with a player and without one.

#include "media/player_types/parcel.h"
#include "media/streams/extractor/hls_extractor.h"
#include "media/streams/setup/register_all.h"
#include "player/corvaplayer/facade/corva_player.h"
#include "player/corvaplayer/facade/events/instance_pool.h"

namespace {
constexpr const char* kStartTime = "datasource_start_time_ms";
constexpr int32_t kPreloadModePrepared = 2;

// For the static functions and the helpers here, which have no player whose log() they could use.
PlayerLog Log() { return PlayerLog::OfThread(kInterfaceTag); }

// Only logs. Whatever the live type is, the caller goes on in the same way, even after "no need to
// prepare".
void LogLiveType(const SourceOptions& options, int32_t id) {
  if (!options.valueOf("datasource_live_type"))
    return Log().verbose("PreloadDataSource not find liveType");
  Log().verbose("PreloadDataSource find liveType, id:%d", id);
  const int32_t type = options.int32Of("datasource_live_type");
  if (type == 1 || type == 2) Log().verbose("PreloadDataSource no need to prepare");
}
}  // namespace

// Adds the address to the process's data sources and, for a start at 0, opens it at once. No
// player is needed. The source stays with the manager until closePreloadDataSource is given the
// id.
int32_t CorvaPlayer::PreloadDataSource(const char* url, const SourceOptions* options) {
  Log().verbose("%s enter", __func__);
  if (!url) {
    Log().error("Invalid input");
    return PLAYER_BAD_VALUE;
  }
  // No player has to exist yet, so this may be the first call that needs the process set up.
  setUpProcess();
  CDataSourceManager* const manager = CDataSourceManager::GetInstance();
  // -1 means that the manager does not know the address. A known one is refused and not opened
  // again; its id goes to the log only.
  if (const int32_t known = manager->GetDataSourceId(url); known != -1) {
    Log().error("Datasource(%d) have already added !", known);
    return PLAYER_ALREADY_EXISTS;
  }
  const int32_t id = manager->AddDataSource(url, options);
  // Whatever negative number the manager answers, the caller gets PLAYER_NO_MEMORY; the number
  // itself is in the log.
  if (id < 0) {
    Log().error("DataSourceManager addDataSource return %d", id);
    return PLAYER_NO_MEMORY;
  }
  const int32_t startTime = options ? options->int32Of(kStartTime) : 0;
  Log().verbose("PreloadDataSource: startTime(%d)", startTime);
  // From any other time, loading begins with the prepare.
  if (const sp<CDataSource> source = manager->GetDataSource(id); source && startTime == 0)
    source->Open(true);
  // Also answered when nothing was opened: with a start time of 1000 the source is only
  // registered.
  return id;
}

int32_t CorvaPlayer::closePreloadDataSource(int32_t id) {
  Log().verbose("%s enter, id:%d", __func__, id);
  // A negative id, such as a failed preload's result, is turned away before it reaches the
  // manager.
  return id < 0 ? PLAYER_BAD_VALUE : CDataSourceManager::GetInstance()->DelDataSource(id);
}

// A time of 0 means that none is given, which leaves the choice to the source's own option.
int32_t CorvaPlayer::PreloadDataSource(int32_t id, const Param* param) {
  return PreloadDataSource(id, param, 0);
}

// Preloads a source that this player already holds. One that starts at 0 and has URL type 0 is
// merely opened; any other gets an instance that is prepared in full.
int32_t CorvaPlayer::PreloadDataSource(int32_t id, const Param* param, int32_t startTime) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  log().verbose("inst[%d, id:%d]::%s.", mActiveId.load(), id, __func__);
  PlayerInstance* const record = mpInstancePool->getInstance(id);
  if (!record) {
    logMissing(id, __func__);
    return PLAYER_INVALID_OPERATION;
  }
  CDataSourceManager* const manager = mpInstancePool->getDataSourceManager();
  const sp<CDataSource> source = manager->GetDataSource(id);
  const SourceOptions options = manager->GetDataSourceHeader(id).value_or(SourceOptions());
  LogLiveType(options, id);
  // A positive argument wins over the option: 5000 against an option of 1000 gives 5000, while 0
  // or less gives 1000.
  const int32_t from = startTime > 0 ? startTime : options.int32Of(kStartTime);
  log().verbose("PreloadDataSource:(id:%d, ds:%p), startTime(%d).", id,
                static_cast<void*>(source.get()), from);
  if (from != 0 || options.int32Of("datasource_url_type") != 0)
    return preloadInstance(*record, param, from);
  if (source) source->Open(true);
  return PLAYER_OK;
}

// Runs under mApiLock, which its caller holds. The start time, buffer settings, window and preload
// mode are all given before prepareAsync, so that the prepare begins with them.
int32_t CorvaPlayer::preloadInstance(PlayerInstance& record, const Param* param,
                                     int32_t startTime) {
  log().verbose("PreloadDataSource to create CorvaPlayerInterface");
  CorvaPlayerInterface* const instance = ensureInstance(record);
  if (!instance) return PLAYER_NO_MEMORY;
  renewIfStopped(record);
  // An instance that already has its source is not given it again, so a preload may follow an
  // earlier set-up.
  if (!record.dataSourceSet) giveDataSource(record);
  log().verbose("set start time %d", startTime);
  instance->setStartTime(startTime);
  if (param) {
    Parcel items;
    ParamWriteToParcel(*param, &items);
    instance->SetParameter(KEY_PARAMETER_HAL_BUFFER_TIME, items);
  }
  instance->setVideoNativeWindow(mpNativeWindow, mpWindowFunction);
  record.preparePerformed = true;
  instance->setSourcePreloadMode(kPreloadModePrepared);
  instance->prepareAsync();
  log().trace("PreloadDataSource, id:%d,%d, instance:%p", record.id, mActiveId.load(),
              static_cast<void*>(&record));
  // Says that the prepare was asked for, not that it has ended.
  return PLAYER_OK;
}

int32_t CorvaPlayer::addHlsPreloadContext(const char* path, int64_t startMs) {
  // The extractor is reached without a player here, so the formats have to be registered first.
  streams::av_register_all();
  return HlsExtractor::addPreloadContext(path, startMs);
}

int32_t CorvaPlayer::closeHlsPreloadContext(const char* path) {
  return HlsExtractor::closePreloadContext(path);
}

int32_t CorvaPlayer::closeAllHlsPreloadContexts() { return HlsExtractor::closeAllPreloadContext(); }
