// What the native core tells: its tables, clips and byte counts.

#include "player/playerengine/base/adaptors.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/base/player_constant.h"
#include "player/playerengine/statistics/manager/statistics_manager.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "sdk/values/safe_value.h"

using Manager = NPVIzudirEngineStatisticsManager;

namespace {

QVariantMap pairsIn(const QString& text) {
  return MXEnginePlayerConstant::parseStringToDicWithinputStr(text, ";", "=");
}

// The keys a table already has decide what it takes in: {a: 0} given {a: 1, b: 2} becomes {a: 1}.
// A key the core newly sends is therefore dropped until the table lists it.
void replaceKnown(QVariantMap& table, const QVariantMap& values) {
  for (const auto& [key, value] : values.asKeyValueRange()) {
    if (table.contains(key)) table[key] = value;
  }
}

}  // namespace

// An id without a table gets an empty one here, which replaceKnown never fills.
NPVIzudirEngineStatisticsModel::CoreTable& Manager::coreTable(const char* id) {
  return statisticsModel.corvaCoreStatisticsData[id];
}

// Values of the core replace those already in the record under the same key, so what must win over
// them has to be added afterwards.
void Manager::appendCoreTable(const char* id, Record& record) {
  record.dimensions.insert(coreTable(id).dimKeys);
  record.measures.insert(coreTable(id).valKeys);
}

void Manager::playerCorvaCoreStatisticsDataProcess(Controller, const QVariantMap& message) {
  p_corvaCoreStatisticsDataProcessMsgId(textOf(message.value("msgId")),
                                        pairsIn(textOf(message.value("paramStr"))));
}

// These values are asked of the player instead of arriving in a message, and take the same path
// under an id of their own.
void Manager::takeVideoInformation(Controller controller) {
  p_corvaCoreStatisticsDataProcessMsgId("-11111",
                                        controller->player->player()->getVideoInformation());
}

void Manager::p_corvaCoreStatisticsDataProcessMsgId(const QString& messageId,
                                                    const QVariantMap& values) {
  // One message may feed several tables, and an unknown id feeds none. The values are offered to
  // both halves of a table, and each half picks out the keys it has.
  for (const QString& id : Keys::coreMsgIdTableIdsRelateInfo().value(messageId)) {
    auto& table = statisticsModel.corvaCoreStatisticsData[id];
    replaceKnown(table.dimKeys, values);
    replaceKnown(table.valKeys, values);
  }
}

void Manager::playerSeekdoneParseParamStr(Controller, const QString& text) {
  // Replaces the values of the previous seek as a whole; nothing is merged.
  statisticsModel.seekdoneParamDic = pairsIn(text);
}

void Manager::setCurrentVideoClipInfo(const QVariantMap& clip) {
  // The lock covers the current clip and the list together, so that its other holders do not see
  // one changed without the other.
  const std::scoped_lock lock(mClipLock);
  currentClipInfo = {.cdnIndex = textOf(clip.value("cdn_index")),
                     .cdnIP = textOf(clip.value("cdn_ip"))};
  // A clip is added at each call, even if it repeats the last one.
  statisticsModel.videoClipInfoArray << currentClipInfo;
}

// Called with isEnd false at each heartbeat and with true once from playerEndPlay, before the
// beats stop.
void Manager::uploadFlowInfoWithInterPlayer(MXEnginePlayState& player, Controller controller,
                                            bool isEnd) {
  if (!controller) return;
  const QVariantMap bytes = player.player()->getVideoFlowInfo();
  QVariantMap flow = {{"CDNDownloadSize", MVHD_asDouble(bytes.value("cdn"))},
                      {"PCDNDownloadSize", MVHD_asDouble(bytes.value("p2p"))},
                      {"streamType", getStreamType(player)},
                      {"vid", player.vid.isNull() ? "n/a" : player.vid},
                      {"showId", player.showId.isNull() ? "n/a" : player.showId},
                      {"mediaType", player.isLivePlay},
                      {"psid", presentText(statisticsModel.psid)},
                      {"feedType", player.player()->isFeedMode()},
                      {"p2pCode", qint64{p2pCode(controller)}}};
  MVHD_setObject(flow, statisticsModel.videoFormat, "videoFormat");
  MXEngineP2P::sharedInstance()->uploadFlowInfo(flow, isEnd);
  // The carrier's client is optional, and gets the same row as the P2P side.
  if (MXEngineWoVideo* carrier = controller->configuration.woClient) {
    carrier->uploadFlowInfo(flow, isEnd);
  }
}

void Manager::playerAdFlowInfoReport(Controller controller, const QVariantMap& extraInfo) {
  if (!controller || !controller->configuration.woClient) return;
  // Works on a copy, in which mediaType replaces a value the caller may have given.
  QVariantMap flow = extraInfo;
  flow["mediaType"] = controller->player->isLivePlay;
  controller->configuration.woClient->uploadAdFlowInfo(flow);
}
