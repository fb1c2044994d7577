// From a playlist text to the data sources of a viewing.

#include <cmath>
#include <utility>

#include "common/osal/saturated.h"
#include "player/session/base/log_forward.h"
#include "player/session/base/session_utils.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/make_param.h"
#include "player/session/tuning/source_params.h"

namespace MirvoPlayerNS {
namespace {

// So that the count-down begins at the number that the playlist asks for.
int countDownAlignment(const PlaylistItemInfo& ad) {
  // A count-down of 0 gives the full length of the advertisement. Otherwise 15 s, a start at 3000
  // ms and a count-down of 10 give 15 - 3 - 10 = 2. The start is rounded to whole seconds, 2500 ms
  // to 3; the sum is done in 64 bits, and a negative result becomes 0.
  if (ad.countDown == 0) return ad.firstDuration();
  const int64_t align =
      int64_t{ad.firstDuration()} - std::lround(ad.startTime / 1000.0) - ad.countDown;
  logInfo("pre ad count align %" PRId64, align);
  return std::max(Saturated(align), 0);
}

}  // namespace

// Returns -1 only for a null URL or a missing core player. When a source is refused later on it
// still returns 0, and the failure shows in mState and in the posted message.
int MirvoPlayer::setDataSource(const char* url, const ParamMap& params) {
  logInfo("[REZURE]:MirvoPlayer::setDataSource enter, url (%s)", orEmpty(url));
  dumpMap(params);
  if (!url) {
    logTagged("MirvoPlayer::setDataSource get null url");
    return -1;
  }
  // mApiLock is taken before mLock; code that needs both must keep this order or risk a deadlock.
  // The core is checked again under mLock, since it may have changed between the two checks.
  const std::scoped_lock apiLock(mApiLock);
  if (!ensureCore(__func__)) return -1;
  const std::scoped_lock lock(mLock);
  if (lacksCore(__func__)) return -1;
  // The previous viewing has to go first, because sortItems appends to the lists and would mix its
  // advertisements with the new ones.
  if (mMoviePlayItem.type != kItemNone) endViewing(true);
  readSourceFlags(params);
  // Needs the flags just read, and may renew the mSettings that chooseNetcache reads next.
  const CachedAdRule rule = loadConfigsForSource(params);
  chooseNetcache(url);
  mStart.mSetDataSourceTime = getNowTimeMS();
  // A hit in the cache ends the call: nothing is parsed, and neither initDataSource nor
  // finishSetUp runs.
  mStart.mPlayFromCachedSource = takeCachedMovie(url);
  if (mStart.mPlayFromCachedSource) return 0;

  logInfo("MirvoPlayer::setDataSource not find cached source\n");
  mState = MIRVOPLAYER_STATE_INITIALIZED;
  handleUrl(url, liveFlagOf(params), false);
  initDataSource(params);
  // The init steps tell their failure through mState, so it must be read before finishSetUp goes
  // on with players that may not exist.
  if (mState == MIRVOPLAYER_STATE_ERROR) {
    logTagged("Error in initDataSource, return.");
    return 0;
  }
  finishSetUp(liveFlagOf(params), rule);
  logInfo("MirvoPlayer::setDataSource exit");
  return 0;
}

void MirvoPlayer::finishSetUp(int isLive, const CachedAdRule& rule) {
  // Both the rule and the source must agree. The movie is then preloaded behind the pre-rolls, so
  // that it can take over from a slow one.
  const bool filmIsAtHand = rule.skip != 0 && mSettings.mIsLocalSource != 0;
  if (filmIsAtHand) {
    logInfo("preload movie for cache %d", mMovieId);
    mCorvaPlayer->PreloadDataSource(mMovieId, nullptr, 0);
  }
  setParameter(kKeySourceType, makeParam(isLive));
  sendAudioMute();
  pcdnCommand("speed=1", "");
  if (!mMidAd.mMidADFirstMode) setIOSLogCB(MXCoreSoftwarePlayerLogForward);
  if (!contains(mMoviePlayItem.url, "127.0.0.1") || mMoviePlayItem.scheme == kSchemeRawMaster) {
    mSettings.mPcdnHeartbeatInterval = 0;
  }
  // Without pre-rolls the movie is next, so reporting starts now; otherwise nextDataSource starts
  // it on reaching the movie.
  if (mPreADItems.empty()) {
    logDebug("start network income notify event, Enable report buffer state: %d",
             mSettings.mEnableReportBufferState);
    startPeriodicReports();
  } else if (filmIsAtHand) {
    // A remote timeout below 1 is replaced by the default of 300,000 µs, so the check never fires
    // at once.
    mCacheAdCheckEvent.start(rule.timeoutUs < 1 ? CachedAdRule{}.timeoutUs : rule.timeoutUs,
                             [this] { onCacheAdCheckEvent(); });
  }
}

// Builds the chain in playing order: pre-rolls, VIP pre-rolls, first slice, movie. A failed
// pre-roll or movie stops the set-up, with mState already at the error.
void MirvoPlayer::initDataSource(const ParamMap& params) {
  Chain chain;
  if (!initPreADDataSources(params, chain) || !initPreVipADDataSources(params, chain)) return;
  // Taken before the first slice moves chain.lastId on. The last pre-roll is thus linked to the
  // movie, not to the slice; without pre-rolls this is null.
  Item* lastAd = getPlaylistItemByID(chain.lastId);
  if (mFirstSlicePlayItem.type != kItemNone) initFirstSliceDataSource(params, chain);
  if (!initMovieDataSource(params, chain)) return;
  // Has to wait for initMovieDataSource, which sets mMovieId.
  if (lastAd) lastAd->nextId = mMovieId;

  // With a break that goes first, the current player stays as it is, and the chain made here comes
  // after it.
  if (!mMidAd.mMidADFirstMode) mCurPlayerId = chain.firstId;
  activate(chain.firstId, __func__);
  // Comes last so that mSettings ends up with the buffer times of the item that plays first, not
  // those of the movie set before.
  if (chain.firstId != mMovieId) setLoadingBufferTime(chain.firstId, -1);
}

bool MirvoPlayer::initPreADDataSources(const ParamMap& params, Chain& chain) {
  int index = 0;
  for (Item& ad : mPreADItems) {
    // Added in 64 bits and then cut to the int range, so odd durations in a playlist cannot make
    // the total wrap.
    mAds.mPreADTotalDuration = Saturated(int64_t{mAds.mPreADTotalDuration} + ad.firstDuration());
    applyDataSourceParams(params, ad);
    // A pre-roll counts as on demand even in front of a live stream.
    ad.liveType = 0;
    const int id = addItemPlayer(ad);
    logTagged("Add pread(id:%d, dur:%d/%d): %s", id, ad.firstDuration(), mAds.mPreADTotalDuration,
              ad.targetUrl.c_str());
    // An id below 0 from addItemPlayer is dealt with in chainPreAd, which posts the error and ends
    // the set-up by returning false.
    if (!chainPreAd(ad, index++, chain)) return false;
  }
  return true;
}

bool MirvoPlayer::initPreVipADDataSources(const ParamMap& params, Chain& chain) {
  // The index starts again at 0 for this kind, while the chain goes on from the last ordinary
  // pre-roll.
  int index = 0;
  for (Item& ad : mPreVipADItems) {
    mAds.mPreVipADTotalDuration =
        Saturated(int64_t{mAds.mPreVipADTotalDuration} + ad.firstDuration());
    applyDataSourceParams(params, ad);
    const int id = addItemPlayer(ad);
    logTagged("Add PreVipAd(id:%d, dur:%d/%d): %s", id, ad.firstDuration(),
              mAds.mPreVipADTotalDuration, ad.targetUrl.c_str());
    if (!chainPreAd(ad, index++, chain)) return false;
  }
  return true;
}

// Links a pre-roll in both directions. With ids 1 and 2, the first gets prevId -1; the second gets
// prevId 1 and writes nextId 2 into the first.
bool MirvoPlayer::chainPreAd(Item& ad, int index, Chain& chain) {
  const int id = ad.playerid;
  if (id < 0) {
    logTagged("addDataSource pread failed, id:%d, return.", id);
    post(MEDIA_INFO_PRE_AD_ERROR, kSourceRefused);
    mState = MIRVOPLAYER_STATE_ERROR;
    return false;
  }
  ad.prevId = std::exchange(chain.lastId, id);
  if (Item* previous = getPlaylistItemByID(ad.prevId)) previous->nextId = id;
  // Only the item that opens the chain sets the count-down alignment, and only if it has a
  // count-down; -1 stands for none.
  if (chain.firstId < 0) {
    chain.firstId = id;
    if (ad.countDown >= 0) mAds.mCountDownAlignment = countDownAlignment(ad);
  }
  registerAdActions(ad.type, id, ad.prevId, index);
  const bool first = id == chain.firstId;
  if (ad.type == kItemPreAd) {
    // Each kind has its own watch for slow preparation, and the callback cancels the one passed in
    // here.
    registerPrepared(id, first, "mPreADPrepareTimeoutCheckEvent reset",
                     mPreADPrepareTimeoutCheckEvent);
  } else {
    registerPrepared(id, first, "PreVipADPrepareTimeoutCheckEvent reset",
                     mPreVipADPrepareTimeoutCheckEvent);
  }
  return true;
}

// The viewing goes on without a first slice that cannot be had.
void MirvoPlayer::initFirstSliceDataSource(const ParamMap& params, Chain& chain) {
  Item& slice = mFirstSlicePlayItem;
  applyDataSourceParams(params, slice);
  const int id = addItemPlayer(slice);
  logInfo("Set fisrt slice datasource mvpl(id:%d) %s ", id, slice.targetUrl.c_str());
  if (id < 0) return logTagged("addDataSource firstSlice failed, id:%d, return.", id);
  if (const int result = mCorvaPlayer->activeDataSource(id); result < 0) {
    logTagged("addDataSource firstSlice failed, ret:%d, id:%d, return.", result, id);
    // The id is cleared together with the player, so that no lookup finds the slice through a
    // player that is gone.
    return destroyPlayer(std::exchange(slice.playerid, -1));
  }
  if (chain.firstId < 0) chain.firstId = id;
  registerPrepared(id, id == chain.firstId, "mFirstSlicePrepareTimeoutCheckEvent reset",
                   mMoviePrepareTimeoutCheckEvent);
  registerMovieActions(id);
  on(id, kOnCompleted, [this, id](Para&) { onFirstSliceCompleteAction(id); });
  // chain.lastId is copied now, while it still names the last pre-roll; a few lines below it
  // becomes the slice itself.
  on(id, kOnFirstFrame,
     [this, id, oldId = chain.lastId](Para& para) { onRealVideoStartAction(id, oldId, para); });
  // registerMovieActions has just added the seek handler, which the slice must not have.
  mDispatcher.deleteCallback(id, kOnSeekComplete);
  // From here the slice can be found by its id, and the movie gets it as prevId.
  mFirstSliceId = chain.lastId = id;
  setLoadingBufferTime(id, slice.hd);
  logBufferTimes();
}

// Every failure goes through `refuse`, which posts the message, sets the error state and returns
// false. kActivationRefused is kept for PLAYER_INVALID_OPERATION with nothing in the chain before
// the movie; all else is kSourceRefused.
bool MirvoPlayer::initMovieDataSource(const ParamMap& params, Chain& chain) {
  const auto refuse = [&](int result) {
    const bool noInstance = result == PLAYER_INVALID_OPERATION && chain.lastId < 0;
    post(MEDIA_INFO_PREPARE_ERROR, noInstance ? kActivationRefused : kSourceRefused);
    mState = MIRVOPLAYER_STATE_ERROR;
    return false;
  };
  Item& movie = mMoviePlayItem;
  movie.type = kItemMovie;
  applyDataSourceParams(params, movie);
  if (!movie.subtitleLibPath.empty())
    logInfo("zplayer_subtitle_lib_path %s.", movie.subtitleLibPath.c_str());
  const int id = addItemPlayer(movie);
  logInfo("Set movie datasource mvpl(id:%d) %s ", id, movie.targetUrl.c_str());
  if (id < 0) {
    logTagged("addDataSource movie failed, id:%d, return.", id);
    return refuse(id);
  }
  // Set before the buffer times and network configs, which look the movie up by this id.
  mMovieId = id;
  // An exact start is carried out as a seek once the player is prepared; it needs both the
  // parameter and a start above 0.
  if (getMapInt(params, "exact_start") == 1 && movie.startTime > 0)
    mSeek.mSeekWhenPrepared = movie.startTime;
  movie.prevId = chain.lastId;
  if (chain.firstId < 0) chain.firstId = id;
  // After a break that goes first, the first frame of the movie follows the last mid-roll, so that
  // one is passed as the item being left, not the end of the chain.
  const bool afterBreak = mMidAd.mMidADFirstMode && !mMidADItems.empty();
  const int oldId = afterBreak ? mMidADItems.back().playerid : chain.lastId;
  registerPrepared(id, id == chain.firstId, "mMoviePrepareTimeoutCheckEvent reset",
                   mMoviePrepareTimeoutCheckEvent);
  registerMovieActions(id);
  on(id, kOnFirstFrame, [this, id, oldId](Para& para) { onRealVideoStartAction(id, oldId, para); });
  if (const int result = mCorvaPlayer->activeDataSource(id); result < 0) {
    logTagged("addDataSource movie failed, ret:%d, id:%d, return.", result, id);
    return refuse(result);
  }
  setLoadingBufferTime(id, movie.hd);
  logBufferTimes();
  applyNetworkConfigs(movie);
  return true;
}

// `watch` is captured by reference and `resetLine` as a bare pointer, so both must outlive the
// callback; pass a member and a literal. `first` is fixed at registration: a later change of the
// chain does not alter which action runs.
void MirvoPlayer::registerPrepared(int id, bool first, const char* resetLine, PrepareWatch& watch) {
  const WatchReset reset = [this, resetLine, &watch] {
    if (resetLine) logTagged("%s", resetLine);
    watch.cancel();
  };
  on(id, kOnPrepared, [this, id, first, reset](Para&) {
    first ? onFirstPreparedAction(reset, id) : onPreparedAction(reset, id);
  });
}

// All but "prepared" and the first frame, which depend on how the player became the movie.
void MirvoPlayer::registerMovieActions(int id) {
  // A film can be sought and can meet HTTP errors many times, so these two handlers are
  // persistent, unlike completion and the start of preparation.
  constexpr int kKept = MessageDispatcher::kPersistent;
  on(id, kOnCompleted, [this, id](Para&) { onAllVideoCompleteAction(id); });
  on(
      id, kOnSeekComplete, [this, id](Para&) { onSeekCompleteAction(id); }, kKept);
  on(
      id, kOnHttpError, [this, id](Para& para) { onMovieHttpErrorAction(id, para); }, kKept);
  on(id, kOnPrepareStarted, [this, id](Para&) { onMoviePrepareTimeoutCheckAction(id); });
}

// Prints mSettings as it stands, so it belongs after setLoadingBufferTime for the same item.
// delayName only changes the label of the last number.
void MirvoPlayer::logBufferTimes(const char* delayName) {
  logInfo("Set BufferTime: beforeplay:%d, playing:%d, forcePlay:%d, %s:%d",
          mSettings.mBufferTimeBeforePlay, mSettings.mBufferTimePlaying,
          mSettings.mForcePlayBufferTime, delayName, mSettings.mLiveDelayMaxValue);
}

}  // namespace MirvoPlayerNS
