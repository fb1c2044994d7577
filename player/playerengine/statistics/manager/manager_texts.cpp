// The values of the records that are derived from the engine's state.

#include "player/playercore/contracts/player_codes.h"
#include "player/playerengine/base/adaptors.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/items/core_player_item.h"
#include "player/playerengine/playinfo/play_model.h"
#include "player/playerengine/statistics/manager/statistics_manager.h"
#include "player/playerengine/statistics/monitor/internet_status.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "player/playerengine/statistics/recorders/shared_model.h"
#include "sdk/values/safe_value.h"

using Manager = NPVIzudirEngineStatisticsManager;

namespace {

// Two names lead to each format: "hd2" and "mp5hd2" both give "超清". No name stands in more than
// one row, so the order of the rows does not matter; keep it that way when adding one.
constexpr struct {
  const char* quality;
  const char* alias;
  const char* format;
} kVideoFormats[] = {
    {"flv", "mp5sd", "标清"},
    {"3gphd", "3gphd", "省流"},
    {"mp4", "mp5hd", "高清"},
    {"hd2", "mp5hd2", "超清"},
    {"hd3", "mp5hd3", "1080P"},
    {"hls4hd2_sdr", "hls4hd2_pwsdr", "720HDR"},
    {"hls4hd3_sdr", "hls4hd3_pwsdr", "1080HDR"},
    {"hls4hd2_sdr_hfr", "hls4hd2_pwsdr_hfr", "720HDR50帧"},
    {"hls4hd3_sdr_hfr", "hls4hd3_pwsdr_hfr", "1080HDR50帧"},
    {"hls5hd2_sdr", "hls5hd2_pwsdr", "720HDRH265"},
    {"hls5hd3_sdr", "hls5hd3_pwsdr", "1080HDRH265"},
    {"hls5hd2_sdr_hfr", "hls5hd2_pwsdr_hfr", "720HDR50帧H265"},
    {"hls5hd3_sdr_hfr", "hls5hd3_pwsdr_hfr", "1080HDR50帧H265"},
    {"auto", "auto265", "智能"},
};

}  // namespace

QString Manager::playWayStr(Player player) {
  return playWayStr(player.isLocalPlay, player.isPlayAndDownload);
}

// The download flag counts for local plays alone; a play that is not local is "net" even if it is
// being downloaded.
QString Manager::playWayStr(bool isLocal, bool isPlayAndDownload) {
  if (!isLocal) return "net";
  return isPlayAndDownload ? "downloading" : "local";
}

// When a switch ended the loading, the stall belongs to the stream before it, while the player may
// already describe the new one. The old local state is therefore taken from extraInfo if the
// caller gave it; otherwise the present state is used.
QString Manager::playWayStr(Player player, const QString& endLoadingAction,
                            const QVariantMap& extraInfo) {
  const bool isOfSwitch = endLoadingAction == "shiftdown" || endLoadingAction == "shiftlang";
  if (!isOfSwitch || !extraInfo.contains("oldLocalState")) return playWayStr(player);
  return playWayStr(booleanOf(extraInfo["oldLocalState"]), player.isPlayAndDownload);
}

QString Manager::videoFormatFromInternalPlayer(Player player, Controller controller) {
  return videoFormatCommitFromQuality(player.quality, controller);
}

// The core player has quality names of its own, so they are translated into the engine's before
// the lookup.
QString Manager::videoFormatFromCorePlayer(const MXEngineCoreReadings& core,
                                           Controller controller) {
  return videoFormatCommitFromQuality(MXCorePlayerItemImp::engineQuality(core.quality()),
                                      controller);
}

// The format the core player reads out now, whereas videoFormatFromInternalPlayer goes by the
// quality in the engine's state. Controller and core player must both exist.
QString Manager::playingFormat(Controller controller) {
  return videoFormatFromCorePlayer(*controller->player->player(), controller);
}

// The table comes first, by exact match. A quality missing from it is tried as Dolby, whose text
// may be empty, and anything else is marked as unknown.
QString Manager::videoFormatCommitFromQuality(const QString& quality, Controller controller) {
  for (const auto& row : kVideoFormats) {
    if (quality == row.quality || quality == row.alias) return row.format;
  }
  return isDolby(quality) ? dolbyType(controller) : kUnknownDimension;
}

// A scheme other than the platform player gives "2". On the platform player "3" needs both the
// running shuttle and the engine's flag; with one of them missing the result is "0".
QString Manager::decodingTypeForPlayer(MXEnginePlayState& player) {
  if (player.player()->scheme() != kSchemePlatformPlayer) return "2";
  return player.player()->isShuttleOn() && player.feedUseShuttle ? "3" : "0";
}

QString Manager::dolbyType(Controller controller) {
  if (!controller || !controller->player->playItem) return "";
  const QString type = presentText(controller->player->playItem->dolby_type().value_or(""));
  // Texts shorter than 10 characters are kept whole; from 10 on the first 8 are cut off. A text of
  // 9 characters stays, one of 12 keeps its last 4.
  return type.size() < 10 ? type : type.mid(8);
}

// On-demand plays take the code stored in the model, live plays the one in the configuration.
// There -1 stands for a missing entry, as it does for a missing controller.
int64_t Manager::p2pCode(Controller controller) const {
  if (!controller) return -1;
  if (!controller->player->isLivePlay) return statisticsModel.pCdnErrorCode;
  return MVHD_asLongLong(controller->configuration.liveVpmDic.value("p2pCode", -1));
}

QString Manager::isRtmpeStr(Controller controller) const {
  if (!controller) return "";
  // Checked before the stream type, so "10" wins for such a video whatever its stream. The flag is
  // set by playerRequestDoneInfo.
  if (statisticsModel.isSpaceNavigation) return "10";
  return flagText(controller->player->videoStreamType == MXEnginePlayState::kRtmpeStream);
}

// Either sign is enough: the marker inside the given text, or the parameter the URL check looks
// for. An empty text is unknown rather than "no".
QString Manager::fileFormatWithUrl(const QString& url) {
  if (url.isEmpty()) return kUnknownDimension;
  return flagText(url.contains("#EXT-RAW-MASTER-START") ||
                  MXEngineVideoURLProcess::p_isM3u8UrlHasParamsm(url));
}

QString Manager::getStreamType(Player player) {
  // The cast gives null for a missing item too, which then falls through to the check below. A
  // model without a current stream yields an empty text, in contrast to the literal "NULL" of an
  // item without URLs for this quality.
  if (const auto* model = dynamic_cast<const MXEMirvoPlayModel*>(player.playItem.get())) {
    return model->currentStreamModel() ? presentText(model->currentStreamModel()->stream_type) : "";
  }
  // URL items know no stream type of their own.
  const bool hasURLs = player.playItem && player.playItem->videoURLsWithQuality(player.quality);
  return hasURLs ? presentText(player.quality) : "NULL";
}

// "2" needs a subscription without proxy and a cellular connection at this moment; in other cases
// the stream type decides. Unlike its neighbours, this method needs a controller that is not null.
QString Manager::getFreeFlowType(Controller controller) {
  const MXEngineWoVideo* carrier = controller->configuration.woClient;
  if (carrier && internetStatus() == ReachabilityMonitor::kCellular &&
      carrier->isFreeFlowStatusSubscribed() && !carrier->isFreeFlowStatusSubscribedWithProxy()) {
    return "2";
  }
  return flagText(controller->player->videoStreamType == MXEnginePlayState::kFreeFlowStream);
}

QString Manager::vvSource(Controller controller) {
  return controller ? presentText(controller->configuration.configItem.vvSource) : "";
}

QString Manager::video_ctype() {
  return presentText(MXEngineStatisticsSharedModel::sharedInstance()->video_ctype);
}
