#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "player/session/base/para.h"

namespace MirvoPlayerNS {

struct LoadingMembers {
  bool mIsLoading = false;          // told to the application, and not ended
  int64_t mLoadingTime = 0;         // µs that the watchdog has counted
  int64_t mLoadingStartTimeMs = 0;  // steady clock; 0 without a loading
  int mBufferingStartExtra = 0;
};

struct PositionMembers {
  int mRelativePts = 0;  // ms that a live stream has played
  int mBufferedTimeLen = 0;
  bool mFirstPositionReported = false;
  int64_t mLastPosition = 0;
};

enum SeekState : int { kSeekNone, kSeekIssued, kSeekAwaitsData, kSeekLoading };

// What the core told of the last seek, and when it ran (steady clock, ms).
struct SeekStatistics {
  int seekInBuffer = -1;
  int indexBeforeSeek = -1;
  int indexAfterSeek = -1;
  int64_t responseTime = 0;
  int64_t seekInFFMpegTime = 0;
  int bufferAfterSeek = -1;
  int awaitsData = -1;
  int64_t firstPacketTime = 0;
  int64_t mSeekStartTime = 0;
  int64_t mSeekCompleteTime = 0;
};

// A seek may bring no picture, as at the end of a film.
constexpr int64_t kSoughtPictureLimitMs = 3000;

// Targets are ms, -1 for none.
struct SeekMembers {
  int mSeekState = kSeekNone;
  int mSeekToPosition = -1;
  int mCachedSeekPosition = -1;  // follows the seek that runs
  int mSeekWhenPrepared = -1;    // asked for during the first slice, or an exact start
  // Paused meanwhile: the player goes on unheard until it shows where the seek has led.
  bool mPausesAtPicture = false;
  // The core's report that the seek waits for data. Most are over before a viewer would notice.
  std::optional<Para> mStall{};
  SeekStatistics statistics;
};

enum SwitchState : int {
  kSwitchNone,
  kSwitchPreparing,
  kSwitchPrepared,
  kSwitchSeeking,
  kSwitchReady,
  kSwitchSeekingForViewer,
};

struct SwitchMembers {
  int mSwitchState = kSwitchNone;
  int mSwitchCheckCnt = 0;
  int mSwitchTargetOffset = 0;   // ms of the movie at which the players swap
  int mSwitchSeekFeedback = 0;   // where the target's seek really landed
  int mSwitchSeekPosition = -1;  // a seek that the viewer asked for meanwhile
  bool hasLanded = false;        // there; it may be 0
  bool seeksAccurately = false;
};

// The samples of the running minute.
struct NetworkSamples {
  int64_t sampledUs = 0;
  std::string speeds;
  std::string incomes;
};

// The core's answer about its buffer. Speeds are bytes per second.
struct BufferState {
  int64_t levelMs = 0;
  int64_t maxMs = 0;
  int32_t minMs = 0;
  int32_t bytes = 0;
  int32_t maxBytes = 0;
  int32_t speedLimit = 0;
  int32_t bitrate = 0;
};

}  // namespace MirvoPlayerNS
