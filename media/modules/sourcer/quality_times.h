#pragma once

#include <array>
#include <optional>

#include "common/foundation/a_message.h"

// How long each quality of an adaptive stream has played, and when playback first went up or down
// to the named ones. Its owner locks. Times are milliseconds of one clock.
class QualityTimes {
 public:
  void Begin(int64_t now) { mLastRecordTime = now; }
  void Pause(int64_t now);
  void Resume(int64_t now);
  bool IsNewSegment(int32_t segment) const { return segment != mLastSegment; }
  // `quality` is that of the gear, if it has one.
  void EnterSegment(int32_t segment, int32_t gear, std::optional<int32_t> quality, int64_t now);
  // Books the time since the last segment began.
  void Close(int64_t now);

  // `switches` is the extractor's answer to SwitchQuery.
  void Answer(const AMessage& switches, AMessage* query) const;
  static AMessage SwitchQuery();

 private:
  static constexpr int32_t kOtherQuality = 9;

  void NoteSwitch(int32_t from, int32_t to, int64_t now);

  std::array<int32_t, kOtherQuality + 1> mSeconds{};
  std::array<int32_t, 3> mUpTimes{-1, -1, -1};    // to hd, hd2, hd3
  std::array<int32_t, 3> mDownTimes{-1, -1, -1};  // to sd, hd, hd2
  int32_t mLastGear = -1;
  int32_t mLastQuality = -1;
  int32_t mLastSegment = -1;
  int64_t mRecordStart = 0;
  int64_t mLastRecordTime = 0;
  std::optional<int64_t> mPauseStart;
  int64_t mPausedTime = 0;  // since the last record
  int64_t mTotalPauseTime = 0;
};
