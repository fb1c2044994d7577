// A break in the movie: it is set, prepared and confirmed, plays, and the movie goes on.

#include "common/osal/saturated.h"
#include "media/libnetcache/tools/mv_codes.h"
#include "player/session/base/log_forward.h"
#include "player/session/controller/ads/ad_kind.h"
#include "player/session/playlist/playlist_parser.h"

namespace MirvoPlayerNS {

// Takes a break from its playlist to the screen and back to the movie. setMidADDataSource gives
// each mid-ad a player, prepareMidAD loads the first, and playMidADConfirm asks for the start.
// Confirmation and preparation may come in either order: mMidADStartPending and
// mFirstMidADPrepared remember the earlier one, and the later one calls startBreak. Further
// mid-ads are prepared as the one before completes, and resumeMovie follows the last. In
// mMidADFirstMode the break was set before the movie, so its first item is the current one from
// the beginning.
int MirvoPlayer::setMidADDataSource(const char* url, const ParamMap& params) {
  if (!url) return 0;
  logInfo("setMidADDataSource url %s, sourceParam:\n", url);
  dumpMap(params);
  const std::scoped_lock apiLock(mApiLock);
  if (!ensureCore("setDataSource")) return -1;
  const std::scoped_lock lock(mLock);
  if (lacksCore(__func__)) return 0;
  // A break that is on screen cannot be exchanged: the call returns 0 and the old list stays.
  if (mMidAd.isPlayingMidAD && mCurPlayerId != mMovieId) {
    logTagged("setMidADDataSource while playing MidAd(%d), exit", sessionLogId());
    return 0;
  }
  if (!mMidADItems.empty()) logInfo("new MidAdDataSource, release old one");
  // Worked out before the old items are reset, and written back only once the new list has proved
  // usable. A break that replaces one in first mode keeps that mode.
  const bool first =
      mMidAd.mMidADFirstMode || (mState <= MIRVOPLAYER_STATE_STOPPING && mMovieId < 0);
  if (first) logInfo("setMidADDataSource before setDataSource");
  resetMidADItems();
  if (PlaylistParser::isPlaylistText(url))
    PlaylistParser::ParseMirvoPlayList(url, mMidADItems, false, 0);
  // Indices from here on count mid-ads only, whatever else the playlist contained. Text that is no
  // playlist leaves the list empty and ends in the error below.
  std::erase_if(mMidADItems, [](const Item& item) { return item.type != kItemMidAd; });
  if (mMidADItems.empty()) {
    logTagged("MirvoPlayer::setMidADDataSource, cannot parser mid ad url");
    // The current id may have been that of an item just dropped, so it goes back to the movie's.
    if (first) mCurPlayerId = mMovieId;
    return -1;
  }
  mMidAd.mMidADFirstMode = first;
  addMidAds(params);
  if (first) {
    mCurPlayerId = mMidADItems.front().playerid;
    setIOSLogCB(MXCoreSoftwarePlayerLogForward);
  }
  logInfo("MirvoPlayer::setMidADDataSource exit");
  return 0;
}

void MirvoPlayer::addMidAds(const ParamMap& params) {
  // Starts from zero because the whole list is new. Items of 15 and 30 seconds bring it to 15,
  // then 45; countDownAd takes them off again as they start.
  int& total = mAds.mMidADTotalDuration = 0;
  for (int index = 0; index < std::ssize(mMidADItems); ++index) {
    Item& ad = mMidADItems[index];
    applyDataSourceParams(params, ad);
    total = Saturated(int64_t{total} + ad.firstDuration());
    ad.renderUseNewMetal = mMoviePlayItem.renderUseNewMetal;
    ad.hdrVersion = mMoviePlayItem.hdrVersion;
    const int id = addItemPlayer(ad);
    logInfo("Set midad datasource (%d:%s) (%d/%d s), item index (%d)", id, ad.targetUrl.c_str(),
            ad.firstDuration(), total, index);
    // A player id exists only after addItemPlayer, so the link forward is made one round later,
    // from the successor. With movie 1 and mid-ads 4 and 5, item 4 gets 1 and 5 as neighbours,
    // item 5 gets 4 and 1.
    ad.prevId = index > 0 ? mMidADItems[index - 1].playerid : mMovieId;
    ad.nextId = mMovieId;
    if (index > 0) mMidADItems[index - 1].nextId = ad.playerid;
    // The first one passes -1 instead of its predecessor, which is the movie: destroyEarlierAds
    // destroys `oldId`, and the movie's player is needed after the break.
    registerAdActions(kItemMidAd, id, index > 0 ? ad.prevId : -1, index);
  }
  // It loads beside the movie, which must not starve.
  configureCache(mMidADItems.front().playerid, MV_SET_LIMIT_SPEED, mSettings.mMidAdSpeedLimit);
}

// Mid-ads that only stood in the movie's playlist have no players.
bool MirvoPlayer::hasMidAdBreak() const {
  return !mMidADItems.empty() && mMidADItems.front().playerid >= 0;
}

// Loads the first mid-ad only. It may run before or after playMidADConfirm, and does not itself
// put anything on screen.
int MirvoPlayer::prepareMidAD() {
  return control(__func__, [this] {
    if (!hasMidAdBreak()) {
      logTagged("MirvoPlayer::prepareMidAD no mid ad datasource set yet");
      return -1;
    }
    const int id = mMidADItems.front().playerid;
    setLoadingBufferTime(id, -1);
    mCorvaPlayer->prepareAsync(id);
    watchPreparation(id);
    return 0;
  });
}

int MirvoPlayer::playMidADConfirm(int videoTime, int adTime) {
  logInfo("MirvoPlayer::playMidADConfirm videoTime(%d), adTime(%d)", videoTime, adTime);
  return control(__func__, [this, adTime] {
    // A repeated confirmation during the break changes nothing and counts as success.
    if (mMidAd.isPlayingMidAD) return 0;
    if (!hasMidAdBreak()) {
      logTagged("MVPlayerERROR: MidAD datasource not set yet, report error");
      tell(MEDIA_INFO_MID_AD_DATA_ERROR, kSourceRefused, 0);
      return -1;
    }
    // Kept on the item because startBreak, which seeks to it, may run much later, from
    // onMidADPreparedAction.
    mMidADItems.front().startTime = adTime;
    if (mMidAd.mFirstMidADPrepared) return startBreak();
    logTagged("First mid ad not prepared, start wait until prepared");
    post(MEDIA_INFO_MID_AD_LOADING);
    mMidAd.mMidADStartPending = true;
    return 0;
  });
}

// When the first mid-ad does not start, the break is dropped and the movie plays on.
int MirvoPlayer::startBreak() {
  const Item& ad = mMidADItems.front();
  const int id = ad.playerid;
  // The break may start over the movie, or over its own first item when that is already current in
  // first mode. With another item on screen, such as a pre-ad, it is dropped.
  if (mCurPlayerId != mMovieId && mCurPlayerId != id) {
    logTagged("MidAD start failed, item %d is on screen", sessionLogId());
    resetMidADItems();
    return -1;
  }
  // First, or one more of its pictures would come between the advertisement's.
  mCorvaPlayer->pause(mMovieId);
  int result = mCorvaPlayer->activeDataSource(id);
  if (result != PLAYER_OK) {
    logTagged("activeDataSource(%d) failed %d", id, result);
  } else {
    // The seek comes before the start, so that playback begins at the requested place; 0 or less
    // means the beginning.
    if (ad.startTime > 0) {
      logInfo("MirvoPlayer::onMidADPreparedAction seek starttime = %d", ad.startTime);
      mCorvaPlayer->seekTo(ad.startTime);
    }
    applyRenderConfig(id);
    result = startBehindItem(id);
  }
  if (mMidAd.mMidADFirstMode) mState = MIRVOPLAYER_STATE_STARTED;
  if (result != PLAYER_OK) {
    logTagged("MidAD start failed");
    // Back to the movie, which was paused above. It is started again unless the session is paused.
    // In first mode the state has just become STARTED, so there the movie does start.
    mCurPlayerId = mMovieId;
    if (mState != MIRVOPLAYER_STATE_PAUSED) startPlayer(mMovieId);
    activateShown();
    // Comes last, since `ad` refers into the list that is emptied here.
    resetMidADItems();
    return result;
  }
  // Loading is ended for the movie, because it was the movie's loading that the break now covers.
  if (mLoading.mIsLoading) buffering_end(mMovieId);
  mMidAd.isPlayingMidAD = true;
  mCurPlayerId = id;
  postVideoSize();
  logInfo("MidAD start complete");
  return 0;
}

void MirvoPlayer::onMidADPreparedAction(int id, int index) {
  logInfo("MirvoPlayer::onMidADPreparedAction enter, index (%d), playerid (%d)", index, id);
  // A break that comes first may be prepared before the movie is set.
  if (!mMidAd.mMidADFirstMode && isStopped(__func__)) return;
  mMidADPrepareTimeoutCheckEvent.cancel();
  // Later mid-ads need no confirmation, as the break is already running, and go on screen as soon
  // as they are prepared.
  if (index > 0) {
    showPreparedAd(id, __func__);
    if (!mStart.mPausesAtFirstPicture) mState = MIRVOPLAYER_STATE_STARTED;
    return;
  }
  mMidAd.mFirstMidADPrepared = true;
  logInfo("MirvoPlayer::onMidADPreparedAction first mid ad prepared");
  // Without a confirmation the first mid-ad just stays prepared, and playMidADConfirm starts it
  // from there.
  if (!mMidAd.mMidADStartPending) return;
  logInfo("MirvoPlayer::onMidADPreparedAction first mid ad need to start");
  if (startBreak() == 0) logInfo("MirvoPlayer::onMidADPreparedAction first mid ad start complete");
}

// Shared with the post-ads. The player is made active before it is started, and `id` becomes the
// current item at the end.
void MirvoPlayer::showPreparedAd(int id, const char* action) {
  activate(id, action);
  sendAudioMute();
  postVideoSize();
  startBehindItem(id);
  mCurPlayerId = id;
}

void MirvoPlayer::onMidADStartAction(const AdStart& start, const Para&) {
  logInfo("MirvoPlayer::onMidADStartAction id:%d, index %d", start.id, start.index);
  if (isStopped(__func__)) return;
  const std::string report = adStatistics("videoCodec=", mMidADItems[start.index]);
  logInfo("onMidADStartAction, id:%d, str:%s", start.id, report.c_str());
  tell(start.code, start.index, 0, report);
  activate(start.id, __func__);
  // Each mid-ad preloads its successor when its own first frame appears, to shorten the gap
  // between them.
  if (start.index + 1 < std::ssize(mMidADItems)) {
    const Item& next = mMidADItems[start.index + 1];
    logInfo("MirvoPlayer::onMidADStartAction preload next video %d, current id %d", next.playerid,
            start.id);
    preloadAd(next);
  } else if (mMidAd.mMidADFirstMode) {
    logInfo("MirvoPlayer::onMidADStartAction preload movie %d, current id %d", mMovieId, start.id);
    // In first mode the movie has not played yet, so the last mid-ad loads it. Otherwise it is
    // only paused and needs no preload.
    mCorvaPlayer->PreloadDataSource(mMovieId, nullptr);
  }
  if (start.index == 0) {
    mAds.mCountDownAlignment = 0;
    // Lifts the limit set in addMidAds: the movie is paused now and no longer competes for the
    // bandwidth.
    configureCache(start.id, MV_SET_LIMIT_SPEED, kMidAdFullSpeed);
  }
  countDownAd(adKind(kItemMidAd), start);
  destroyEarlierAds(adKind(kItemMidAd), start);
}

void MirvoPlayer::onMidADCompleteAction(int id, int index) {
  logInfo("MirvoPlayer::onMidADCompleteAction enter, id:%d, index (%d)", id, index);
  if (isStopped(__func__)) return;
  postAdEnd(adKind(kItemMidAd), id, index);
  // A successor without a player ends the break early. With two mid-ads, index 0 leads to item 1
  // and index 1 to the movie.
  if (index + 1 < std::ssize(mMidADItems) && mMidADItems[index + 1].playerid >= 0) {
    const int next = mMidADItems[index + 1].playerid;
    activate(next, __func__);
    return prepareNextItem(next);
  }
  logInfo("last mid ad(%d), start movie(%d)", id, mMovieId);
  // resumeMovie expects the movie to be the active player already.
  activate(mMovieId, __func__);
  resumeMovie();
}

// The movie is the active player.
void MirvoPlayer::resumeMovie() {
  applyRenderConfig(mMovieId);
  startPlayer(mMovieId);
  postVideoSize();
  post(MEDIA_INFO_VIDEO_START);
  mState = MIRVOPLAYER_STATE_PLAYING;
  mCurPlayerId = mMovieId;
  // Emptied only after mCurPlayerId names the movie, so that the current id does not point to an
  // item that is gone.
  resetMidADItems();
  mSettings.mAudioMute = false;
  // A mid-ad that failed has ended them.
  startPositionUpdates();
  startPeriodicReports();
}

}  // namespace MirvoPlayerNS
