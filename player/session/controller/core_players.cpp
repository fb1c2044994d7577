// The facade and the players in it.

#include "player/session/controller/mirvo_player.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {
namespace {

// Installing and clearing both run through this one list, so a listener added here is also taken
// away again when clearCoreListeners passes nullptr.
void setCoreListeners(CorvaPlayer& core, MirvoPlayer* session) {
  core.setOnPreparedListener(session);
  core.setOnCompletionListener(session);
  core.setOnBufferingUpdateListener(session);
  core.setOnSeekCompleteListener(session);
  core.setOnErrorListener(session);
  core.setOnVideoSizeChangedListener(session);
  core.setOnInfoListener(session);
  core.setOnInfoExtendListener(session);
  core.setOnSubtitleDataListener(session);
}

}  // namespace

// A listener's setter waits for a running callback, which may wait for mLock.
bool MirvoPlayer::ensureCore(const char* operation) {
  // This lock lives only as long as the if statement, so the core is made and given its listeners
  // without mLock; the second lock below covers just the store.
  if (const std::scoped_lock lock(mLock); mCorvaPlayer) return true;
  auto core = mMakeCore();
  if (!core) {
    logTagged("MirvoPlayer::%s create corvaplayer failed", operation);
    return false;
  }
  // The listeners go in before the core is stored in mCorvaPlayer, so no operation can use a core
  // that does not report yet.
  installCoreListeners(*core);
  const std::scoped_lock lock(mLock);
  mCorvaPlayer = std::move(core);
  return true;
}

void MirvoPlayer::installCoreListeners(CorvaPlayer& core) { setCoreListeners(core, this); }

void MirvoPlayer::clearCoreListeners(CorvaPlayer& core) { setCoreListeners(core, nullptr); }

// Needs a core. An empty URL never reaches the facade, and just an id of 0 or more joins mPlayers,
// the set by which destroyPlayer and activateShown tell whether a player still exists.
int MirvoPlayer::addPlayer(const std::string& url, const SourceOptions& options) {
  const int id =
      url.empty() ? PLAYER_BAD_VALUE : mCorvaPlayer->addDataSource(url.c_str(), &options);
  if (id >= 0) mPlayers.insert(id);
  return id;
}

int MirvoPlayer::addItemPlayer(Item& item) {
  SourceOptions options;
  setCorvaPlayerHeaders(options, item);
  const bool isVipAd = item.type == kItemPreVipAd || item.type == kItemPostVipAd;
  if (!isVipAd) calculatePrepareAndLoadTimeout(&item);
  const int id = addPlayer(item.targetUrl, options);
  // The item keeps -1 for any failure while the caller gets the error itself: a result of -5 is
  // stored as -1 but returned as -5.
  item.playerid = std::max(id, -1);
  return id;
}

// False for one that is gone already, and for -1, which the facade would take for the active one.
bool MirvoPlayer::forgetPlayer(int id) {
  mDispatcher.deleteCallbacks(id);
  return mPlayers.erase(id) > 0;
}

// May be called repeatedly for one id: the first call erases it from mPlayers, and later ones then
// leave the facade alone. The tear-down and the first-picture code count on that.
void MirvoPlayer::destroyPlayer(int id) {
  if (forgetPlayer(id)) destroySource(*mCorvaPlayer, id);
}

// The facade destroys only a source that has got an instance.
void MirvoPlayer::destroySource(CorvaPlayer& core, int id) {
  if (core.destroy(id) != PLAYER_OK) core.delDataSource(id);
}

bool MirvoPlayer::activate(int id, const char* operation) {
  const int result = mCorvaPlayer->activeDataSource(id);
  if (result == PLAYER_OK) return true;
  logTagged("MirvoPlayer::%s activeDataSource(%d) failed %d", operation, id, result);
  return false;
}

// Ends a step for which another player had to be active.
void MirvoPlayer::activateShown() {
  // Without a current player the movie is taken. Its id can be -1 as well or its player gone,
  // hence the test against mPlayers.
  const int id = mCurPlayerId >= 0 ? mCurPlayerId.load() : mMovieId;
  if (mPlayers.contains(id)) activate(id, __func__);
}

int MirvoPlayer::startPlayer(int id) {
  // The volume is sent ahead of the start, so that the first sound already has it. A negative id
  // is left out because the facade would apply the value to the active player.
  if (mRender.volume && id >= 0) {
    setParameter(KEY_PARAMETER_AUDIO_VOLUME, makeParam(*mRender.volume), id);
  }
  return mCorvaPlayer->start(id);
}

// Goes in through handleEvent as if the core had sent the event, so this watch takes the same
// route as a core message.
void MirvoPlayer::watchPreparation(int id) {
  handleEvent({id, MEDIA_EVENT_INFO_EXTEND, kPrepareTimedOut});
}

int MirvoPlayer::setParameter(int key, const Param& value, int id) {
  return mCorvaPlayer ? mCorvaPlayer->setParameter(key, value, id) : PLAYER_INVALID_OPERATION;
}

std::optional<Param> MirvoPlayer::getParameter(int key) {
  Param answer;
  if (!mCorvaPlayer || mCorvaPlayer->getParameter(key, &answer) != PLAYER_OK) return std::nullopt;
  return answer;
}

std::optional<int64_t> MirvoPlayer::positionOf(int id) {
  int64_t ms = 0;
  if (!mCorvaPlayer || mCorvaPlayer->getCurrentPosition(&ms, id) != PLAYER_OK) return std::nullopt;
  return ms;
}

std::optional<BufferState> MirvoPlayer::bufferState() {
  const auto items = getParameter(kKeyBufferState);
  if (!items) return std::nullopt;
  // Braces evaluate their elements from left to right, which matters here: each getter takes the
  // next value of the answer, first two of 64 bits, then five of 32.
  return BufferState{items->getInt64(), items->getInt64(), items->getInt32(), items->getInt32(),
                     items->getInt32(), items->getInt32(), items->getInt32()};
}

void MirvoPlayer::sendAudioMute() {
  // Two reasons for silence share one switch. When a seek no longer needs it, sending again
  // restores whatever mAudioMute asks for.
  setParameter(KEY_PARAMETER_AUDIO_MUTE, makeParam(mSettings.mAudioMute || mSeek.mPausesAtPicture));
}

void MirvoPlayer::postVideoSize() {
  int32_t width = 0;
  int32_t height = 0;
  mCorvaPlayer->getVideoSize(&width, &height);
  post(MEDIA_INFO_VIDEO_SIZE, width, height);
}

// The parameter absent doubles as the output buffer, so the caller's fallback comes back unchanged
// for a negative id or when the cache writes nothing.
int64_t MirvoPlayer::cacheBytes(int id, int key, int64_t absent) {
  if (id >= 0) CorvaPlayer::getNetCacheInfo(id, key, &absent);
  return absent;
}

void MirvoPlayer::configureCache(int id, int key, int32_t value) {
  CorvaPlayer::configByPlayerId(id, key, &value);
}

}  // namespace MirvoPlayerNS
