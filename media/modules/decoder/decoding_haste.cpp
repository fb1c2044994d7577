#include "media/modules/decoder/decoding_haste.h"

#include <utility>

#include "common/osal/zud_types.h"

namespace {
constexpr int32_t kPicturesUnderWay = 10;  // at most, from here to the screen
constexpr int64_t kLateTicks = kTicksPerSecond / 10;
constexpr int64_t kVeryLateTicks = 2 * kTicksPerSecond;
constexpr int64_t kClockJumpTicks = 10 * kTicksPerSecond;  // no machine falls that far behind
}  // namespace

DecodingHaste::Wanted DecodingHaste::Choose(const Packet& packet) {
  if (packet.key) mbAwaitsKeyFrame = false;
  if (!mbAwaitsKeyFrame) FollowLateness(packet);
  if (mbAwaitsKeyFrame) return NO_PICTURES;
  // At the target nothing is late yet, however long the way took.
  if (std::exchange(mbLeadsUp, packet.leadsUp) && !packet.leadsUp) mbCatchesUp = false;
  return mbLeadsUp || mbCatchesUp ? NEEDED_BY_OTHERS : ALL_PICTURES;
}

void DecodingHaste::FollowLateness(const Packet& packet) {
  const int64_t late = mLateTicks;
  if (late <= 0) mbCatchesUp = false;
  if (late < kLateTicks || late > kClockJumpTicks || !packet.mayLeaveOut) return;
  const bool veryLate = late >= kVeryLateTicks;
  if (!veryLate && packet.decoded < mWarmFrom) return;
  mbCatchesUp = true;
  if (!veryLate || packet.key || packet.decoded < mNextJump) return;
  // Also the pictures on which others depend take too long.
  mNextJump = packet.decoded + kPicturesUnderWay;
  mLateTicks = 0;
  mbAwaitsKeyFrame = true;
}

void DecodingHaste::BeginCodec(int32_t decoded) {
  mWarmFrom = decoded + kPicturesUnderWay;
  mbCatchesUp = false;
}

void DecodingHaste::Flush() {
  mLateTicks = 0;
  mbCatchesUp = mbAwaitsKeyFrame = false;
}
