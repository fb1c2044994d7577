// The facade's life, and the commands of playback.

#include "player/corvaplayer/facade/corva_player.h"

#include "media/configcenter/manager/config_manager_center_interface.h"
#include "media/libnetcache/tools/mvplog.h"
#include "media/modules/playback/media_modules.h"
#include "media/rezav/utils/ffmpeg_glue.h"
#include "player/corvaplayer/facade/events/instance_pool.h"
#include "player/corvaplayer/facade/events/notify_handler.h"

// Runs its body once per process; threads that arrive meanwhile wait until it is done. The sink is
// static because the log library is given its address.
void CorvaPlayer::setUpProcess() {
  static constexpr ZudReportSink kSink{mvplog_is_muted, mvplog_printf, ThreadLogPlayerId};
  static std::once_flag done;
  std::call_once(done, [] {
    ZudLogSetReportSink(&kSink);
    ZudFFMpegGlobalInit(nullptr, nullptr);  // inputs are opened before any instance, too
    RegisterMediaModules();
  });
}

// When Construct fails, the half-built player is destroyed on return, so the destructor has to
// cope with missing parts.
std::unique_ptr<CorvaPlayer> CorvaPlayer::create() {
  setUpProcess();
  std::unique_ptr<CorvaPlayer> player(new CorvaPlayer);
  return player->Construct() == PLAYER_OK ? std::move(player) : nullptr;
}

// Null means that no player could be made. What setDataSource returns does not show here.
std::unique_ptr<CorvaPlayer> CorvaPlayer::create(const char* url, const SourceOptions* options) {
  std::unique_ptr<CorvaPlayer> player = create();
  if (player) player->setDataSource(url, options);
  return player;
}

std::unique_ptr<CorvaPlayer> CorvaPlayer::create(int fd, int64_t offset, int64_t length) {
  std::unique_ptr<CorvaPlayer> player = create();
  if (player) player->setDataSource(fd, offset, length);
  return player;
}

CorvaPlayer::CorvaPlayer() {
  log().trace("CorvaPlayer Release: Time(%s-%s)", __DATE__, __TIME__);
  log().trace("CorvaPlayer lib Version(version):3.6.7");
}

int32_t CorvaPlayer::Construct() {
  // The handler comes first, because the pool and the data source manager are given its bare
  // pointer.
  mpNotifyHandler = CreateObject<NotifyHandlerActive>(this);
  if (!mpNotifyHandler) return ME_NO_MEMORY;
  mpInstancePool = std::make_unique<InstancePool>(mpNotifyHandler.get());
  mpInstancePool->getDataSourceManager()->SetListener(mpInstancePool.get(), mpNotifyHandler.get());
  mpConfigManager = IConfigManagerCenter::GetConfigManager();
  // The log now holds a bare pointer to this player, which is why the destructor begins by taking
  // it back.
  mvplog_set_callback(this, [](void* self, const char* text) {
    static_cast<CorvaPlayer*>(self)->onTraceLog(text);
  });
  log().verbose("CorvaPlayer::Construct Done.");
  return PLAYER_OK;
}

// Takes things down in a fixed order: the log callback, the app's listeners, the instances, the
// handler and last the pool.
CorvaPlayer::~CorvaPlayer() {
  log().trace("~CorvaPlayer Begin.");
  mvplog_clear_callback();
  // There is no pool when Construct failed for lack of a handler.
  if (mpInstancePool) {
    {
      // The block ends before release(), so the listener lock is not held while the instances go.
      const std::scoped_lock lock(mpInstancePool->mListenerLock);
      mpListenerPrepared = nullptr;
      mpListenerCompletion = nullptr;
      mpListenerBufferingUpdate = nullptr;
      mpListenerSeekComplete = nullptr;
      mpListenerVideoSizeChanged = nullptr;
      mpListenerSubtitleData = nullptr;
      mpListenerError = nullptr;
      mpListenerInfo = nullptr;
      mpListenerInfoExtend = nullptr;
      mpListenerNotify = nullptr;
    }
    mpInstancePool->release();
    mpInstancePool->getDataSourceManager()->SetListener(mpInstancePool.get(), nullptr);
  }
  mpNotifyHandler = nullptr;  // its last events still look into the pool
  mpInstancePool = nullptr;
  ZudFFMpegGlobalDeinit();
  log().trace("~CorvaPlayer End");
}

PlayerLog CorvaPlayer::log() const { return PlayerLog::OfFacade(this, mActiveId); }

void CorvaPlayer::logMissing(int32_t id, const char* operation, Place at) const {
  log().error("Can not get player interface(id:%d %s::%d).", id, operation,
              static_cast<int>(at.line()));
}

// Reports a missing instance under the name of the calling operation. Callers hold mApiLock while
// they use the pointer, since destroy() and release() drop instances under the same lock.
CorvaPlayerInterface* CorvaPlayer::instanceOf(int32_t id, const char* operation, Place at) {
  CorvaPlayerInterface* const instance = mpInstancePool->getPlayer(id);
  if (!instance) logMissing(id, operation, at);
  return instance;
}

// Replaces -1 in the caller's variable as well, so that the caller goes on with the real id.
CorvaPlayerInterface* CorvaPlayer::instanceOrActive(int32_t& id) {
  if (id == -1) {
    id = mActiveId;
    log().verbose("destory id is -1, use mActiveId(%d).", id);
  }
  CorvaPlayerInterface* const instance = mpInstancePool->getPlayer(id);
  if (!instance) log().error("Can not get player interface(id:%d).", id);
  return instance;
}

// PLAYER_OK when nothing is left to do, PLAYER_NOT_FOUND when the instance must be prepared now.
int32_t CorvaPlayer::handlePrepareCall(int32_t id) {
  // Used without a test: the caller must have found the instance under this id, and must hold
  // mApiLock.
  PlayerInstance& record = *mpInstancePool->getInstance(id);
  // Has to come before the flags are read, since it may clear them.
  renewIfStopped(record);
  record.preparedByApp = true;
  if (id != mActiveId)
    log().trace("handlePrepareCall, id:%d,%d, instance:%p", id, mActiveId.load(),
                static_cast<void*>(&record));
  // The instance was prepared ahead of the app's call, so the app only needs to be told.
  if (record.preparedNotified) {
    mpNotifyHandler->notifyEvent({id, kEventAnnouncePrepared});
    return PLAYER_OK;
  }
  log().verbose("CorvaPlayerInterface(%d) has performed perpare, cacheevent(%d).", id,
                static_cast<int>(record.cachedEvents.size()));
  mpNotifyHandler->notifyEvent({id, kEventReplayCached});
  // A prepare has already been started, and starting it twice must be avoided.
  if (record.preparePerformed) return PLAYER_OK;
  // An instance created after the app set its window has not seen it yet, so it is handed over
  // before the prepare.
  record.instance->setVideoNativeWindow(mpNativeWindow, mpWindowFunction);
  return PLAYER_NOT_FOUND;
}

// A stop and a reset make the instance forget its source and its prepare; so must the record.
void CorvaPlayer::renewIfStopped(PlayerInstance& record) {
  // The state is tested as a bit mask; in other states the record still fits the instance and is
  // left alone.
  if (!(record.instance->state() & (INSTANCE_STOPPED | INSTANCE_IDLE))) return;
  record.prepareFlags = 0;
  record.preparedNotified = record.preparePerformed = false;
  // Otherwise handlePrepareCall would replay events of the earlier run.
  record.cachedEvents.clear();
  // Raised before the event is posted, so that the count already includes it when it is handled.
  ++record.renewalsQueued;
  mpNotifyHandler->notifyEvent({record.id, kEventRenewed});
  giveDataSource(record);
}

int32_t CorvaPlayer::prepare(int32_t id) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(id, __func__);
  if (!instance) return PLAYER_INVALID_OPERATION;
  // PLAYER_NOT_FOUND is no error here but the sign to prepare; the result then comes from the
  // instance.
  return handlePrepareCall(id) == PLAYER_OK ? PLAYER_OK : instance->prepare();
}

// Unlike prepare(), this can also start an instance that does not exist yet, as long as the pool
// has a record for its id.
int32_t CorvaPlayer::prepareAsync(int32_t id) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  PlayerInstance* const record = mpInstancePool->getInstance(id);
  // An unknown id has no record and falls through to instanceOf, which logs it. The active id
  // skips the creation.
  if (record && id != mActiveId) {
    if (!ensureInstance(*record)) {
      log().trace("%s, createPlayer failed", __func__);
      return PLAYER_NO_MEMORY;
    }
    if (!record->dataSourceSet) giveDataSource(*record);
  }
  // Looked up only now, because ensureInstance may just have created it.
  CorvaPlayerInterface* const instance = instanceOf(id, __func__);
  if (!instance) return PLAYER_INVALID_OPERATION;
  return handlePrepareCall(id) == PLAYER_OK ? PLAYER_OK : instance->prepareAsync();
}

int32_t CorvaPlayer::start(int32_t id) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(id, __func__);
  return instance ? instance->start() : PLAYER_INVALID_OPERATION;
}

int32_t CorvaPlayer::stop(int32_t id) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(id, __func__);
  return instance ? instance->stop() : PLAYER_INVALID_OPERATION;
}

int32_t CorvaPlayer::pause(int32_t id) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(id, __func__);
  return instance ? instance->pause() : PLAYER_INVALID_OPERATION;
}

// Takes no id: seeking, like looping, concerns the active instance alone.
int32_t CorvaPlayer::seekTo(int32_t msec) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  return instance ? instance->seekTo(msec) : PLAYER_INVALID_OPERATION;
}

// Leaves the pool's record as it is. The next prepare sees the instance's state and renews the
// record then.
int32_t CorvaPlayer::reset(int32_t id) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(id, __func__);
  if (!instance) return PLAYER_INVALID_OPERATION;
  log().verbose("CorvaPlayer interface reset.");
  const int32_t result = instance->reset();
  log().verbose("CorvaPlayer interface reset Done.");
  return result;
}

int32_t CorvaPlayer::setLooping(bool on) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  CorvaPlayerInterface* const instance = instanceOf(mActiveId, __func__);
  if (!instance) return PLAYER_INVALID_OPERATION;
  instance->setLooping(on);
  return PLAYER_OK;
}

// Drops the active instance without the stop and reset that destroy() makes first, and returns
// PLAYER_OK even when there was none.
int32_t CorvaPlayer::release() {
  log().verbose("inst[%d]::release instance", mActiveId.load());
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  if (PlayerInstance* const record = mpInstancePool->getInstance(mActiveId))
    record->instance = nullptr;
  mpInstancePool->delInstance(mActiveId);
  mActiveId = -1;
  log().verbose("release instance Done.");
  return PLAYER_OK;
}

int32_t CorvaPlayer::destroy(int32_t id) {
  log().trace("%s enter, instance id:[%d]", __func__, id);
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  // From here on id is the real one, also when the caller passed -1.
  CorvaPlayerInterface* const instance = instanceOrActive(id);
  if (!instance) return PLAYER_INVALID_OPERATION;
  log().trace("CorvaPlayer destroy(%d) begin stop.", id);
  instance->stop();
  log().trace("CorvaPlayer destroy(%d) begin reset.", id);
  instance->reset();
  log().trace("CorvaPlayer destroy(%d) begin release.", id);
  // The record exists, since its instance was found above under the same lock.
  mpInstancePool->getInstance(id)->instance = nullptr;
  mpInstancePool->delInstance(id);
  log().trace("CorvaPlayer destroy(%d) Done.", id);
  // Another instance may be active, and it stays so. With -1 passed in, id equals mActiveId and
  // the active id is cleared.
  if (id == mActiveId) mActiveId = -1;
  return PLAYER_OK;
}

// Reaches the instances that exist now and keeps the pair for later ones, which get it in
// handlePrepareCall.
int32_t CorvaPlayer::setVideoNativeWindow(void* window, RenderCallback function) {
  const std::scoped_lock lock(mpInstancePool->mApiLock);
  for (int32_t index = 0; index < mpInstancePool->getInstanceCount(); ++index) {
    if (CorvaPlayerInterface* const instance = mpInstancePool->getPlayerAt(index))
      instance->setVideoNativeWindow(window, function);
  }
  mpNativeWindow = window;
  mpWindowFunction = function;
  return PLAYER_OK;
}

// Also clears a callback set earlier, since null is stored in its place.
int32_t CorvaPlayer::setVideoNativeWindow(void* window) {
  return setVideoNativeWindow(window, nullptr);
}
