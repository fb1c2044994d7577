#pragma once

#include <atomic>
#include <cstdint>

// Chooses what the software decoder leaves out: pictures that only lead up to the target of a seek,
// and those that would reach the screen too late. For the decoder's thread.
class DecodingHaste {
 public:
  enum Wanted { ALL_PICTURES, NEEDED_BY_OTHERS, NO_PICTURES };

  struct Packet {
    bool key = false;
    bool leadsUp = false;  // to the target of a seek, and isn't seen itself
    bool mayLeaveOut = false;
    int32_t decoded = 0;  // pictures before it
  };

  // By how many ticks the latest picture has missed its time. Any thread may write it.
  explicit DecodingHaste(std::atomic<int64_t>& lateTicks) : mLateTicks(lateTicks) {}

  Wanted Choose(const Packet& packet);
  // A codec's first pictures are late because their memory is new. That passes by itself.
  void BeginCodec(int32_t decoded);
  void Flush();
  // Whether the time that pictures take now tells how fast this machine is.
  bool IsSettled(int32_t decoded) const { return !mbLeadsUp && decoded >= mWarmFrom; }

 private:
  void FollowLateness(const Packet& packet);

  std::atomic<int64_t>& mLateTicks;
  bool mbLeadsUp = false;
  bool mbCatchesUp = false;
  bool mbAwaitsKeyFrame = false;
  int32_t mWarmFrom = 0;  // once so many are decoded
  int32_t mNextJump = 0;  // until so many are decoded, lateness tells of the time before the last
};
