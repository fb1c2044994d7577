#pragma once

#include "daemon/net/mxget_error.h"

namespace mxget {

// clang-format off
/// The lines that the daemon writes for the application. Each is an object of JSON, whose members
/// are arrays of objects. "stn", "pgn", "info" and "cache" share a line. Where nothing else is said
/// a value is a text, also for a number.
///
/// | array     | member       | value                                                              |
/// |-----------|--------------|--------------------------------------------------------------------|
/// | all       | "tid"        | the task; not in "cache"                                           |
/// | "stn"     | "st"         | a name of `dl_status_string`; a download without a slot is waiting |
/// | "pgn"     | "ts", "ds"   | the film's bytes, and how many of them are there                   |
/// |           | "dlspeed"    | a number: how many have come since the last such line              |
/// | "info"    | "ts"         | as above                                                           |
/// |           | "suffix"     | the quality                                                        |
/// |           | "td"         | the film's length in seconds                                       |
/// |           | "sn"         | its file, percent-coded                                            |
/// |           | "starttime"  | a number: seconds since 1970, 0 before the start                   |
/// | "cache"   | "cache"      | a file that holds a part of the film, or will                      |
/// |           | "cacheid"    | the task                                                           |
/// | "err"     | "eclo"       | a number: see task_codes.h and the source's play_info_errors.h     |
/// |           | "desc"       | words for the log                                                  |
/// | "connect" | "itype"      | a number: the `download_step` that has ended                       |
/// |           | "addr"       | the server's IP address, if there was a connection                 |
/// |           | "bconnect"   | a number: `ok` or another `mxget_error`                            |
/// |           | "refused"    | 1 when no server listens at the address; else left out             |
/// |           | "status"     | a number: the answer's, when it is an error; else left out         |
/// | "resp"    | "cmd", "tag" | the command that is answered                                       |
/// |           | "ec", "em"   | a number, 0 for success, and its meaning                           |
/// |           | others       | by command: see control/mxget_gctx_handlers.cpp                    |
// clang-format on

/// Each exchange has two: connecting, and the answer.
enum download_step {
  // Of the sister service.
  ITEM_INFO_CONNECT = 100,
  ITEM_INFO_DATA,
  SEGMENT_LIST_CONNECT,
  SEGMENT_LIST_DATA,
  SISTER_FLASH_PATH_CONNECT,
  SISTER_FLASH_PATH_DATA,
  SISTER_RANGE_CONNECT,
  SISTER_RANGE_DATA,
  // Of the main service.
  PLAY_INFO_CONNECT = 200,
  PLAY_INFO_DATA,
  FLASH_PATH_CONNECT,
  FLASH_PATH_DATA,
  RANGE_CONNECT,
  RANGE_DATA,
};

/// The members of a "connect" line that tell how its step has ended.
struct step_result {
  int bconnect = ok;
  bool refused = false;
  int status = 0;

  bool operator==(const step_result&) const = default;
};

/// `status` is the answer's; not positive when there is none.
inline step_result result_of_step(int error, bool refused, int status) {
  constexpr int kFirstError = 400;
  if (status < kFirstError) return {error, refused, 0};
  return {error == ok ? invalid_response : error, refused, status};
}

}  // namespace mxget
