// A second player opens the other quality and waits a few seconds ahead of the movie. When the
// movie gets there, the two swap.

#include "common/osal/saturated.h"
#include "player/session/base/session_utils.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {
namespace {

constexpr int64_t kCheckPeriodUs = 55'000;
constexpr int kMaxChecks = 181;
constexpr int64_t kMaxLeadMs = 10'000;
constexpr int64_t kPreparedLeadMs = 5000;
constexpr int kSwapEarlyMs = 100;
constexpr int kMostRepeatedMs = 1000;
constexpr const char* kFailureText = "isSuccess=0;errorCode=-1";

// These two are part of the player's state, not of the window's.
bool isPanoramaMode(int renderMode) { return renderMode == 101 || renderMode == 5; }

}  // namespace

int MirvoPlayer::switchDataSource(const char* url, const ParamMap& params) {
  logTagged("MirvoPlayer::switchDataSource enter, url %s", orEmpty(url));
  const OperationLock lock(*this);
  if (lacksCore(__func__)) return 0;
  dumpMap(params);
  if (!beginSwitch(orEmpty(url), params)) {
    dropSwitchTarget();
    post(MEDIA_INFO_SWITCH_FAILED, -1, -1, kFailureText);
    return -1;
  }
  logInfo("MirvoPlayer::switchDataSource exit");
  return 0;
}

bool MirvoPlayer::beginSwitch(const char* url, const ParamMap& params) {
  mReports.mAbrStreamType = -1;
  mSettings.mIsLocalSource = std::max(getMapInt(params, "zplayer_is_local_source"), 0);
  if (mMovieId < 0) return false;
  if (mFirstSliceId >= 0 && mCurPlayerId == mFirstSliceId) {
    logTagged("MirvoPlayer::do not support switchDataSource on first slice");
    return false;
  }
  if (mSettings.mIsLocalSource == 0) pullConfigs(params);
  chooseNetcache(url);
  // A seek that waited for the switch before now waits for this one.
  const int waitingSeek = mSwitch.mSwitchSeekPosition;
  if (const int oldId = mSwitchPlayItem.playerid; oldId >= 0) {
    logTagged("Old switch(%d/%d) not complete, release it", oldId, mMovieId);
    accumulateDownloadStats(oldId);
    dropSwitchTarget();
  }
  mSwitch.mSwitchSeekPosition = waitingSeek;
  if (!readSwitchTarget(url)) return false;
  setParameter(kKeyBufferFullSwitch, makeParam(mSettings.mSwitchBufferTime));
  applyDataSourceParams(params, mSwitchPlayItem);
  if (const int id = addItemPlayer(mSwitchPlayItem); id < 0) {
    logTagged("MirvoPlayer::switchDataSource addDataSource failed ret:%d", id);
    return false;
  }
  return prepareSwitchTarget(chooseSwitchOffset(getMapInt(params, "SwitchTargetPosition")));
}

bool MirvoPlayer::readSwitchTarget(const char* url) {
  const Item& movie = mMoviePlayItem;
  Item& target = mSwitchPlayItem;
  if (PlaylistParser::isPlaylistText(url)) {
    PlaylistItems items;
    if (PlaylistParser::ParseMirvoPlayList(url, items, false, movie.liveType) != 1 ||
        items.front().type != kItemMovie) {
      logTagged("MirvoPlayer::switchDataSource parse url failed");
      return false;
    }
    target = std::move(items.front());
  } else {
    logDebug("MirvoPlayer::switchDataSource not MirvoPlayList");
    PlaylistParser::nextItemSerial();
    PlaylistParser::describeUrl(PlaylistParser::withoutDisableNetcache(url), target);
    target.targetUrl = PlaylistParser::EncodeMvsScheme(target.url, false, target.scheme,
                                                       target.streamType, movie.liveType);
  }
  target.type = kItemSwitchTarget;
  target.liveType = movie.liveType;
  target.accurateSeek = movie.accurateSeek;
  target.looping = movie.looping;
  target.prevId = movie.prevId;
  target.nextId = movie.nextId;
  return !target.url.empty();
}

// Before its first picture the movie stands where it will begin.
std::optional<int64_t> MirvoPlayer::moviePosition() {
  if (mStart.mRealVideoStartTime == 0) return mMoviePlayItem.startTime;
  return positionOf(mMovieId);
}

int MirvoPlayer::chooseSwitchOffset(int wanted) {
  const int64_t position = moviePosition().value_or(0);
  int offset = Saturated(position + kMaxLeadMs);
  if (wanted > 0 && wanted > position && wanted <= offset) {
    logInfo("[accurate]:get switchTargetPosition:%d", wanted);
    offset = wanted;
  }
  logTagged("[accurate]:switchDataSource ID(%d to %d) curpos %" PRId64 ", timeout pos %d", mMovieId,
            mSwitchPlayItem.playerid, position, offset);
  return offset;
}

bool MirvoPlayer::prepareSwitchTarget(int offset) {
  const Item& target = mSwitchPlayItem;
  const int id = target.playerid;
  // It needs an instance before it can take settings.
  activate(id, "switchDataSource");
  activateShown();
  on(id, kOnPrepared, [this, id, offset](Para&) { onSwitchPreparedAction(id, offset); });
  on(
      id, kOnSwitchCheck, [this, id, offset](Para&) { onSwitchCheckAction(id, offset); },
      MessageDispatcher::kPersistent);
  on(id, kOnHttpError, [this](Para&) { failSwitch(true); });
  setLoadingBufferTime(id, target.hd);
  logBufferTimes("liveMaxDelayValue");
  applyNetworkConfigs(target);
  if (const int result = mCorvaPlayer->prepareAsync(id); result != PLAYER_OK) {
    logTagged("MirvoPlayer::switchDataSource prepareAsync failed(%d) delete", result);
    return false;
  }
  if (target.liveType > 0) {
    logInfo("MirvoPlayer::switchDataSource, mbBrakkaTimestampMode (%d)",
            mStream.mbBrakkaTimestampMode);
    setParameter(kKeyPtsMode, makeParam(mStream.mbBrakkaTimestampMode), id);
  }
  mSwitch.mSwitchState = kSwitchPreparing;
  mSwitchCheckEvent.start(kCheckPeriodUs, [this] { onSwitchCheckEvent(); });
  return true;
}

int MirvoPlayer::cancelSwitchDataSource() {
  const OperationLock lock(*this);
  logTagged("cancelSwitchDataSource enter, mSwitchState %d, switchId %d", mSwitch.mSwitchState,
            mSwitchPlayItem.playerid);
  if (!lacksCore(__func__) && mSwitch.mSwitchState != kSwitchNone) failSwitch(false);
  return 0;
}

void MirvoPlayer::dropSwitchTarget() {
  const int id = mSwitchPlayItem.playerid;
  activateShown();
  destroyPlayer(id);
  resetSwitch(id);
}

// The movie plays on, and makes the seek that waited for the switch.
void MirvoPlayer::failSwitch(bool tellFailure) {
  const int waitingSeek = mSwitch.mSwitchSeekPosition;
  dropSwitchTarget();
  if (tellFailure) post(MEDIA_INFO_SWITCH_FAILED, -1, -1, kFailureText);
  if (waitingSeek != -1 && isRunning() && mCurPlayerId == mMovieId) beginSeek(waitingSeek);
}

void MirvoPlayer::onSwitchPreparedAction(int switchId, int offset) {
  logTagged("MirvoPlayer::onSwitchPreparedAction switch id %d, timeout_offset %d", switchId,
            offset);
  if (switchId != mSwitchPlayItem.playerid)
    return logInfo("Old switchDataSource(%d) has been released", switchId);
  mSwitch.mSwitchState = kSwitchPrepared;
  if (mSwitchPlayItem.liveType == 0) seekSwitchTarget(switchId, offset);
  logTagged("MirvoPlayer::onSwitchPreparedAction seekTo target position %d",
            mSwitch.mSwitchTargetOffset);
  logInfo("MirvoPlayer::onSwitchPreparedAction switchDataSource finish");
}

void MirvoPlayer::seekSwitchTarget(int switchId, int offset) {
  if (const auto position = moviePosition();
      position && mSettings.mVideoType != kVideoInteractive) {
    offset = std::min(offset, Saturated(*position + kPreparedLeadMs));
  }
  on(switchId, kOnSeekComplete,
     [this, switchId](Para&) { onSwitchSeekCompleteAction(switchId, false); });
  on(switchId, kOnSeekFeedback,
     [this, switchId](Para& para) { onSeekFeedbackAction(switchId, para); });
  if (!activate(switchId, "onSwitchPreparedAction")) return;
  if (mSwitchPlayItem.looping) mCorvaPlayer->setLooping(true);
  if (isPanoramaMode(mRender.renderMode))
    setParameter(kKeyRenderMode, makeParam(mRender.renderMode, mRender.vrType));
  mSwitch.mSwitchTargetOffset = offset;
  mCorvaPlayer->seekTo(offset);
  activateShown();
  mSwitch.mSwitchState = kSwitchSeeking;
}

// A key frame is quick to begin at. But where they lie far apart, the movie may have left the
// target's behind, and the viewer would see seconds of it again.
bool MirvoPlayer::hasLandedTooEarly() {
  return mSwitch.mSwitchState == kSwitchReady && mSwitch.hasLanded && !mSwitch.seeksAccurately &&
         mSwitchPlayItem.liveType == 0 && mSwitch.mSwitchSeekPosition == -1 &&
         positionOf(mMovieId).value_or(0) - mSwitch.mSwitchSeekFeedback > kMostRepeatedMs;
}

void MirvoPlayer::seekSwitchTargetAccurately(int switchId) {
  mSwitch.seeksAccurately = true;
  setParameter(KEY_PARAMETER_ACCURATE_SEEK, makeParam(1), switchId);
  seekSwitchTarget(switchId, Saturated(positionOf(mMovieId).value_or(0) + kMaxLeadMs));
}

void MirvoPlayer::onSeekFeedbackAction(int switchId, const Para& para) {
  if (switchId != mSwitchPlayItem.playerid) {
    return logInfo("old switchDataSource(%d) has been released %d", switchId,
                   mSwitchPlayItem.playerid);
  }
  mSwitch.mSwitchSeekFeedback = para.ext1;
  mSwitch.hasLanded = true;
  logInfo("MirvoPlayer::onSeekFeedbackAction switchId %d, position after seek %d", switchId,
          para.ext1);
}

void MirvoPlayer::onSwitchCheckEvent() {
  logVerbose("MirvoPlayer::onSwitchCheckEvent id(%d), msg(%d) enter", mSwitchPlayItem.playerid,
             kOnSwitchCheck);
  handleEvent({mSwitchPlayItem.playerid, kOnSwitchCheck, -1, -1});
}

void MirvoPlayer::onSwitchCheckAction(int switchId, int timeoutPos) {
  if (mSwitch.mSwitchState == kSwitchNone || switchId != mSwitchPlayItem.playerid) {
    return logInfo("MirvoPlayer::onSwitchCheckAction state changed, switchId(%d/%d), return.",
                   switchId, mSwitchPlayItem.playerid);
  }
  const bool viewerSeeks =
      mSwitch.mSwitchSeekPosition != -1 && mState == MIRVOPLAYER_STATE_PLAYING &&
      mCurPlayerId == mMovieId &&
      (mSwitch.mSwitchState == kSwitchSeeking || mSwitch.mSwitchState == kSwitchReady);
  bool failed = false;
  if (viewerSeeks) {
    failed = !seekSwitchTargetForViewer(switchId);
  } else if (hasLandedTooEarly()) {
    seekSwitchTargetAccurately(switchId);
  } else if (isSwapDue(switchId, timeoutPos)) {
    if (doSwitchDataSource(mMovieId, switchId) == 0) return resetSwitch(switchId);
    failed = true;
  } else if (mSwitch.mSwitchCheckCnt >= kMaxChecks) {
    logTagged("MVPlayerERROR: switch %d to %d failed, status %d", mMovieId, switchId,
              mSwitch.mSwitchState);
    return failSwitch(true);
  }
  if (failed) {
    logTagged("MVPlayerError: switch start %d to %d failed, release", mMovieId, switchId);
    return failSwitch(true);
  }
  if (countsTowardsSwitchTimeout()) ++mSwitch.mSwitchCheckCnt;
  logInfo("MirvoPlayer::onSwitchCheckAction mSwitchCheckCnt: %d", mSwitch.mSwitchCheckCnt);
  mSwitchCheckEvent.again(kCheckPeriodUs);
}

// The target begins at a key frame, before or behind the offset. To swap anywhere else would repeat
// or skip film, but a movie that is loading has nothing better to show.
int MirvoPlayer::swapPosition() const {
  const int offset = mSwitch.mSwitchTargetOffset;
  const int landed = mSwitch.mSwitchSeekFeedback;
  if (landed <= 0 || landed - offset > kMaxLeadMs || mSwitch.seeksAccurately) return offset;
  return mLoading.mIsLoading ? std::min(landed, offset) : landed;
}

// The time-out is for a target that does not get ready, not for a movie that takes its time.
bool MirvoPlayer::countsTowardsSwitchTimeout() const {
  const bool movieApproaches = mSwitch.mSwitchState == kSwitchReady &&
                               mState == MIRVOPLAYER_STATE_PLAYING && mCurPlayerId == mMovieId &&
                               !mLoading.mIsLoading && !mMoviePlayItem.looping;
  return mState != MIRVOPLAYER_STATE_PAUSED && !movieApproaches;
}

bool MirvoPlayer::isSwapDue(int switchId, int timeoutPos) {
  // A swap would start a movie that has not begun, or bring one back that has ended or failed.
  if (mStart.mRealVideoStartTime == 0 || !isRunning()) return false;
  if (mCurPlayerId != mMovieId && !mMidAd.isPlayingMidAD) return false;
  if (mSwitchPlayItem.liveType != 0) {
    if (mSwitch.mSwitchState != kSwitchPrepared) return false;
    logTagged("MirvoPlayer::onSwitchCheckAction(%d to %d) for brakka begin switch start right now",
              mMovieId, switchId);
    return true;
  }
  const int offset = mSwitch.mSwitchTargetOffset;
  const int landed = mSwitch.mSwitchSeekFeedback;
  if (offset <= 0) {
    logDebug("target offset promise not set value yet, do not check switch position");
    return false;
  }
  const int64_t position = positionOf(mMovieId).value_or(0);
  logInfo(
      "MirvoPlayer::onSwitchCheckAction movieId(%d), switchId(%d), target_offset(%d), "
      "seek_feedback(%d), cur_position(%" PRId64 ") enter",
      mMovieId, switchId, offset, landed, position);
  const int target = swapPosition();
  if (mSwitch.mSwitchState != kSwitchReady || mSwitch.mSwitchSeekPosition != -1 ||
      position < target - kSwapEarlyMs)
    return false;
  logTagged(
      "MirvoPlayer::onSwitchCheckAction(%d to %d) begin switch start right now, curpos:%" PRId64
      ", seek feedback:%d, target pos:%d, timeout pos:%d",
      mMovieId, switchId, position, landed, target, timeoutPos);
  return true;
}

bool MirvoPlayer::seekSwitchTargetForViewer(int switchId) {
  logTagged("MirvoPlayer::onSwitchCheckAction(%d to %d) begin switch need to seek", mMovieId,
            switchId);
  mDispatcher.deleteCallback(switchId, kOnSeekFeedback);
  on(
      switchId, kOnSeekComplete,
      [this, switchId](Para&) { onSwitchSeekCompleteAction(switchId, true); },
      MessageDispatcher::kPersistent);
  mSwitch.mSwitchTargetOffset = mSwitch.mSwitchSeekPosition;
  const bool sought = activate(switchId, "onSwitchCheckAction") &&
                      mCorvaPlayer->seekTo(mSwitch.mSwitchSeekPosition) == PLAYER_OK;
  activateShown();
  mSwitch.mSwitchState = kSwitchSeekingForViewer;
  return sought;
}

void MirvoPlayer::onSwitchSeekCompleteAction(int switchId, bool doSwitch) {
  logInfo("MirvoPlayer::onSwitchSeekCompleteAction switchid %d", switchId);
  if (isStopped(__func__)) return;
  if (switchId != mSwitchPlayItem.playerid) {
    return logTagged(
        "MirvoPlayer::onSwitchSeekCompleteAction old switchDataSource has been released");
  }
  // When the viewer has sought on meanwhile, or an advertisement has begun, a later check sends the
  // target there again.
  if (!doSwitch || mSwitch.mSwitchSeekPosition != mSwitch.mSwitchTargetOffset ||
      mCurPlayerId != mMovieId) {
    mSwitch.mSwitchState = kSwitchReady;
    return logInfo("Seek complete after prepared");
  }
  logTagged("MirvoPlayer::onSwitchSeekCompleteAction switchDataSource %d to %d do switch!!",
            mMovieId, switchId);
  post(MEDIA_SEEK_COMPLETE, -1, -1,
       takeSeekStatistics("MirvoPlayer::onSwitchSeekCompleteAction, "));
  if (doSwitchDataSource(mMovieId, switchId) == 0) return resetSwitch(switchId);
  logTagged("MVPlayerERROR: switch %d to %d failed", mMovieId, switchId);
  failSwitch(true);
}

int MirvoPlayer::doSwitchDataSource(int oldId, int switchId) {
  logTagged("MirvoPlayer::doSwitchDataSource oldId(%d) to switchId(%d) begin", oldId, switchId);
  const bool paused = mState == MIRVOPLAYER_STATE_PAUSED;
  registerMovieActions(switchId);
  on(switchId, kOnFirstFrame,
     [this, oldId, switchId](Para&) { onSwitchCompleteAction(oldId, switchId); });
  mCorvaPlayer->pause(oldId);
  activate(oldId, __func__);
  accumulateDownloadStats(oldId);
  accumulateMonitorInfo();
  if (!activate(switchId, __func__)) {
    logTagged("switch id(%d to %d) activeDataSource failed", oldId, switchId);
    if (!paused && !mMidAd.isPlayingMidAD) startPlayer(oldId);
    return -1;
  }
  sendAudioMute();
  applyRenderConfig(switchId);
  if (mSwitch.seeksAccurately)
    setParameter(KEY_PARAMETER_ACCURATE_SEEK, makeParam(int{mSwitchPlayItem.accurateSeek}));
  if (!paused) {
    startPlayer(switchId);
    mState = MIRVOPLAYER_STATE_STARTED;
  }
  mMovieId = switchId;
  mMoviePlayItem = mSwitchPlayItem;
  mMoviePlayItem.type = kItemMovie;
  if (!mMidAd.isPlayingMidAD) mCurPlayerId = switchId;
  mReports.mAbrSwitchInfo = "isAuto=0";
  logTagged("switch id(%d to %d) complete", oldId, switchId);
  return 0;
}

void MirvoPlayer::onSwitchCompleteAction(int oldId, int newId) {
  logTagged("MirvoPlayer::onSwitchCompleteAction switch(%d) release oldId(%d), curPlayerId(%d)",
            newId, oldId, sessionLogId());
  if (isStopped(__func__)) return;
  if (mState < MIRVOPLAYER_STATE_PLAYING) mState = MIRVOPLAYER_STATE_PLAYING;
  if (mLoading.mIsLoading) buffering_end(oldId);
  if (mMidAd.isPlayingMidAD) {
    mCorvaPlayer->pause(newId);
    activateShown();
  }
  ReportText report;
  report.add("decodingType=", mMoviePlayItem.decodingType())
      .add("videoCode=", mMoviePlayItem.videoCode)
      .add("isRtmpe=", mMoviePlayItem.isRtmp())
      .addOrigin(mReports.mCurIsCdn == 1)
      .add("fileFormat=", mMoviePlayItem.streamType)
      .append("isSuccess=1;isAuto=0;")
      .add("AASC_Enabled=", mSpeed.mbEnableAASC);
  post(MEDIA_INFO_SWITCH_FINISH, -1, -1, report.str());
  logTagged("sending switch complete msg, param:%s", report.str().c_str());
  postVideoSize();
  destroyPlayer(oldId);
}

}  // namespace MirvoPlayerNS
