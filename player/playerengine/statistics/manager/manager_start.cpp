// From the request to the first picture.

#include "common/osal/clock_time.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/base/engine_codes.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/prerequest/prerequest_manager.h"
#include "player/playerengine/statistics/manager/heart_beat_helper.h"
#include "player/playerengine/statistics/manager/statistics_manager.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "player/playerengine/statistics/recorders/dispatch.h"
#include "sdk/values/safe_value.h"

using Manager = NPVIzudirEngineStatisticsManager;

using Dispatch = NPVIzudirEngineStatisticsDispatch;

namespace {

// The two kinds of advertisement shown before the video. They belong to the start of the play, so
// adStartShow and adEndShow let them move the start timers; other kinds leave those timers alone.
bool isPreRoll(int showType) {
  return showType == kEngineShowPreAd || showType == kEngineShowVipPreAd;
}

// Nothing for a failure that is not to be reported.
std::optional<int64_t> requestErrorNumber(const QVariantMap& errorInfo) {
  constexpr int kOffline = 29999;
  const int64_t code = MVHD_asLongLong(errorInfo.value("ErrorCode"));
  // Any code but kEndRequestFailed is an answer of the service, reported if its code is on the
  // list to report. It is mapped to 20000 minus the code: -3000 becomes 23000.
  if (code != kEndRequestFailed) {
    if (!NPNStatisticsPlayRequestError::isNeedReportBusinessErrorCode(code)) return {};
    return 20000 - code;
  }
  const QVariant cause = errorInfo.value("UPSErrorInfo");
  const auto error = cause.value<http::Error>();
  // A null pointer tells the parser that no cause was given. Passing the default-built error
  // instead would look like a real one. Being offline yields no number, so the caller sends no
  // record for it.
  const int number = NPNStatisticsPlayRequestError::parserError(cause.isValid() ? &error : nullptr);
  return number == kOffline ? std::nullopt : std::optional<int64_t>(number);
}

}  // namespace

void Manager::playerRequestFinishInfo(Controller) {
  statisticsModel.videoUrlReqTime = stop(kRequestTimer);
}

void Manager::playerRequestDoneInfo(Controller controller) {
  // Both timers start at the answer, before the early return, so that the steps are timed even if
  // the answer holds no data. willEnterAssetReady stops the item timer and playerStateToAssetReady
  // the asset timer.
  start(kAnswerToAssetTimer);
  start(kAnswerToItemTimer);
  if (!controller || controller->player->upsInfo.isEmpty()) return;
  const QVariantMap& answer = controller->player->upsInfo;
  const auto text = [&answer](const char* node, const char* key) {
    return textOf(MVHD_safeObjectForKey(answer.value(node), key));
  };
  auto& model = statisticsModel;
  model.upsClientIP = text("ups", "ups_client_netip");
  model.psid = text("ups", "psid");
  model.upsClientTs = text("ups", "ups_ts");
  model.isSpaceNavigation =
      MVHD_arrayValueForKey(answer.value("video"), "type").toList().contains("space_navigation");
  model.upsVid = text("video", "encodeid");
  model.upsVideoName = text("video", "title");
  model.upsMxid = text("user", "mxid");
  model.upsVip = text("user", "vip");
  model.upsTrialType = text("trial", "type");
  // Three outcomes: without a "controller" dictionary the model keeps its former value, with one
  // that lacks the key the value is "0", and otherwise the text is taken over.
  if (isDictionary(answer.value("controller"))) {
    const QString clarity = text("controller", "startClarity");
    model.upsStartClarity = clarity.isNull() ? "0" : clarity;
  }
  model.upsHasMasterNode = flagText(!MVHD_arrayValueForKey(answer, "master").toList().isEmpty());
}

// Reports a play that failed at the request. An empty errorInfo means there is nothing to report.
// The quality is read from the engine's state and not from the core player, and the decoding type
// is a fixed "2".
void Manager::playerEndRequestInfo(Controller controller, const QVariantMap& errorInfo) {
  if (!controller || errorInfo.isEmpty()) return;
  Player player = *controller->player;
  noteOnePlayerEntry(controller);
  statisticsModel.decodingType = "2";
  statisticsModel.videoFormat = videoFormatFromInternalPlayer(player, controller);
  statisticsModel.isLive = false;
  statisticsModel.sourceIdentity = sourceIdentityStrBySourceType(player.sourceType);
  statisticsModel.playWay = "net";
  const std::optional<int64_t> number = requestErrorNumber(errorInfo);
  // The model was filled above before this check, so its fields change even when the failure is
  // one that is not sent.
  if (!number) return;

  NPNStatisticsPlayRequestError error;
  error.setErrorCode(QString::number(*number));
  error.extInfoData = beforePlayExtraInfo();
  error.extInfoData.insert(commonExtraInfo(controller));
  error.extInfoData.insert({{"brokenLink", brokenLink()},
                            {"vid", presentText(player.vid)},
                            {"vvSource", vvSource(controller)},
                            {"psid", presentText(statisticsModel.psid)},
                            {"isCDN", "cdn"}});
  error.extStatisticsData = beforePlayMeasuresInfo();
  error.extStatisticsData.insert(playerMeasures(controller));
  Dispatch::requestErrInfoStatisticsWithModel(statisticsModel, error);
}

// First of two steps that split the time from the answer to the ready asset. It has to run before
// playerStateToAssetReady, which stops the timer started here.
void Manager::willEnterAssetReady() {
  statisticsModel.D_before_videogeted = stop(kAnswerToItemTimer);
  start(kEnterAssetTimer);
}

// "D_prepareDone" spans the whole way from the answer, "D_create_prepare" just its second part:
// 120 ms before the asset is entered and 80 ms after give 80 and about 200. The timer started last
// runs until the first picture, of a pre-roll or of the video.
void Manager::playerStateToAssetReady(Controller) {
  statisticsModel.D_create_prepare = stop(kEnterAssetTimer);
  statisticsModel.D_prepareDone = stop(kAnswerToAssetTimer);
  start(kAssetToPictureTimer);
}

// Positive when the given date lies after the call to play. If either date is invalid, the former
// value stays.
void Manager::recordEnginePlayToInternalPlay(const QDateTime& date) {
  const QDateTime& called = MXEPrerequestManager::sharedManager()->commonPlayDate;
  if (!date.isValid() || !called.isValid()) return;
  statisticsModel.D_enginPlayToInternalPlay = static_cast<double>(called.msecsTo(date));
}

// The timer's beginning plus its value is the moment it was stopped, in milliseconds since the
// epoch; the click is subtracted from that. A beginning of 1000.2 s, a value of 800 and a click at
// 1000000 give 1000. It must be called before kPlayTimer is started again, which would move the
// beginning.
double Manager::sinceTheClick(double playTimerValue) {
  const QDateTime& click = MXEPrerequestManager::sharedManager()->playClickDate;
  if (!click.isValid()) return kUnknownMeasure;
  return playTimerValue + timer.beginOfTimerType(kPlayTimer) * 1000 - click.toMSecsSinceEpoch();
}

void Manager::adStartShow(Controller, int showType) {
  // With a pre-roll, the first picture the viewer sees is that of the advertisement, so the start
  // times are settled here. The type set here also keeps playerStartPlay from overwriting
  // feelingStartDuration.
  if (isPreRoll(showType)) {
    statisticsModel.beforeDurationAdtype = "视频";
    statisticsModel.D_prepareDoneToStartPlay = stop(kAssetToPictureTimer);
    statisticsModel.adFirstFrameDuration = stop(kPlayTimer);
    statisticsModel.feelingStartDuration = sinceTheClick(statisticsModel.adFirstFrameDuration);
  }
  mAdRunDuration = 0;
  start(kAdShowTimer);
}

void Manager::adEndShow(Controller, bool, int showType) {
  // Added to mAdRunDuration rather than assigned, so that time gathered there since adStartShow is
  // kept.
  statisticsModel.adPlayDuration = mAdRunDuration += stop(kAdShowTimer);
  // Restarted at the end of a pre-roll, so that bufferLatency covers the wait between
  // advertisement and video and not the advertisement itself.
  if (isPreRoll(showType)) start(kPlayTimer);
}

// Closes the start timers, sends the begin record and then starts the clocks of the running play.
// With isStartVideo false the records are still sent, but the quality timers, the trial report and
// the heartbeat are not started.
void Manager::playerStartPlay(Controller controller, bool isStartVideo, bool occurError) {
  if (!controller) return;
  MXEnginePlayState& player = *controller->player;
  auto& model = statisticsModel;
  hasStartPlay = isStartVideo;
  const bool isLoop = videoLoopIndex != 0;
  // A repeated round of a looping video has no start of its own: its latency is 0 and the start
  // timers are not read.
  model.bufferLatency = isLoop ? 0 : stop(kPlayTimer);
  // Zero means not measured yet. After a pre-roll adStartShow has normally stored the value
  // already, and it must not be replaced.
  if (!isLoop && model.D_prepareDoneToStartPlay == 0) {
    model.D_prepareDoneToStartPlay = stop(kAssetToPictureTimer);
  }
  if (model.beforeDurationAdtype == "无广告") {
    model.feelingStartDuration = sinceTheClick(model.bufferLatency);
  }
  if (isStartVideo) {
    if (isDolby(player.quality)) start(kDolbyTimer);
    start(kQualityTimer);
  } else {
    takeVideoInformation(controller);
  }

  // Comes before the success sample, which reads the file format from the model after commitBegin
  // has gone through noteFileFormat.
  commitBegin(controller, isStartVideo);
  if (!occurError) {
    commitSuccessSample(controller, false);
    start(kPlayTimer);
  }
  // Cleared after both commits, because each reads it to hold back its record for a time-shifted
  // start.
  player.isTimeShifting = false;
  if (!isStartVideo) return;

  if (model.upsTrialType == "time") {
    const char* scene = booleanOf(model.upsVip) ? "vip_try_play" : "try_play";
    playerVipOpSceneReportWithExtraInfo(controller, {{"op_scene", scene}, {"op_source", "ups"}});
  }
  // weak_from_this gives a usable pointer only while a shared_ptr owns this manager; otherwise it
  // is empty.
  heartBeatHelper->manager = weak_from_this();
  heartBeatHelper->moduleController = controller;
  MXPlayerHeartBeat::sharedInstance()->p_startHeartBeat(heartBeatHelper);
}

void Manager::commitBegin(Controller controller, bool isStartVideo) {
  MXEnginePlayState& player = *controller->player;
  auto& model = statisticsModel;
  model.playType = "begin";
  model.playWay = playWayStr(player);
  model.netStatus = model.currentNetworkStatusZTString();
  model.videoFormat =
      isStartVideo ? playingFormat(controller) : videoFormatFromInternalPlayer(player, controller);
  describeSource(controller);
  noteOnePlayerEntry(controller);
  // Reads and clears the flag in one step, so that "15" marks a single begin record and a later
  // start does not inherit it.
  if (std::exchange(player.isFeedPlayWithVid, false)) model.playerCoreType = "15";
  model.videoCode = textOf(coreTable("0").dimKeys.value("videoCode"));
  model.decodingType = decodingTypeForPlayer(player);
  noteFileFormat(player);

  model.extraInfo = onePlayExtraInfo();
  // The native table goes over the defaults, the engine's dimensions follow, and the file format
  // is set last so that the model's value is the one sent.
  model.extraInfo.insert(coreTable("0").dimKeys);
  appendOnePlayDimensions(controller, model.extraInfo);
  model.extraInfo["fileFormat"] = model.fileFormat;
  model.extStatisticsData = onePlayMeasures(
      controller, {{"degradeTimes", 0},
                   {"D_Activity_Create_time",
                    MXEPrerequestManager::sharedManager()->durationBetweenRequestToPlayApi()},
                   {"beginStage", isStartVideo ? 2 : -1}});
  // For a time-shifted start the model is filled as usual, but no record goes out.
  if (!player.isTimeShifting) Dispatch::playKeyStatisticsWithModel(model);
}

// The rate of errors needs the good plays too.
void Manager::commitSuccessSample(Controller controller, bool isAtTheEnd) {
  constexpr double kSoonAfterLeaving = 3;
  Player player = *controller->player;
  NPNStatisticsPlayError sample;
  sample.isSuccess = true;
  sample.videoStartPlay = isAtTheEnd;
  QVariantMap& dimensions = sample.extInfoData;
  dimensions = isAtTheEnd ? playingExtraInfo() : beforePlayExtraInfo();
  dimensions.insert(commonExtraInfo(controller));
  dimensions.insert({{"vvSource", vvSource(controller)},
                     {"videoType", video_ctype()},
                     {"fileFormat", orUnknown(statisticsModel.fileFormat)}});
  p_appendReuseDimension(controller, dimensions);
  QVariantMap& measures = sample.extStatisticsData;
  measures = isAtTheEnd ? playingMeasuresInfo() : beforePlayMeasuresInfo();
  measures.insert(playerMeasures(controller));
  if (isAtTheEnd) {
    measures["impairmentCount"] = qint64{statisticsModel.loadCount};
  } else {
    dimensions["IP"] = sample.cdnIP = presentText(currentClipCdnIp);
  }
  // Marks samples taken shortly after the viewer clicked back. A click at 100 s counts at 102.5 s
  // but no longer at 103 s. A code of 0 means there is none, so the sample then stays without one
  // while the time to the click is still added.
  if (WallUs() / 1e6 - player.clickBackTime < kSoonAfterLeaving) {
    if (player.playCodeOnClickBack)
      sample.setErrorCode(QString::number(player.playCodeOnClickBack));
    measures["loading2backtime"] = player.loading2backtime * 1000;
  }
  if (!player.isTimeShifting) Dispatch::playErrInfoStatisticsWithModel(statisticsModel, sample);
}
