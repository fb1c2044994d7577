// Which loadings are stalls; seeks and pauses; and what the module only hands on.

#include "common/osal/clock_time.h"
#include "player/playercore/contracts/player_codes.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/base/vantor.h"
#include "player/playerengine/statistics/manager/statistics_manager.h"
#include "player/playerengine/statistics/manager/statistics_module.h"
#include "sdk/values/safe_value.h"

using Module = NPVIzudirEngineStatisticsModule;

namespace {

const MXEngineVantor& switches() { return *MXEngineVantor::sharedInstance(); }

// The user action of a native loading that counts; null for any other.
QString actionOfLoading(const QVariantMap& info) {
  // The default of -1 matters: without it a missing "param" could pass for reason 0 and be taken
  // as "waiting".
  const int reason = MVHD_asInt(info.value("param", -1));
  if (reason == 0) return "waiting";
  return reason == 2 ? "videostart" : QString();
}

}  // namespace

// Opens stalls from the native loading events, in the mode of useNewImpairmentVpm; takeLoading
// serves the other mode. An advertisement is handled first, with its own pending flag, and the
// checks after it decide whether the main video has a stall.
void Module::enginePlayerCorvaCoreStartLoading(Player player, Info info) {
  if (!useNewImpairmentVpm || actionOfLoading(info).isNull()) return;
  if (mPlay.isAdVideoStart && needReportAdImpairment) {
    mPlay.isAdPending = true;
    manager->playerAdStartLoading(moduleController);
  }
  if (!mPlay.isVideoStart || mPlay.isAdVideoStart) return;
  const bool isOnPlatform = player && player->player()->scheme() == kSchemePlatformPlayer;
  // On the platform player, and in audio play, a loading during a seek is put down to the seek and
  // not counted. With other players it still opens a stall.
  if (mPlay.isSeeking && (isOnPlatform || mPlay.isAudioPlay)) return;
  if (isInBackground && switches().ignoreBackgroundStartLoading()) return;

  mPlay.isPending = true;
  manager->playerStartLoading(moduleController);
  // Runs for the same limit that playerEndLoading applies, and the end of the loading stops it, so
  // a shorter loading does not let it fire. The clamp keeps the 64-bit limit within the int range
  // and above negative values.
  mStartLoadingReport.start(std::clamp<int64_t>(switches().impairmentTimeLimit(), 0, INT_MAX));
}

// The report timer is stopped first, even when no stall is open. An advertisement stall is closed
// separately, and its flag is cleared so that a second end does nothing.
void Module::enginePlayerCorvaCoreEndLoading(Player, Info info) {
  const QString userAction = actionOfLoading(info);
  if (!useNewImpairmentVpm || userAction.isNull()) return;
  mStartLoadingReport.stop();
  closeStall(userAction, {});
  if (needReportAdImpairment && std::exchange(mPlay.isAdPending, false)) {
    manager->playerAdEndLoading(moduleController, userAction);
  }
}

// For endings that come from the user or the application instead of the native player. In the
// older mode it does nothing, as takeLoading closes the stall there.
void Module::endloadingEventWithUserAction(const QString& userAction, Info extraInfo) {
  if (useNewImpairmentVpm) closeStall(userAction, extraInfo);
}

// Ends an open stall once: the pending flag is cleared before the manager is called, so a second
// end, or one from within the delegate, finds nothing to close. isIgnore is reset even if no stall
// was open.
void Module::closeStall(const QString& userAction, Info extraInfo) {
  mPlay.isIgnore = false;
  if (!std::exchange(mPlay.isPending, false)) return;
  const auto play = manager;  // the delegate may begin another play meanwhile
  play->playerEndLoading(moduleController, userAction, mPlay.isAudioPlay, extraInfo);
}

// Stalls of the older mode, where loading is a plain yes or no without a reason. Other causes must
// therefore be ruled out here by the flags of the play.
void Module::takeLoading(bool isLoading) {
  if (useNewImpairmentVpm) return;
  if (!isLoading) return closeStall("waiting", {});
  const double calmAfterSeek = static_cast<double>(switches().seekdoneNotImpairmentInterval());
  // Loading soon after a seek is its aftermath. With an interval of 2 s and a seek done at 50 s, a
  // loading at 51.5 s is ignored and one at 52 s is not. An interval of 0 turns the check off.
  if (calmAfterSeek != 0 && WallUs() / 1e6 - mPlay.seekdoneTime < calmAfterSeek) return;
  const bool hasOtherCause = mPlay.isSeeking || mPlay.isAudioPlay || mPlay.isAdVideoStart ||
                             mPlay.isIgnore || mPlay.isQualitying || mPlay.isPausing;
  if (hasOtherCause || !mPlay.isVideoStart) return;
  mPlay.isPending = true;
  manager->playerStartLoading(moduleController);
}

void Module::takePausing(bool isPausing) {
  // takeLoading reads this flag, so that a loading during a pause opens no stall in the older
  // mode.
  mPlay.isPausing = isPausing;
  isPausing ? manager->playerPausePlay(moduleController)
            : manager->playerResumePlay(moduleController);
}

void Module::playerStartSeekWithExtraInfo(Info) {
  // In the older mode a seek discards an open stall without a record. In the other mode the stall
  // stays open until closeStall ends it.
  if (!useNewImpairmentVpm) mPlay.isPending = false;
  mPlay.isSeeking = true;
  manager->playerStartSeek(moduleController);
}

void Module::playerEndSeekWithUserAction(const QString& userAction, QVariantMap extraInfo) {
  // An end without a start sends nothing, but it still resets isIgnore and renews seekdoneTime,
  // from which takeLoading measures its calm interval. The map is a copy, so adding the flags does
  // not change the caller's.
  if (std::exchange(mPlay.isSeeking, false)) {
    if (mPlay.isAudioPlay) extraInfo["isAudioPlay"] = true;
    if (mPlay.isAirPlay) extraInfo["isAirPlay"] = true;
    manager->playerEndSeek(moduleController, userAction, extraInfo);
  }
  mPlay.isIgnore = false;
  mPlay.seekdoneTime = WallUs() / 1e6;
}

void Module::applicationWillResignActive() {
  const QString userAction = "backstage";
  isInBackground = true;
  // Must be set before the seek is ended below, because playerEndSeek sends it as the source of
  // the seek.
  if (moduleController) moduleController->player->seekUserActionRecord = userAction;
  // Stall and seek are closed on leaving, so that time in the background is not measured as part
  // of them. "backstage" is not "waiting", so the manager treats both as cut short.
  endloadingEventWithUserAction(userAction, {});
  playerEndSeekWithUserAction(userAction, {});
  manager->playerPausePlay(moduleController);
}

// Undoes the pause alone; a stall or seek closed on leaving is not opened again.
void Module::applicationDidBecomeActive() {
  isInBackground = false;
  manager->playerResumePlay(moduleController);
}

void Module::enginePlayerRenderDelay(Player, double seconds) {
  // -1 means no value yet, so the first delay is kept and later ones are ignored. It arrives in
  // seconds and is stored in milliseconds; the CDN delay below arrives in milliseconds already.
  if (manager->renderDelayDuration == -1) manager->renderDelayDuration = seconds * 1000;
}

void Module::enginePlayerCdnToRenderDelay(Player, double milliseconds) {
  if (manager->cdnDelayDuration == -1) manager->cdnDelayDuration = milliseconds;
}

void Module::enginePlayerSeekdoneParseParamStr(Player, const QString& text) {
  manager->playerSeekdoneParseParamStr(moduleController, text);
}

void Module::enginePlayerAutoBitRateSwitch(Player, const QString& text) {
  manager->playerAutoBitRateSwitch(moduleController, text);
}

void Module::enginePlayerCorvaCoreStatisticsDataProcess(Player, Info info) {
  manager->playerCorvaCoreStatisticsDataProcess(moduleController, info);
}

void Module::enginePlayerBufferadaptCommit(Player, Info info) {
  manager->playerBufferAdaptCommit(moduleController, info);
}

void Module::enginePlayerSwitchCdnIPCommit(Player, Info info) {
  manager->playerSwitchCdnIPCommit(moduleController, info);
}

void Module::enginePlayerSubtitleStatistics(Player, Info info) {
  manager->playerSubtitleReport(moduleController, info);
}

void Module::enginePlayerAdFlowInfoReport(Player, Info info) {
  manager->playerAdFlowInfoReport(moduleController, info);
}

void Module::enginePlayerOnPlayAbnormalDetail(Player, Info info) {
  manager->playerPlayAbnormalDetail(moduleController, info);
}

QVariantMap Module::statisticsInfo() {
  // Refreshed first, so that the map returned includes the play time up to this call.
  manager->refreshPlayTime();
  return manager->statisticsInfo();
}

void Module::startFlowAdEventWithExtraInfo(QVariantMap extraInfo) {
  // Replaces any type the caller gave. With "3" the manager also sends the "url" entry as "adUrl".
  extraInfo["adType"] = "3";
  manager->playerAdPlayReportWithExtraInfo(moduleController, extraInfo);
}

QString Module::beforeDurationAdtype() const {
  return manager->statisticsModel.beforeDurationAdtype;
}
QVariantMap Module::curStatisticsInfo() const { return manager->curStatisticsInfo(); }
void Module::pCdnErrorEventErrorCode(int64_t code) { manager->pCdnErrorEventErrorCode(code); }
void Module::setPlaybackSpeedEvent(double speed) { manager->setPlaybackSpeedEvent(speed); }
void Module::preImageAdShowSuceess() { manager->preImageAdShowSuceess(); }
void Module::willEnterAssetReady() { manager->willEnterAssetReady(); }
void Module::willEnterPrepareDone() { manager->willEnterPrepareDone(); }
void Module::didEnterPrepareDone() { manager->didEnterPrepareDone(); }
