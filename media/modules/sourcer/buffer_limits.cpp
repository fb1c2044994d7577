/*
 * Works out how much a packet queue may hold. For() starts from the defaults for live or other
 * sources, lets the remote settings change them, and then applies the rules of the source type,
 * which come last and therefore win. The byte limit depends on free memory and the remote
 * settings, not on the type.
 */
#include "media/modules/sourcer/buffer_limits.h"

#include "media/modules/sourcer/source_values.h"

namespace {
constexpr int64_t kMiB = 1 << 20;
constexpr int64_t kLeastBytes = 16 * kMiB;
constexpr int64_t kMostBytes = 80 * kMiB;
constexpr int64_t kAmpleMemoryKb = 40960;
constexpr int32_t kShortWait = 3000;

// 0 or less leaves the limit as it was.
void TakeSeconds(int32_t seconds, int32_t& limit) {
  if (seconds > 0) limit = Saturated(seconds * int64_t{1000});
}

void ApplyRemote(const HalBufferConfig& remote, bool live, BufferLimits& limits) {
  TakeSeconds(remote.startBufferSec, limits.first);
  TakeSeconds(remote.loadingBufferSec, limits.high);
  TakeSeconds(remote.almostStartBufferSec, limits.almostHigh);
  TakeSeconds(remote.seekLoadingBufferSec, limits.seekHigh);
  // Comes after the value in seconds, so milliseconds win when both are set.
  if (remote.seekLoadingBufferMs > 0) limits.seekHigh = remote.seekLoadingBufferMs;
  if (remote.maxBufferSec > 0) limits.full = std::clamp(remote.maxBufferSec, 30, 360) * 1000;
  if (live && remote.liveMaxDelay > 0) limits.full = std::clamp(remote.liveMaxDelay, 4, 30) * 1000;
  limits.almostHigh = std::min(limits.almostHigh, limits.high);
}

int64_t ByteLimit(const HalBufferConfig& remote, int64_t freeKb) {
  // Two fifths of the free memory: 100000 KB give 40960000 bytes. At 40960 KB this is exactly 16
  // MiB, so the two branches meet without a jump.
  int64_t bytes = freeKb >= kAmpleMemoryKb ? freeKb * 2048 / 5 : kLeastBytes;
  // Both settings are needed; one alone changes nothing. The last clamp still holds, so a ratio of
  // 0 yields 16 MiB.
  if (remote.maxBufferBytes != -1 && remote.bufferUseRatio != -1) {
    bytes = std::min(std::clamp(remote.maxBufferBytes, 0, 200) * kMiB,
                     freeKb * 1024 * std::clamp(remote.bufferUseRatio, 0, 100) / 100);
  }
  return std::clamp(bytes, kLeastBytes, kMostBytes);
}
}  // namespace

SourceType SourceTypeOf(const AMessage& options) {
  if (Int32Or(options, "feed source mode") != 0) return SOURCE_FEED;
  const int32_t live = Int32Or(options, "datasource_live_type");
  if (live == 2) return SOURCE_LIVE_TRIMMED;
  if (live == 1) return SOURCE_LIVE;
  return Int32Or(options, "datasource_local_type") == 1 ? SOURCE_LOCAL : SOURCE_ON_DEMAND;
}

BufferLimits BufferLimits::For(const AMessage& options, const HalBufferConfig& remote,
                               int64_t freeMemoryKb) {
  const SourceType type = SourceTypeOf(options);
  BufferLimits limits;
  if (IsLive(type))
    limits = {.high = 3000, .first = 500, .almostHigh = 3000, .seekHigh = 3000, .full = 10000};
  ApplyRemote(remote, IsLive(type), limits);
  limits.maxBytes = ByteLimit(remote, freeMemoryKb);

  // The live default of 10000 becomes 9400.
  if (type == SOURCE_LIVE_TRIMMED) limits.full -= kTrimMargin;
  if (type == SOURCE_FEED) {
    limits.full = 60000;
    limits.first = limits.high;
    limits.almostHigh = std::min(limits.high, kShortWait);
    limits.seekHigh = kShortWait;
  }
  if (type == SOURCE_LOCAL) {
    const int32_t wanted = Int32Or(options, "local_stream_seek_buffer");
    // A wish may shorten the wait but not stretch it beyond 3 s: 1000 stays, 5000 becomes 3000.
    limits.seekHigh = wanted > 0 ? std::min(wanted, kShortWait) : kShortWait;
  }
  return limits;
}
