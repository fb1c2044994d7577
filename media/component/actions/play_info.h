#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>

enum PlayBufferState : int32_t { PLAY_BUFFER_IDLE, PLAY_BUFFER_LOW, PLAY_BUFFER_HIGH };

// What a sourcer tells the action controllers about its buffer and its download.
struct PlayInfo {
  // Milliseconds that can be played.
  int32_t BufferWater() const {
    const auto [shorter, longer] = std::minmax(audioDuration, videoDuration);
    return std::max(0, oneStream ? longer : shorter);
  }

  bool speedLimitSuspended = false;  // from a seek until it has completed
  int32_t bufferState = PLAY_BUFFER_IDLE;
  bool oneStream = false;     // the film has no sound, or no pictures
  int32_t audioDuration = 0;  // milliseconds
  int32_t videoDuration = 0;
  int32_t audioBytes = 0;
  int32_t videoBytes = 0;
  float bitrate = 0;  // bytes per second
  float downloadSpeed = 0;
  double playSpeed = 1;
  // The "adaptive speed limit" of the sourcer's limiter in bytes per second; empty without one.
  std::function<double()> adaptiveSpeedLimit{};
  bool seeking = false;
  bool nothingQueuedYet = true;
  int32_t lastMessageCode = 0;
};
