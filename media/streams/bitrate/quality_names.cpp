/*
 * Maps stream names and stream type codes to quality types through one table, and sorts a ladder
 * of such types into a kind for the statistics. Both lookups by name go through ClassOf, so a
 * further name needs only a table entry. The stream type played last is kept apart from this, in
 * one object for the process.
 */
#include "media/streams/bitrate/quality_names.h"

#include <algorithm>
#include <array>

namespace {
// Unused slots of names stay empty views, and a streamType of -1 means that the class has no code.
struct QualityClass {
  QualityType type;
  int32_t streamType;
  std::array<std::string_view, 11> names;
};

constexpr QualityClass kClasses[] = {
    {QUALITY_LD, 5, {"3gphdv3", "3gphd", "3gphd_", "mp5ld"}},
    {QUALITY_SD,
     2,
     {"flvhdv3", "flvhd", "mp4sd", "mp4sd_", "mp5sdv3", "mp5sd", "mp4sdeac", "mp5sdeac", "mp4sdnuo",
      "mp5sdnuo", "hls5sd_sdr"}},
    {QUALITY_HD,
     1,
     {"mp4hdv3", "mp4hd", "mp4hd_", "mp5hdv3", "mp5hd", "mp4hdeac", "mp5hdeac", "mp4hdnuo",
      "mp5hdnuo", "hls5hd_sdr"}},
    {QUALITY_HD2,
     0,
     {"mp4hd2v3", "mp4hd2", "mp4hd2v2", "mp4hd2v2_", "mp5hd2v3", "mp5hd2", "mp4hd2v2eac",
      "mp5hd2eac", "mp4hd2v2nuo", "mp5hd2nuo", "hls5hd2_sdr"}},
    {QUALITY_HD3,
     4,
     {"mp4hd3v3", "mp4hd3", "mp4hd3v2", "mp4hd3v2_", "mp5hd3v3", "mp5hd3", "mp4hd3v2eac",
      "mp5hd3eac", "mp4hd3v2nuo", "mp5hd3nuo", "hls5hd3_sdr"}},
    {QUALITY_HD4, -1, {"mp4hd4", "mp4hd4v3", "mp5hd4v3", "mp5hd4"}},
    {QUALITY_HDR_HD, -1, {"hls5hd_hdr"}},
    {QUALITY_HDR_HD2, 10, {"hls5hd2_hdr"}},
    {QUALITY_HDR_HD3, 14, {"hls5hd3_hdr"}},
};

const QualityClass& ClassOf(std::string_view name) {
  static constexpr QualityClass kNone{QUALITY_UNKNOWN, -1, {}};
  // An empty name would match the unused slots of the first class and come out as QUALITY_LD.
  if (name.empty()) return kNone;
  for (const QualityClass& quality : kClasses) {
    if (std::ranges::count(quality.names, name) > 0) return quality;
  }
  return kNone;
}
}  // namespace

int32_t TypeIndexOfName(std::string_view name) { return ClassOf(name).type; }

int32_t StreamTypeOfName(std::string_view name) { return ClassOf(name).streamType; }

int32_t TypeIndexOfStreamType(int32_t streamType) {
  for (const QualityClass& quality : kClasses) {
    // The bound keeps out the classes without a code; otherwise -1 would be answered with
    // QUALITY_HD4.
    if (quality.type <= QUALITY_HD3 && quality.streamType == streamType) return quality.type;
  }
  return QUALITY_UNKNOWN;
}

LadderKind ClassifyLadder(std::span<const int32_t> types) {
  if (types.size() <= 1) return LADDER_SINGLE;
  const auto rank = [](int32_t type) { return static_cast<uint32_t>(type); };  // unknown is highest
  for (size_t i = 1; i < types.size(); ++i) {
    // The first pair out of step decides: {2, 1} descends, {0, 2} has a gap, and so has {1, 1}.
    if (rank(types[i - 1]) > rank(types[i])) return LADDER_DESCENDING;
    if (types[i] != types[i - 1] + 1) return LADDER_WITH_GAP;
  }
  // Tested before the length, so {2, 3} begins high and does not count as a ladder of two.
  if (rank(types[0]) > QUALITY_SD) return LADDER_BEGINS_HIGH;
  if (types.size() == 2) return LADDER_OF_TWO;
  if (types.size() == 3) return LADDER_OF_THREE;
  return types.back() >= QUALITY_HD4 ? LADDER_WITH_HD4 : LADDER_REGULAR;
}

CLastPlayGear* CLastPlayGear::GetInstance() {
  static CLastPlayGear instance;
  return &instance;
}
