#pragma once

#include <gmock/gmock.h>

#include "tests/player_rig/player_rig.h"
#include "tests/qt_main/test_window.h"

// For the tests of the facade on the real players.
namespace support {

#ifdef __SANITIZE_THREAD__
constexpr bool kFollowsThreads = true;  // it cannot see into libmpv and OpenGL
#else
constexpr bool kFollowsThreads = false;
#endif

constexpr int kTone = 5793;  // the height of the films' tone on each of two channels
inline const QColor kLime(0, 255, 0);

inline std::shared_ptr<ItemInQualities> itemOf(const MXCoreURLItems& hd2,
                                               const MXCoreURLItems& hd3 = {}) {
  const auto item = std::make_shared<ItemInQualities>();
  item->slices = {{kQualityHd2, hd2}, {kQualityHd3, hd3}};
  return item;
}

class NativeScheme : public testing::Test, public PlayerRig {
 protected:
  [[nodiscard]] bool awaitPosition(double seconds) {
    return runUntil([&] { return player.currentTime() >= seconds; });
  }

  [[nodiscard]] bool awaitLoudness(int height) {
    takeLoudness();
    return runUntil([&] { return qAbs(takeLoudness() - height) < height / 4; });
  }

  std::string story() const { return journal.only({"prepared", "start", "adStop", "stop"}); }
};

class BothSchemes : public NativeScheme, public testing::WithParamInterface<uint64_t> {
 protected:
  void SetUp() override {
    if (kFollowsThreads && !isNative()) GTEST_SKIP();
  }
  bool isNative() const { return GetParam() != kSchemePlatformPlayer; }
};

}  // namespace support
