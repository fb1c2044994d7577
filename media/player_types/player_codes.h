#pragma once

#include <cstdint>
#include <limits>

// The numbers that cross the player's interface.

// Results of the player's operations.
enum PlayerResult : int32_t {
  PLAYER_OK = 0,
  PLAYER_NOT_FOUND = -2,
  PLAYER_NO_MEMORY = -12,  // also: refused
  PLAYER_ALREADY_EXISTS = -17,
  PLAYER_NO_ENGINE = -19,
  PLAYER_BAD_VALUE = -22,
  PLAYER_INVALID_OPERATION = -78,  // no instance, wrong state, unknown key
  PLAYER_NO_RECORD = -84,
  PLAYER_NOT_ENOUGH_DATA = -96,
  PLAYER_UNKNOWN_ERROR = std::numeric_limits<int32_t>::min(),
};

enum MediaEvent : int32_t {
  MEDIA_EVENT_NOP = 0,
  MEDIA_EVENT_PREPARED = 1,
  MEDIA_EVENT_PLAYBACK_COMPLETE = 2,
  MEDIA_EVENT_BUFFERING_UPDATE = 3,
  MEDIA_EVENT_SEEK_COMPLETE = 4,
  MEDIA_EVENT_SET_VIDEO_SIZE = 5,
  MEDIA_EVENT_TIMED_TEXT = 99,
  MEDIA_EVENT_ERROR = 100,
  MEDIA_EVENT_INFO = 200,
  MEDIA_EVENT_SUBTITLE_DATA = 201,
  MEDIA_EVENT_INFO_EXTEND = 300,
  MEDIA_EVENT_ENGINE_RELEASED = 400,  // reaches no listener
};

// "what" of MEDIA_EVENT_INFO.
enum MediaInfo : int32_t {
  MEDIA_INFO_BUFFERING_START = 701,
  MEDIA_INFO_BUFFERING_END = 702,
  MEDIA_INFO_SEEK_ERROR = 803,  // reaches no listener
};

// "what" of MEDIA_EVENT_INFO_EXTEND.
enum MediaInfoExtend : int32_t {
  TYPE_MSG_FIRST_FRAME_TIME = 306,  // once for each source
  TYPE_MSG_TRACE = 309,             // a log line; the id is -1
  TYPE_MSG_ZPLAYER_UP = 320,        // "extra" is an info code
  TYPE_MSG_FIRST_PTS_AFTER_SEEK = 330,
  TYPE_MSG_BEGIN_PLAYBACK = 340,  // after the start and after each seek
  TYPE_MSG_PLAYBACK_LOOP_COMPLETE = 350,
  TYPE_MSG_BUFFER_ADAPT_INFO = 352,
  TYPE_MSG_ABR_SWITCH_INFO = 360,
};
