#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <string_view>

// The resolution type index.
enum QualityType : int32_t {
  QUALITY_UNKNOWN = -1,
  QUALITY_LD,
  QUALITY_SD,
  QUALITY_HD,
  QUALITY_HD2,
  QUALITY_HD3,
  QUALITY_HD4,
  QUALITY_HDR_HD,
  QUALITY_HDR_HD2,
  QUALITY_HDR_HD3,
};

// By the service's name of a stream type, such as "mp4hd2". Each answers -1 for what has none.
int32_t TypeIndexOfName(std::string_view name);
int32_t StreamTypeOfName(std::string_view name);
int32_t TypeIndexOfStreamType(int32_t streamType);

// What the statistics say of a ladder.
enum LadderKind : int32_t {
  LADDER_UNCLASSIFIED = -1,
  LADDER_REGULAR,
  LADDER_SINGLE,
  LADDER_DESCENDING,
  LADDER_WITH_GAP,
  LADDER_BEGINS_HIGH,
  LADDER_OF_TWO,
  LADDER_OF_THREE,
  LADDER_WITH_HD4,
};
LadderKind ClassifyLadder(std::span<const int32_t> types);

// The stream type code shown last in this process, so that the next film can begin with it; -1
// before the first. Any thread may call.
class CLastPlayGear {
 public:
  static CLastPlayGear* GetInstance();

  int32_t GetGear() const { return mStreamType; }
  void SetGear(int32_t streamType) { mStreamType = streamType; }

 private:
  std::atomic<int32_t> mStreamType{-1};
};
