// The manager's state, and what its records have in common.

#include "player/playerengine/statistics/manager/statistics_manager.h"
#include "player/playerengine/base/adaptors.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/base/player_constant.h"
#include "player/playerengine/base/player_item.h"
#include "player/playerengine/base/vantor.h"
#include "player/playerengine/prerequest/prerequest_manager.h"
#include "player/playerengine/statistics/manager/heart_beat_helper.h"
#include "player/playerengine/statistics/monitor/internet_status.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "player/playerengine/statistics/recorders/time_cost.h"
#include "sdk/values/safe_value.h"

using Manager = NPVIzudirEngineStatisticsManager;

namespace {

using ItemText = std::optional<QString> (MXEnginePlayerItem::*)() const;

// Only of an item that has such a text.
void appendItemText(const MXEnginePlayState& player, ItemText text, const char* key,
                    QVariantMap& dimensions) {
  // Without an item, or with an accessor that returns nullopt, the key is not touched, so a
  // placeholder or an earlier value stays in the map. An empty text still counts as present and is
  // written.
  if (!player.playItem) return;
  if (const auto value = (*player.playItem.*text)()) dimensions[key] = presentText(*value);
}

// Without a collector the result is an empty map, so callers can insert it or look up a key in it
// without a check of their own.
QVariantMap timeCosts(const MXEngineController& controller) {
  const auto& collector = controller.configuration.timeCostCollectModule;
  return collector ? collector->timeCostStatisticsInfo() : QVariantMap();
}

}  // namespace

// The play timer runs from construction. The module makes a new manager when a play leaves the
// initial state, so the time before the first picture is counted from there.
Manager::NPVIzudirEngineStatisticsManager()
    : heartBeatHelper(std::make_shared<NPVIzudirEngineStatisticsHeartBeatHelper>()) {
  start(kPlayTimer);
}

// Counts settings that differ from normal speed, with a tolerance for rounding: 1.25 counts, while
// 1.0 and 1.0000005 do not. The previous speed is not compared, so setting 2.0 twice adds two, and
// going back to 1.0 adds nothing.
void Manager::setPlaybackSpeedEvent(double speed) {
  if (std::abs(speed - 1) > 0.000001) ++statisticsModel.changePlaybackSpeedCount;
}

QVariantMap Manager::statisticsInfo() const {
  return {{"duration", statisticsModel.duration},
          {"loadDuration", statisticsModel.loadDuration},
          {"loadCount", qint64{statisticsModel.loadCount}},
          {"adPlayDuration", statisticsModel.adPlayDuration}};
}

QVariantMap Manager::curStatisticsInfo() const {
  QVariantMap info;
  MVHD_setObject(info, statisticsModel.decodingType, "decodingType");
  MVHD_setObject(info, statisticsModel.videoCode, "videoCode");
  return info;
}

// The timer reads in seconds and the records use milliseconds: a reading of 12.5 becomes 12500.
double Manager::currentPlayDuraion() { return timer.currentDurationOfTimerType(kPlayTimer) * 1000; }

QString Manager::brokenLink() {
  return flagText(internetStatus() == ReachabilityMonitor::kNotReachable);
}

void Manager::describeSource(Controller controller) {
  // Player is an alias of a const reference, so this line binds to the controller's own state and
  // copies nothing. The controller and its player must not be null here.
  Player player = *controller->player;
  statisticsModel.isLive = player.isLivePlay;
  statisticsModel.isP2PPlay = player.videoStreamType == MXEnginePlayState::kPeerStream;
  statisticsModel.sourceIdentity = sourceIdentityStrBySourceType(player.sourceType);
  statisticsModel.isVipStr = flagText(controller->isVipUser());
}

// Writes only when the flag is set; otherwise the core type that was stored before stays.
void Manager::noteOnePlayerEntry(Controller controller) {
  if (controller->configuration.configItem.isFromOnePlayer) statisticsModel.playerCoreType = "10";
}

// The native core's word holds over a guess from the address.
void Manager::noteFileFormat(Player player) {
  // A null text and the unknown placeholder both count as no answer and lead to the guess from the
  // address. An empty text that is not null counts as an answer and is kept.
  const QString native = MVHD_asString(coreTable("0").dimKeys.value("fileFormat"));
  const bool isKnown = !native.isNull() && native != kUnknownDimension;
  statisticsModel.fileFormat = isKnown ? native : fileFormatWithUrl(player.currentKeyUrl);
}

// Taking an index changes the manager, which is why this is not const. The first record of a
// manager gets "0" and the second "1". Call it once for a record, since a result that is thrown
// away leaves a gap in the numbering.
QVariantMap Manager::commonExtraInfo(Controller controller) {
  const MXEngineConfiguration& configuration = controller->configuration;
  return versioned({{"playerCore", orUnknown(statisticsModel.playerCoreType)},
                    {"decodingType", orUnknown(statisticsModel.decodingType)},
                    {"vvId", orUnknown(configuration.onePlaySessionId)},
                    {"videoCode", orUnknown(statisticsModel.videoCode)},
                    {"playerSource", orUnknown(configuration.playerSource)},
                    {"VPMIndex", QString::number(VPMIndex++)},
                    {"netStatus", statisticsModel.currentNetworkStatusZTString()},
                    {"freeFlowType", getFreeFlowType(controller)}});
}

// Inserting a map overwrites equal keys, so the values here win over what the caller put in
// before. Keys that are special to one event therefore have to be set after this call. It takes
// one index through commonExtraInfo().
void Manager::appendPlayIdentity(Controller controller, QVariantMap& dimensions) {
  Player player = *controller->player;
  dimensions.insert(commonExtraInfo(controller));
  dimensions.insert({{"mediaType", flagText(player.isLivePlay)},
                     {"playWay", playWayStr(player)},
                     {"psid", presentText(statisticsModel.psid)}});
  appendItemText(player, &MXEnginePlayerItem::videoId, "vid", dimensions);
}

void Manager::p_appendOneChangeCommon(Controller controller, Record& record) {
  appendPlayIdentity(controller, record.dimensions);
  record.dimensions["fileFormat"] = orUnknown(statisticsModel.fileFormat);
}

void Manager::p_appendOneEventCommon(Controller controller, Record& record) {
  p_appendSubtitleEventCommon(controller, record);
  record.dimensions["fileFormat"] = orUnknown(statisticsModel.fileFormat);
  // The braces fix the type in the variant to int, so the value is stored as a number.
  record.measures["feedType"] = int{controller->player->player()->isFeedMode()};
}

void Manager::p_appendSubtitleEventCommon(Controller controller, Record& record) {
  appendPlayIdentity(controller, record.dimensions);
  record.dimensions["videoType"] = video_ctype();
  record.dimensions["videoFormat"] = playingFormat(controller);
}

// Does not go through commonExtraInfo(), so these records take no index and the method can be
// const. The ids of the item are stored under keys of their own, "videoVid" and "videoShowId", not
// under "vid" and "showId".
void Manager::p_appendAdMonitorCommon(Controller controller, Record& record) const {
  Player player = *controller->player;
  record.dimensions["playerSource"] = orUnknown(controller->configuration.playerSource);
  record.dimensions["videoFormat"] = playingFormat(controller);
  appendItemText(player, &MXEnginePlayerItem::videoId, "videoVid", record.dimensions);
  appendItemText(player, &MXEnginePlayerItem::showId, "videoShowId", record.dimensions);
}

void Manager::p_appendReuseDimension(Controller controller, QVariantMap& dimensions) const {
  Player player = *controller->player;
  // A live play takes these values from the dictionary in its configuration, some under another
  // name: "liveUrl" becomes "URL" and "cdnType" becomes "isCDN". The early return keeps the
  // model's psid and isVip from replacing them.
  if (player.isLivePlay) {
    constexpr std::pair<const char*, const char*> kLiveKeys[] = {
        {"showId", "showId"}, {"vid", "vid"},       {"liveUrl", "URL"},
        {"psid", "psid"},     {"cdnType", "isCDN"}, {"isVip", "isVip"}};
    for (const auto& [from, to] : kLiveKeys) {
      MVHD_setObject(dimensions, controller->configuration.liveVpmDic.value(from), to);
    }
    return;
  }
  dimensions.insert({{"URL", presentText(player.currentKeyUrl)},
                     {"isRtmpe", isRtmpeStr(controller)},
                     {"psid", presentText(statisticsModel.psid)},
                     {"isVip", presentText(statisticsModel.isVipStr)}});
  appendItemText(player, &MXEnginePlayerItem::videoId, "vid", dimensions);
  appendItemText(player, &MXEnginePlayerItem::showId, "showId", dimensions);
  // A local play has no delivery network to name, so its "isCDN" keeps whatever the map held
  // before.
  if (!player.isLocalPlay) dimensions["isCDN"] = statisticsModel.isP2PPlay ? "p2p" : "cdn";
}

// The extras depend on statisticsModel.playType, so the caller has to set it before the dimensions
// are built.
void Manager::p_appendOnePlayExtraStr(Controller controller, QVariantMap& dimensions) {
  QVariantMap extras = {
      {"hasMaster", orUnknown(statisticsModel.upsHasMasterNode)},
      {"useMaster", flagText(controller->player->isAutoQuality)},
      {"enableMaster", flagText(MXEngineVantor::sharedInstance()->isMasterM3u8Open() != 0)},
      {"deviceScore", MXECorvaHADeviceEvaluation::evaluationForDeviceLevel()}};
  MVHD_setObject(extras, timeCosts(*controller).value("adReqTime"), "adReqTime");
  // Zero and negative durations are left out altogether, so a missing key in the extras means that
  // nothing was measured: 35.0 is added, 0 and -1 are not.
  const auto addMeasured = [&extras](const char* key, double value) {
    if (value > 0) extras[key] = value;
  };
  // Only the begin record carries the prerequest durations. They are held by a shared manager, so
  // they are read first and cleaned afterwards; the other way round the record would lose them.
  if (statisticsModel.playType == "begin") {
    MXEPrerequestManager* prerequests = MXEPrerequestManager::sharedManager();
    extras.insert(prerequests->durationStringStatisticsInfo());
    addMeasured("D_enginPlayToInternalPlay", statisticsModel.D_enginPlayToInternalPlay);
    prerequests->cleanDurationStatisticsInfo();
  }
  addMeasured("firstFrameToUI", statisticsModel.D_firstFrameToUI);
  addMeasured("D_prepareDoneToStartPlay", statisticsModel.D_prepareDoneToStartPlay);
  // The extras travel as one text in a single dimension, with ";" passed as the separator, so they
  // are converted after the last one is added.
  dimensions["extras"] = MXEnginePlayerConstant::convertDicToStringWithInputDic(extras, ";");
}

// Of both the begin and the end.
void Manager::appendOnePlayDimensions(Controller controller, QVariantMap& dimensions) {
  MXEnginePlayState& player = *controller->player;
  // Only a null text becomes "0" below; an empty text that is not null is reported as it is.
  const QString& useFirstSlice = controller->configuration.useFirstSlice;
  dimensions.insert(commonExtraInfo(controller));
  // "netStatus" is already in the map from commonExtraInfo(), which reads the current network
  // state. This insert comes second on purpose of order: the status stored in the model replaces
  // it.
  dimensions.insert({{"loopPlayIndex", QString::number(videoLoopIndex)},
                     {"vvSource", vvSource(controller)},
                     {"useFirstSlice", useFirstSlice.isNull() ? "0" : useFirstSlice},
                     {"videoType", video_ctype()},
                     {"isAdLocalPath", player.isAdOnline ? "0" : "2"},
                     {"CDNIP", presentText(currentClipCdnIp)},
                     {"startClarity", orUnknown(statisticsModel.upsStartClarity)},
                     {"streamType", getStreamType(player)},
                     {"netStatus", orUnknown(statisticsModel.netStatus)},
                     {"isFirstPlay", flagText(player.firstPlay())}});
  // A missing item and an item without preload information both end as nullopt, and then the key
  // keeps its earlier value.
  if (const auto preload = player.playItem ? player.playItem->preloadInfo() : std::nullopt) {
    dimensions["preloadinfo"] = orUnknown(*preload);
  }
  p_appendOnePlayExtraStr(controller, dimensions);
  // Comes last, so for a live play the values of the configuration's dictionary win over equal
  // keys set above.
  p_appendReuseDimension(controller, dimensions);
}

// Later inserts win, so the order is a ranking: placeholders, player counters, model durations,
// the caller's own values, time costs, and at the top the native core. A key that is in both own
// and the core's table "0" ends with the core's value.
QVariantMap Manager::onePlayMeasures(Controller controller, const QVariantMap& own) {
  QVariantMap measures = onePlayMeasuresInfo();
  measures.insert(playerMeasures(controller));
  measures.insert({{"D_prepareDone", statisticsModel.D_prepareDone},
                   {"D_create_prepare", statisticsModel.D_create_prepare},
                   {"D_before_videogeted", statisticsModel.D_before_videogeted},
                   {"D_ui", statisticsModel.D_ui},
                   {"p2pCode", qint64{p2pCode(controller)}},
                   {"feelingStartDuration", statisticsModel.feelingStartDuration}});
  measures.insert(own);
  measures.insert(timeCosts(*controller));
  measures.insert(coreTable("0").valKeys);
  return measures;
}

QVariantMap Manager::playerMeasures(Controller controller) const {
  return {{"speedX", qint64{statisticsModel.changePlaybackSpeedCount}},
          {"feedType", int{controller->player->player()->isFeedMode()}}};
}
