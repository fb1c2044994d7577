/*
 * Measures how fast a download's position grows and works out its speed limit. sample() turns the
 * position into a speed at most once a second, while adapt() compares our bytes with those of the
 * whole network interface and moves the limit between minimum and maximum. Limits are only
 * returned, by takePendingLimit() and adapt(), and the caller has to apply them. mLock guards
 * limits and speed but not the snapshot, so restart() and adapt() must not run at the same time.
 */
#include "media/libnetcache/download/speed_control.h"

#include <ifaddrs.h>
#include <linux/if_link.h>
#include <netdb.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <utility>

#include "media/libnetcache/download/dl_log.h"

namespace {
constexpr int64_t kMsPerSecond = 1000;
constexpr int64_t kStepMs = 1000;
constexpr int64_t kAdaptStepBytes = 1 << 20;

int FamilyOf(const ifaddrs& entry) { return entry.ifa_addr ? entry.ifa_addr->sa_family : 0; }

bool HasAddress(const ifaddrs& entry, const std::string& address) {
  const int family = FamilyOf(entry);
  if (family != AF_INET && family != AF_INET6) return false;
  const socklen_t size = family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
  char text[NI_MAXHOST];
  // NI_NUMERICHOST gives the address as text without asking a name server. The caller's text must
  // have the same form to match.
  const int error =
      getnameinfo(entry.ifa_addr, size, text, sizeof(text), nullptr, 0, NI_NUMERICHOST);
  if (error) DLLog(LOG_ERROR, nullptr, "getnameinfo() failed: %s\n", gai_strerror(error));
  return !error && address == text;
}
}  // namespace

std::optional<uint32_t> dl_interface_rx_bytes(const std::string& localAddress) {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) {
    DLLog(LOG_ERROR, nullptr, "getifaddrs: %s", strerror(errno));
    return std::nullopt;
  }
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(first, freeifaddrs);

  const ifaddrs* carrier = first;
  while (carrier && !HasAddress(*carrier, localAddress)) carrier = carrier->ifa_next;
  // The counters hang on the AF_PACKET entry, which shares only the interface's name with the
  // entry that has the address. Without a match the result is 0; nullopt is left to a failed
  // getifaddrs().
  for (const ifaddrs* link = first; carrier && link; link = link->ifa_next) {
    if (FamilyOf(*link) == AF_PACKET && link->ifa_data &&
        !strcmp(link->ifa_name, carrier->ifa_name))
      return static_cast<const rtnl_link_stats*>(link->ifa_data)->rx_bytes;
  }
  return 0;
}

void SpeedControl::set(bool enable, int64_t min, int64_t max, bool adaptive) {
  std::scoped_lock lock(mLock);
  mSpeedMin = enable ? min : 0;
  mSpeedLimit = mSpeedMax = enable ? max : 0;
  mAdaptive = enable && adaptive;
  mPending = true;
}

int64_t SpeedControl::speed() const {
  std::scoped_lock lock(mLock);
  return mSpeed ? mSpeed : mPosition.load();
}

void SpeedControl::restart() {
  mPosition = 0;
  mSnapshot = {};
  std::scoped_lock lock(mLock);
  mSample.reset();
  mSpeed = 0;
}

void SpeedControl::sample(int64_t nowMs) {
  const int64_t position = mPosition;
  std::scoped_lock lock(mLock);
  if (!mSample) {
    mSpeed = position;
    // Position 0 is noted, not the current one, so the next speed also covers the bytes up to now:
    // 3000 at first and 9000 two seconds later give 3000, then 9000 * 1000 / 2000 = 4500.
    mSample = {nowMs, 0};
    return;
  }
  const int64_t elapsedMs = nowMs - mSample->timeMs;
  if (elapsedMs <= kStepMs) return;
  const int64_t speed = (position - mSample->position) * kMsPerSecond / elapsedMs;
  // An interval without progress keeps the last speed.
  if (speed > 0) mSpeed = speed;
  DL_LOG_AT(LOG_VERBOSE, mHandle,
            "- DLCurl:%p current position:%" PRId64 ", last postion:%" PRId64 ", timeval:%" PRId64
            ", speed: %" PRId64,
            mHandle, position, mSample->position, elapsedMs, mSpeed);
  mSample = {nowMs, position};
}

std::optional<int64_t> SpeedControl::takePendingLimit() {
  std::scoped_lock lock(mLock);
  if (!std::exchange(mPending, false)) return std::nullopt;
  return mSpeedLimit;
}

std::optional<int64_t> SpeedControl::adapt(int64_t nowMs,
                                           const std::function<uint32_t()>& interfaceBytes) {
  const int64_t position = mPosition;
  const int64_t ours = position - mSnapshot.position;
  if (ours <= kAdaptStepBytes && nowMs - mSnapshot.timeMs <= kStepMs) return std::nullopt;
  // The lock ends with this statement, so interfaceBytes() runs without it.
  if (std::scoped_lock lock(mLock); !mAdaptive) return std::nullopt;

  const uint32_t counter = interfaceBytes();
  // Unsigned, so the difference stays right when the 32-bit counter wraps: from 4294967290 to 10
  // makes 16.
  const uint32_t total = counter - std::exchange(mSnapshotCounter, counter);
  mSnapshot = {nowMs, position};
  if (ours >= total) return std::nullopt;

  std::scoped_lock lock(mLock);
  const int64_t limit = limitForShare(ours * 10 / total);
  if (std::exchange(mSpeedLimit, limit) == limit) return std::nullopt;
  DL_LOG_AT(LOG_INFO, mHandle,
            "- DLCurl:%p set speed: %" PRId64
            ", adaptive: tx_bytes = %u,tx_bytes_diff = %u,  dlsize_diff=%" PRId64,
            mHandle, limit, counter, total, ours);
  return limit;
}

// `tenths` is our share of the interface's traffic. Below 4 we are not what fills the line.
int64_t SpeedControl::limitForShare(int64_t tenths) const {
  int64_t limit = mSpeedLimit;
  // With a limit of 800 between 500 and 1000, a share of 8 gives 1600, cut to 1000; a share of 5
  // gives 400, raised to 500; 7 leaves 800.
  if (tenths >= 8) limit *= 2;
  if (tenths >= 4 && tenths <= 6) limit /= 2;
  return limit < mSpeedMin ? mSpeedMin : std::min(limit, mSpeedMax);
}
