/*
 * Translates the cache's error tags and sub-errors into the numeric codes of the player. A tag is
 * tried as a time-out, then against ranges of numbered tags, then against a list of single ones,
 * and the first match wins. Sub-errors are sorted by their bits instead.
 */
#include "media/libnetcache/tools/mv_error.h"

#include <optional>
#include <utility>

namespace {
// Tags whose player code is `base` and their own number.
struct NumberedTags {
  // The range includes both ends. With the base 31000, the tag of 'H' and 404 becomes 31404.
  char letter;
  int32_t first, last, base;
};
constexpr int32_t kCdn = 31000;
constexpr int32_t kScheduler = 33000;
constexpr NumberedTags kNumberedTags[] = {
    {'C', 1, 5, kCdn},           {'C', 100, 104, kCdn},       {'C', 200, 202, kCdn},
    {'C', 601, 612, kCdn},       {'H', 400, 401, kCdn},       {'H', 403, 404, kCdn},
    {'H', 408, 408, kCdn},       {'H', 416, 416, kCdn},       {'H', 502, 504, kCdn},
    {'K', 0, 14, kScheduler},    {'K', 100, 103, kScheduler}, {'K', 200, 203, kScheduler},
    {'K', 400, 401, kScheduler}, {'K', 403, 404, kScheduler}, {'K', 408, 408, kScheduler},
    {'K', 416, 416, kScheduler}, {'K', 504, 504, kScheduler},
};

constexpr std::pair<int32_t, int32_t> kOtherTags[] = {
    {MVERR_HTTP_OTHER_4XX, 30000},     {MVERR_HTTP_OTHER_5XX, 30000}, {MVERR_CONNECT, 30000},
    {MVERR_TOO_MANY_REDIRECTS, 30000}, {MVERR_ILLEGAL_URL, 30030},    {MVERR_CERTIFICATE, 30040},
    {mv_error_tag("2001"), 31321},     {mv_error_tag("3001"), 31331}, {mv_error_tag("3004"), 31334},
    {mv_error_tag("4001"), 31341},     {MVERR_FILE_IO, 36000},
};

// A time-out that is reported with this info code has a player code of its own.
constexpr int32_t kOpenFailedInfo = 11010;

// Builds the tag of each number in the range and compares, so it needn't know how a tag is packed.
// The result is optional because 0 is a valid number: 'K' starts there and gives 33000.
std::optional<int32_t> NumberOf(int32_t error, char letter, int32_t first, int32_t last) {
  for (int32_t number = first; number <= last; ++number) {
    if (error == mv_error_tag(letter, number)) return number;
  }
  return std::nullopt;
}
}  // namespace

bool mv_error_in_range(int32_t error, char letter, int32_t first, int32_t last) {
  return NumberOf(error, letter, first, last).has_value();
}

int32_t mv_error_to_player_code(int32_t tag, int32_t infoCode) {
  // Time-outs come first because their code depends on infoCode as well as on the tag.
  if (tag == MVERR_HTTP_TIMEOUT) return infoCode == kOpenFailedInfo ? 31910 : 31920;
  if (tag == MVERR_SCHEDULER_TIMEOUT) return infoCode == kOpenFailedInfo ? 33910 : 33920;
  for (const NumberedTags& tags : kNumberedTags) {
    if (const auto number = NumberOf(tag, tags.letter, tags.first, tags.last))
      return tags.base + *number;
  }
  for (const auto& [known, code] : kOtherTags) {
    if (tag == known) return code;
  }
  // 0 means that no player code is known for this tag.
  return 0;
}

int32_t mv_sub_error_to_player_code(int32_t subError) {
  // Only the low 16 bits count, which also makes a negative sub-error usable. The top four of them
  // are the group: 0x5003 is in group 5.
  const int32_t value = subError & 0xFFFF;
  const int32_t group = value >> 12;
  switch (group) {
    case 0:
      return 18000 + (value & 0x3F);
    case 1:
    case 2:
    case 3:
    case 4:
      // The rest of the value is dropped: anything from 0x2000 to 0x2FFF gives 18200.
      return 18000 + 100 * group;
    case 5:
      // 0x5003 gives 18503 and 0x5111 gives 18521; others in the group, such as 0x500A, share
      // 18530.
      if (value <= 0x5009) return 18500 + (value & 0xF);
      return value >= 0x5110 && value <= 0x5112 ? 18520 + (value & 0xF) : 18530;
    case 8:
      // 0x8004 gives 18804, while values above 0x8005 fall back to the group's 18800.
      return value <= 0x8005 ? 18800 + (value & 0xF) : 18800;
    default:
      return 18000;
  }
}
