// The end of a play, its errors and its pauses.

#include "player/playerengine/base/adaptors.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/statistics/manager/statistics_manager.h"
#include "player/playerengine/statistics/monitor/engine_app_monitor.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "player/playerengine/statistics/playlink/playlink_analysis.h"
#include "player/playerengine/statistics/recorders/dispatch.h"
#include "player/playerengine/statistics/recorders/heart_beat.h"
#include "player/playerengine/statistics/recorders/time_cost.h"
#include "sdk/values/safe_value.h"

using Manager = NPVIzudirEngineStatisticsManager;

using Dispatch = NPVIzudirEngineStatisticsDispatch;

namespace {

// The codes for which playerOccurError adds the details of the download.
bool isNetworkFailure(int64_t code) {
  return QList<int64_t>{1002, 1006, 1007, 1010, 1111, 2004}.contains(code);
}

}  // namespace

void Manager::playerEndPlay(Controller controller, bool occurError) {
  if (!controller) return;
  // The player is questioned before commitEnd, which reads the core's tables. Moved below it,
  // these calls would come too late for the end record.
  controller->player->player()->getPlayerInfoBeforeDestroy();
  takeVideoInformation(controller);
  commitEnd(controller);
  if (const auto& collector = controller->configuration.timeCostCollectModule) {
    collector->resetTimeCostStatisticsInfo();
  }
  // A play that ended in an error is not counted as a success.
  if (!occurError) commitSuccessSample(controller, true);
  // Goes up after the end and the sample have been sent, so both still see the index of the play
  // that ends.
  ++videoLoopIndex;
  uploadFlowInfoWithInterPlayer(*controller->player, controller, true);
  MXPlayerHeartBeat::sharedInstance()->p_stopHeartBeat();
  playerPlayAbnormalSummary(controller, {});
}

// Keeps the longest stretch in seconds, not the sum: stops that yield 40000 and then 25000
// milliseconds leave 40.
void Manager::stopDolbyTime() {
  double& longest = statisticsModel.dolbyMaxPlayedTime;
  longest = std::max(longest, stop(kDolbyTimer) / 1000);
}

void Manager::commitEnd(Controller controller) {
  MXEnginePlayState& player = *controller->player;
  auto& model = statisticsModel;
  const QVariantMap& native = coreTable("0").valKeys;
  model.videoFrameRate = MVHD_asDouble(native.value("videoFrameRate"));
  model.avgVideoBitrate = MVHD_asDouble(native.value("avgVideoBitrate"));
  model.avgKeyFrameSize = MVHD_asDouble(native.value("avgKeyFrameSize"));
  model.playType = "end";
  model.playWay = playWayStr(player);
  model.videoFormat = playingFormat(controller);
  // Must come before the measures below, which read dolbyMaxPlayedTime, or a stretch still running
  // at the end would be missing.
  if (isDolby(player.quality)) stopDolbyTime();
  // Seconds become milliseconds, so 12.5 gives 12500. A live play has no length and reports 0.
  model.videoPlayDuration = player.isLivePlay ? 0 : player.player()->tailDuration() * 1000;
  model.duration = stop(kPlayTimer);
  model.cdnUrlReqDuration = cdnDelayDuration;
  describeSource(controller);
  noteFileFormat(player);

  // Later entries replace earlier ones with the same key, so the core's dimensions, inserted last,
  // have the final word.
  model.extraInfo = onePlayExtraInfo();
  appendOnePlayDimensions(controller, model.extraInfo);
  model.extraInfo["DolbyType"] = dolbyType(controller);
  model.extraInfo["offlineAdTimeOut"] = QString::number(player.offlineAdTimeOutStatus);
  model.extraInfo.insert(coreTable("0").dimKeys);
  // The longest Dolby stretch goes back to milliseconds here: 40 is sent as 40000.
  model.extStatisticsData =
      onePlayMeasures(controller, {{"degradeTimes", qint64{model.autoSmoothCount}},
                                   {"FrameLossCount", qint64{player.dropFrameCounts}},
                                   {"DolbyTime", model.dolbyMaxPlayedTime * 1000},
                                   {"switchCount", qint64{model.switchSuccessCount}}});
  // A time-shifting play still updates the model and stops its timers, but sends no end record.
  if (!player.isTimeShifting) Dispatch::playKeyStatisticsWithModel(model);
}

void Manager::playerOccurError(Controller controller, const QVariantMap& errorInfo) {
  const QVariantList codes = MVHD_arrayValueForKey(errorInfo, "ErrorInfo").toList();
  // value() yields an invalid variant for an index past the end, so a list with fewer than three
  // codes can be read without a check.
  const int64_t first = MVHD_asLongLong(codes.value(0));
  const int64_t second = MVHD_asLongLong(codes.value(1));
  // Subcodes that are not reported leave before noteOnePlayerEntry, so they do not count as an
  // entry to the player.
  if (!controller || isUnreportedSubCode(second)) return;
  noteOnePlayerEntry(controller);
  // The second code is the more exact one and wins when it is at least 1: 1006 with 3 reports 3,
  // while 1006 with 0 or -1 reports 1006.
  const int64_t code = second >= 1 ? second : first;
  if (code == 0) return;

  Player player = *controller->player;
  auto& model = statisticsModel;
  // Before the start there is no playing format yet, so it is taken from the player itself. The
  // measures, dimensions and file format below are split by the same flag.
  model.videoFormat =
      hasStartPlay ? playingFormat(controller) : videoFormatFromInternalPlayer(player, controller);
  model.playWay = playWayStr(player);
  describeSource(controller);

  NPNStatisticsPlayError error;
  error.videoStartPlay = hasStartPlay;
  error.setErrorCode(QString::number(code));
  error.extStatisticsData = hasStartPlay ? playingMeasuresInfo() : beforePlayMeasuresInfo();
  // Inserted after the measures of the phase, so the player's own replace those with the same key.
  error.extStatisticsData.insert(playerMeasures(controller));
  error.extStatisticsData["impairmentCount"] = qint64{model.loadCount};
  QVariantMap& dimensions = error.extInfoData;
  dimensions = hasStartPlay ? playingExtraInfo() : beforePlayExtraInfo();
  dimensions.insert(commonExtraInfo(controller));
  dimensions.insert(
      {{"brokenLink", brokenLink()},
       {"clientIP", orUnknown(model.upsClientIP)},
       {"vvSource", vvSource(controller)},
       {"levelOneErrorCode", QString::number(MVHD_asLongLong(errorInfo.value("ErrorCode")))},
       {"subErrorCode", QString::number(MVHD_asLongLong(codes.value(2)))},
       {"videoType", video_ctype()},
       {"fileFormat",
        hasStartPlay ? orUnknown(model.fileFormat) : fileFormatWithUrl(player.currentKeyUrl)}});
  if (player.isLocalPlay) {
    dimensions.insert({{"sliceId", presentText(player.currentSliceId)},
                       {"fileId", presentText(player.currentFileId)},
                       {"serverMd5", presentText(player.currentServerMd5)}});
  }
  p_appendReuseDimension(controller, dimensions);
  // Tests the first code, not the one reported: 1002 with 5 is sent as error 5 and still gets the
  // download details.
  if (isNetworkFailure(first)) {
    appendDownloadDetails(controller, error);
    // A play from the disk has no link to analyse, even if its code is among the network failures.
    if (!model.playsFromDisk())
      MXPlaylinkAnalysis::sharedInstance()->startPlaylinkAnalysis(0, error.errorCode(), {});
  }
  Dispatch::playErrInfoStatisticsWithModel(model, error);
}

// The texts go to the dimensions and the speed to the measures, while the times and sizes have
// fields of their own in the error.
void Manager::appendDownloadDetails(Controller controller, NPNStatisticsPlayError& error) {
  const QVariantMap download = controller->player->player()->getVideoDownloadInfo();
  for (const char* key : {"URL", "IP", "lastAction", "via", "connList"}) {
    MVHD_setObject(error.extInfoData, download.value(key), key);
  }
  MVHD_setObject(error.extStatisticsData, download.value("downloadSpeed"), "downloadSpeed");
  error.KTime = MVHD_asDouble(download.value("KTime"));
  error.CDNTime = MVHD_asDouble(download.value("CDNTime"));
  error.cacheSize = MVHD_asDouble(download.value("cacheSize"));
  error.totalSize = MVHD_asDouble(download.value("totalSize"));
  // Reads the IP back from the dimensions, so it has to follow the loop that copies it there.
  error.cdnIP = orUnknown(textOf(error.extInfoData.value("IP")));
}

// The part that the summary and the detail share. The core's table goes in first, so the entries
// added here replace its values under the same keys.
Manager::Record Manager::abnormalRecord(Controller controller, const char* tableId) {
  Player player = *controller->player;
  Record record;
  appendCoreTable(tableId, record);
  record.dimensions.insert({{"psid", orUnknown(statisticsModel.psid)},
                            {"playerSource", orUnknown(controller->configuration.playerSource)},
                            {"playWay", playWayStr(player)},
                            {"deviceChip", MXEngineUtility::machine()},
                            {"isVip", statisticsModel.isVipStr},
                            {"showid", player.showId},
                            {"vid", player.vid},
                            {"dolbyType", dolbyType(controller)}});
  return record;
}

// Uses table "13" and adds the stream type. playerEndPlay calls it last, so each end with a
// controller sends one summary; the second argument is not used.
void Manager::playerPlayAbnormalSummary(Controller controller, const QVariantMap&) {
  if (!controller) return;
  Record record = abnormalRecord(controller, "13");
  record.dimensions["streamType"] = getStreamType(*controller->player);
  MXEngineAppMonitor::commitPlayAbnormalSummaryEventWithDimensionInfo(record.dimensions,
                                                                      record.measures);
}

// Differs from the summary in its table, "14", and in leaving out the stream type.
void Manager::playerPlayAbnormalDetail(Controller controller, const QVariantMap&) {
  if (!controller) return;
  const Record record = abnormalRecord(controller, "14");
  MXEngineAppMonitor::commitPlayAbnormalDetailEventWithDimensionInfo(record.dimensions,
                                                                     record.measures);
}

// Pausing and resuming walk the same list, so a timer added to kPausedTimers is handled by both.
// Timers outside it run on during a pause.
void Manager::playerPausePlay(Controller) {
  for (const TimerType type : kPausedTimers) timer.pauseTimerOfType(type);
}

void Manager::playerResumePlay(Controller) {
  for (const TimerType type : kPausedTimers) timer.resumeTimerOfType(type);
}

void Manager::updateHeartBeatTime(Controller controller) {
  // The controller serves only as a sign that an engine exists; the heartbeat itself is shared and
  // takes nothing from it.
  if (controller) MXPlayerHeartBeat::sharedInstance()->playingTimeChanged();
}
