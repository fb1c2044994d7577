#include "media/player_types/renewable_address.h"

#include <gtest/gtest.h>

namespace {

const auto kGoesOn = [] { return false; };
const auto kIsInterrupted = [] { return true; };

TEST(RenewableAddress, AnAnswerThatComesWhileNobodyWaitsIsTakenAtTheNextRefusal) {
  int asked = 0;
  RenewableAddress address("a", [&] { ++asked; });
  StreamAddress stream("a");
  EXPECT_EQ(stream.refuse(kIsInterrupted), StreamAddress::kStays);
  address.renew("b");
  EXPECT_EQ(stream.refuse(kGoesOn), StreamAddress::kRenewed);
  EXPECT_EQ(stream.url(), "b");
  EXPECT_EQ(asked, 1);
}

TEST(RenewableAddress, IsAskedForOnceItIsOffered) {
  StreamAddress stream("a");
  EXPECT_EQ(stream.refuse(kGoesOn), StreamAddress::kStays);
  RenewableAddress address("a", [&] { address.renew(""); });
  EXPECT_EQ(stream.refuse(kGoesOn), StreamAddress::kExpired);
}

}  // namespace
