// An item is prepared, or takes too long to be.

#include <utility>

#include "common/osal/saturated.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {
namespace {

// In microseconds: 69 s for the movie and its first slice, 5 s for others. Both serve only items
// without a limit of their own.
constexpr int kMoviePrepareLimitUs = 69'000'000;
constexpr int kOtherPrepareLimitUs = 5'000'000;

bool isFirstOf(const PlaylistItems& ads, int id) {
  return !ads.empty() && ads.front().playerid == id;
}

}  // namespace

// Announces the item to the application, then goes on to onPreparedAction. Cached movies and
// unknown ids are prepared in the background and skip the announcement and the change of state.
void MirvoPlayer::onFirstPreparedAction(const WatchReset& reset, int id) {
  logTagged("MirvoPlayer::onFirstPreparedAction, id(%d)", id);
  if (isStopped(__func__)) return;
  mCacheAdCheckEvent.cancel();
  if (const int kind = kindOf(id); kind != kItemNone && kind != kItemCachedMovie) {
    // An adjective video is prepared beside the movie, which goes on as it is.
    if (kind != kItemAdjective || mState < MIRVOPLAYER_STATE_PREPARED)
      mState = MIRVOPLAYER_STATE_PREPARED;
    post(MEDIA_INFO_PREPARED);
  }
  onPreparedAction(reset, id);
}

void MirvoPlayer::onPreparedAction(const WatchReset& reset, int id) {
  logTagged("MirvoPlayer::onPreparedAction enter id:%d", id);
  if (isStopped(__func__)) return;
  // Runs before any branch, so that adjective videos, which leave on the next line, have their
  // watch reset too.
  reset();
  if (kindOf(id) == kItemAdjective) return onAdjectivePrepared(*getPlaylistItemByID(id));
  postPrepareTime(id);
  // A seek asked for before the movie was ready is carried out here, ahead of the start. The
  // exchange puts back -1, so it happens once.
  if (id == mMovieId && mSeek.mSeekWhenPrepared >= 0) {
    mCorvaPlayer->seekTo(std::exchange(mSeek.mSeekWhenPrepared, -1));
  }
  if (waitsForApplication(id)) {
    logTagged("In MidAd first mode, do not start, id:%d/%d", id, sessionLogId());
    // startFollowingItem applies the configuration itself; this branch does not go through it and
    // has to do so here.
    applyRenderConfig(id);
  } else if (!startFollowingItem(id)) {
    // The core refused the start, so no video size is posted.
    return;
  }
  postVideoSize();
}

// A video that is not live is normally paused and kept ready. A live one takes over from the
// current player at once, unless it still has to wait for a match.
void MirvoPlayer::onAdjectivePrepared(const Item& item) {
  AdjectiveMembers& video = mAdjective;
  const int id = item.playerid;
  if (item.liveType < 1) {
    const bool isNext = !video.mAdjectiveNextUrl.empty() && id == video.mAdjectiveNextId;
    // For the follow-up video the flag from addAdjectiveNext is used up here: if it was set, the
    // video is paused like the others, and if not, nothing is done. The exchange runs only when
    // isNext is true, so other videos leave the flag alone.
    if (isNext && !std::exchange(video.mAdjectiveNextAdded, false)) return;
    mCorvaPlayer->pause(id);
    video.mSeiMatched = false;
    return;
  }
  // Information that has not been matched yet holds the video back: it stays prepared and the
  // current stream plays on.
  if (!video.mLiveSEIInfo.empty() && !video.mSeiMatched) return;
  video.mAdjectiveNextAdded = false;
  // Needs the old mCurPlayerId, so the assignment further down must not move above it.
  mCorvaPlayer->pause(mCurPlayerId);
  activate(id, __func__);
  startPlayer(id);
  // The application answers MEDIA_INFO_PREPARED with a start, which is not for the paused stream.
  mCurPlayerId = id;
  setParameter(kKeyPtsMode, makeParam(mStream.mbBrakkaTimestampMode));
  // Match and information count for one video only; left in place, they would decide about the
  // next one too.
  video.mSeiMatched = false;
  video.mLiveSEIInfo.clear();
}

bool MirvoPlayer::isFirstOfPreAds(int id) const {
  return isFirstOf(mPreADItems, id) || isFirstOf(mPreVipADItems, id);
}

void MirvoPlayer::postPrepareTime(int id) {
  const int64_t now = getNowTimeMS();
  // With a first slice, only the slice is timed and the movie behind it is not. Of the ads, only
  // the first of either list is. A start at 5,000 and a preparation done at 5,800 post 800.
  if (id == (mFirstSliceId >= 0 ? mFirstSliceId : mMovieId)) {
    const int64_t start = mStart.mMovie_prepare_start_time;
    logInfo("MirvoPlayer::onPreparedAction, mMovie_prepare_end_time = %" PRId64
            " , mMovie_prepare_start_time = %" PRId64,
            now, start);
    logInfo("MirvoPlayer::onPreparedAction, movie player prepare time = %d",
            Saturated(now - start));
    post(MEDIA_INFO_MOVIE_PREPARE_TIME, Saturated(now - start));
  } else if (isFirstOfPreAds(id)) {
    const int64_t start = mStart.mAD_prepare_start_time;
    logInfo("MirvoPlayer::onPreparedAction, mAD_prepare_end_time = %" PRId64
            " , mAD_prepare_start_time = %" PRId64,
            now, start);
    logInfo("MirvoPlayer::onPreparedAction, ad player prepare time = %d", Saturated(now - start));
    post(MEDIA_INFO_AD_PREPARE_TIME, Saturated(now - start));
  }
}

// The application starts the first item of a viewing, unless that is a first slice.
bool MirvoPlayer::waitsForApplication(int id) const {
  if (id == mMovieId && mMidAd.isPlayingMidAD) return true;  // the break's end starts it
  if (!mPreADItems.empty()) return isFirstOf(mPreADItems, id);
  if (!mPreVipADItems.empty()) return isFirstOf(mPreVipADItems, id);
  return id == mMovieId && mFirstSliceId < 0;
}

// False only when the core refuses the start. Without a surface it returns true with nothing
// started, so that the caller still posts the video size.
bool MirvoPlayer::startFollowingItem(int id) {
  sendAudioMute();
  // Read before mState is touched: a pause has to survive preparation, because startBehindItem
  // looks at mState to decide whether to stop at the first picture.
  const bool paused = mState == MIRVOPLAYER_STATE_PAUSED;
  if (!paused) mState = MIRVOPLAYER_STATE_PREPARED;
  logInfo("MirvoPlayer::onPreparedAction id:%d, mIsSurfaceSet:%d", id, mIsSurfaceSet);
  applyRenderConfig(id);
  if (!canShow(id)) return true;
  if (startBehindItem(id) != PLAYER_OK) {
    logTagged("MirvoPlayer::onPreparedAction start failed, id:%d/%d", id, sessionLogId());
    return false;
  }
  if (!paused) mState = MIRVOPLAYER_STATE_STARTED;
  return true;
}

// After a pause between two items the next one is shown, but goes no further.
int MirvoPlayer::startBehindItem(int id) {
  mStart.mPausesAtFirstPicture = mState == MIRVOPLAYER_STATE_PAUSED;
  return startPlayer(id);
}

void MirvoPlayer::onMoviePrepareTimeoutCheckAction(int id) {
  logInfo("[ZSCREENSHOT-MV]:%s enter!", __func__);
  if (isStopped(__func__)) return;
  // The id is captured, since mCurPlayerId may name another player by the time the check runs.
  mMoviePrepareTimeoutCheckEvent.start([this, id] { onMoviePrepareTimeoutCheckEvent(id); });
}

void MirvoPlayer::onPreADPrepareTimeoutCheckAction(int id) {
  if (isStopped(__func__)) return;
  mPreADPrepareTimeoutCheckEvent.start([this, id] { onPreADPrepareTimeoutCheckEvent(id); });
}

void MirvoPlayer::onPreVipADPrepareTimeoutCheckAction(int id) {
  if (isStopped(__func__)) return;
  mPreVipADPrepareTimeoutCheckEvent.start([this, id] { onPreVipADPrepareTimeoutCheckEvent(id); });
}

void MirvoPlayer::onMidADPrepareTimeoutCheckAction(int id) {
  if (isStopped(__func__)) return;
  mMidADPrepareTimeoutCheckEvent.start([this, id] { onMidADPrepareTimeoutCheckEvent(id); });
}

void MirvoPlayer::onMoviePrepareTimeoutCheckEvent(int id) {
  onPrepareTimeoutCheckEvent(mMoviePrepareTimeoutCheckEvent, "Movie", MEDIA_INFO_PREPARE_TIMEOUT,
                             id);
}

void MirvoPlayer::onPreADPrepareTimeoutCheckEvent(int id) {
  onPrepareTimeoutCheckEvent(mPreADPrepareTimeoutCheckEvent, "PreAD", MEDIA_INFO_PRE_AD_TIMEOUT,
                             id);
}

// Has a watch of its own beside that of the other pre ads, but tells the same message, so the
// application cannot tell the two apart by it.
void MirvoPlayer::onPreVipADPrepareTimeoutCheckEvent(int id) {
  onPrepareTimeoutCheckEvent(mPreVipADPrepareTimeoutCheckEvent, "PreVipAD",
                             MEDIA_INFO_PRE_AD_TIMEOUT, id);
}

void MirvoPlayer::onMidADPrepareTimeoutCheckEvent(int id) {
  onPrepareTimeoutCheckEvent(mMidADPrepareTimeoutCheckEvent, "MidAD", MEDIA_INFO_MID_AD_ERROR, id);
}

// One round of a watch. It ends quietly if the player is gone, nothing is running any more or the
// film already plays; it asks for another round while time is left; otherwise it reports the
// time-out.
void MirvoPlayer::onPrepareTimeoutCheckEvent(PrepareWatch& watch, const char* kind, int message,
                                             int id) {
  if (!mPlayers.contains(id)) return;
  const int limit = prepareLimit(id);
  logInfo(
      "MirvoPlayer::onPrepareTimeoutCheckEvent enter, type:%s, id:%d/%d, state:%d, prepareTime "
      "%d/%d",
      kind, id, sessionLogId(), mState, watch.elapsedUs(), limit);
  if (!watch.tick(limit)) {
    if (!isRunning())
      return logInfo("MirvoPlayer::onPrepareTimeoutCheckEvent state %d, exit", mState);
    const bool isFilm = id == mMovieId || id == mFirstSliceId;
    // Only a film that is current and playing proves that its preparation is over. An ad or a
    // movie prepared behind another item is watched further, even while that other item plays.
    if (!isFilm || id != mCurPlayerId || mState < MIRVOPLAYER_STATE_PLAYING) return watch.again();
    return logInfo("MirvoPlayer::onPrepareTimeoutCheckEvent playerid:%d, state %d, exit", id,
                   mState);
  }
  if (!claimOpenFailure(id)) {
    return logTagged("MVPlayerError: Has sent 11010 msg, not send this 30010 msg, id(%d)", id);
  }
  logTagged(
      "MVPlayerError: Send prepare timeout messsage. type:%s, id:%d/%d, state:%d, prepareTime "
      "%d/%d",
      kind, id, sessionLogId(), mState, watch.elapsedUs(), limit);
  // An adjective video that takes too long is not told as a time-out: the session goes back to the
  // movie, which had gone on or is started again.
  if (id != mAdjective.mAdjectiveId)
    return tellTimeout(message, kPrepareTimedOut, id, kKeyTraceAtPrepare);
  returnToMovie(id);
}

int MirvoPlayer::prepareLimit(int id) {
  // An item's own limit wins if it is above 0, in microseconds as well: 8,000,000 allows 8 s.
  if (const Item* item = getPlaylistItemByID(id); item && item->prepareTimeout > 0) {
    return item->prepareTimeout;
  }
  return id == mMovieId || id == mFirstSliceId ? kMoviePrepareLimitUs : kOtherPrepareLimitUs;
}

// Of a player's time-out and its open error only the first is told.
bool MirvoPlayer::claimOpenFailure(int id) {
  const bool told = mStart.mPrepareTimeoutSent == id;
  mStart.mPrepareTimeoutSent = told ? -1 : id;
  return !told;
}

// The code's thousands name the phase in which the download stuck.
void MirvoPlayer::tellTimeout(int message, int code, int id, int infoKey) {
  constexpr int kOffsetOfPhase[] = {0, 3900, 1900, 2900};
  const auto info = getCorvaPlayerInstanceInfo(id, infoKey);
  // Without trace information the bare code is told, with no context.
  if (!info) return tell(message, code, 0);
  logTagged("MVPlayerError: tpContext: %s", info->context.c_str());
  // Phases count from 1 and the table from 0. A value outside 1 to 4 leaves the code unchanged and
  // is only logged.
  if (info->urlType >= 1 && info->urlType <= std::ssize(kOffsetOfPhase)) {
    code += kOffsetOfPhase[info->urlType - 1];
  } else if (infoKey == kKeyTraceAtPrepare) {
    logTagged("Unknown phase code, report 30010");
  } else {
    logTagged("Unknown phase code %d, report %d", info->urlType, code);
  }
  tell(message, code, 0, info->context);
}

}  // namespace MirvoPlayerNS
