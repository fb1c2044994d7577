/*
 * Decides when playback slows down to let the buffer grow, and when it returns to normal.
 * DoStealTime is called with the present state of the buffer, asks one of two tests depending on
 * mbSlow, and returns a message only when the speed changes. Live sources compare the buffer with
 * its high mark; on demand, fixed limits or the time spent slow decide. A debug property can
 * overrule both.
 */
#include "media/modules/sourcer/steal_time.h"

#include <utility>

#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"
#include "media/modules/sourcer/hal_sourcer.h"

namespace {
// A second of playing at this speed uses 950 ms of content, which gains 50 ms.
constexpr double kSlowSpeed = 0.95;
constexpr int64_t kUnitsToGainOne = static_cast<int64_t>(1 / (1 - kSlowSpeed));
constexpr int64_t kEndMargin = 35000;  // so near the end the buffer shrinks by itself
constexpr int32_t kForceSlow = 1;
constexpr int32_t kForceNormal = 2;
}  // namespace

void StealTime::SetContent(int64_t start, int64_t duration) {
  mContentStart = start;
  mContentDuration = duration;
}

std::vector<int32_t> StealTime::DoStealTime(const Buffer& buffer) {
  std::vector<int32_t> messages;
  if (mSourceType != SOURCE_ON_DEMAND && !IsLive(mSourceType)) return messages;
  // The limits for slow and normal lie apart, so that the speed doesn't flip with each small
  // change of the buffer.
  if (mbSlow && ShouldPlayNormal(buffer)) {
    ZudLogPrint(LOG_INFO, mTag, "DoStealTime play normal speed.");
    mbSlow = false;
    messages.push_back(MSG_HAL_PLAY_NORMAL);
  }
  if (!mbSlow && ShouldPlaySlow(buffer)) {
    ZudLogPrint(LOG_INFO, mTag, "DoStealTime play slow speed.");
    mbSlow = true;
    messages.push_back(MSG_HAL_PLAY_SLOW);
  }
  return messages;
}

bool StealTime::Reset() {
  mbHadSixtySeconds = false;
  // Returns the old state: true only if slow playback was on.
  return std::exchange(mbSlow, false);
}

int32_t StealTime::DebugSwitch(const char* name) const {
  // 0 is neither of the forced modes, so the rules decide.
  if (!mRules.debugSwitch) return 0;
  const auto text = ZudGetProperty("debug.zud.slowdown.speed");
  if (!text) return 0;
  const int32_t mode = LeadingInt32(*text);
  ZudLogPrint(LOG_DEBUG, mTag, "Get prop %s: %s.", name, text->c_str());
  ZudLogPrint(LOG_DEBUG, mTag, "Get prop slowdown mode: %d.", mode);
  return mode;
}

// More than a question: it remembers that the buffer once held a minute, and notes when slow
// playback began.
bool StealTime::ShouldPlaySlow(const Buffer& buffer) {
  const int32_t forced = DebugSwitch("debug.zud.slowdown.speed");
  if (forced == kForceSlow || forced == kForceNormal) return forced == kForceSlow;
  // With a high mark of 5000, live playback slows below 4500 and returns to normal above 6000.
  if (IsLive(mSourceType))
    return mRules.live && buffer.wasHigh && buffer.duration < buffer.high - 500;

  bool armed = mRules.twentySeconds && buffer.duration < 20000;
  // Replaces the result of the twenty second rule. For content of 600000 ms that starts at 0, it
  // slows down only while the newest sample lies before 565000.
  if (mRules.sixtySeconds) {
    mbHadSixtySeconds |= buffer.duration > 60000;
    armed = mbHadSixtySeconds && buffer.duration < 30000 &&
            buffer.newestPts - mContentStart + kEndMargin < mContentDuration;
  }
  if (!armed) return false;
  mSlowStart = buffer.now;
  ZudLogPrint(LOG_INFO, mTag, "Should play slow speed.");
  return true;
}

bool StealTime::ShouldPlayNormal(const Buffer& buffer) {
  const int32_t forced = DebugSwitch("debug.zud.slowdown.speed2");
  if (forced == kForceSlow || forced == kForceNormal) return forced == kForceNormal;
  if (IsLive(mSourceType)) return buffer.duration > buffer.high + int64_t{1000};

  // Under the sixty second rule the time since mSlowStart decides, however full the buffer is;
  // otherwise the buffer has to pass 30 seconds.
  const bool done = mRules.sixtySeconds ? buffer.now - mSlowStart > mRules.unit * kUnitsToGainOne
                                        : buffer.duration > 30000;
  if (!done) return false;
  mbHadSixtySeconds = false;  // else it would slow down again at once
  ZudLogPrint(LOG_INFO, mTag, "Should play normal speed.");
  return true;
}
