#pragma once

#include "common/osal/zud_types.h"

// What an accurate seek takes around its target, in ticks. The sourcer drops what lies outside, the
// decoder hurries up to it, and the consumer shows the first picture within.

// No more than stamps lose by rounding: the film must not go on earlier than the viewer asked.
constexpr int64_t kMaxBeforeTarget = 5 * kTicksPerMs;
// Some codecs pack a second of sound. The sourcer sends a packet that begins so early, and the
// decoder cuts off what is before the target. What lasts longer stands before a gap.
constexpr int64_t kMaxSoundBeforeTarget = 2 * kTicksPerSecond;
// A first picture that comes so late is not due yet, and waits for the clock.
constexpr int64_t kLateAfterTarget = 300 * kTicksPerMs;
// Without a picture for so long, the sound before it plays: the source is sought by that.
constexpr int64_t kEmptyAfterTarget = 500 * kTicksPerMs;
// A picture from beyond that is one from before a seek back, unless the film has a gap there.
constexpr int64_t kMaxAfterTarget = 9 * kTicksPerSecond;

// Else the picture behind sound that was sought for its sake would be shown at once.
static_assert(kMaxBeforeTarget < kLateAfterTarget && kLateAfterTarget <= kEmptyAfterTarget);
// Else the picture after a gap would be dropped as a stale one.
static_assert(kEmptyAfterTarget < kMaxAfterTarget);
