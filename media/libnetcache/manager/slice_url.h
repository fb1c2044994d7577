#pragma once

#include <cstdint>
#include <string>

#include "media/libnetcache/tools/mv_codes.h"

// What a client's URL says. A plain one leaves all but `url` as it is here.
struct SliceUrl {
  std::string url{};  // the real one
  int32_t playerId = MV_PLAYER_PLAIN_URL;
  int32_t sliceId = 0;
  int32_t ads = 0;
  int32_t hd = -1;
  int32_t duration = -1;  // seconds
  int32_t isHls = 0;
  int32_t singleSlice = 0;
};

constexpr int32_t kPlainUrl = 1;

// 0 for a slice URL, kPlainUrl for any other text, MVERR_URLPARAM or MVERR_URL.
int32_t parseSliceUrl(const std::string& text, SliceUrl* slice);
