// One seek runs at a time; of those asked for meanwhile the last follows. One message ends them.

#include <utility>

#include "common/osal/clock_time.h"
#include "media/libnetcache/tools/mv_codes.h"
#include "player/session/controller/mirvo_player.h"

namespace MirvoPlayerNS {

int MirvoPlayer::seekTo(int target) {
  const OperationLock lock(*this);
  logTagged("[accurate]:MirvoPlayer::seekTo %d, state:%d", target, mState);
  if (lacksCore(__func__) || isReleasing(__func__) || isStopped(__func__)) return 0;
  mSeek.statistics.mSeekStartTime = SteadyMs();
  if (target < 0) tell(MEDIA_INFO_SEEK_ERROR, kNegativeSeek, 0);
  if (mSwitch.mSwitchState != kSwitchNone) {
    mSwitch.mSwitchSeekPosition = target;
    return 0;
  }
  if (isSeeking() && (target == mSeek.mSeekToPosition || target == mSeek.mCachedSeekPosition)) {
    logTagged("duplicate seek, target:%d, mSeekToPosition:%d, mCachedSeekPosition:%d, exit!",
              target, mSeek.mSeekToPosition, mSeek.mCachedSeekPosition);
    // The viewer has come back to the target that is being sought.
    if (target == mSeek.mSeekToPosition) mSeek.mCachedSeekPosition = -1;
    return 0;
  }
  if (mCurPlayerId == mMovieId && hasMidAdBreak()) {
    configureCache(mMidADItems.front().playerid, MV_SET_LIMIT_SPEED, kMidAdFullSpeed);
  }
  logTagged("[accurate]:isSeeking %s", boolText(isSeeking()));
  if (isSeeking()) {
    logInfo("cache seek position");
    if (mSettings.mEnableSeekCache) mSeek.mCachedSeekPosition = target;
  } else if (mFirstSliceId >= 0 && mCurPlayerId == mFirstSliceId) {
    seekToMovieFromFirstSlice(target);
  } else if (mSeek.mSeekWhenPrepared >= 0) {
    mSeek.mSeekWhenPrepared = std::max(target, 0);
  } else {
    logInfo("MirvoPlayer::seekTo %d, doSeek", target);
    beginSeek(target);
  }
  logTagged("MirvoPlayer::seekTo exit, state:%d", mState);
  return 0;
}

void MirvoPlayer::setSeekState(int state) {
  logInfo("setSeekState: %d", state);
  mSeek.mSeekState = state;
}

void MirvoPlayer::beginSeek(int target) {
  mState = MIRVOPLAYER_STATE_SEEKING;
  if (!mLoading.mIsLoading) restartLoadingCheck(mCurPlayerId);
  issueSeek(target);
}

void MirvoPlayer::issueSeek(int target) {
  mSeek.mSeekToPosition = target;
  setSeekState(kSeekIssued);
  mLoading.mLoadingTime = 0;
  mSeek.statistics.mSeekCompleteTime = 0;
  mSeek.statistics.mSeekStartTime = SteadyMs();
  logInfo("TEST: seek start time %" PRId64, mSeek.statistics.mSeekStartTime);
  mCorvaPlayer->seekTo(target);
}

void MirvoPlayer::onSeekComplete(CorvaPlayer*, int32_t id) {
  const std::scoped_lock lock(mLock);
  logInfo(
      "[ZSCREENSHOT-MV]:MirvoPlayer::onSeekComplete id %d, no nothing currently for movieId(%d)",
      id, mMovieId);
  if (!hears(id, __func__)) return;
  const bool ofSwitch = id == mSwitchPlayItem.playerid && mSwitch.mSwitchState > kSwitchPreparing;
  if (ofSwitch || id == mSnapshotId) return handleEvent({id, kOnSeekComplete});
  if (checkCacheSeek() || mSeek.mSeekState != kSeekIssued) return;
  if (isSeeking() && !mSeek.mPausesAtPicture && mSeek.statistics.seekInBuffer == 1 &&
      mSeek.statistics.awaitsData != 1) {
    logInfo("send seek complete msg when seek in buffer.");
    return handleEvent({id, kOnSeekComplete});
  }
  setSeekState(kSeekAwaitsData);
  mSeek.statistics.mSeekCompleteTime = SteadyMs();
  logInfo("MirvoPlayer::onSeekComplete mSeekState change: %d to %d", kSeekIssued, kSeekAwaitsData);
}

bool MirvoPlayer::checkCacheSeek() {
  logInfo(
      "MirvoPlayer::checkCacheSeek, cacheSeekPosition:%d, state:%d, seek state:%d, loading "
      "time:%" PRId64 ", seekCompleteTime:%" PRId64,
      mSeek.mCachedSeekPosition, mState, mSeek.mSeekState, mLoading.mLoadingTime,
      mSeek.statistics.mSeekCompleteTime);
  if (mSeek.mCachedSeekPosition < 0) return false;
  logInfo("use cached seek position %d", mSeek.mCachedSeekPosition);
  issueSeek(std::exchange(mSeek.mCachedSeekPosition, -1));
  return true;
}

void MirvoPlayer::onSeekCompleteAction(int id) {
  logTagged("MirvoPlayer::onSeekCompleteAction enter, id(%d)", id);
  if (isStopped(__func__)) return;
  logInfo("MirvoPlayer::onSeekCompleteAction accurate seek, id(%d), curid(%d)", id, mMovieId);
  if (checkCacheSeek()) return;
  // The picture of the seek before may come late.
  if (mSeek.mPausesAtPicture && mSeek.mSeekState == kSeekIssued) return;
  setSeekState(kSeekNone);
  mSeek.mSeekToPosition = -1;
  if (mState == MIRVOPLAYER_STATE_SEEKING_PAUSED) mState = MIRVOPLAYER_STATE_PAUSED;
  if (mState == MIRVOPLAYER_STATE_SEEKING) mState = MIRVOPLAYER_STATE_PLAYING;
  if (std::exchange(mSeek.mPausesAtPicture, false)) pauseShown();
  post(MEDIA_SEEK_COMPLETE, -1, -1, takeSeekStatistics(""));
  logInfo("sending seek complete msg done.");
}

std::string MirvoPlayer::takeSeekStatistics(const char* logPrefix) {
  const SeekStatistics seek = std::exchange(mSeek.statistics, {});
  const int64_t now = SteadyMs();
  const int64_t total = seek.mSeekStartTime > 0 ? now - seek.mSeekStartTime : 0;
  ReportText report;
  report.add("seekInBuffer=", seek.seekInBuffer)
      .add("indexBeforeSeek=", seek.indexBeforeSeek)
      .add("indexAfterSeek=", seek.indexAfterSeek)
      .add("responseTime=", seek.responseTime)
      .add("seekInFFMpegTime=", seek.seekInFFMpegTime)
      .add("firstPacketTime=", seek.firstPacketTime)
      .add("waitBufferTime=", seek.mSeekCompleteTime < 1 ? -1 : now - seek.mSeekCompleteTime)
      .add("seekTotalTimeFromKernel=", total);
  logInfo("%ssending MEDIA_SEEK_COMPLETE, info:%s, total_time: %" PRId64, logPrefix,
          report.str().c_str(), total);
  return report.str();
}

// A player that is still preparing refuses a seek, so it is made when the movie is prepared.
void MirvoPlayer::seekToMovieFromFirstSlice(int target) {
  logInfo("MirvoPlayer::seekTo %d, change to movie", target);
  on(mMovieId, kOnFirstFrame, [this, id = mMovieId, sliceId = mFirstSliceId](Para& para) {
    onSeekVideoStartAction(id, sliceId, para);
  });
  mCorvaPlayer->pause(mFirstSliceId);
  mSeek.mSeekWhenPrepared = std::max(target, 0);
  abandonFirstSlice();
}

void MirvoPlayer::onSeekVideoStartAction(int id, int firstSliceId, const Para& para) {
  logTagged("MirvoPlayer::onSeekVideoStartAction id:%d, oldId %d", id, firstSliceId);
  if (isStopped(__func__)) return;
  setDoubleTimeouts();
  post(MEDIA_SEEK_COMPLETE);
  // The application has not heard of any start yet.
  if (!mStart.mFirstSliceShown) return onRealVideoStartAction(id, firstSliceId, para);
  mState = MIRVOPLAYER_STATE_PLAYING;
  configureCache(id, MV_SET_PRELOAD_SIZE, -1);
  dropFirstSlice();
  const int fromCache = playFromCache(mMoviePlayItem);
  ReportText report;
  report.add("decodingType=", mMoviePlayItem.decodingType())
      .add("videoCode=", mMoviePlayItem.videoCode)
      .add("isPlayFromCache=", std::max(fromCache, 0))
      .add("fileFormat=", mMoviePlayItem.streamType)
      .add("isRtmpe=", mMoviePlayItem.isRtmp())
      .addOrigin(mReports.mCurIsCdn == 1);
  tell(MEDIA_INFO_VIDEO_START_AFTER_FIRST_SLICE, fromCache, mSpeed.mbEnableAASC, report.str());
  logInfo("seek video start send complete !");
}

}  // namespace MirvoPlayerNS
