/*
 * Gives names to the numbers with which core players report, grouped by the field that carries
 * them. A report's "what" picks the first enum, and for slices and player reports its "extra" then
 * picks a value from one of the others. The callbacks use these names to read a report's items,
 * the message thread to act on them, and the error code to sort failures. Some checks compare
 * ranges of these values, so their numeric order matters as much as the names.
 */
#pragma once

#include "media/player_types/player_codes.h"

// What the core players report, beyond the names of player_codes.h.
namespace MirvoPlayerNS {

// "what" of an extended info.
enum CoreInfo : int {
  kInfoSlice = 304,
  TYPE_MSG_FRAME_NOTIFY_TIME = 308,
  TYPE_MSG_FIRST_PTS_AFTER_SEEK = 330,
  kInfoFirstPacket = 331,
  TYPE_MSG_PLAYBACK_LOOP_COMPLETE = 350,
  kInfoSeekStatistics = 351,
  kInfoPlayerMonitor = 361,
  // The leading colons take the global constant even if this namespace has one of the same name.
  kInfoBufferingStart = ::MEDIA_INFO_BUFFERING_START,
  kInfoBufferingEnd = ::MEDIA_INFO_BUFFERING_END,
};

// "extra" of kInfoBufferingStart while a seek waits for its first data.
constexpr int kUnderflowOfSeek = 1;

// "extra" of kInfoSlice.
enum SliceInfo : int {
  // The four names below count on from here to 424. Readers test the range from kSliceBegin to
  // kAbrStreamType, so a new kind belongs between those two.
  kSliceBegin = 420,
  kSliceEnd,
  kHlsSliceBegin,
  kHlsSliceEnd,
  kAbrStreamType,
};

// "extra" of TYPE_MSG_ZPLAYER_UP.
enum PlayerUp : int {
  kInfoCdnIp = 1002,
  kInfoRealIp = 1003,
  STATIC_VPM_INFO = 1004,
  kInfoCurrentIndex = 1005,
  STATIC_CDN_SWITCH = 1006,
  kInfoPreloadUsed = 1007,
  DROP_FRAME = 1008,
  EXTLOAD = 1009,
  STATIC_ACCURATE_SEEK_FIRST_SYNC = 1010,
  kInfoSei = 1011,
  kInfoHardwareState = 1012,
  kInfoVideoCodec = 1013,
  kInfoDisplay = 1014,
  STATIC_CUR_DISPLAY_INFO = 1015,
  kInfoDownloadError = 1016,
  kInfoNewConnection = 1017,
  kInfoSwitchIp = 1018,
  kInfoUrlError = 1030,
  kInfoJitter = 1031,
  kInfoDownloadUrl = 1032,
  kInfoCachedDurations = 1033,
  kInfoRecentBitrate = 1034,
  kInfoHttpErrorDetail = 1035,
  STATIC_DOWNLOAD_TASK_NUM_CHANGE = 1036,

  ERRCODE_UP_OPENINPUTFORMAT_ERR = 11010,  // and the next nine
  ERRCODE_AUDIODECOD_ERR = 13000,
  kErrorVideoDecode = 13100,
  kErrorNetwork = 14000,
  ERRCODE_VIDEO_CODEC_CHANGED_ERR = 14002,
  ERRCODE_AUDIO_OPENSL_INIT_ERR = 15400,
  ERRCODE_AUDIO_AUDIOTRACK_INIT_ERR = 15401,
  // The codes from here to 15406 are let through during a release as one range.
  ERRCODE_SNAPSHOT_MUX_MP4_END = 15402,
  kInfoSnapshotError = 15403,
  kInfoSnapshotProgress = 15404,
  ERRCODE_SNAPSHOT_IMAGE_END = 15405,
  ERRCODE_SNAPSHOT_IMAGE_NAME_UPLOAD = 15406,
  ERRCODE_DETECT_IMAGE_ERROR = 15411,
  ERRCODE_MIX_VIDEO_PROGRESS = 15420,
  ERRCODE_MIX_VIDEO_ERROR = 15422,
  ERRCODE_MEDIA_SPLIT_PROGRESS = 15430,
  ERRCODE_MEDIA_SPLIT_END = 15431,
  kInfoSplitNotice = 15432,
  kInfoHttpError = 30000,
  kInfoStartIsOk = 40000,
};

// Accepts 11010 to 11019 and the single code 11600. The next number, 11020, already counts as a
// failure to prepare.
constexpr bool isOpenError(int extra) {
  return (extra >= ERRCODE_UP_OPENINPUTFORMAT_ERR && extra <= 11019) || extra == 11600;
}

}  // namespace MirvoPlayerNS
