// The module's life, and the states and pieces of a play.

#include "player/playerengine/statistics/manager/statistics_module.h"

#include "player/playerengine/base/controller.h"
#include "player/playerengine/base/engine_codes.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/base/vantor.h"
#include "player/playerengine/statistics/manager/statistics_manager.h"
#include "sdk/values/safe_value.h"

using Module = NPVIzudirEngineStatisticsModule;

namespace {

// A show type without a row is not an advertisement, and the start and end handlers stop there.
// The scene and its source are null in the same rows, so testing the scene is enough for both.
constexpr struct Advertisement {
  int showType;
  const char* adType;
  const char* scene;  // null without one
  const char* source;
} kAdvertisements[] = {
    {kEngineShowPreAd, "0", "pre_adv", "ups"},
    {kEngineShowVipPreAd, "0", "pre_vip_adv", "vip_adv"},
    {kEngineShowPostAd, "1", nullptr, nullptr},
    {kEngineShowVipPostAd, "1", nullptr, nullptr},
    {kEngineShowMidAd, "2", "middle_adv", "adv"},
    {kEngineShowStandardAd, "2", "middle_adv", "adv"},
};

// Null for a type that is not in the table, such as kEngineShowFeature. A row that is found lives
// as long as the program, so the pointer can be kept.
const Advertisement* advertisementOf(int showType) {
  const auto* row = std::ranges::find(kAdvertisements, showType, &Advertisement::showType);
  return row == std::end(kAdvertisements) ? nullptr : row;
}

int64_t errorCodeIn(const QVariantMap& userInfo) {
  return MVHD_asLongLong(userInfo.value("ErrorCode"));
}

}  // namespace

// What the queued clip changes share with the main thread.
struct Module::Clip {
  std::mutex lock;
  // Serves only to tell plays apart and is never followed. The queued task calls the manager
  // through its own shared pointer, which keeps it alive.
  const NPVIzudirEngineStatisticsManager* play = nullptr;  // null once it is over
  QVariantMap videoClipInfo;

  // The play and its values change under one lock, so a task sees either the old pair or the new
  // one and cannot mix values of two plays.
  void reset(const NPVIzudirEngineStatisticsManager* newPlay) {
    const std::scoped_lock guard(lock);
    play = newPlay;
    videoClipInfo.clear();
  }
};

Module::NPVIzudirEngineStatisticsModule()
    : useNewImpairmentVpm(MXEngineVantor::sharedInstance()->useNewImpairmentVpm()),
      needReportAdImpairment(MXEngineVantor::sharedInstance()->reportAdImpairment()),
      mClip(std::make_shared<Clip>()) {
  // Needs mClip, which is why that is made in the initializer list and not in the body.
  clear();
  mStartLoadingReport.setSingleShot(true);
  mStartLoadingReport.setTimerType(Qt::PreciseTimer);
  // The manager and the audio flag are read when the timer fires, not now, so the report goes to
  // the manager of the play that is current then.
  mStartLoadingReport.callOnTimeout(
      [this] { manager->playerStartLoadingReport(moduleController, mPlay.isAudioPlay); });
}

// The new manager is registered with the clip data at once, which makes tasks still queued for the
// old one drop their values. The old manager lives on until the last of those tasks lets go of it.
void Module::clear() {
  manager = std::make_shared<NPVIzudirEngineStatisticsManager>();
  mClip->reset(manager.get());
  mPlay = {};
}

void Module::moduleControllerDidInstall(Controller controller) {
  if (!controller) return;
  controller->configuration.exprienceDelegate = this;
  installEventsObservers(controller->player);
}

void Module::moduleContollerWillUninstall(Controller controller) {
  if (!controller) return;
  controller->configuration.exprienceDelegate = nullptr;
  uninstallEventsObservers(controller->player);
  // A single shot that is still pending would otherwise report for a controller that is no longer
  // installed.
  mStartLoadingReport.stop();
}

void Module::installEventsObservers(MXEnginePlayState* player) {
  connect(player, &MXEnginePlayState::isLoadingChanged, this, &Module::takeLoading);
  connect(player, &MXEnginePlayState::isPausingChanged, this, &Module::takePausing);
}

// Cuts all connections from this player to the module, so a signal connected later in
// installEventsObservers() needs no line here.
void Module::uninstallEventsObservers(MXEnginePlayState* player) { player->disconnect(this); }

void Module::moduleContollerInterrupted(Controller controller) {
  if (controller) manager->playerPausePlay(controller);
}

void Module::moduleContollerResume(Controller controller) {
  if (controller) manager->playerResumePlay(controller);
}

void Module::moduleControllerPlayerStateSwitchTo(Controller controller, const QString& to,
                                                 const QString& from, Info userInfo) {
  // The play comes before its interruptions. On the first change from an advertisement to the
  // feature, playerStartPlay() runs and then playerResumePlay().
  followPlay(controller, to, from, userInfo);
  followInterruptions(controller, to, from, userInfo);
}

void Module::followPlay(Controller controller, const QString& to, const QString& from,
                        Info userInfo) {
  // A play may enter at any of these three stages. Going straight from the initial state to
  // kStateAssetReady starts a new play and does not reach the branch for the asset below, which
  // serves a play already under way.
  const bool isStage =
      to == kStateRequesting || to == kStateVideoInfoReady || to == kStateAssetReady;
  if (to == kStateVideoPlaying) {
    // The exchange sets the flag and gives its old value, so the begin is reported once, and
    // coming back from an advertisement or a quality switch does not repeat it.
    if (!std::exchange(mPlay.isVideoStart, true)) manager->playerStartPlay(controller, true, false);
  } else if (to == kStateVideoInfoReady && from == kStateRequesting) {
    manager->playerRequestDoneInfo(controller);
  } else if (to == kStateInitial) {
    if (from != kStateInitial && errorCodeIn(userInfo) != kEndIsNoEnd)
      endPlay(controller, userInfo);
  } else if (isStage && from == kStateInitial) {
    // Has to come first, so that the request timer starts in the new manager and not in the one of
    // the previous play.
    clear();
    manager->playerStartRequestInfo(controller);
  } else if (to == kStateAssetReady) {
    manager->playerStateToAssetReady(controller);
  }
}

void Module::followInterruptions(Controller controller, const QString& to, const QString& from,
                                 Info userInfo) {
  const bool leavesFeature = from == kStateVideoPlaying;
  if (!leavesFeature && to != kStateVideoPlaying) return;
  // The state at the far side of the feature. Leaving towards it opens the interruption and coming
  // back from it closes it, so one branch handles both directions.
  const QString& other = leavesFeature ? to : from;
  if (other == kStateAdvPlaying) {
    mPlay.isAdVideoStart = leavesFeature;
    leavesFeature ? manager->playerPausePlay(controller) : manager->playerResumePlay(controller);
  } else if (other == kStateQualitySwitching) {
    mPlay.isQualitying = leavesFeature;
    leavesFeature ? manager->playerStartSwitch(controller)
                  : manager->playerEndSwitch(controller, userInfo);
  }
}

void Module::endPlay(Controller controller, Info userInfo) {
  constexpr int kFurtherRefusal = 10020;
  mPlay.isSeeking = false;
  mStartLoadingReport.stop();
  // Waits for a task that is just changing the clip, and makes those that run later find no play
  // and return. This happens before the end is reported.
  mClip->reset(nullptr);

  const int64_t code = errorCodeIn(userInfo);
  // Sorts the code into three groups: 0 and the inclusive range of ends are normal, negative codes
  // and two named ones are refusals, and the rest are errors. With -5 both isNormal and isError
  // are false, so the play ends without an error.
  const bool isNormal = code == 0 || (code >= kEndCompleted && code <= kEndTrialLimit);
  const bool isRefusal = code < 0 || code == kFurtherRefusal || code == kEndEpisodeTrial;
  const bool isError = !isNormal && !isRefusal;
  // A failed request is reported here even when isError is true, and then playerOccurError() is
  // not called as well. The begin or end record below still follows.
  if (code == kEndRequestFailed ||
      NPNStatisticsPlayRequestError::isNeedReportBusinessErrorCode(code)) {
    manager->playerEndRequestInfo(controller, userInfo);
  } else if (isError) {
    // A replay is about to follow, so neither the error nor an end is reported, and the flag of
    // the first picture stays as it is.
    if (MVHD_asString(userInfo.value("errorHandleType")) == "replay") return;
    manager->playerOccurError(controller, userInfo);
  }
  // A play that never had a picture still leaves its begin.
  mPlay.isVideoStart ? manager->playerEndPlay(controller, isError)
                     : manager->playerStartPlay(controller, false, isError);
}

void Module::moduleControllerStartPlayWithType(Controller controller, int showType, int64_t index,
                                               Info) {
  if (showType == kEngineShowFeature) mPlay.isAdVideoStart = false;
  const Advertisement* ad = advertisementOf(showType);
  if (!ad) return;
  mPlay.isAdVideoStart = true;
  // A run of three advertisements comes with index 0, 1 and 2: one start and two continuations,
  // while the play report below is sent for all three.
  index == 0 ? manager->adStartShow(controller, showType) : manager->adContinueShow();
  manager->playerAdPlayReportWithExtraInfo(controller, {{"adType", ad->adType}});
  if (!ad->scene) return;
  manager->playerVipOpSceneReportWithExtraInfo(
      controller, {{"op_scene", ad->scene}, {"op_source", ad->source}});
}

void Module::moduleControllerEndPlayWithType(Controller controller, int showType, int64_t,
                                             Info userInfo) {
  const Advertisement* ad = advertisementOf(showType);
  if (!ad) return;
  // The two flags are independent, so one call can end the advertisement, report an error, do both
  // or do neither.
  if (booleanOf(userInfo.value("isFinished"))) {
    mPlay.isAdVideoStart = false;
    manager->adEndShow(controller, false, showType);
  }
  if (booleanOf(userInfo.value("isStopAdFlag"))) reportAdError(controller, ad->adType, userInfo);
}

void Module::reportAdError(Controller controller, const char* adType, Info userInfo) {
  const QVariantList codes = MVHD_arrayValueForKey(userInfo, "ErrorInfo").toList();
  const int64_t subCode = MVHD_asLongLong(codes.value(1));
  if (isUnreportedSubCode(subCode)) return;
  // The second number of the list is the more exact one and wins when it is positive: 5 and 7 give
  // "7", while 5 and 0 give "5".
  const QString code = QString::number(subCode > 0 ? subCode : MVHD_asLongLong(codes.value(0)));
  manager->playerAdErrorReportWithExtraInfo(
      controller, {{"errorCode", code}, {"errorMsg", videoErrorMessage(code)}, {"adType", adType}});
}

void Module::moduleControllerCurrentTime(Controller controller, double seconds, double) {
  manager->playerUpdatedPlayedTime(controller, seconds);
}

// Reports a loop as an end and a new begin. It calls the manager directly because followPlay()
// would not begin again while isVideoStart is set.
void Module::enginePlayerVideoLoopEnd(Player) {
  manager->playerEndPlay(moduleController, false);
  manager->playerStartPlay(moduleController, true, false);
}

void Module::enginePlayerStartVideoClip(Player, const QString& cdnIp, const QVariant& index) {
  if (cdnIp.isNull()) return;
  manager->currentClipCdnIp = cdnIp;
  // Without an index the address is only remembered for the play records, and the gathered clip
  // values stay unchanged.
  if (index.isValid()) changeClip({{"cdn_ip", cdnIp}, {"cdn_index", index}}, false);
}

void Module::enginePlayerStartP2P(Player, const QString& ip, const QVariant&) {
  // The text that stands for a null address begins with a number above 255, so it cannot be
  // mistaken for a real IPv4 address.
  changeClip({{"p2p_ip", ip.isNull() ? "300.0.0.0" : ip}}, true);
}

// Gathers a clip from several calls: the first brings the address and index of the CDN without
// handing over, then the peer address joins them and all three go to the manager together. The
// values stay in the map afterwards, until reset() clears them.
void Module::changeClip(QVariantMap values, bool handsOver) {
  videoClipGroup.async([clip = mClip, play = manager, values = std::move(values), handsOver] {
    const std::scoped_lock guard(clip->lock);
    // The play has ended or been replaced since the task was queued, so its values are dropped.
    if (clip->play != play.get()) return;
    clip->videoClipInfo.insert(values);
    if (handsOver) play->setCurrentVideoClipInfo(clip->videoClipInfo);
  });
}
