#pragma once

#include "media/rezav/config/buffer_tuning.h"

enum SourceType : int32_t {
  SOURCE_ON_DEMAND = 1,
  SOURCE_FEED = 2,
  SOURCE_LOCAL = 3,
  SOURCE_LIVE = 10,
  SOURCE_LIVE_TRIMMED = 11,  // stays near the live edge by dropping what it has too much
};

SourceType SourceTypeOf(const AMessage& options);
constexpr bool IsLive(SourceType type) { return type >= SOURCE_LIVE; }

// How much a packet queue is to hold. Durations are milliseconds.
struct BufferLimits {
  // What a trimmed live source keeps beyond `high`.
  static constexpr int32_t kTrimMargin = 600;

  static BufferLimits For(const AMessage& options, const HalBufferConfig& remote,
                          int64_t freeMemoryKb);

  int32_t low = 100;           // below it playback may stall
  int32_t high = 15000;        // a stall ends above it
  int32_t first = 15000;       // in place of `high` at the start
  int32_t almostHigh = 15000;  // the most that is waited for when play is forced
  int32_t seekHigh = 15000;    // in place of `high` after a seek
  int64_t full = 360000;       // reading stops above it
  int64_t maxBytes = 0;        // and above this
};
