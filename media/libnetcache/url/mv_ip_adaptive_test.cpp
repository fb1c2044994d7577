#include "media/libnetcache/url/mv_ip_adaptive.h"

#include <gmock/gmock.h>

namespace {
using testing::ElementsAre;
using testing::IsEmpty;

class IpList : public testing::Test {
 protected:
  void record(const char* ip, int times, bool failed, double speed = 0, bool p2p = false) {
    for (int i = 0; i < times; ++i) {
      mList.updateIpListContext({.ip = ip,
                                 .host = "h",
                                 .changeTimeUs = 1,
                                 .speed = speed,
                                 .useP2pDirectly = p2p,
                                 .failed = failed});
    }
  }
  IMVIpAdaptive::Choice ask(int64_t ageUs = 0) {
    return mList.getIpListContextWithSpeed(&mIps, &mSpeeds, "h", &mHasUnused, 1 + ageUs);
  }

  IMVIpAdaptive mList;
  std::vector<std::string> mIps{"before"};
  std::vector<double> mSpeeds;
  bool mHasUnused = false;
};

TEST_F(IpList, PrefersFewFailuresThenFewUsesThenSpeed) {
  record("C", 1, true, 900);
  record("A", 3, false, 100);
  record("B", 2, false, 50);
  record("D", 2, false, 60);
  EXPECT_EQ(ask(), IMVIpAdaptive::kOk);
  EXPECT_THAT(mIps, ElementsAre("D", "B", "A", "C"));
  EXPECT_THAT(mSpeeds, ElementsAre(60, 50, 100, 900));
  EXPECT_TRUE(mHasUnused);
}

TEST_F(IpList, LeavesOutAFailingAddressUntilItsHistoryIsOld) {
  record("A", 3, true);
  EXPECT_EQ(ask(1800 * kUsPerSecond - 1), IMVIpAdaptive::kAllRetried);
  EXPECT_THAT(mIps, IsEmpty());
  EXPECT_EQ(ask(1800 * kUsPerSecond), IMVIpAdaptive::kOk);
  EXPECT_THAT(mIps, ElementsAre("A"));
}

TEST_F(IpList, BeginsWithTheProxyWhenToldTo) {
  record("D", 1, false);
  record(kP2pAddress, 3, true);
  record("E", 1, false, 0, true);
  ask();
  EXPECT_THAT(mIps, ElementsAre(kP2pAddress, "E", "D"));
}

TEST_F(IpList, SaysNothingOfAnUnknownHost) {
  record("A", 1, false);
  mList.clearIpListContext();
  EXPECT_EQ(ask(), IMVIpAdaptive::kOk);
  EXPECT_THAT(mIps, ElementsAre("before"));
}
}  // namespace
