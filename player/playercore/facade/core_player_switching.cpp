// Another quality, item, scheme, source type or branch for the running play.

#include "player/playercore/contracts/core_player_delegate.h"
#include "player/playercore/contracts/scheme_player.h"
#include "player/playercore/facade/core_player.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/support/vantor_helper.h"
#include "sdk/values/safe_value.h"

namespace {
// Moves a running play to another quality, item, scheme or source, in one of two ways. A smooth
// switch hands a new item to the present player and leaves mQuality as it is until the player
// reports success; an immediate one changes mQuality at once and prepares the play again. While
// casting, the play is always prepared again. Before the first picture, a quality or scheme is
// only stored. A failed smooth switch comes back through setQuality(), with flags that lead it to
// an immediate one in the end.
constexpr UnitLog logLine{kCorePlayerBundle, "MXCorePlayer"};
constexpr uint64_t kPeerToPeerSource = 1;
}  // namespace

bool MXCorePlayer::isSwitchQualitysmooth() {
  constexpr char kSwitch[] = "switch_quality_smooth";
  return MVHD_integerValueForKey(MXVantorHelper::valueForGroup(kSwitch), kSwitch) == 1;
}

// Only the platform's player plays such streams, and no switch between two players is smooth.
void MXCorePlayer::applyAtmosRule(uint64_t newQuality) {
  // Must run before mQuality changes, because it compares the new quality with the one that plays.
  if (!mPlayerItem) return;
  const bool willBeAtmos = mPlayerItem->isAtomsHDRURL(newQuality);
  if (willBeAtmos == mPlayerItem->isAtomsHDRURL(mQuality)) return;
  // Finds out whether two different players are involved. If the play began on another scheme,
  // both entering and leaving such a stream cross players and forbid smoothness; if it began on
  // the platform's player, neither does.
  const uint64_t other = willBeAtmos ? kSchemePlatformPlayer : mCurrentScheme;
  if (other != mInitialScheme) {
    playstate.qualitychanging = true;
    mIsSmoothSwitch = false;
  }
  mCurrentScheme = willBeAtmos ? kSchemePlatformPlayer : mInitialScheme;
}

void MXCorePlayer::announceSwitch(uint64_t quality, uint64_t switchType) {
  playstate.qualitychanging = true;
  mDisableLoading = false;
  // All state is set before the delegate is told, so it sees the switch as begun. In a smooth
  // switch mQuality still names what is on screen and mPreloadQuality the target.
  mQualitySwitchType = switchType;
  (switchType == kSwitchSmooth ? mPreloadQuality : mQuality) = quality;
  tell(&MXCorePlayerDelegate::corePlayerWillSwitchToQuality, quality, switchType);
}

bool MXCorePlayer::canSwitchSmoothly(uint64_t quality) const {
  // Ask this before announceSwitch(), which sets qualitychanging and would make the play look
  // busy.
  const bool isBusy = playstate.loading || playstate.qualitychanging;
  return mCurrentScheme != kSchemePlatformPlayer && mCurrentScheme == mInitialScheme &&
         mIsSmoothSwitch && quality != kQualitySdr && (!isBusy || bSwitchQualitySmooth);
}

void MXCorePlayer::switchImmediately(uint64_t quality) {
  // Has to come first: it stores the quality that p_createPlayerAndPrepare() reads from mQuality.
  announceSwitch(quality, kSwitchImmediate);
  mRetriesSmoothly = false;
  p_createPlayerAndPrepare();
  // A ban on smoothness holds for one switch only, so it is lifted here, except on the platform's
  // player.
  if (mCurrentScheme != kSchemePlatformPlayer) mIsSmoothSwitch = true;
}

void MXCorePlayer::setQuality(uint64_t quality) {
  applyAtmosRule(quality);
  if (mAirplaying) {
    announceSwitch(quality, kSwitchWhileCasting);
    p_createPlayerAndPrepare();
  } else if (!playstate.videostarting) {
    mQuality = quality;
  } else if (canSwitchSmoothly(quality)) {
    announceSwitch(quality, kSwitchSmooth);
    // The item is passed as a copy of the shared pointer, so it outlives a change of mPlayerItem
    // during the call. Without video URLs the result is empty and no switch reaches the player.
    smoothSwithWithItem(schemePlayerItemWithCorePlayerItem(Item(mPlayerItem), quality, false));
  } else {
    switchImmediately(quality);
  }
}

void MXCorePlayer::switchQuality(uint64_t quality, uint64_t scheme) {
  // Another scheme means another player, which cannot take over smoothly.
  if (std::exchange(mCurrentScheme, scheme) != scheme) mIsSmoothSwitch = false;
  setQuality(quality);
}

void MXCorePlayer::switchWithItem(Item item, uint64_t, bool smoothly, Success success,
                                  Failure failure) {
  if (!item) return;
  mPlayerItem = item;
  mPlaySucces = std::move(success);
  mPlayFailed = std::move(failure);
  const uint64_t quality = item->quality;
  applyAtmosRule(quality);
  if (!mAirplaying && !playstate.videostarting) {
    mQuality = quality;
    return;
  }
  // Takes the address out of the item, so the new play cannot use it, and remembers that it was
  // there, which rules out a smooth switch. An item that is only noted above keeps its address.
  const bool hadFastPlayUrl = !std::exchange(item->fastPlayUrl, {}).isEmpty();
  if (mAirplaying) {
    announceSwitch(quality, kSwitchWhileCasting);
    internalPlayWithItem(item);
  } else if (smoothly && !hadFastPlayUrl && !isEnhanced(quality) && canSwitchSmoothly(quality)) {
    announceSwitch(quality, kSwitchSmooth);
    smoothSwithWithItem(schemePlayerItemWithCorePlayerItem(item));
  } else {
    switchImmediately(quality);
  }
}

void MXCorePlayer::p_createPlayerAndPrepare() {
  tell(&MXCorePlayerDelegate::corePlayerEndSeekEventProcess, "qualitySwitchTypeNormal");
  // The delegate may have stopped the play in the call above; preparing it again would bring it
  // back.
  if (playstate.stoping) return;
  internalPlayWithItem(Item(mPlayerItem), mCurrentScheme, mQuality, false, mIsLivePlaying);
}

void MXCorePlayer::smoothSwithWithItem(const SchemeItem& item) {
  if (item && mInternalPlayer) mInternalPlayer->smoothSwitchQualityWithItem(*item);
}

bool MXCorePlayer::isSwitchingSmoothly() const {
  return playstate.qualitychanging && mQualitySwitchType == kSwitchSmooth;
}

void MXCorePlayer::p_finishSmoothSwitchQuatity() { p_doWhenFinishSwitchQuality(); }
void MXCorePlayer::p_failedSmoothSwitchQuality() { p_doWhenFailedSwitchQuality(); }

void MXCorePlayer::p_doWhenFinishSwitchQuality() {
  // The native player also switches by itself, between the variants of one stream.
  if (isSwitchingSmoothly()) {
    // Only now does the target become the current quality.
    mQuality = mPreloadQuality;
    playstate.qualitychanging = mRetriesSmoothly = false;
  }
  // Runs also after the player's own change of variant, so view settings and speed are set again
  // in either case.
  reapplyPanorama();
  setPlaybackSpeed(mPlaybackSpeed);
}

void MXCorePlayer::p_doWhenFailedSwitchQuality() {
  // An automatic step down is optional, so its failure just ends it and the old quality plays on.
  if (std::exchange(mAutoQuality, false)) {
    playstate.qualitychanging = false;
    return;
  }
  mQualitySwitchType = kSwitchImmediate;
  playstate.qualitychanging = true;
  // The first failure only sets the mark; as the play now counts as busy, the retry is smooth only
  // if bSwitchQualitySmooth allows it. A second failure in a row bans smoothness, and setQuality()
  // then switches immediately.
  if (std::exchange(mRetriesSmoothly, true)) mIsSmoothSwitch = false;
  setQuality(mPreloadQuality);
}

void MXCorePlayer::reapplyPanorama() {
  setSpheer(mPanorama.spheer);
  setGyroscope(mPanorama.gyroscope);
  setSpheerSplitSight(mPanorama.spheerSplitSight);
}

void MXCorePlayer::setScheme(uint64_t scheme) {
  // Before the first picture the scheme is only stored, and the same scheme again changes nothing.
  if (std::exchange(mCurrentScheme, scheme) == scheme || !playstate.videostarting) return;
  playstate.schemechanging = true;
  mDisableLoading = true;
  tell(&MXCorePlayerDelegate::corePlayerWillSwitchToScheme, scheme);
  p_createPlayerAndPrepare();
}

void MXCorePlayer::setPlayerSourceType(uint64_t type) {
  mSourceType = type;
  if (!mPlayerItem) return;
  for (const auto& slice : mPlayerItem->videoURLsWithQuality(mQuality)) {
    // Rewrites the slices of the current quality in the shared item itself; other qualities keep
    // their addresses. Type 1 takes p2pUrl, while 0 or 2 takes cdnUrl.
    slice->url = type == kPeerToPeerSource ? slice->p2pUrl : slice->cdnUrl;
  }
  p_createPlayerAndPrepare();
}

void MXCorePlayer::switchDataSourceWithBranchPos(double milliseconds) {
  SchemeItem branch = schemePlayerItemWithCorePlayerItem(Item(mPlayerItem), mQuality, false);
  if (!branch || !mInternalPlayer) return;
  // The start time is in whole seconds, so 12750 gives 12, while the player also gets the exact
  // milliseconds.
  branch->startTime = truncatedInt32(milliseconds / 1000);
  mInternalPlayer->switchDataSourceWithItem(*branch, milliseconds);
}

void MXCorePlayer::beginSmoothDownQuality(uint64_t quality) {
  logLine(QString("enter beginSmoothDownQuality quality:%1").arg(quality));
  setQuality(quality);
  // Marks the switch as automatic, so that a later failure is dropped and not retried.
  mAutoQuality = true;
  logLine("leave beginSmoothDownQuality quality");
}

void MXCorePlayer::endSmoothDownQuality(uint64_t quality) {
  logLine(QString("enter endSmoothDownQuality quality:%1").arg(quality));
  abandonSmoothDownSwitch(quality);
  logLine("leave beginSmoothDownQuality");
}

void MXCorePlayer::cancelSmoothDownQuality(uint64_t quality) {
  logLine("enter cancelSmoothDownQuality");
  abandonSmoothDownSwitch(quality);
  logLine("leave cancelSmoothDownQuality");
}

void MXCorePlayer::abandonSmoothDownSwitch(uint64_t quality) {
  // Cleared before the delegate is told, so isSwitchingSmoothly() is already false in its
  // callback. The quality on screen needs no repair, as a smooth switch has not touched mQuality.
  mAutoQuality = playstate.qualitychanging = false;
  tell(&MXCorePlayerDelegate::corePlayerFailSwitchToQuality, quality, mQualitySwitchType);
  if (mVideoPlayer) mVideoPlayer->cancelSmoothSwitch();
}
