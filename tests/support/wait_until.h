#pragma once

#include <chrono>
#include <thread>

namespace support {

// Waits for what another thread or process brings about. False when the limit passes first.
template <typename Condition>
[[nodiscard]] bool waitUntil(Condition happened,
                             std::chrono::milliseconds limit = std::chrono::seconds(30)) {
  const auto deadline = std::chrono::steady_clock::now() + limit;
  while (!happened()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

}  // namespace support
