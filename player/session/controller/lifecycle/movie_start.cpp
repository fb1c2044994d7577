// The first picture of the movie or of its first slice.

#include <utility>

#include "common/osal/saturated.h"
#include "media/libnetcache/tools/mv_codes.h"
#include "player/session/base/session_utils.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/tuning/config_pull.h"

namespace MirvoPlayerNS {
namespace {

constexpr int kFromCachedSource = 2;
// How far behind the first slice's end the movie is opened, so that its seek lands there.
constexpr int kOverlapAfterStartTimeMs = 1400;
constexpr int kOverlapMs = 200;

}  // namespace

// The order matters: the start is told while the first slice's id and flag are still as they were,
// then the slice is dealt with, and the players that the new picture replaces go last.
void MirvoPlayer::onRealVideoStartAction(int id, int oldId, const Para& para) {
  logTagged("MirvoPlayer::onRealVideoStartAction id:%d, oldId %d", id, oldId);
  if (isReleasing(__func__) || isStopped(__func__)) return;
  mState = MIRVOPLAYER_STATE_PLAYING;
  configureCache(id, MV_SET_PRELOAD_SIZE, -1);
  // A cached movie that the live stream itself called for goes on as the same film.
  const bool goesOn = kindOf(id) == kItemCachedMovie;
  // The kind has to be read above, while the item still counts as cached.
  if (id != mMovieId && id != mFirstSliceId) promoteCachedMovie(id);
  if (!goesOn) {
    tellVideoStart(id, oldId, para.str);
    mADCurPosUpdateEvent.cancel();
    startPositionUpdates();
  }
  if (id == mFirstSliceId) {
    // Set only after tellVideoStart has read it. Otherwise the slice's own first picture would be
    // told as MEDIA_INFO_VIDEO_START_AFTER_FIRST_SLICE, which belongs to the movie that follows.
    mStart.mFirstSliceShown = true;
    preloadMovieAfterFirstSlice();
  } else {
    dropFirstSlice();
  }
  // oldId can be the slice that dropFirstSlice has just destroyed; destroyPlayer then finds it
  // gone.
  destroyPlayer(oldId);
  // Only the players go. The lists keep their items, because tellVideoStart and
  // waitsForApplication still ask whether the viewing began with ads.
  for (const auto* ads : {&mPreADItems, &mPreVipADItems}) {
    for (const Item& ad : *ads) destroyPlayer(ad.playerid);
  }
}

void MirvoPlayer::tellVideoStart(int id, int oldId, const std::string& coreReport) {
  logInfo("REAL VIDEO START mfirstid=%d, oldid=%d", mFirstSliceId, oldId);
  const Item& item = id == mFirstSliceId ? mFirstSlicePlayItem : mMoviePlayItem;
  // True for the movie's picture after the slice has shown one. The start was timed with the slice
  // then, so the timing and cache items are left out.
  const bool continuesSlice = mFirstSliceId >= 0 && mStart.mFirstSliceShown;
  const int fromCache = playFromCache(item);
  // outlastsSoughtPicture takes a value above 0 as the sign that a picture has been shown.
  const int64_t now = mStart.mRealVideoStartTime = getNowTimeMS();
  ReportText report;
  if (!continuesSlice) {
    int requestMs = 0;
    // After ads the waiting time would include their length, so nothing is posted and the report
    // carries 0. Without ads, a source set at 1,000, prepared from 1,200 and shown at 1,900 gives
    // a delay of 900 and a request time of 700.
    if (mPreADItems.empty() && !mMidAd.mMidADFirstMode) {
      const int delay = Saturated(now - mStart.mSetDataSourceTime);
      requestMs = Saturated(now - mStart.mMovie_prepare_start_time);
      logInfo("MEDIA_INFO_RENDER_FIRST_FRAME_DELAY %d", delay);
      logInfo("MirvoPlayer::onRealVideoStartAction, cdn first frame show time = %d", requestMs);
      post(MEDIA_INFO_RENDER_FIRST_FRAME_DELAY, delay);
      post(MEDIA_INFO_FIRST_FRAME_AFTER_PREPARE, requestMs);
    }
    // A negative cache result is written as 0 in this text, while the message itself passes it on
    // unchanged.
    report.append(coreReport)
        .add("cdnUrlReqDuration=", requestMs)
        .add("isPlayFromCache=", std::max(fromCache, 0));
  }
  addVideoStartItems(report, item);
  if (mMoviePlayItem.playerid == mAdjective.mAdjectiveId) {
    logTagged(
        "MirvoPlayer::onRealVideoStartAction, need notify adjective success, mMoviePlayItem.url "
        "(%s)",
        mMoviePlayItem.url.c_str());
    // Told once: clearing the id below keeps a later picture from repeating it, and a later error
    // of this player is no longer handled as that of an adjective video.
    tell(MEDIA_INFO_ADJECTIVE_SUCCESS, 0, 0, mMoviePlayItem.targetUrl);
    mAdjective.mAdjectiveId = -1;
  }
  logTagged(
      "DDDD,MirvoPlayer::onRealVideoStartAction(%d), mExtLoadResult = %d, para.str = %s, "
      "mbEnableAASC = %d",
      id, fromCache, report.str().c_str(), mSpeed.mbEnableAASC);
  tell(continuesSlice ? MEDIA_INFO_VIDEO_START_AFTER_FIRST_SLICE : MEDIA_INFO_VIDEO_START,
       fromCache, mSpeed.mbEnableAASC, report.str());
}

// More than a reader: it takes mCacheAdIntercept back to false, so that one report carries it, and
// it may store the item's URL in mCdnUrlInfo for later calls.
void MirvoPlayer::addVideoStartItems(ReportText& report, const Item& item) {
  report.add("decodingType=", item.decodingType())
      .add("videoCode=", item.videoCode)
      .add("fileFormat=", fileFormat(item))
      .add("isRtmpe=", item.isRtmp())
      .add("cacheAdIntercept=", std::exchange(mStart.mCacheAdIntercept, false))
      .add("isEnableTargetBufferAdaptive=", mSpeed.mbEnableAASC)
      .add("initTargetBuffer=", mSpeed.mInitTargetBuffer)
      .add("maxTargetBuffer=", mSpeed.mMaxTargetBuffer)
      .add("curTargetBuffer=", mSpeed.mCurTargetBuffer)
      .add("AASC_Enabled=", mSpeed.mbEnableAASC)
      .add("VantorSession=",
           ReportText::list()
               .add("speed_control_config:", mSpeed.mSpeedControlSession)
               .add("player_engine_buffer:", configText("player_engine_buffer_session"))
               .unclosed());
  if (item.type == kItemFirstSlice || mReports.mCdnUrlInfo.empty()) {
    mReports.mCdnUrlInfo = item.url;
    report.add("URL=", item.url).addOrigin(isPeerUrl(item.url));
  } else {
    report.addOrigin(mReports.mCurIsCdn == 1);
  }
  report.add("HLSInfo=", hlsInfo()
                             .add("bad_net_no_speed_limit:", mReports.mBadNetNoSpeedLimit)
                             .add("taskNum:", mSpeed.mCurTaskNum)
                             .add("taskCfgSession:", mSpeed.mTaskCfgSession)
                             .str());
  // Leaves before begin() is dereferenced on an empty collection. Of several addresses just the
  // first is reported.
  if (mMoviePlayItem.cdnIps.empty()) return;
  const auto& [index, address] = *mMoviePlayItem.cdnIps.begin();
  logInfo("onRealVideoStartAction cdnip: %s, slice index:%d", address.c_str(), index);
  report.add("CDNIP=", address);
}

ReportText MirvoPlayer::hlsInfo() const {
  return ReportText::list()
      .add("isHls:", mMoviePlayItem.streamType == kStreamHls)
      .add("enableAdaptive:", isAdaptive())
      .add("enableStrategyCenter:", 0)
      .add("enableSwitchIp:", mSettings.mEnableSwitchIpFlag)
      .add("enableSwitchIpBufferLow:", mSettings.mEnableSwitchIpBufferLow)
      .add("abrScheme:", mSettings.mSourceAdaptiveMode);
}

// Needs both a raw master scheme and a mode other than 0; either alone counts as not adaptive.
bool MirvoPlayer::isAdaptive() const {
  return mMoviePlayItem.scheme == kSchemeRawMaster && mSettings.mSourceAdaptiveMode != 0;
}

// A cached source wins over whatever load result the item itself carries.
int MirvoPlayer::playFromCache(const Item& item) const {
  return mStart.mPlayFromCachedSource ? kFromCachedSource : item.extLoadResult;
}

// Only an unknown type is replaced, and only for a local source, which is then reported as MP4.
int MirvoPlayer::fileFormat(const Item& item) const {
  return item.streamType == kStreamUnknown && mSettings.mIsLocalSource ? kStreamMp4
                                                                       : item.streamType;
}

// The movie's start is the slice's start plus its duration plus the overlap. A slice of 10,000 ms
// from 0 gives 10,200; the same slice from 60,000 gives 71,400, as a start above 0 takes the
// larger overlap.
void MirvoPlayer::preloadMovieAfterFirstSlice() {
  // abandonFirstSlice sets this playerid to -1 but leaves mFirstSliceId, so a picture of an
  // abandoned slice can still arrive here and must not change the time-outs.
  if (mFirstSlicePlayItem.playerid != -1) setDoubleTimeouts();
  int64_t duration = 0;
  // Asked without an id, so the slice has to be the active player at this point. If no duration
  // comes back, it counts as 0.
  mCorvaPlayer->getDuration(&duration);
  const int sliceStart = mFirstSlicePlayItem.startTime;
  const int start =
      Saturated(duration + sliceStart + (sliceStart > 0 ? kOverlapAfterStartTimeMs : kOverlapMs));
  logInfo("first slice start PreLoad movie with start time %d", start);
  mCorvaPlayer->PreloadDataSource(mMovieId, nullptr, start);
}

// Also called when there was no slice: the id is then -1, which is not in mPlayers, and nothing is
// destroyed.
void MirvoPlayer::dropFirstSlice() {
  destroyPlayer(std::exchange(mFirstSliceId, -1));
  mFirstSlicePlayItem.reset();
}

// On to the movie before the slice's end. Its id stays until the movie shows a picture.
void MirvoPlayer::abandonFirstSlice() {
  mFirstSlicePlayItem.playerid = -1;
  nextDataSource(mMovieId);
  // The movie is moved to first and the slice's player goes after. When the movie shows its
  // picture, dropFirstSlice clears the remaining id, and its own destroyPlayer has nothing left to
  // do.
  destroyPlayer(mFirstSliceId);
}

void MirvoPlayer::onFirstSliceCompleteAction(int id) {
  logTagged("MirvoPlayer::onFirstSliceCompleteAction id:%d", id);
  if (isStopped(__func__)) return;
  // Collected before moving on, while the slice's player still exists; that one lasts until the
  // movie shows a picture.
  accumulateDownloadStats(id);
  nextDataSource(mMovieId);
}

}  // namespace MirvoPlayerNS
