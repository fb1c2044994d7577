#pragma once

#include <chrono>
#include <thread>

namespace support {

// A sanitizer slows everything down, and its suite's own time limit is as much longer.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr std::chrono::seconds kGenerousLimit(90);
#else
constexpr std::chrono::seconds kGenerousLimit(30);
#endif

// Waits for what another thread or process brings about. False when the limit passes first.
template <typename Condition>
[[nodiscard]] bool waitUntil(Condition happened, std::chrono::milliseconds limit = kGenerousLimit) {
  const auto deadline = std::chrono::steady_clock::now() + limit;
  while (!happened()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

// Whether it goes as fast as it should in any one of several tries, for a machine that is held up
// now and then.
template <typename Try>
[[nodiscard]] bool inOneOfTries(Try isFast) {
  for (int tries = 0; tries < 5; ++tries) {
    if (isFast()) return true;
  }
  return false;
}

}  // namespace support
