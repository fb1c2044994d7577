// The vocabulary of the statistics: the keys of each event, and where the native values go.

#include "player/playerengine/statistics/monitor/statistics_keys.h"

#include <QList>

namespace {

// One event's keys, divided twice: into dimensions and measures, and into core keys and others.
// The core halves are also handed out by table id; the others are reached only by the event's
// name. Some names, such as onePlay and impairment, are points of QBVideoPlayerMonitor too, but
// that one spells out its own lists, so a change here doesn't reach it.
struct Family {
  QString name;
  // The tables that take this event's core keys. oneChange has two, "4" and "5", with the same
  // keys; subtitleEvent has none and so is missing from the map by table id. An id should stand in
  // one row only, since a later row would replace an earlier one there.
  QStringList tableIds;
  // Their keys, with blanks between them.
  const char* dimensions;
  // Handed out apart by coreKeysOf, and put behind the event's other dimensions by keysOf.
  const char* coreDimensions;
  const char* measures;
  const char* coreMeasures;
};

// The single source of the three lookups below that deal with families; the fourth has a table of
// its own. The reference stays good after the call because the table is static.
const QList<Family>& families() {
  // Built at the first call and shared from then on. The keys stay in literals and are split at
  // each lookup. Where a literal runs over several lines, each line but the last has to end with a
  // blank, or two names grow into one: "vvSource" and "psid" would become "vvSourcepsid".
  static const QList<Family> table = {
      {"onePlay",
       {"0"},
       "playerCore vid showId vvSource psid offlineAdTimeOut URL DolbyType videoType isVip "
       "loopPlayIndex vvId isAdLocalPath playerSource isRtmpe CDNIP isCDN decodingType "
       "startClarity streamType extras useFirstSlice netStatus freeFlowType isFirstPlay "
       "preloadinfo",
       "isPlayFromCache videoCode HLSInfo fileFormat VantorSession",
       "feelingStartDuration degradeTimes sendPreparedInfoTime videoInfoReadyTime FrameLossCount "
       "jsonParserCost ups_url_req_times sendPrepareDoneEvent sendInteractChangeEvent "
       "preImageAdTime D_UPS_Pre_Request D_prepareDone D_before_videogeted DolbyTime speedX "
       "switchCount feedType D_create_prepare D_ui p2pCode beginStage D_Activity_Create_time",
       "D_CDN_ONPrepare D_CDN_ONPrepare_open D_CND_OPEN_AVIO D_CND_OPEN_Header "
       "D_CDN_Find_StreamInfo D_PIPE_Create D_CDN_READ_First_Frame D_Decode_First_Frame "
       "D_CDN_M3U8_Download D_CDN_M3U8_Parser cdnUrlReqDuration isEnableTargetBufferAdaptive "
       "initTargetBuffer maxTargetBuffer curTargetBuffer avgKeyFrameSize avgVideoBitrate "
       "videoFrameRate totalDownloadBufferSize unUsedBufferSize usedExternalBufferSize "
       "bufferAdaptiveChangeCnt ipChangeTotalCnt ipChangeSuccCnt userConsumeDuration hdrVersion"},
      {"impairment",
       {"1"},
       "playerCore isAuto vid playUrl vvSource psid playWay videoType showId isVip vvId "
       "playerSource isRtmpe decodingType isCDN userAction freeFlowType netStatus",
       "loadingState cdnIP URL videoCode fileFormat abrStreamType abrScheme impairmentType via "
       "abrInfo httpDnsVal",
       "impairmentOrder degradeTimes impairmentVideoPosition speedX feedType impairmentStartTimeVV",
       "impairmentPoint rangeDuration netSpeed avgNetSpeed avgBitRate currentTargetBuffer "
       "bufferAdaptiveChangeCnt isEnableTargetBufferAdaptive loadingTotalTimeFromKernel "
       "currentBufferDuration isUseLocalDns seekInBuffer bufferAfterSeek"},
      {"startLoading",
       {"12"},
       "videoFormat mediaType decodingType vvId isRtmpe VPMIndex vid vvSource playWay showId isCDN "
       "psid",
       "cdnIP videoCode fileFormat",
       "",
       ""},
      {"beforePlay",
       {"2"},
       "log_in_cookie brokenLink playerCore clientIP sliceId fileId serverMd5 vvSource psid "
       "levelOneErrorCode videoType vid showId isVip vvId playerSource isRtmpe isCDN decodingType "
       "freeFlowType netStatus subErrorCode",
       "connList IP lastAction URL videoCode fileFormat via",
       "loading2backtime speedX impairmentCount feedType",
       "downloadSpeed"},
      {"playing",
       {"3"},
       "log_in_cookie brokenLink playerCore clientIP sliceId fileId serverMd5 vvSource psid "
       "levelOneErrorCode videoType vid showId isVip vvId playerSource isRtmpe isCDN decodingType "
       "freeFlowType netStatus subErrorCode",
       "connList IP lastAction URL videoCode fileFormat via",
       "loading2backtime speedX impairmentCount feedType",
       "downloadSpeed"},
      {"oneChange",
       {"4", "5"},
       "mediaType VPMIndex changeStateAfter changeStateBefore changeType playWay vid psid "
       "errorCode vvId playerSource playerCore decodingType freeFlowType",
       "isSuccess timeAfterPlay timeAfterSeek predictChunkSpeed curChunkAvgSpeed curChunkVariance "
       "curDownloadChunkIndex curPlayingChunkIndex currentBufferInMs maxBufferInMs "
       "safeHoldBufferInMs minBufferInMs gearBeforeSwitch gearAfterSwitch isAuto curChunkSpeed "
       "predictChunkBitrate speedShakeLevel videoCode fileFormat abrScheme",
       "timeConsume videoPlayDuration videoFrameRate avgVideoBitrate PlayTime currentPosition "
       "changeTotalTimeFromPlayer",
       "bufferSize abrSwitchID abrSwitchMethod abrDurationFromStart abrTimeoutIndex "
       "abrTimeoutCount abrTimeoutDurationFromStart abrTimeoutCurrentSetting abrDownLoadM3u8Time "
       "abrGearSwitchUpFactor abrGearSwitchDwonFactor abrGearImpairmentCount avgNetSpeed "
       "speedLimit downloadPosition seekInBuffer indexBeforeSeek responseTime seekInFFMpegTime "
       "firstPacketTime waitBufferTime indexAfterSeek seekTotalTimeFromKernel abrChangeGearNumber "
       "abrChangeGearOnSeekNumber"},
      {"oneEvent",
       {"7"},
       "videoType vvId psid videoFormat playWay vid eventType URL errorCode playerCore "
       "decodingType mediaType",
       "beforeIP afterIP URL bufferState fileFormat videoCode",
       "feedType",
       "currentNetSpeed sliceID slicePos targetSpeed switchTime isSuccess beforeTargetBuffer "
       "afterTargetBuffer currentBuffer currentBitrate playDuration durationAfterIpSwitch "
       "beforeSwitchSpeed afterSwitchSpeed"},
      {"playHeartbeat",
       {"6"},
       "vid playWay isRtmpe isCDN memberType isLogin format videoType psid vvId playerSource "
       "decodingType index freeFlowType",
       "netWorkSpeed netWorkIncome AASC_Enabled videoCode VantorSession fileFormat taskNum isMdl "
       "taskNumCfg playerBufferSet playerHealthSet",
       "currentPlayDuraion",
       "currentBufferInMs currentBufferInBytes currentBitrateInKbps"},
      {"adPlay",
       {"8"},
       "playerSource videoVid videoShowId adVid videoFormat adFormat adType",
       "adFileformat videoFileformat adVideoCode videoVideoCode adUrl",
       "",
       ""},
      {"adError",
       {"9"},
       "playerSource videoVid videoShowId adVid videoFormat adFormat errorCode errorMsg adType",
       "adFileformat videoFileformat adVideoCode videoVideoCode ccode adUrl",
       "",
       ""},
      {"adImpairment",
       {"10"},
       "playerSource videoVid videoShowId adVid videoFormat adFormat adType",
       "adFileformat videoFileformat adVideoCode videoVideoCode ccode adUrl",
       "impairmentDuration impairmentInterval",
       ""},
      {"abnormalDetect",
       {},
       "psid videoFormat adFormat decodingType vid vvId",
       "abnormalType abnormalTime videoCode fileFormat",
       "",
       ""},
      {"playVipOpScene",
       {},
       "psid client_ts mxid stoken vid videoName op_scene op_source",
       "",
       "",
       ""},
      {"subtitleEvent",
       {},
       "vvId playerSource mediaType playWay psid vid eventType",
       "errorCode URL",
       "",
       ""},
      {"playAbnormalSummary",
       {"13"},
       "psid streamType playerSource playWay deviceChip isVip showid vid dolbyType",
       "eventType videoFormat videoCodec decodingType fileFormat mediaType isPlayFromCache isP2P "
       "isAuto",
       "",
       "videoDecodeDroppedFramesTotal videoDroppedFramesTotal audioDecodeDroppedFramesTotal "
       "audioDroppedFramesTotal avgVideoBitrate avgAudioBitrate avgVideoDecodeFrameRate "
       "avgAuidoDecodeFrameRate avgVideoFrameRate avgAudioFrameRate filterAbnormalTotal "
       "blackScreenTotal blurredScreenTotal greenScreenTotal subtitleAbnormalTotal "
       "avUnSynchronizedTotal videoDecodeInputTotal videoDecodeOutputTotal audioDecodeInputTotal "
       "audioDecodeOutputTotal playTimeTotal playScore audioStuckTotal videoStuckTotal hdrVersion "
       "sampleRate frameRate"},
      {"playAbnormalDetail",
       {"14"},
       "psid playerSource playWay deviceChip isVip showid vid dolbyType",
       "eventType errorCode videoFormat videoCodec decodingType fileFormat streamType mediaType "
       "isPlayFromCache isP2P isAuto",
       "",
       "videoDecodeDroppedFramesTotal videoRenderDroppedFramesTotal audioDecodeDroppedFramesTotal "
       "audioRenderDroppedFramesTotal avgVideoBitrate avgAudioBitrate avgVideoDecodeFrameRate "
       "avgAuidoDecodeFrameRate avgVideoRenderFrameRate avgAudioRenderFrameRate avgVideoRenderCost "
       "videoDecodeInputTotal videoDecodeOutputTotal audioDecodeInputTotal audioDecodeOutputTotal "
       "currentDropFrames currentUnsyncCount currentIndex currentPosition currentPlaytime "
       "sampleRate frameRate"},
  };
  return table;
}

// Empty parts are skipped, so an event without keys of a kind gets an empty list and not a list
// with one empty name, and a doubled blank makes no key.
QStringList split(const char* keys) { return QString(keys).split(' ', Qt::SkipEmptyParts); }

}  // namespace

// Dimensions come first in the result and measures second. For playHeartbeat the measures are
// currentBufferInMs, currentBufferInBytes and currentBitrateInKbps.
StatisticsKeys::Lists StatisticsKeys::coreKeysOf(const QString& family) {
  for (const Family& row : families()) {
    if (row.name == family) return {split(row.coreDimensions), split(row.coreMeasures)};
  }
  // An unknown name isn't reported: both lists are empty, which looks the same as an event that
  // has no core keys.
  return {};
}

// Gives an event's keys with the core ones last in each list. Nothing removes doubles: URL stands
// in both dimension texts of oneEvent and so comes out twice, first among the others and then
// among the core keys.
StatisticsKeys::Lists StatisticsKeys::keysOf(const QString& family) {
  const Lists core = coreKeysOf(family);
  for (const Family& row : families()) {
    if (row.name != family) continue;
    return {split(row.dimensions) + core.dimKeys, split(row.measures) + core.valKeys};
  }
  return {};
}

// The map is built afresh at each call and belongs to the caller, so a caller with many lookups
// does well to keep it.
QMap<QString, StatisticsKeys::Lists> StatisticsKeys::tableIdCoreDimValKeysRelateInfo() {
  QMap<QString, Lists> tables;
  for (const Family& row : families()) {
    // Each id of a row gets an entry of its own: "4" and "5" both lead to the core keys of
    // oneChange. The name leads back to the same row, as the names are distinct.
    for (const QString& id : row.tableIds) tables[id] = coreKeysOf(row.name);
  }
  return tables;
}

// Leads from a message's id to the tables that its values belong to, given as the ids of the map
// above. "1003" gives "1" and "12", and thus the core keys of impairment and of startLoading.
QMap<QString, QStringList> StatisticsKeys::coreMsgIdTableIdsRelateInfo() {
  // The two numberings are separate, though both are texts: message "4" leads to table "4", but
  // "1022" leads to "5". Each table named here needs a row in families(), or the map by table id
  // has no keys for it. Tables "2" and "3", which are beforePlay and playing, are named by no
  // message.
  static const QMap<QString, QStringList> table = {
      {"4", {"4"}},
      {"1003", {"1", "12"}},
      {"1004", {"1"}},
      {"1011", {"0", "8", "9", "10"}},
      {"3011", {"0", "8", "9", "10"}},
      {"90000", {"0", "1", "4", "5", "6", "7", "12"}},
      {"1017", {"0", "1", "4", "5", "6", "7", "12"}},
      {"1021", {"0", "1", "4", "5", "6", "7", "12"}},
      {"1022", {"5"}},
      {"1032", {"6"}},
      {"2500", {"0", "1"}},
      {"60001", {"6"}},
      {"60002", {"6"}},
      {"80001", {"5"}},
      {"80002", {"7"}},
      {"80003", {"7"}},
      {"-11111", {"0", "13"}},
      {"9003", {"14"}},
  };
  // Returned by value: the caller may change its map without touching the table, and Qt copies the
  // data only then.
  return table;
}
