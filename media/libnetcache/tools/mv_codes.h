#pragma once

#include <cstdint>

// The numbers that the cache's parts, and those who use the cache, agree on. Behind a message code
// stand its keys.

// Player ids that name no player.
enum : int32_t {
  MV_PLAYER_NONE = -1,
  MV_PLAYER_PLAIN_URL = -2,  // a source for a URL without attributes
  MV_PLAYER_PRELOAD = -999,  // a source that was made for preloading: a player may take it over
};

// A load controller's own queue. Codes that one controller alone knows stay with it.
enum MVLoadMessage : int32_t {
  MV_LOAD_APPEND_DATA = 1,  // the reader's queue wants more
  MV_LOAD_RELEASE = 2,
  MV_LOAD_SEEK = 3,  // "seek_off"
  MV_LOAD_PAUSE = 4,
  MV_LOAD_RESUME = 5,  // "force start"
  MV_LOAD_RESET = 6,   // the reader stalls; "seek_off"
  MV_LOAD_ABORT = 7,
  MV_LOAD_REDIRECT = 8,  // "redirect_url"
  MV_LOAD_INFO = 9,      // what an answer's headers tell
  MV_LOAD_ERROR = 10,    // "error"
  MV_LOAD_END = 12,
  MV_LOAD_FIRST_DATA = 14,
  MV_LOAD_CONFIG_SPEED = 15,
  MV_LOAD_SWITCH_ADDRESS = 17,  // "switch_ip"

  MV_LOAD_SLICE_RESET = 4358,   // the reader of slices stalls
  MV_LOAD_SLICE_APPEND = 4359,  // it has reached the end of one
};

// For a source's and its controller's `config`.
enum MVCommand : int32_t {
  MV_CMD_STREAM_TYPE = 18,  // "streamtypecode"
  MV_CMD_RESTART = 260,     // a stream that was open is opened for playing
  MV_CMD_ABORT = 769,
  MV_CMD_RESUME = 770,
  MV_CMD_SWITCH_IP = 771,  // "dl_water_level_switch_ip", "candidate_ip", "download_ip"
  MV_CMD_SWITCH_TO_P2P = 772,
  MV_CMD_MAX_TASK_NUM = 774,  // "max_task_num"
  MV_CMD_REPORT_URLS = 775,
  MV_CMD_SPARE = 776,          // no controller acts on it
  MV_CMD_SWITCH_DOMAIN = 777,  // "switchDomainName"
};

// For the cache's `query`.
enum MVQuery : int32_t {
  MV_QUERY_SOURCE_INFO = 262,     // the running source fills the keys of the request
  MV_QUERY_DOWNLOAD_SPEED = 768,  // "download_speed", bytes per second
};

// From a controller or a queue to its source, and from there to the client's listener.
enum MVNotice : int32_t {
  MV_NOTICE_FILE_SIZE = 256,    // "file_size"
  MV_NOTICE_ERROR = 257,        // for good; "error", "sub_error_code", "source_url"
  MV_NOTICE_ADDRESS = 258,      // "download_ip", "http_dns_result"
  MV_NOTICE_BUFFER_FULL = 259,  // the preload amount is there, or loading it has stopped
  MV_NOTICE_SESSION = 512,      // "dl_session_...", "dl_speed_update"
  MV_NOTICE_COMPLETE = 513,     // "download_speed" in kbit/s, "source_url"
  MV_NOTICE_TIMEOUT = 514,      // "dl_timeout" has passed; "download_speed"
  MV_NOTICE_CDN_SWITCH = 515,
  MV_NOTICE_CACHED_FILES = 516,  // "cached_files"
  MV_NOTICE_INFO = 517,          // "info_code": an MVInfoCode
  MV_NOTICE_REPORT = 518,
  MV_NOTICE_PRELOAD_DONE = 3001,
  MV_NOTICE_PRELOAD_FAILED = 3002,  // "error"
  MV_NOTICE_JITTER = 4104,          // "jitter_event_duration", "..._income", "..._ip", "..._url"

  MV_NOTICE_SLICE_SIZE = 4609,  // "chunk_file_size", "load from external"
  MV_NOTICE_SLICE_START = 4610,
  MV_NOTICE_SLICE_ERROR = 4611,       // "error_code", "sub_error_code"
  MV_NOTICE_SLICE_URL = 4612,         // "chunk_id", "url", "isCDN"
  MV_NOTICE_SLICE_ADDRESS = 4613,     // "connect_ip", "httpdns_iplist"
  MV_NOTICE_SLICE_READ_END = 4865,    // "playlist slice id"
  MV_NOTICE_SLICE_READ_START = 4866,  // "playlist slice id", "playlist slice gear index"
  MV_NOTICE_SLICES_SKIPPED = 4867,    // "befor skip slice id", "after skip slice id"
};

enum MVInfoCode : int32_t {
  MV_INFO_ADDRESS_CHANGED = 1002,  // "upload current index", "upload cdn ip", "upload cdn url"
  MV_INFO_CLOSING = 1004,          // "vpm_info"
  MV_INFO_OPENED = 1005,           // "upload current index", "isCDN", "upload cdn url"
  MV_INFO_CDN_SWITCH = 1006,
  MV_INFO_PRELOAD_HIT = 1007,
  MV_INFO_PRELOAD_RESULT = 1009,   // "result"
  MV_INFO_DOWNLOAD_FAILED = 1016,  // or was broken off; another try may follow
  MV_INFO_NEW_CONNECTION = 1017,
  MV_INFO_SWITCH_IP = 1018,  // "switch_ip_slice_info"
  MV_INFO_JITTER = 1031,
  MV_INFO_DOWNLOAD_URL = 1032,  // "netcache_cur_download_url"
  MV_INFO_SUB_ERROR = 1035,     // "sub_error_code"
};

// The `type` of a listener's updateSessionInfo with MV_NOTICE_SESSION.
enum MVSessionFact : int32_t {
  MV_SESSION_BYTES = 1,
  MV_SESSION_PHASE = 2,
  MV_SESSION_VIA = 3,      // in the text
  MV_SESSION_X_CACHE = 4,  // in the text
  MV_SESSION_ENGINE_CODE = 5,
  MV_SESSION_ENDED = 6,
};

// A player's statistics: what is read, and behind the slash what is reported.
enum MVPlayerInfo : int32_t {
  MV_PLAYER_PERIOD_BYTES = 4001,   // int32, since it was last read / int32 to add
  MV_PLAYER_FREE_MEMORY = 4002,    // int64, KB
  MV_PLAYER_INITIAL_SPEED = 4004,  // int32, bytes per second; preset it
  MV_PLAYER_TOTAL_BYTES = 4005,    // int64
  MV_PLAYER_DOWNLOAD_TIME = 4006,  // int64, µs since it was last read / int32: 0 starts, 1 ends
  MV_PLAYER_SPEED = 4007,          // / double
  MV_PLAYER_STORAGE_BYTES = 4008,  // int64 / int32 to add
  MV_PLAYER_DIRECT_BYTES = 4009,   // int64, untouched without any / int32 to add
  MV_PLAYER_PEER_BYTES = 4010,     // the same
  MV_PLAYER_TASK_LIMIT = 4011,     // int32
  MV_PLAYER_ERROR_EVENTS = 4012,   // int32 / nothing: counts one
  MV_PLAYER_HOST_NAME = 4013,      // char*, for the caller to free()
};

// A player's settings, with what the value points to.
enum MVPlayerSetting : int32_t {
  MV_SET_LIMIT_SPEED = 5001,   // int32, bytes per second; negative for the initial speed
  MV_SET_PRELOAD_SIZE = 5002,  // int32
  MV_SET_STOP_DOWNLOAD = 5003,
  MV_SET_RESUME_DOWNLOAD = 5004,
  MV_SET_CLEAR_COUNTERS = 5005,
  MV_SET_CLEAR_CACHE = 5006,
  MV_SET_TAG = 5007,        // characters for the user agent; read back as a const char*
  MV_SET_SWITCH_IP = 5008,  // MVSwitchIpRequest
  MV_SET_SWITCH_TO_P2P = 5009,
  MV_SET_STREAM_TYPE = 5010,   // characters
  MV_SET_MAX_TASK_NUM = 5011,  // int32; may be read back
  MV_SET_REPORT_URLS = 5012,
  MV_SET_SPARE = 5013,
  MV_SET_SWITCH_DOMAIN = 5014,  // characters
};

struct MVSwitchIpRequest {
  int32_t waterLevelMs = 0;
  const char* candidateIp = nullptr;  // null for none
};

// The `whence` of a seek that only asks for the size: the demuxing library's AVSEEK_SIZE.
constexpr int32_t MV_SEEK_SIZE = 0x10000;
