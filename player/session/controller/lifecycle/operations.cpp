// Preparing, starting and pausing.

#include <algorithm>

#include "player/session/controller/mirvo_player.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {

int MirvoPlayer::setVideoSurface(void* surface, RenderCallback redraw) {
  logInfo("[REZURE]:MirvoPlayer::setVideoSurface %p, func %p", surface,
          reinterpret_cast<void*>(redraw));
  const OperationLock lock(*this);
  if (lacksCore(__func__)) return 0;
  // Lets canShow pass for items with a picture. Until then, start() and startFollowingItem start
  // only audio-only ones.
  mIsSurfaceSet = true;
  mCorvaPlayer->setVideoNativeWindow(surface, redraw);
  logInfo("[REZURE]:MirvoPlayer::setVideoSurface exit");
  return 0;
}

int MirvoPlayer::prepare() {
  return control(__func__, [this] {
    mCorvaPlayer->prepare(mCurPlayerId);
    return 0;
  });
}

int MirvoPlayer::prepareAsync() {
  const OperationLock lock(*this);
  if (isReleasing(__func__)) return -1;
  if (lacksCore(__func__)) return 0;
  mState = MIRVOPLAYER_STATE_PREPARING;
  return prepareAsync_nolock(-1);
}

// Takes no lock itself; prepareAsync holds the OperationLock around it. An id of -1 leaves the
// choice to the next line.
int MirvoPlayer::prepareAsync_nolock(int id) {
  logInfo("MirvoPlayer::prepareAsync_nolock enter");
  // In mid-ad-first mode the movie is meant, even though mCurPlayerId may name another player.
  const int target = id != -1 ? id : mMidAd.mMidADFirstMode ? mMovieId : mCurPlayerId.load();
  const int kind = kindOf(target);
  // A cached movie or an unknown player is prepared in the background, so it neither sets a start
  // time nor starts the speed updates.
  const bool viewerWaits = kind != kItemNone && kind != kItemCachedMovie;
  if (viewerWaits && (target == mMovieId || target == mFirstSliceId || mMidAd.mMidADFirstMode)) {
    mStart.mMovie_prepare_start_time = getNowTimeMS();
  } else if (viewerWaits && isFirstOfPreAds(target)) {
    mStart.mAD_prepare_start_time = getNowTimeMS();
  }
  // The watch starts ahead of the request, so that a core which never answers still runs into the
  // time-out.
  watchPreparation(target);
  if (mCorvaPlayer->prepareAsync(target) != PLAYER_OK) {
    logTagged("CorvaPlayer->prepareAsync failed, id:%d", id);
    post(MEDIA_INFO_PREPARE_ERROR, kPrepareRefused);
    return -1;
  }
  if (viewerWaits) {
    mNetworkSpeedUpdateEvent.start(0, [this] { onNetworkSpeedUpdateEvent(); });
    logDebug("MirvoPlayer::prepareAsync_nolock start network speed update event done");
  }
  logInfo("MirvoPlayer::prepareAsync_nolock exit");
  return 0;
}

int MirvoPlayer::start() {
  const OperationLock lock(*this);
  logTagged("MirvoPlayer::start enter, state:%d", mState);
  if (mAds.mAdInteractPending) return 0;
  if (isReleasing(__func__)) return -1;
  if (lacksCore(__func__)) return 0;
  // No picture can be shown yet, so nothing is started and the state stays as it is.
  if (!canShow(mCurPlayerId)) {
    logTagged("MirvoPlayer::start surface is not set, not do start, exit");
    return 0;
  }
  mStart.mPausesAtFirstPicture = false;
  // Has to be cleared before sendAudioMute, which reads it; otherwise the sound would stay off
  // after a pause made during a seek.
  mSeek.mPausesAtPicture = false;
  sendAudioMute();
  startPlayer(mCurPlayerId);
  // None of these three steps yields a state that a later one tests, so at most one applies: a
  // paused seek becomes a running seek, for example, and not playback.
  if (mState == MIRVOPLAYER_STATE_SEEKING_PAUSED) mState = MIRVOPLAYER_STATE_SEEKING;
  if (mState == MIRVOPLAYER_STATE_PAUSED) mState = MIRVOPLAYER_STATE_PLAYING;
  if (mState == MIRVOPLAYER_STATE_PREPARING) mState = MIRVOPLAYER_STATE_STARTED;
  // Depends on the order of the state constants. The 0 takes back the value that pauseShown set
  // for the pause.
  if (mState >= MIRVOPLAYER_STATE_PLAYING)
    setParameter(kKeyBufferFullSwitch, makeParam(int64_t{0}));
  logInfo("MirvoPlayer::start exit");
  return 0;
}

bool MirvoPlayer::canShow(int id) {
  const Item* item = getPlaylistItemByID(id);
  return mIsSurfaceSet || (item && item->audioOnly);
}

int MirvoPlayer::pause() {
  const OperationLock lock(*this);
  logInfo("MirvoPlayer::pause enter, state:%d", mState);
  if (lacksCore(__func__)) return 0;
  if (mState == MIRVOPLAYER_STATE_PAUSED || mState == MIRVOPLAYER_STATE_SEEKING_PAUSED) return 0;
  // During a seek the core is left running, muted, until the sought picture arrives, so that the
  // viewer sees the new place and not the old one. The state is paused already, and start() can
  // undo it.
  if (mState == MIRVOPLAYER_STATE_SEEKING && outlastsSoughtPicture()) {
    mState = MIRVOPLAYER_STATE_SEEKING_PAUSED;
    mSeek.mPausesAtPicture = true;
    sendAudioMute();
    return 0;
  }
  const int result = pauseShown();
  logInfo("MirvoPlayer::pause exit, state %d", mState);
  return result;
}

// Otherwise the film could end, though it is paused.
bool MirvoPlayer::outlastsSoughtPicture() {
  int64_t duration = 0;
  if (mStart.mRealVideoStartTime > 0) mCorvaPlayer->getDuration(&duration);
  const int target = std::max(mSeek.mSeekToPosition, mSeek.mCachedSeekPosition);
  return duration - target > kSoughtPictureLimitMs;
}

int MirvoPlayer::pauseShown() {
  const int result = mCorvaPlayer->pause(mCurPlayerId);
  // In other states the core is told to pause but mState stays. A pause between two items is kept
  // as MIRVOPLAYER_STATE_PAUSED, which startFollowingItem respects.
  if (mState == MIRVOPLAYER_STATE_INITIALIZED || isRunning()) {
    mState = isSeeking() ? MIRVOPLAYER_STATE_SEEKING_PAUSED : MIRVOPLAYER_STATE_PAUSED;
  }
  setParameter(kKeyBufferFullSwitch, makeParam(mSettings.mPauseBufferTime));
  return result;
}

}  // namespace MirvoPlayerNS
