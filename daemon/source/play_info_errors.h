#pragma once

#include <cstdint>
#include <span>

namespace mxget {

/// Why a play-info answer gave no segments.
enum parse_result : int {
  kParsed = 0,  // also after a refusal, of which the task has been told
  kNoAnswer = -1,
  kNotJson = -2,
  kNoStreams = -5,
  kBadSession = -6,
  kNoSize = -8,
  kBadSegments = -9,
  kAskAnotherHost = -51,
  kStreamAdded = 255,
};

// Error codes of a task whose video the service refuses.
inline constexpr int kVideoRefused = 1000;
inline constexpr int kMustBeBought = 3003;
inline constexpr int kPaidNotLoggedIn = 3100;
inline constexpr int kPaidNoMember = 3101;
inline constexpr int kPaidMember = 3102;
inline constexpr int kNotHttp = 20005;
inline constexpr int kProtectedByDrm = 20006;

// Among the old playlist service's codes.
inline constexpr int kOldCodeUnpaid = -12;
inline constexpr int kOldCodeUnknown = -100;

struct code_pair {
  int16_t from;
  int16_t to;
};

/// From the play-info service's codes to the old playlist service's.
inline constexpr code_pair map_new_to_old_errorcode[] = {
    {-1000, -1},  {-1001, -2},  {-1002, -3},  {-1003, -4},  {-1004, -81}, {-2001, -6},
    {-2002, -7},  {-2003, -8},  {-2004, -9},  {-2005, -10}, {-3001, -12}, {-3002, -14},
    {-3003, -23}, {-3004, -84}, {-3005, -85}, {-3006, -25}, {-3007, -37}, {-3008, -38},
    {-3009, -39}, {-4001, -41}, {-4002, -42}, {-4003, -43}, {-4004, -44}, {-4005, -45},
    {-4006, -46}, {-4007, -47}, {-5001, -51}, {-6001, -61}, {-6003, -95}, {-6004, -96}};

/// From the old playlist service's codes to the task's.
inline constexpr code_pair error_lut[] = {
    {-1, 1000},  {-2, 1000},  {-3, 1000},  {-4, 1000},  {-5, 1000},  {-6, 4000},
    {-7, 1000},  {-8, 1000},  {-12, 1000}, {-13, 1000}, {-14, 1000}, {-17, 1000},
    {-20, 1000}, {-21, 1000}, {-23, 1000}, {-24, 1000}, {-25, 1000}, {-26, 1000}};

constexpr int translate_code(std::span<const code_pair> table, int code, int unlisted) {
  for (const auto [from, to] : table) {
    if (from == code) return to;
  }
  return unlisted;
}

}  // namespace mxget
