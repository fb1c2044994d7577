/*
 * Turns what a scheme player reports into changes of the facade's play state, calls to the player
 * and events for the delegate. A normal play runs from the end of the preparation through the
 * start of a section and its positions to a stop. An error first goes through recoverFrom, which
 * may queue a restart, and ends the play if nothing helps. Because telling the delegate can
 * replace the play, several handlers remember mPlayNumber and give up when it has changed. Flags
 * are mostly cleared before the event that announces the change, so the delegate sees the new
 * state.
 */
#include "player/playercore/facade/event_relay.h"

#include "player/playercore/contracts/scheme_player.h"

namespace {
constexpr int kNoStreamSubCode = 48001;
constexpr int kMostPrepareRestarts = 2;  // of the platform's player
// Counts errors without a reported position in between: the first two restart the play, the third
// ends it.
constexpr int kMostSeekRestarts = 2;
// With 3, the third position counted while loading ends the loading.
constexpr int kUpdatesThatEndLoading = 3;
}  // namespace

// Makes up for what was asked before the player was ready, a seek first and then a pause. After a
// change of quality or scheme the delegate is not told of a preparation, since for it the same
// play goes on; the flags stay set until videoStartOnScreen reports the switch.
void MXCorePlayer::Notify::schemePlayerPrepareDone(Sender) {
  PlayState& state = core.playstate;
  logLine(QString::asprintf(
      "enter schemePlayerPrepareDone (pausing:%d, loading:%d, qualitychanging:%d)", state.pausing,
      state.loading, state.qualitychanging));
  if (state.stoping) return;
  const uint64_t number = core.mPlayNumber;
  core.mQualitySwitchType = kSwitchImmediate;
  if (std::exchange(state.loading, false)) core.tell(&Delegate::corePlayerEndLoading);
  if (state.seeking) {
    // mCurrentTime holds the target of the early seek. The flag is cleared after the call, so it
    // ends up false whatever the call does to it.
    core.seekToTime(core.mCurrentTime);
    state.seeking = false;
  }
  // The events above may have led the delegate to begin another play, whose state must not be
  // touched here.
  if (number != core.mPlayNumber) return;
  state.preparenextsectiondone = false;
  core.resetInternalPlayerVolume();

  if (state.qualitychanging || state.schemechanging) {
    core.reapplyPanorama();
    core.setPlaybackSpeed(core.mPlaybackSpeed);
    core.play();
  } else {
    core.tell(&Delegate::corePlayerPrepareDone);
    if (number != core.mPlayNumber) return;
    // A copy, because a play begun during the next calls may replace the stored callback.
    const Success success = core.mPlaySucces;
    const bool plays = !state.pausing;
    plays ? core.play() : core.pause();
    if (success) success(plays);
  }
  logLine("leave schemePlayerPrepareDone");
}

// Tells the end of a pre-roll that the next section can follow at once, so no loading is announced
// between them.
void MXCorePlayer::Notify::schemePlayerPrepareNextVideoDone(Sender) {
  core.playstate.preparenextsectiondone = true;
}

// One fault often comes as several messages. The first has ended the play or asked for a restart.
void MXCorePlayer::Notify::schemePlayerStopWithErrorCode(Sender, uint64_t code,
                                                         const QVariantList& extraInfo) {
  if (!core.playstate.stoping && !core.mRestartIsDue) stop(code, extraInfo);
}

// Sorts the codes in a fixed order. Cast problems leave the play alive, codes that are not errors
// end it at once, and errors get a chance to recover. What remains ends the play, with the
// post-roll as a special case.
void MXCorePlayer::Notify::stop(uint64_t code, const QVariantList& extraInfo) {
  logLine(QString("stopWithErrorCode:%1 CurrentTime:%2 Duration:%3")
              .arg(QString::number(code), fixedText(core.mCurrentTime), fixedText(core.mDuration)),
          "episodejump");
  // The facade is back on its own player before the delegate hears of the failure.
  if (code == kStopCastFailed) {
    core.mQualitySwitchType = kSwitchImmediate;
    core.stopAirPlayBackToPlayer();
    return core.tell(&Delegate::corePlayerStopWithErrorCode, code, QVariantList());
  }
  if (code == kStopCastNeedsAuthentication || code == kStopCastAuthenticationFailed) {
    return core.tell(&Delegate::corePlayerStopWithErrorCode, code, extraInfo);
  }
  if (!isErrorStop(code)) return endPlay(code, extraInfo);
  if (recoverFrom(code, extraInfo)) return;

  const uint64_t showType = core.currentShowType();
  // A feature that fails with a post-roll still to come is treated like the post-roll itself: the
  // delegate gets the advertisement's stop and then kStopCompleted instead of the error.
  const bool isPostAd = showType == kShowPostAd || showType == kShowVipPostAd ||
                        (showType == kShowFeature && core.hasPostAd);
  if (!isPostAd) return endPlay(code, extraInfo);
  const uint64_t number = core.mPlayNumber;
  dropAdvertisement(kShowPostAd, code, extraInfo);
  if (number == core.mPlayNumber) endPlay(kStopCompleted, extraInfo);
}

// Goes straight to endPlay, because a restart would meet the same item without streams. The
// delegate finds the reason in the second entry of the extra information.
void MXCorePlayer::Notify::stopForLackOfStreams() {
  endPlay(kStopPlayError, {quint64{kStopPlayError}, kNoStreamSubCode});
}

// Returns true if the play goes on by a restart, and false if the caller has to end it. The order
// of the checks matters, as the feature can match several of them.
bool MXCorePlayer::Notify::recoverFrom(uint64_t code, const QVariantList& extraInfo) {
  const uint64_t showType = core.currentShowType();
  const bool isFeature = showType == kShowFeature;
  if (showType == kShowPreAd) {
    // Asked for before the delegate is told. The restart thus belongs to the failed play and falls
    // away if the delegate stops it or begins another.
    restart();
    dropAdvertisement(kShowPreAd, code, extraInfo);
    return true;
  }
  // The count rises to 1 and 2 for the errors that restart and to 3 for the one that ends the
  // play. A position above 0 sets it back.
  if (isFeature && code == kStopSeekError && ++core.mSeekErrorsInARow > kMostSeekRestarts) {
    return false;
  }
  if (isFeature && (code == kStopMidAdError || code == kStopSeekError)) {
    restartAtCurrentPosition();
    return true;
  }
  if (showType == kShowMidAd || (isFeature && core.mAddedStanderAd)) {
    restartAtCurrentPosition();
    // The flag is taken before the delegate is told, so an advertisement added in response keeps
    // its own flag.
    const bool isStandard = std::exchange(core.mAddedStanderAd, false);
    dropAdvertisement(isStandard ? kShowStandardAd : kShowMidAd, code, extraInfo);
    return true;
  }
  // Errors at counts 0 and 1 restart the play. At 2 the condition fails and the error reaches the
  // caller.
  if (isFeature && code == kStopPrepareError && core.mCurrentScheme == kSchemePlatformPlayer &&
      core.mVideoPlayFailRelayTimeCount < kMostPrepareRestarts) {
    ++core.mVideoPlayFailRelayTimeCount;
    restart();
    return true;
  }
  return false;
}

// Queued, so the player that is just reporting is not restarted inside its own call. Until the
// restart runs, mRestartIsDue makes further stop messages of the same fault fall away.
void MXCorePlayer::Notify::restart() {
  core.mRestartIsDue = true;
  core.laterInThisPlay([this] {
    core.mRestartIsDue = false;
    // Passes its own copy of the item pointer, which stays valid if the call replaces mPlayerItem.
    core.internalPlayWithItem(Item(core.mPlayerItem), core.mCurrentScheme, core.mQuality, false,
                              core.mIsLivePlaying);
  });
}

void MXCorePlayer::Notify::restartAtCurrentPosition() {
  // Taken now and not when the restart runs, so a failure at 100 restarts at 100 whatever happens
  // to the position meanwhile.
  if (core.mPlayerItem) core.mPlayerItem->startTime = core.mCurrentTime;
  restart();
}

// Tells the advertisement's stop and then its finish through the usual handler, which for a
// pre-roll also announces the loading that bridges the restart. A pre-roll with index -1 has not
// started, so it gets no finish.
void MXCorePlayer::Notify::dropAdvertisement(uint64_t showType, uint64_t code,
                                             const QVariantList& extraInfo) {
  const uint64_t number = core.mPlayNumber;
  const int64_t index = core.mAdIndex;
  core.tell(&Delegate::corePlayerStopAdWithType, showType, index, code, extraInfo);
  const bool neverStarted = showType == kShowPreAd && index < 0;
  if (number != core.mPlayNumber || neverStarted) return;
  schemePlayerFinishPlayVideoWithType(core.internalPlayer(), showType, index);
}

void MXCorePlayer::Notify::endPlay(uint64_t code, const QVariantList& extraInfo) {
  // The delegate may begin the next play, whose callback must not get this code.
  const Failure failure = std::exchange(core.mPlayFailed, nullptr);
  // Closes a loading or seek that the error has cut short. A feature completed on the platform's
  // player instead gets a last position and loaded time at its full length.
  if (isErrorStop(code)) {
    core.tell(&Delegate::corePlayerEndLoadingEventProcess, "blocked");
    core.tell(&Delegate::corePlayerEndSeekEventProcess, "blocked");
  } else if (code == kStopCompleted && core.currentShowType() == kShowFeature &&
             core.mCurrentScheme == kSchemePlatformPlayer) {
    core.tell(&Delegate::corePlayerUpdateVideoCurrentTime, core.mDuration, 0);
    core.tell(&Delegate::corePlayerUpdateVideoLoadedTime, core.mDuration);
  }
  // Reset before the delegate is told, or the reset would wipe out a play begun in answer to the
  // stop.
  core.resetPlayState();
  core.tell(&Delegate::corePlayerStopWithErrorCode, code, extraInfo);
  if (failure) failure(code);
  QMetaObject::invokeMethod(
      this,
      [this] {
        // Checked when the queue gets here: if another play has begun meanwhile, the player is
        // kept for it.
        if (core.playstate.stoping) core.releaseInternalPlayerAsync();
      },
      Qt::QueuedConnection);
}

void MXCorePlayer::Notify::schemePlayerUpdateVideoLoadedTime(Sender, double seconds) {
  if (!core.playstate.videostarting) return;
  core.mLoadedTime = seconds;
  core.tell(&Delegate::corePlayerUpdateVideoLoadedTime, seconds);
}

// A position of 0 or less counts as none. Any other shows that playback moves, so it clears the
// seek errors even when it is not passed on.
void MXCorePlayer::Notify::schemePlayerUpdateVideoCurrentTime(Sender, double time,
                                                              double bufferLength) {
  PlayState& state = core.playstate;
  if (time <= 0) return;
  core.mSeekErrorsInARow = 0;
  core.followGrowth();
  if (core.isPastTheEnd(time)) {
    // Holds back later loaded times, and later positions unless casting, once the feature counts
    // as over.
    state.videostarting = false;
    return core.seekToEnd();
  }
  // During a cast positions are passed on even if the feature has not started on this device.
  if (!state.videostarting && !core.mAirplaying) return;
  // A position that keeps moving ends a loading whose end was never reported.
  if (state.loading && !state.seeking && ++core.mCountForLoading >= kUpdatesThatEndLoading) {
    state.loading = false;
    core.mCountForLoading = 0;
    core.tell(&Delegate::corePlayerEndLoading);
  }
  core.mCurrentTime = time;
  core.tell(&Delegate::corePlayerUpdateVideoCurrentTime, time, bufferLength);
}

// Other players than the software one are paused for the loading. This goes to the player directly
// and leaves playstate.pausing alone, so schemePlayerEndLoading can resume unless the user has
// paused.
void MXCorePlayer::Notify::schemePlayerBeginLoading(Sender, uint64_t showType) {
  logLine(QString("enter schemePlayerBeginLoading disableLoading:%1 ").arg(core.mDisableLoading));
  if (core.mDisableLoading || core.playstate.stoping) return;
  core.playstate.loading = true;
  if (core.mInternalPlayer && !core.playsOnSoftwareScheme()) core.mInternalPlayer->pause();
  core.tell(&Delegate::corePlayerBeginLoading, showType);
}

void MXCorePlayer::Notify::schemePlayerEndLoading(Sender) {
  logLine(QString::asprintf("enter schemePlayerEndLoading disableLoading:%d playstate.pausing:%d",
                            core.mDisableLoading, core.playstate.pausing));
  if (core.mDisableLoading) return;
  core.playstate.loading = false;
  if (!core.playsOnSoftwareScheme() && !core.playstate.pausing) core.internalPlay();
  core.tell(&Delegate::corePlayerEndLoading);
}

void MXCorePlayer::Notify::schemePlayerSeekDone(Sender) {
  logLine("enter :schemePlayerSeekDone:");
  core.playstate.seeking = false;
  core.tell(&Delegate::corePlayerSeekDone);
  core.tell(&Delegate::corePlayerSeekEnd);
}

void MXCorePlayer::Notify::schemePlayerStartPlayVideoWithType(Sender, uint64_t showType,
                                                              int64_t index) {
  logLine(
      QString("enter schemePlayer, startPlayVideoWithType:%1 index:%2").arg(showType).arg(index));
  PlayState& state = core.playstate;
  if (state.stoping) return;
  if (std::exchange(state.loading, false)) {
    if (!state.pausing) core.internalPlay();
    core.tell(&Delegate::corePlayerEndLoading);
  }
  if (showType == kShowFeature) {
    if (index == 0) {
      videoStart();
    } else {
      core.tell(&Delegate::corePlayerStartPlayVideoWithType, kShowFeature, index);
    }
    // No advertisement is showing now; dropAdvertisement relies on the -1.
    core.mAdIndex = -1;
    return core.setHlsCacheBufferEnd();
  }
  if (showType == kShowPreAd) state.preparenextsectiondone = false;
  core.mAdIndex = index;
  // The scheme player reports an added standard advertisement as a mid-roll. The flag gives it its
  // own type here and is cleared when it finishes.
  const bool isStandard = showType == kShowMidAd && core.mAddedStanderAd;
  core.tell(&Delegate::corePlayerStartPlayVideoWithType, isStandard ? kShowStandardAd : showType,
            index);
}

void MXCorePlayer::Notify::videoStart() {
  const uint64_t number = core.mPlayNumber;
  core.mDuration = core.mInternalPlayer ? core.mInternalPlayer->duration() : 0;
  core.mAirplaying ? videoStartWhileCasting() : videoStartOnScreen();
  if (number != core.mPlayNumber) return;
  core.tell(&Delegate::corePlayerStartPlayVideoWithType, kShowFeature, 0);
  // Set after the start was told, so the delegate gets no position of the feature before its
  // start.
  if (number == core.mPlayNumber) core.playstate.videostarting = true;
}

void MXCorePlayer::Notify::videoStartOnScreen() {
  PlayState& state = core.playstate;
  if (std::exchange(state.qualitychanging, false)) {
    core.mDisableLoading = false;
    core.tell(&Delegate::corePlayerDidSwitchToQuality, core.mQuality, core.mQualitySwitchType);
  }
  if (std::exchange(state.schemechanging, false)) {
    core.mDisableLoading = false;
    core.tell(&Delegate::corePlayerDidSwitchToScheme, core.mCurrentScheme);
  }
  // A pause or loading from before the start has to outlast it, so the player is halted again.
  const bool waits =
      !core.needPlayInBackground() || state.pausing || state.loading || state.stoping;
  if (waits && core.mInternalPlayer) core.mInternalPlayer->pause();
  if (core.mVideoPlayer) core.mVideoPlayer->enhanceAudioPlay(state.stereomode);
}

// The cast that was asked for during an advertisement, or in another quality, begins now.
void MXCorePlayer::Notify::videoStartWhileCasting() {
  // The position comes from the item, as the feature has not played here yet.
  if (core.mPlayerItem) core.mCurrentTime = core.startTimeFromPlayerItem(*core.mPlayerItem);
  core.internalPause();
  const bool hasDeviceInfo = core.mUserAirplayDeviceInfo && !core.mCurrentDeviceInfo.isEmpty();
  QVariantMap request = hasDeviceInfo ? core.mCurrentDeviceInfo : QVariantMap();
  if (!core.mCurrentDevice.isNull()) request["device"] = core.mCurrentDevice;
  // Read while the request is built, because the flag is cleared below before the queued cast
  // runs.
  request["qualitychanging"] = int{core.playstate.qualitychanging};
  request["reason"] = "AUTOPLAY";
  request["mx_remove_from_src"] = "1";
  core.laterInThisPlay([this, hasDeviceInfo, request] {
    hasDeviceInfo ? core.startAirPlayOnDeviceInfo(request) : core.startAirPlayOnDevice(request);
  });
  core.tell(&Delegate::corePlayerUpdateVideoCurrentTime, core.mCurrentTime, 0);
  if (!std::exchange(core.playstate.qualitychanging, false)) return;
  // The switch is reported here, since videoStartOnScreen does not run during a cast.
  core.tell(&Delegate::corePlayerDidSwitchToQuality, core.mQuality, kSwitchWhileCasting);
  core.mQualitySwitchType = kSwitchImmediate;
}

void MXCorePlayer::Notify::schemePlayerFinishPlayVideoWithType(Sender, uint64_t showType,
                                                               int64_t index) {
  logLine(
      QString("enter schemePlayer, finishPlayVideoWithType:%1 index:%2").arg(showType).arg(index));
  PlayState& state = core.playstate;
  if (state.stoping) return;
  if (showType == kShowFeature) {
    core.tell(&Delegate::corePlayerUpdateVideoLoadedTime, core.mDuration);
    core.tell(&Delegate::corePlayerUpdateVideoCurrentTime, core.mDuration, 0);
  } else if (showType == kShowPreAd || showType == kShowVipPreAd) {
    // The gap until the next section counts as loading. If one is already under way, it is not
    // announced twice.
    if (!state.preparenextsectiondone && !std::exchange(state.loading, true)) {
      core.tell(&Delegate::corePlayerBeginLoading, showType);
    }
  } else if (showType == kShowMidAd && std::exchange(core.mAddedStanderAd, false)) {
    showType = kShowStandardAd;
  }
  core.tell(&Delegate::corePlayerFinishPlayVideoWithType, showType, index);
}

void MXCorePlayer::Notify::schemePlayerFinishSwitchVideo(Sender sender) {
  logLine("enter schemePlayerFinishSwitchVideo");
  if (core.playstate.stoping) return;
  core.p_finishSmoothSwitchQuatity();
  if (core.mEnableStereoAudio) sender->enhanceAudioPlay(true);
  core.resetInternalPlayerVolume();
  core.mAutoQuality = false;
  core.tell(&Delegate::corePlayerDidSwitchToQuality, core.mQuality, core.mQualitySwitchType);
}

void MXCorePlayer::Notify::schemePlayerFailedSwitchVideo(Sender) {
  logLine("enter schemePlayerFailedSwitchVideo");
  if (!core.isSwitchingSmoothly()) return;  // it was given up meanwhile
  core.tell(&Delegate::corePlayerFailSwitchToQuality, core.mPreloadQuality,
            core.mQualitySwitchType);
  // Asked again, because the delegate may have given the switch up while it was told of the
  // failure.
  if (core.isSwitchingSmoothly()) core.p_failedSmoothSwitchQuality();
}

// The feature's start is told as well, so the delegate sees a cast begin like a play on the
// screen.
void MXCorePlayer::Notify::schemeWirelessPlayerStartPlay(Sender) {
  core.tell(&Delegate::corePlayerAirPlayStartPlay);
  core.tell(&Delegate::corePlayerStartPlayVideoWithType, kShowFeature, 0);
}

void MXCorePlayer::Notify::schemeWirelessPlayerPausePlay(Sender) {
  // Kept apart from playstate.pausing, which decides whether the local player resumes.
  core.playstate.airplaypausing = true;
  core.tell(&Delegate::corePlayerAirPlayPausePlay);
}

void MXCorePlayer::Notify::schemeWirelessPlayerContinuePlay(Sender) {
  core.playstate.airplaypausing = false;
  core.tell(&Delegate::corePlayerAirPlayContinuePlay);
}
