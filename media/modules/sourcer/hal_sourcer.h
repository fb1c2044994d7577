#pragma once

#include <algorithm>

#include "media/streams/interfaces/buffer_query.h"
#include "media/streams/interfaces/media_sample.h"

class IBitrateController;

enum HalSourcerCommand : int32_t {
  CMD_HAL_STOP_READING = CMD_STOP_RUN,
  CMD_HAL_PAUSE = CMD_PAUSE,
  CMD_HAL_RESUME = CMD_RESUME,
  CMD_HAL_START_READING = CMD_BEGIN_PLAYBACK,
  CMD_HAL_SEEK = CMD_SEEK,
  CMD_HAL_SEEK_SOURCE = 541,
  CMD_HAL_FOLLOW_GROWTH = 542,
};

// The engine knows these two under names of its own.
constexpr int32_t MSG_HAL_PLAY_SLOW = MSG_LIGHTBUFFER_PURSUE;
constexpr int32_t MSG_HAL_PLAY_NORMAL = MSG_LIGHTBUFFER_RESUME_SPEED;

constexpr int32_t kNoDataYet = 15;
constexpr int32_t kEndOfStream = ME_NOT_NOW;

// The media types whose pipes are full.
struct FullTracks {
  void Add(MediaType type, int64_t pts) {
    types |= 1u << type;
    since = std::min(since, pts);
  }
  bool Has(MediaType type) const { return types >> type & 1; }
  explicit operator bool() const { return types != 0; }

  uint32_t types = 0;
  int64_t since = INT64_MAX;  // the oldest sample that waits for room; microseconds
};

// The packet queue of a sourcer module, with the thread that fills it. Any thread may call. Its
// messages reach the owner's MsgProc in order and without a lock held, on the reading thread or on
// a caller's.
class CHalSourcer : public virtual IObject, public IBufferQuery {
 public:
  // Reading begins. The source must be bound.
  virtual int32_t Start() = 0;
  // Ends the reading thread and empties the queue; the source is not used afterwards. Whatever
  // blocks in the source must have been told to give up. Delete does it too.
  virtual void Stop() = 0;
  // ME_OK with the oldest sample, kNoDataYet, or kEndOfStream, once. Samples of a full track are
  // overtaken by those of the others, as far as these play soon: ME_PENDING when none does.
  virtual int32_t ReadFrame(CMediaSample* sample, const FullTracks& full = {}) = 0;

  // In ticks. No sample from before it is handed out afterwards, even when it is asynchronous.
  virtual int32_t Seek(int64_t position, bool asynchronous) = 0;
  virtual void ResetLastSeek() = 0;
  // With `limitSpeed` only the speed limiter learns of it, and reading goes on.
  virtual int32_t Pause(bool limitSpeed) = 0;
  virtual int32_t Resume(bool limitSpeed) = 0;
  // True when the first sample of this type after a start or seek is known to lie well behind that
  // time, or not to come at all. Microseconds.
  virtual bool HasNothingNear(MediaType type, int64_t pts) = 0;
  // Runs the buffer monitor, for an owner that takes no samples.
  virtual void CheckBuffer() = 0;

  virtual int32_t GetParameter(AMessage* query) = 0;
  virtual int32_t ConfigHal(const AMessage& settings) = 0;
  int32_t GetBufferInfo(AMessage* query) final { return GetParameter(query); }

  // Only adaptive streams make use of the rest. The controller comes before Start, and stays.
  virtual int32_t UpdateSourceParam(const AMessage&) { return ME_OK; }
  virtual int32_t SetZeruvidController(IBitrateController*) { return ME_OK; }
  virtual int32_t SetPlayingSegmentPTS(int64_t) { return ME_OK; }
  virtual int32_t GetPlayingSegmentProperty(int32_t*, int32_t*, int64_t*) { return ME_OK; }
};
