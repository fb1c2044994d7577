/*
 * Results of parsing and of track selection; zero is success, negative values are failures.
 */
#pragma once

#include <cstdint>

enum M3UResult : int32_t {
  M3U_OK = 0,
  M3U_NEED_MORE = 1000,
  M3U_MALFORMED = -1000,
  M3U_NOT_PARSED = -1001,
  M3U_BAD_TRACK = -1002,
};
