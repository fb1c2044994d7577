#pragma once

namespace MirvoPlayerNS {

// What Listener::notify tells, with what ext1, ext2 and the text carry. A report is a run of
// "name=value;". Most are posted and arrive in order; those marked (!) are told at once and may
// overtake them.
enum Notification : int {
  MEDIA_NOP = 0,
  MEDIA_SEEK_COMPLETE = 4,  // report
  MEDIA_LOADING_TIME_10 = 503,
  MEDIA_INFO_URL_ERROR = 950,  // report

  MEDIA_INFO_PREPARED = 1000,  // the first item; the application starts it
  MEDIA_INFO_MOVIE_COMPLETE = 1001,
  MEDIA_INFO_PLAYERROR = 1002,          // sub-code
  MEDIA_INFO_BUFFERING_START = 1003,    // 1 during a seek; report
  MEDIA_INFO_BUFFERING_END = 1004,      // the same
  MEDIA_INFO_DATA_SOURCE_ERROR = 1006,  // sub-code; trace context
  MEDIA_INFO_PREPARE_ERROR = 1007,      // sub-code
  MEDIA_INFO_SEEK_ERROR = 1009,         // sub-code
  MEDIA_INFO_PREPARE_TIMEOUT = 1010,    // phase code; trace context
  MEDIA_INFO_PRE_AD_START = 1011,       // (!) index, from cache; report
  MEDIA_INFO_PRE_AD_END = 1012,         // index; "adIncome="
  MEDIA_INFO_MID_AD_START = 1013,       // (!) index; report
  MEDIA_INFO_MID_AD_END = 1014,
  MEDIA_INFO_POST_AD_START = 1015,  // (!)
  MEDIA_INFO_POST_AD_END = 1016,
  MEDIA_INFO_VIDEO_START = 1017,  // (!) from cache, speed control; report. Bare after a break
  MEDIA_INFO_VIDEO_END = 1018,
  MEDIA_INFO_PLAYLIST_COMPLETE = 1019,
  MEDIA_INFO_MID_AD_LOADING = 1020,
  MEDIA_INFO_SWITCH_FINISH = 1021,      // report
  MEDIA_INFO_SWITCH_FAILED = 1022,      // sub-code; report
  MEDIA_INFO_PLAYING_NET_ERROR = 1023,  // sub-code; where it happened
  MEDIA_INFO_FRAME_NOTIFY_TIME = 1024,
  MEDIA_INFO_VIDEO_SIZE = 1030,                 // width, height
  MEDIA_INFO_BUFFERING_UPDATE = 1031,           // percent
  MEDIA_INFO_BUFFER_STATE = 1032,               // report
  MEDIA_INFO_BUFFER_DEBUG = 1033,               // text for people
  MEDIA_INFO_AD_COUNT_DOWN = 1040,              // seconds left of the group
  MEDIA_INFO_DROP_FRAME = 1050,                 // frames
  MEDIA_INFO_AD_PREPARE_TIME = 1098,            // ms
  MEDIA_INFO_MOVIE_PREPARE_TIME = 1099,         // ms
  MEDIA_INFO_RENDER_FIRST_FRAME_DELAY = 1102,   // ms since setDataSource
  MEDIA_INFO_FIRST_FRAME_AFTER_PREPARE = 1103,  // ms
  MEDIA_INFO_AD_HTTP_ERROR = 1110,              // sub-error; trace context
  MEDIA_INFO_MOVIE_HTTP_ERROR = 1111,           // the same
  MEDIA_INFO_ADJECTIVE_SUCCESS = 1130,          // (!) URL
  MEDIA_INFO_ADJECTIVE_FAILED = 1131,           // trace context

  MEDIA_INFO_CURRENT_POSITION_UPDATE = 2000,  // ms, ms buffered ahead; now and then statistics
  MEDIA_INFO_LOADING_TIMEOUT = 2004,          // phase code; trace context
  MEDIA_INFO_PRE_AD_TIMEOUT = 2005,           // (!) the same
  MEDIA_INFO_NETWORK_SPEED_UPDATE = 2006,     // KB/s; "download_status="
  MEDIA_INFO_INDEX_AND_CDN_IP = 2008,         // slice index; report
  MEDIA_INFO_INDEX_AND_REAL_IP = 2009,
  MEDIA_INFO_EXTEND_SLICE_BEGIN = 2010,  // slice index, time; "fileFormat="
  MEDIA_INFO_EXTEND_SLICE_END = 2011,
  STATIC_SEI_INFO = 2012,
  MEDIA_INFO_DISPLAY_INFO = 2013,
  MEDIA_INFO_EXTEND_HLS_SLICE_BEGIN = 2014,  // slice index, time; "vid=" and "ccode="
  MEDIA_INFO_EXTEND_HLS_SLICE_END = 2015,
  MEDIA_INFO_EXTEND_ABR_STREAM_TYPE = 2016,  // gear
  MEDIA_INFO_CACHED_DURATIONS = 2020,
  MEDIA_INFO_MID_AD_ERROR = 2200,  // this and the next five: sub-code
  MEDIA_INFO_MID_AD_DATA_ERROR = 2201,
  MEDIA_INFO_PRE_AD_ERROR = 2205,
  MEDIA_INFO_PRE_VIP_AD_ERROR = 2206,
  MEDIA_INFO_POST_AD_ERROR = 2210,
  MEDIA_INFO_POST_VIP_AD_ERROR = 2211,
  MEDIA_INFO_TASK_CHANGE = 2303,    // report
  MEDIA_INFO_CURRENT_INDEX = 2400,  // slice index; report
  MEDIA_INFO_CDN_SWITCH = 2500,

  MEDIA_INFO_AUDIO_OUTPUT_ERROR = 3001,  // sub-code
  MEDIA_INFO_RENDER_ERROR = 3002,        // sub-code
  MEDIA_INFO_SNAPSHOT_CLIP_END = 3003,
  MEDIA_INFO_SNAPSHOT_PROGRESS = 3004,  // percent
  MEDIA_INFO_SNAPSHOT_ERROR = 3005,
  MEDIA_INFO_SNAPSHOT_IMAGE_END = 3006,
  MEDIA_INFO_SNAPSHOT_IMAGE_NAME = 3007,  // the name
  MEDIA_INFO_PRE_VIP_AD_START = 3011,     // (!)
  MEDIA_INFO_PRE_VIP_AD_END = 3012,
  MEDIA_INFO_POST_VIP_AD_START = 3015,  // (!)
  MEDIA_INFO_POST_VIP_AD_END = 3016,
  MEDIA_INFO_SPLIT_END = 3030,       // (!)
  MEDIA_INFO_SPLIT_PROGRESS = 3031,  // (!)
  MEDIA_INFO_SPLIT_NOTICE = 3032,    // (!)
  MEDIA_INFO_LOOP_COMPLETE = 3200,

  MEDIA_INFO_PLAYER_MONITOR_DETAIL = 9003,  // report
  MEDIA_INFO_HW_DECODE_ERROR = 30000,       // sub-code
  NETCACHE_PELOAD_SHOOTING = 50003,
  MEDIA_INFO_BUILD_TIME = 50004,  // the first message of every session
  MEDIA_INFO_PLAY_HEARTBEAT = 60001,
  MEDIA_INFO_ABR_SWITCH = 80001,
  MEDIA_INFO_BUFFER_ADAPT = 80002,
  STATIC_NETCACHE_SWITCH_IP_INFO = 80003,
  MEDIA_INFO_JITTER = 80004,
  STATIC_NETCACHE_CUR_DOWNLOAD_URL = 80005,
  MEDIA_INFO_VIDEO_START_AFTER_FIRST_SLICE = 90000,  // (!) as MEDIA_INFO_VIDEO_START
};

// Sub-codes that the session itself gives.
enum SessionError : int {
  kSourceRefused = 11000,
  kPrepareRefused = 11020,
  kActivationRefused = 11300,
  kNegativeSeek = 12000,
  kEndedTooEarly = 14001,
  kPrepareTimedOut = 30010,
  kLoadingTimedOut = 30020,
};

}  // namespace MirvoPlayerNS
