/*
 * Hashes each try as it arrives and lets bytes through only behind the point that earlier tries
 * reached.
 */
#include "media/libnetcache/chunk/repeat_filter.h"

#include <algorithm>

void RepeatFilter::Digest::add(std::span<const uint8_t> bytes) {
  constexpr uint64_t kPrime = 0x100000001b3;
  for (const uint8_t byte : bytes) hash = (hash ^ byte) * kPrime;
  size += bytes.size();
}

std::span<const uint8_t> RepeatFilter::take(std::span<const uint8_t> bytes) {
  // With 100 bytes passed on and 80 seen, a piece of 50 splits into 20 repeated and 30 fresh.
  const size_t repeated = std::min(bytes.size(), mPassed.size - mSeen.size);
  mSeen.add(bytes.first(repeated));
  if (!hasCaughtUp()) return {};
  const auto fresh = bytes.subspan(repeated);
  mPassed.add(fresh);
  mSeen = mPassed;
  return fresh;
}
