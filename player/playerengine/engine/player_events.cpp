// What the core tells while it plays.

#include "player/playercore/contracts/player_codes.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/engine/player_internal.h"

namespace {

using Experience = MXEnginePlayerExperienceDelegate;

// Turns what the core tells into state changes, reports to modules and delegate, and statistics. A
// callback packs its arguments into a closure for handleLater, which drops it while the play has
// no item in the core and otherwise posts it to the main queue under the current play number. So a
// handler runs after the core's call has returned, and does nothing if its play has been replaced
// or ended by then. Events that touch no playback state go through tellExperience to the
// experience delegate instead.
constexpr double kAheadForSharing = 10;  // seconds
constexpr double kLongestStep = 5;       // between two positions, at any speed; more is a leap

// A type without a row falls through to kEngineShowFeature. kShowFeature itself has none, and gets
// its engine type that way when corePlayerFinishPlayVideoWithType reports the end of the feature.
int engineShowType(uint64_t coreType) {
  static constexpr std::pair<uint64_t, int> kTypes[] = {
      {kShowPreAd, kEngineShowPreAd},         {kShowVipPreAd, kEngineShowVipPreAd},
      {kShowMidAd, kEngineShowMidAd},         {kShowPostAd, kEngineShowPostAd},
      {kShowVipPostAd, kEngineShowVipPostAd}, {kShowStandardAd, kEngineShowStandardAd}};
  for (const auto& [core, engine] : kTypes) {
    if (core == coreType) return engine;
  }
  return kEngineShowFeature;
}

constexpr struct {
  int32_t message;
  // A pointer to member, so a new row needs a method that takes exactly the state and a map. The
  // message number isn't passed on: five rows lead to enginePlayerAdFlowInfoReport, which gets
  // just the map.
  void (Experience::*news)(MXEnginePlayState*, const QVariantMap&);
} kGeneralMessages[] = {
    {950, &Experience::enginePlayerSubtitleStatistics},
    {1003, &Experience::enginePlayerCorvaCoreStartLoading},
    {1004, &Experience::enginePlayerCorvaCoreEndLoading},
    {1012, &Experience::enginePlayerAdFlowInfoReport},
    {1014, &Experience::enginePlayerAdFlowInfoReport},
    {1016, &Experience::enginePlayerAdFlowInfoReport},
    {3012, &Experience::enginePlayerAdFlowInfoReport},
    {3016, &Experience::enginePlayerAdFlowInfoReport},
    {9003, &Experience::enginePlayerOnPlayAbnormalDetail},
    {80002, &Experience::enginePlayerBufferadaptCommit},
    {80003, &Experience::enginePlayerSwitchCdnIPCommit},
};

}  // namespace

void MXEnginePlayerInternal::handleLater(std::function<void()> handler) {
  // Tested when the event arrives, not when the handler runs. startCore enters kStateAssetReady
  // before it hands over the item, so the item's first events already pass. By the time a handler
  // runs the state may have moved on within the same play, and handlers that depend on it test it
  // again.
  const bool coreHasItem =
      state != kStateInitial && state != kStateRequesting && state != kStateVideoInfoReady;
  if (coreHasItem) laterInThisPlay(std::move(handler));
}

// The lengths are read at once: a short film may have ended when its start is handled.
void MXEnginePlayerInternal::corePlayerStartPlayVideoWithType(MXCorePlayer*, uint64_t showType,
                                                              int64_t index) {
  // kShowNothing matches neither branch and is dropped.
  if (showType == kShowFeature) {
    handleLater([this, lengths = coreLengths()] { startFeature(lengths); });
  } else if (showType != kShowNothing) {
    handleLater([this, showType, index] { startAdvertisement(engineShowType(showType), index); });
  }
}

void MXEnginePlayerInternal::startAdvertisement(int showType, int64_t index) {
  const uint64_t number = mPlayNumber;
  // Set before the reports, because updatePlaybackState answers kPlaybackStateStoped as long as
  // this is false.
  mHasPicture = true;
  // Advertisements may follow one another. The second finds the state already entered, so its
  // start is relayed below without another state report.
  if (state != kStateAdvPlaying && !enter(kStateAdvPlaying)) return;
  mController.relay(&MXEngineModule::moduleControllerStartPlayWithType, showType, index,
                    QVariantMap());
  // A module may have stopped the play during the relay, and the playback state would then be that
  // of another play.
  if (number == mPlayNumber) updatePlaybackState();
}

void MXEnginePlayerInternal::corePlayerFinishPlayVideoWithType(MXCorePlayer*, uint64_t showType,
                                                               int64_t index) {
  handleLater([this, showType, index] {
    mController.relay(&MXEngineModule::moduleControllerEndPlayWithType, engineShowType(showType),
                      index, QVariantMap{{"isFinished", true}});
  });
}

void MXEnginePlayerInternal::corePlayerStopAdWithType(MXCorePlayer*, uint64_t showType,
                                                      int64_t index, uint64_t code,
                                                      const QVariantList& extraInfo) {
  // Modules hear of both kinds of advertisement end through moduleControllerEndPlayWithType. This
  // map has isStopAdFlag where a completed one has isFinished, and so tells them apart.
  const QVariantMap userInfo = {
      {"isStopAdFlag", true}, {"ErrorCode", static_cast<int>(code)}, {"ErrorInfo", extraInfo}};
  handleLater([this, showType, index, userInfo] {
    mController.relay(&MXEngineModule::moduleControllerEndPlayWithType, engineShowType(showType),
                      index, userInfo);
  });
}

void MXEnginePlayerInternal::corePlayerUpdateVideoCurrentTime(MXCorePlayer*, double seconds,
                                                              double ahead) {
  handleLater([this, seconds, ahead] {
    // Comes first because takePosition may end the play or run receivers, and because it returns
    // early during advertisements and seeks, when the line is to be judged as well.
    shareLine(ahead);
    takePosition(seconds);
  });
}

// The line is idle, or the film outlasts a while on half of it with what is loaded.
void MXEnginePlayerInternal::shareLine(double ahead) {
  // Loading overrules the rest. Otherwise 10 seconds ahead free the line at any speed, while with
  // 4 seconds ahead it is free only if the last reported speed was 0.
  MXEPrerequestManager::sharedManager()->setLineIsFree(!isLoading() &&
                                                       (mLineIsIdle || ahead >= kAheadForSharing));
}

void MXEnginePlayerInternal::takePosition(double seconds) {
  // One that was on its way when a seek began is of the place that the viewer has left.
  if (!playsFeature() || isSeeking()) return;
  // From 12.0 to 12.5 adds 0.5 to the time played. From 12 to 40 is a step of 28, over the limit
  // of 5, and adds nothing; nor does a step back. The position is taken over in all these cases.
  if (const double step = seconds - currentTime; step > 0 && step <= kLongestStep) {
    mCall.playedSince += step;
  }
  currentTime = seconds;
  if (isLocalPlay) takeLengths(coreLengths());  // the file may be growing
  // Checked before the reports, so no receiver is told a position at or beyond the limit. A limit
  // of 0 means that there is none.
  if (trialLimit() > 0 && seconds >= trialLimit()) return end(kEndTrialLimit);

  const uint64_t number = mPlayNumber;
  mController.relay(&MXEngineModule::moduleControllerCurrentTime, seconds, mLoadedTime);
  // The delegate is fetched after the relay, since a module may have changed it there.
  if (auto* delegate = mController.playerDelegate.get(); delegate && number == mPlayNumber) {
    delegate->enginePlayerCurrentTime(&mFace, seconds, mLoadedTime);
  }
}

void MXEnginePlayerInternal::corePlayerUpdateVideoLoadedTime(MXCorePlayer*, double seconds) {
  // Not reported by itself: receivers get the value along with the next position.
  handleLater([this, seconds] { mLoadedTime = seconds; });
}

void MXEnginePlayerInternal::corePlayerUpdateNetworkSpeed(MXCorePlayer*, int64_t speed) {
  handleLater([this, speed] {
    networkSpeed = speed;
    // Takes effect in shareLine, at the next position.
    mLineIsIdle = speed == 0;
  });
}

void MXEnginePlayerInternal::corePlayerVideoSizeSwitchTo(MXCorePlayer*, const QSizeF& size) {
  handleLater([this, size] { videoSize = size; });
}

void MXEnginePlayerInternal::corePlayerDropVideoFrames(MXCorePlayer*) {
  handleLater([this] { ++dropFrameCounts; });
}

void MXEnginePlayerInternal::corePlayerBeginLoading(MXCorePlayer*, uint64_t) {
  handleLater([this] {
    setIsLoading(true);
    // Taken back at once rather than at the next position, which may be long in coming during a
    // stall.
    MXEPrerequestManager::sharedManager()->setLineIsFree(false);
    updatePlaybackState();
  });
}

void MXEnginePlayerInternal::corePlayerEndLoading(MXCorePlayer*) {
  // The line isn't freed here. shareLine decides that at the next position, when it's known how
  // much lies ahead.
  handleLater([this] {
    setIsLoading(false);
    updatePlaybackState();
  });
}

void MXEnginePlayerInternal::corePlayerSeekDone(MXCorePlayer*) {
  // Besides the statistics this clears the seeking flag, without which takePosition would go on
  // ignoring positions.
  handleLater([this] { closeSeek("waiting"); });
}

void MXEnginePlayerInternal::corePlayerEndLoadingEventProcess(MXCorePlayer*,
                                                              const QString& userAction) {
  // Concerns the statistics alone; the loading flag is cleared by corePlayerEndLoading.
  handleLater([this, userAction] { closeStall(userAction); });
}

void MXEnginePlayerInternal::corePlayerEndSeekEventProcess(MXCorePlayer*,
                                                           const QString& userAction) {
  handleLater([this, userAction] { closeSeek(userAction); });
}

// Two parameter packs, because a method may take `const QString&` where the closure has to hold a
// QString. The arguments are copied, as the core's references may be gone when the handler runs,
// and the receiver is looked up just then, so it may be absent or a new one.
template <class... Parameters, class... Arguments>
void MXEnginePlayerInternal::tellExperience(void (Experience::*news)(MXEnginePlayState*,
                                                                     Parameters...),
                                            Arguments... arguments) {
  handleLater([this, news, arguments...] {
    if (auto* receiver = mController.configuration.exprienceDelegate) {
      (receiver->*news)(this, arguments...);
    }
  });
}

void MXEnginePlayerInternal::corePlayerGeneralCorvaCoreMsg(MXCorePlayer*, int32_t message,
                                                           const QVariantMap& info) {
  // A message without a row is dropped silently.
  for (const auto& row : kGeneralMessages) {
    if (row.message == message) tellExperience(row.news, info);
  }
}

void MXEnginePlayerInternal::corePlayerStartVideoClip(MXCorePlayer*, const QString& ip,
                                                      const QString& index, const QString&) {
  // toInt gives 0 for a text that isn't a number.
  tellExperience(&Experience::enginePlayerStartVideoClip, ip, QVariant(index.toInt()));
}

void MXEnginePlayerInternal::corePlayerStartP2P(MXCorePlayer*, const QString& ip,
                                                const QString& index) {
  tellExperience(&Experience::enginePlayerStartP2P, ip, QVariant(index.toInt()));
}

void MXEnginePlayerInternal::corePlayerVideoLoopEnd(MXCorePlayer*) {
  tellExperience(&Experience::enginePlayerVideoLoopEnd);
}

void MXEnginePlayerInternal::corePlayerCorvaCoreStatisticsDataProcess(MXCorePlayer*,
                                                                      const QVariantMap& info) {
  tellExperience(&Experience::enginePlayerCorvaCoreStatisticsDataProcess, info);
}

void MXEnginePlayerInternal::corePlayerRenderDelay(MXCorePlayer*, double seconds) {
  tellExperience(&Experience::enginePlayerRenderDelay, seconds);
}

// In milliseconds, whereas corePlayerRenderDelay has seconds. Both pass on unconverted, so a
// receiver must keep them apart.
void MXEnginePlayerInternal::corePlayerCdnToRenderDelay(MXCorePlayer*, double milliseconds) {
  tellExperience(&Experience::enginePlayerCdnToRenderDelay, milliseconds);
}

void MXEnginePlayerInternal::corePlayerPassiveSeekBegin(MXCorePlayer*, bool ignore) {
  tellExperience(&Experience::enginePlayerPassiveSeekBegin, ignore);
}

void MXEnginePlayerInternal::corePlayerSeekdoneParseParamStr(MXCorePlayer*, const QString& text) {
  tellExperience(&Experience::enginePlayerSeekdoneParseParamStr, text);
}

void MXEnginePlayerInternal::corePlayerAutoBitRateSwitch(MXCorePlayer*, const QString& text) {
  tellExperience(&Experience::enginePlayerAutoBitRateSwitch, text);
}

void MXEnginePlayerInternal::corePlayerAdConnectDelay(MXCorePlayer*, int64_t milliseconds) {
  tellExperience(&Experience::enginePlayerAdConnectDelay, milliseconds);
}

void MXEnginePlayerInternal::corePlayerVideoConnectDelay(MXCorePlayer*, int64_t milliseconds) {
  tellExperience(&Experience::enginePlayerVideoConnectDelay, milliseconds);
}

void MXEnginePlayerInternal::corePlayerAdHttp302Delay(MXCorePlayer*, int64_t milliseconds) {
  tellExperience(&Experience::enginePlayerAdHttp302Delay, milliseconds);
}

void MXEnginePlayerInternal::corePlayerVideoHttp302Delay(MXCorePlayer*, int64_t milliseconds) {
  tellExperience(&Experience::enginePlayerVideoHttp302Delay, milliseconds);
}

void MXEnginePlayerInternal::corePlayerVideoInitial(MXCorePlayer*, int64_t value) {
  tellExperience(&Experience::enginePlayerVideoInitial, value);
}

void MXEnginePlayerInternal::corePlayerCdnType(MXCorePlayer*, int64_t type) {
  tellExperience(&Experience::enginePlayerCdnType, type);
}

void MXEnginePlayerInternal::corePlayerPlayList(MXCorePlayer*, const QString& text) {
  tellExperience(&Experience::enginePlayerPlayList, text);
}
