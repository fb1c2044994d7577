#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

// What the interface with this local address has received; the counter wraps. Empty when the system
// doesn't tell, 0 when no interface has the address.
std::optional<uint32_t> dl_interface_rx_bytes(const std::string& localAddress);

// Measures a handle's speed and decides on its limit, both in bytes per second; a limit of 0 is
// none. Any thread may call set() and speed(); the rest is for whoever runs the transfer.
class SpeedControl {
 public:
  // `handle` is for the log.
  explicit SpeedControl(const void* handle) : mHandle(handle) {}

  void set(bool enable, int64_t min, int64_t max, bool adaptive);
  int64_t speed() const;

  void restart();
  void add(int64_t bytes) { mPosition.fetch_add(bytes, std::memory_order_relaxed); }
  void sample(int64_t nowMs);

  // These give a limit that must now be applied.
  std::optional<int64_t> takePendingLimit();
  std::optional<int64_t> adapt(int64_t nowMs, const std::function<uint32_t()>& interfaceBytes);

 private:
  struct Mark {
    int64_t timeMs = 0;
    int64_t position = 0;
  };

  int64_t limitForShare(int64_t tenths) const;

  const void* const mHandle;
  std::atomic<int64_t> mPosition = 0;
  Mark mSnapshot;
  uint32_t mSnapshotCounter = 0;

  mutable std::mutex mLock;  // guards all below
  std::optional<Mark> mSample;
  int64_t mSpeed = 0;
  int64_t mSpeedLimit = 0;
  int64_t mSpeedMin = 0;
  int64_t mSpeedMax = 0;
  bool mPending = false;
  bool mAdaptive = false;
};
