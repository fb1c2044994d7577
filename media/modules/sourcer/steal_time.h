#pragma once

#include <cstdint>
#include <vector>

#include "media/modules/sourcer/buffer_limits.h"

// Gains buffer by playing a little slower while it runs short. Its owner locks. Times are
// milliseconds.
class StealTime {
 public:
  struct Rules {
    bool live = false;
    bool sixtySeconds = false;   // a buffer that had a minute has fallen to half of it
    bool twentySeconds = false;  // counts only without the one before
    bool debugSwitch = false;    // "debug.zud.slowdown.speed" overrules them
    int32_t unit = 1000;         // how much is gained at a time
  };
  struct Buffer {
    int64_t duration = 0;
    int32_t high = 0;
    bool wasHigh = false;
    int64_t newestPts = 0;
    int64_t now = 0;
  };

  StealTime(const char* tag, SourceType type, const Rules& rules)
      : mTag(tag), mSourceType(type), mRules(rules) {}

  void SetContent(int64_t start, int64_t duration);
  // The messages that are due: MSG_HAL_PLAY_NORMAL, MSG_HAL_PLAY_SLOW.
  std::vector<int32_t> DoStealTime(const Buffer& buffer);
  // After a seek. True when playback has to be told to return to its speed.
  bool Reset();

 private:
  bool ShouldPlaySlow(const Buffer& buffer);
  bool ShouldPlayNormal(const Buffer& buffer);
  int32_t DebugSwitch(const char* name) const;

  const char* const mTag;
  const SourceType mSourceType;
  const Rules mRules;
  int64_t mContentStart = 0;
  int64_t mContentDuration = 0;
  bool mbSlow = false;
  bool mbHadSixtySeconds = false;
  int64_t mSlowStart = 0;
};
