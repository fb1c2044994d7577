// Stalls, seeks, switches and advertisements.

#include "common/osal/clock_time.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/base/vantor.h"
#include "player/playerengine/statistics/manager/statistics_manager.h"
#include "player/playerengine/statistics/monitor/engine_app_monitor.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "player/playerengine/statistics/recorders/dispatch.h"
#include "sdk/values/safe_value.h"

using Manager = NPVIzudirEngineStatisticsManager;

using Monitor = MXEngineAppMonitor;

namespace {

constexpr char kAudioFormat[] = "音频";

const MXEngineVantor& switches() { return *MXEngineVantor::sharedInstance(); }

// The duration and the limit are both in milliseconds and the limit itself counts: with a limit of
// 300, a stall of 300 is kept and one of 299 is dropped.
bool isLongEnough(const NPNStatisticsImpairment& stall) {
  return stall.duration >= static_cast<double>(switches().impairmentTimeLimit());
}

// It did not end by itself: the viewer did something.
bool wasCutShort(const QString& userAction) {
  // A null action means nobody cut the loading short. An empty text that is not null does count as
  // an action, and so does "videostart", since "waiting" is the one text excepted.
  return !userAction.isNull() && userAction != "waiting";
}

// Guards the advertisement methods below: for live plays, or without a controller, they return
// before they touch a timer or the model.
bool hasAdvertisements(const MXEngineController* controller) {
  return controller && !controller->player->isLivePlay;
}

// Called after appendCoreTable, so that the values of the native table cannot take the place of
// the audio mark.
void markAsAudio(QVariantMap& dimensions) {
  dimensions["videoCode"] = dimensions["fileFormat"] = kAudioFormat;
}

// Every key listed ends up in the target, replacing what was there. A key the source lacks gets
// kUnknownDimension, while one that is present with an empty value is copied as it is.
void copyOrUnknown(const QVariantMap& from, std::initializer_list<const char*> keys,
                   QVariantMap& to) {
  for (const char* key : keys) to[key] = from.value(key, kUnknownDimension);
}

}  // namespace

// The timer keeps its beginning in seconds since the epoch and stop() returns milliseconds, hence
// the factor. A beginning of 100.5 s and a duration of 400 give a start of 100500 and an end of
// 100900.
void Manager::measure(TimerType type, NPNStatisticsImpairment& stall) {
  stall.startTime = timer.beginOfTimerType(type) * 1000;
  stall.duration = stop(type);
  stall.endTime = stall.startTime + stall.duration;
}

// Resets the stall and starts its clock. The position is taken now, in milliseconds, because
// commitImpairment sends it as the place where the stall began. Without a controller the timer
// still runs and the position keeps its default.
void Manager::playerStartLoading(Controller controller) {
  currentImpairment = {};
  if (controller)
    currentImpairment.recordedPendingVideoTime = controller->player->currentTime * 1000;
  start(kLoadingTimer);
}

// Measures the stall begun by playerStartLoading, and counts and sends it if it passes two
// filters: it must be long enough, and a live stall that was cut short needs the switch as well. A
// live stall ended by "backstage" is therefore dropped while needReportNotwaitingImpairment is
// off, but the same stall in an on-demand play is kept.
void Manager::playerEndLoading(Controller controller, const QString& userAction, bool isAudioPlay,
                               const QVariantMap& extraInfo) {
  if (!controller) return;
  measure(kLoadingTimer, currentImpairment);
  const bool isLeftOut = controller->player->isLivePlay && wasCutShort(userAction) &&
                         !switches().needReportNotwaitingImpairment();
  if (isLeftOut || !isLongEnough(currentImpairment)) return;

  // The stall joins the list before the commit, because commitImpairment takes "impairmentOrder"
  // from the size of the list: the first stall of a play is number 1, not 0.
  statisticsModel.impairmentArray << currentImpairment;
  ++statisticsModel.loadCount;
  statisticsModel.loadDuration += currentImpairment.duration;
  commitImpairment(controller, userAction, isAudioPlay, extraInfo);
  // Told last, when the totals are updated and the record is sent, since the delegate may react by
  // starting another play.
  if (auto* delegate = controller->playerDelegate.get()) {
    delegate->enginePlayerDidReportLoading({{"impairmentDuration", currentImpairment.duration}});
  }
}

// Builds the record in layers: defaults, common values, values of this stall, then the native
// table. Inserting a map replaces the keys that exist already, so the order of the layers decides
// which value is sent. The controller must not be null here; playerEndLoading has checked it.
void Manager::commitImpairment(Controller controller, const QString& userAction, bool isAudioPlay,
                               const QVariantMap& extraInfo) {
  MXEnginePlayState& player = *controller->player;
  auto& model = statisticsModel;
  model.videoFormat = isAudioPlay ? kAudioFormat : playingFormat(controller);
  model.decodingType = decodingTypeForPlayer(player);
  describeSource(controller);

  Record record{impairExtraInfo(), impairIndicatorExtraInfo()};
  record.dimensions.insert(commonExtraInfo(controller));
  record.dimensions.insert({{"vvSource", vvSource(controller)},
                            {"playWay", playWayStr(player, userAction, extraInfo)},
                            {"videoType", video_ctype()},
                            {"fileFormat", orUnknown(model.fileFormat)},
                            {"userAction", orUnknown(userAction)}});
  p_appendReuseDimension(controller, record.dimensions);
  record.measures.insert(playerMeasures(controller));
  record.measures.insert({{"impairmentOrder", model.impairmentArray.size()},
                          {"degradeTimes", qint64{model.autoSmoothCount}},
                          {"impairmentVideoPosition", currentImpairment.recordedPendingVideoTime},
                          {"impairmentStartTimeVV", currentPlayDuraion()}});
  appendCoreTable("1", record);
  if (isAudioPlay) markAsAudio(record.dimensions);
  // The recorder gets the record through the model. Both maps are replaced whole rather than
  // merged, so no key of an earlier record can slip into this one.
  model.extraInfo = record.dimensions;
  model.extStatisticsData = record.measures;
  NPVIzudirEngineStatisticsDispatch::impairmentStatisticsWithModel(model);
}

// Sends a record about the beginning of a loading without closing or counting it:
// currentImpairment, loadCount and the list of stalls stay as they are, and playerEndLoading still
// does its own work later.
void Manager::playerStartLoadingReport(Controller controller, bool isAudioPlay) {
  if (!controller) return;
  Record record{startLoadingDimensionInfo(), startLoadingMeasureInfo()};
  record.dimensions.insert(commonExtraInfo(controller));
  p_appendReuseDimension(controller, record.dimensions);
  record.dimensions.insert({{"videoFormat", isAudioPlay ? kAudioFormat : playingFormat(controller)},
                            {"mediaType", flagText(controller->player->isLivePlay)},
                            {"vvSource", vvSource(controller)},
                            {"playWay", playWayStr(*controller->player)}});
  appendCoreTable("12", record);
  if (isAudioPlay) markAsAudio(record.dimensions);
  Monitor::commitVpmStartLoadingWithDimensionInfo(record.dimensions, record.measures);
}

// Advertisements have a stall and a timer of their own, so that beginning one cannot reset a stall
// of the main video.
void Manager::playerAdStartLoading(Controller controller) {
  if (!hasAdvertisements(controller)) return;
  adCurrentImpairment = {};
  start(kAdLoadingTimer);
}

// Follows playerEndLoading with the same time limit, but ignores the user action: an advertisement
// stall that was cut short counts like any other. It goes to a separate list and leaves loadCount
// and loadDuration alone.
void Manager::playerAdEndLoading(Controller controller, const QString&) {
  if (!hasAdvertisements(controller)) return;
  measure(kAdLoadingTimer, adCurrentImpairment);
  if (!isLongEnough(adCurrentImpairment)) return;

  QList<NPNStatisticsImpairment>& stalls = statisticsModel.adImpairmentArray;
  stalls << adCurrentImpairment;
  Record record{adImpairmentDimensionInfo(), adImpairmentMeasureInfo()};
  p_appendAdMonitorCommon(controller, record);
  record.measures["impairmentDuration"] = adCurrentImpairment.duration;
  // An interval needs a stall before this one. The current stall is in the list already, so a size
  // of 1 means it is the first, and the measure then keeps what the defaults gave it.
  if (stalls.size() >= 2) record.measures["impairmentInterval"] = lastImpairmentInterval(stalls);
  appendCoreTable("10", record);
  Monitor::commitVpmAdImpairmentWithDimensionInfo(record.dimensions, record.measures);
}

void Manager::playerAdPlayReportWithExtraInfo(Controller controller, const QVariantMap& extraInfo) {
  if (!hasAdvertisements(controller)) return;
  Record record{adPlayDimensionInfo(), adPlayMeasureInfo()};
  p_appendAdMonitorCommon(controller, record);
  copyOrUnknown(extraInfo, {"adType"}, record.dimensions);
  appendCoreTable("8", record);
  // Type "3" is the one that startFlowAdEventWithExtraInfo of the module sets. For this type alone
  // the address of the advertisement is added, after the native table has been merged.
  const bool isInTheStream = MVHD_asString(extraInfo.value("adType")) == "3";
  if (isInTheStream) MVHD_setObject(record.dimensions, MVHD_asString(extraInfo["url"]), "adUrl");
  Monitor::commitVpmAdPlayWithDimensionInfo(record.dimensions, record.measures);
}

void Manager::playerAdErrorReportWithExtraInfo(Controller controller,
                                               const QVariantMap& extraInfo) {
  if (!hasAdvertisements(controller)) return;
  Record record{adErrorDimensionInfo(), adErrorMeasureInfo()};
  p_appendAdMonitorCommon(controller, record);
  // All three keys are sent even if the caller knows none of them; the missing ones are marked as
  // unknown.
  copyOrUnknown(extraInfo, {"adType", "errorCode", "errorMsg"}, record.dimensions);
  appendCoreTable("9", record);
  Monitor::commitVpmAdErrorWithDimensionInfo(record.dimensions, record.measures);
}

// Keeps the position from which the seek leaves, in seconds, because playerEndSeek needs it after
// the player has moved on.
void Manager::playerStartSeek(Controller controller) {
  start(kSeekTimer);
  if (controller) statisticsModel.seekCurrentTime = controller->player->currentTime;
}

void Manager::playerEndSeek(Controller controller, const QString& userAction,
                            const QVariantMap& extraInfo) {
  // A seek that the viewer cut short is left out unless the switch asks for it. The return comes
  // before stop(), so neither the count nor the total of seek times changes.
  if (!controller || (wasCutShort(userAction) && !switches().needReportNotwaitingSeek())) return;
  Player player = *controller->player;
  const double took = stop(kSeekTimer);
  ++statisticsModel.seekCount;
  statisticsModel.seekDuration += took;

  Record record{oneChangeDimensionInfo(), oneChangeMeasureInfo()};
  p_appendOneChangeCommon(controller, record);
  appendCoreTable("4", record);
  // Inserted after the native table, so that these values win. The states before and after are
  // positions in milliseconds: a seek from 12.5 s to 60 s goes from 12500 to 60000. Note that
  // "errorCode" carries the user action that ended the seek.
  record.dimensions.insert(
      {{"changeType", "2"},
       {"changeStateBefore", decimalText(statisticsModel.seekCurrentTime * 1000, 0)},
       {"changeStateAfter", decimalText(player.seekGoalTime * 1000, 0)},
       {"playerSource", orUnknown(player.seekUserActionRecord)},
       {"errorCode", orUnknown(userAction)}});
  if (booleanOf(extraInfo.value("isAudioPlay"))) record.dimensions["playerCore"] = "audioplay";
  // Written after the audio mark, so "airplay" wins when both flags are set.
  if (booleanOf(extraInfo.value("isAirPlay"))) record.dimensions["playerCore"] = "airplay";
  // Must follow appendCoreTable, which can bring in the native seek time. That time is used as
  // "timeConsume" if it is known and the switch is on; otherwise the timer's value is. The timer's
  // value is sent separately in either case, so the two can be compared.
  const int native = MVHD_asInt(record.measures.value("seekTotalTimeFromKernel"));
  const bool takesNative = native != kUnknownMeasure && switches().seekConsumeTimeUseKernel();
  record.measures["changeTotalTimeFromPlayer"] = took;
  record.measures["timeConsume"] = takesNative ? native : took;
  Monitor::commitVpmOneChangeWithDimensionInfo(record.dimensions, record.measures);
}

// Counts the attempt, whatever comes of it; switchSuccessCount grows in playerEndSwitch. The
// moment is kept in seconds of the wall clock, and playerEndSwitch must subtract it in the same
// unit.
void Manager::playerStartSwitch(Controller) {
  ++statisticsModel.switchCount;
  statisticsModel.startSwitchQualityTime = WallUs() / 1e6;
}

// Brings the model up to date with the new stream, so that later records describe what is playing
// now. The controller must not be null. The native table replaces the code and the file format
// just where it holds a text; otherwise the former values stay.
void Manager::takeSwitchedStream(Controller controller, const QString& videoFormat) {
  MXEnginePlayState& player = *controller->player;
  auto& model = statisticsModel;
  model.videoFormat = videoFormat;
  model.decodingType = decodingTypeForPlayer(player);
  model.isP2PPlay = player.videoStreamType == MXEnginePlayState::kPeerStream;
  const QVariantMap& native = coreTable("5").dimKeys;
  if (isText(native["videoCode"])) model.videoCode = native["videoCode"].toString();
  if (isText(native["fileFormat"])) model.fileFormat = native["fileFormat"].toString();
}

void Manager::playerEndSwitch(Controller controller, const QVariantMap& userInfo) {
  if (!controller) return;
  const bool succeeded = booleanOf(userInfo.value("succeed"));
  // A change of language is no change of quality: it refreshes the model if it succeeded, but
  // sends no record and touches neither the success count nor the timers.
  if (MVHD_asString(userInfo.value("switchType")) == "SwitchLanguage") {
    if (succeeded) takeSwitchedStream(controller, playingFormat(controller));
    return;
  }
  const QString before = MVHD_asString(userInfo.value("lastQuality"));
  const QString after = MVHD_asString(userInfo.value("quality"));
  double playTime = 0;
  if (succeeded) {
    takeSwitchedStream(controller, videoFormatCommitFromQuality(after, controller));
    ++statisticsModel.switchSuccessCount;
    // The Dolby timer reacts to crossing the border between Dolby and other qualities. A switch
    // from one Dolby quality to another passes both tests by and leaves the timer running.
    if (!isDolby(before) && isDolby(after)) start(kDolbyTimer);
    if (isDolby(before) && !isDolby(after)) stopDolbyTime();
    // The time spent in the quality just left; the timer then starts again for the new one. After
    // a failed switch it simply runs on and 0 is reported: 60 s of play, a failed switch and 30 s
    // more are measured as one stretch by the next success.
    playTime = stop(kQualityTimer);
    start(kQualityTimer);
  }

  MXEnginePlayState& player = *controller->player;
  Record record{oneChangeDimensionInfo(), oneChangeMeasureInfo()};
  p_appendOneChangeCommon(controller, record);
  appendCoreTable("5", record);
  // After the native table, whose "isSuccess" is only that of a switch of its own.
  record.dimensions.insert({{"changeType", "0"},
                            {"isSuccess", flagText(succeeded)},
                            {"changeStateBefore", videoFormatCommitFromQuality(before, controller)},
                            {"changeStateAfter", videoFormatCommitFromQuality(after, controller)}});
  // Times here go out in milliseconds. A switch begun at 100.0 s and ended at 101.2 s has a
  // "timeConsume" of 1200. A live play reports a length of 0 instead of asking the core player.
  record.measures.insert(
      {{"timeConsume", (WallUs() / 1e6 - statisticsModel.startSwitchQualityTime) * 1000},
       {"currentPosition", player.currentTime * 1000},
       {"videoPlayDuration", player.isLivePlay ? 0 : player.player()->tailDuration() * 1000},
       {"PlayTime", playTime}});
  Monitor::commitVpmOneChangeWithDimensionInfo(record.dimensions, record.measures);
}

// A switch the player made by itself. It shares the change type and the native table with
// playerEndSwitch, but does not touch the switch counts or the quality timer.
void Manager::playerAutoBitRateSwitch(Controller controller, const QString&) {
  if (!controller) return;
  Record record{oneChangeDimensionInfo(), oneChangeMeasureInfo()};
  p_appendOneChangeCommon(controller, record);
  record.dimensions["changeType"] = "0";
  appendCoreTable("5", record);
  Monitor::commitVpmOneChangeWithDimensionInfo(record.dimensions, record.measures);
}

void Manager::playerBufferAdaptCommit(Controller controller, const QVariantMap&) {
  commitOneEvent(controller, "0");
}

void Manager::playerSwitchCdnIPCommit(Controller controller, const QVariantMap&) {
  commitOneEvent(controller, "1");
}

// Common path of the two commits above, which differ in the event type alone. Their info maps are
// not used; the details of the event come from native table "7".
void Manager::commitOneEvent(Controller controller, const char* eventType) {
  if (!controller) return;
  Record record{oneEventDimensionInfo(), oneEventMeasureInfo()};
  p_appendOneEventCommon(controller, record);
  record.dimensions["eventType"] = eventType;
  appendCoreTable("7", record);
  Monitor::commitVpmOneEventWithDimensionInfo(record.dimensions, record.measures);
}

// Unlike the other events, this one merges no native table: the details are the two keys copied
// from the caller's map, marked unknown if missing.
void Manager::playerSubtitleReport(Controller controller, const QVariantMap& extraInfo) {
  if (!controller) return;
  Record record{subtitleEventDimensionInfo(), subtitleEventMeasureInfo()};
  p_appendSubtitleEventCommon(controller, record);
  record.dimensions["eventType"] = "1";
  copyOrUnknown(extraInfo, {"errorCode", "URL"}, record.dimensions);
  Monitor::commitSubtitleEventWithDimensionInfo(record.dimensions, record.measures);
}

void Manager::playerVipOpSceneReportWithExtraInfo(Controller controller,
                                                  const QVariantMap& extraInfo) {
  if (!controller) return;
  QVariantMap dimensions = playVipOpSceneDimensionInfo();
  copyOrUnknown(extraInfo, {"op_scene", "op_source"}, dimensions);
  // These values come from the answer to the play request, which playerRequestDoneInfo stored in
  // the model, so that method has to run first. They are inserted last and thus win over the
  // defaults.
  dimensions.insert({{"psid", statisticsModel.psid},
                     {"client_ts", statisticsModel.upsClientTs},
                     {"mxid", statisticsModel.upsMxid},
                     {"vid", statisticsModel.upsVid},
                     {"videoName", statisticsModel.upsVideoName}});
  Monitor::commitPlayVipOpSceneWithDimensionInfo(dimensions, playVipOpSceneMeasureInfo());
}
