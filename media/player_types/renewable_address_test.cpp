/*
 * Plays both sides of a renewal, with the answer coming between two refusals, inside the request
 * itself, or from the end of the offer.
 */
#include "media/player_types/renewable_address.h"

#include <gtest/gtest.h>

#include <future>

namespace {

const auto kGoesOn = [] { return false; };
const auto kIsInterrupted = [] { return true; };

TEST(RenewableAddress, AnAnswerThatComesWhileNobodyWaitsIsTakenAtTheNextRefusal) {
  int asked = 0;
  RenewableAddress address("a", [&] { ++asked; });
  StreamAddress stream("a");
  EXPECT_EQ(stream.refuse(kIsInterrupted), StreamAddress::kStays);
  address.renew("b");
  // The count went from 0 to 1 in between, so this returns at once without asking again.
  EXPECT_EQ(stream.refuse(kGoesOn), StreamAddress::kRenewed);
  EXPECT_EQ(stream.url(), "b");
  EXPECT_EQ(asked, 1);
}

TEST(RenewableAddress, IsAskedForOnceItIsOffered) {
  StreamAddress stream("a");
  EXPECT_EQ(stream.refuse(kGoesOn), StreamAddress::kStays);
  // Answers from within the callback, which works only because it runs without the lock.
  RenewableAddress address("a", [&] { address.renew(""); });
  EXPECT_EQ(stream.refuse(kGoesOn), StreamAddress::kExpired);
}

TEST(RenewableAddress, APlayerThatEndsLetsItsReaderGoOn) {
  std::promise<void> asked;
  auto address = std::make_unique<RenewableAddress>("a", [&] { asked.set_value(); });
  auto outcome = std::async(std::launch::async, [] { return StreamAddress("a").refuse(kGoesOn); });
  // The reader has found its offer by now; ending the address earlier could leave it kStays.
  asked.get_future().wait();
  address.reset();
  EXPECT_EQ(outcome.get(), StreamAddress::kExpired);
}

}  // namespace
