#pragma once

// Detail codes of an instance's events, beyond those of player_codes.h.

#include <cstdint>

namespace corvaplayer {

// "what" of MEDIA_EVENT_ERROR.
enum ErrorWhat : int32_t {
  kErrorUnknown = 1,
  kErrorSource = 300,
  kErrorHardwareDecoder = 400,
  kErrorNotForListeners = -38,
  kErrorRestartService = -88,  // reaches no listener
  kErrorDecoderUnreleased = -110,
  kErrorIo = -1004,
  kErrorMalformed = -1007,
  kErrorUnsupported = -1010,
  kErrorUnsupported4k = -1011,
};

// "what" of MEDIA_EVENT_INFO_EXTEND.
enum ReportWhat : int32_t {
  kReportNetwork = 301,
  kReportPrepared = 302,
  kReportStopped = 303,
  kReportDataSource = 304,
  kReportBitrate = 305,
  kReportAvSync = 307,
  kReportFrame = 308,
  kReportFirstPacketAfterSeek = 331,
  kReportSeek = 351,
  kReportMonitor = 361,
};

// "extra" of the reports before kReportDataSource, and of kReportBitrate and kReportAvSync.
enum StatisticsReport : int32_t {
  kPreparedInvalid = 405,
  kPreparedDecoder = 406,
  kNetworkDisconnect = 407,
  kNetworkReconnect = 408,
  kStopInfo = 409,  // stands only in the report itself
  kCurrentBitrate = 410,
  kNetworkResponse = 411,
  kPreparedVideoTrack = 415,
  kAvSyncInfo = 416,
};

// "extra" of kReportDataSource.
enum DataSourceReport : int32_t {
  kSourceBufferState = 402,
  kSourceAbnormal = 412,
  kSourceSegment = 414,
  kSourcePlayNumber = 417,
  kSourceChanged = 418,
  MEDIA_INFO_EXTEND_SLICE_BEGIN = 420,
  MEDIA_INFO_EXTEND_SLICE_END = 421,
  MEDIA_INFO_EXTEND_HLS_SLICE_BEGIN = 422,
  MEDIA_INFO_EXTEND_HLS_SLICE_END = 423,
  MEDIA_INFO_EXTEND_ABR_STREAM_TYPE = 424,
};

// The third item of kSourceSegment.
enum SegmentReport : int32_t {
  kSegmentDownloaded,
  kSegmentFailed,
  kSegmentStartsWithoutKeyFrame,  // reported as an info of its own
};

// "extra" of TYPE_MSG_ZPLAYER_UP.
enum InfoCode : int32_t {
  STATIC_ACCURATE_SEEK_FIRST_SYNC = 1010,
  STATIC_SEI_INFO = 1011,
  kInfoVideoIsHardware = 1012,
  kInfoVideoCodec = 1013,
  MEDIA_INFO_DISPLAY_INFO = 1014,
  STATIC_CUR_DISPLAY_INFO = 1015,
  kInfoSubtitleStatistics = 1030,
  kInfoCachedDurations = 1033,
  kInfoBitrate = 1034,
  MEDIA_INFO_TASK_CHANGE = 1036,
  kInfoFirstOpenPhase = 11010,
  kInfoLastOpenPhase = 11019,
  kInfoPrepareFailed = 11020,
  kInfoStartFailed = 11160,
  kInfoStreamInfoFailed = 11600,
  kInfoSoundKeepsFailing = 13000,
  kInfoPicturesKeepFailing = 13100,
  ERRCODE_PLAYING_NET_ERR = 14000,
  ERRCODE_VIDEO_CODEC_CHANGED_ERR = 14002,
  ERRCODE_VIDEO_OPEN_DEVICE_ERROR = 15001,
  ERRCODE_SNAPSHOT_MUX_MP4_PROGRESS = 15404,
  ERRCODE_RENDER_TC_CONFIG_FILE_NOT_EXIST = 15501,
  ERRCODE_RENDER_TC_FILTER_INIT_FAILED = 15502,
  kInfoHardwareUnsupported = 16001,
  kInfoNetCacheError = 30000,
  kInfoStartAccepted = 40000,
  kInfoReadEnded = 40001,
};

constexpr bool IsOpenFailure(int32_t code) {
  return (code >= kInfoFirstOpenPhase && code <= kInfoLastOpenPhase) ||
         code == kInfoStreamInfoFailed;
}

}  // namespace corvaplayer
