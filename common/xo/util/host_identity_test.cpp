#include "common/xo/util/host_identity.h"

#include <gmock/gmock.h>

#include "common/xo/util/encodings.h"

using namespace xo::utils;

TEST(HostIdentity, TellsPrivateFromPublicAddresses) {
  const struct {
    std::string text;
    bool isPrivate, isPublic;
  } cases[] = {{"10.0.0.1", true, false},    {"172.20.1.1", true, false},
               {"172.32.1.1", false, true},  {"192.168.0.1", true, false},
               {"169.254.0.1", true, false}, {"127.0.0.1", false, false},
               {"224.0.0.1", false, false},  {"", false, false}};
  for (const auto& c : cases) {
    EXPECT_EQ(is_private_ip(c.text), c.isPrivate) << c.text;
    EXPECT_EQ(is_public_ip(c.text), c.isPublic) << c.text;
  }
}

TEST(HostIdentity, IdsHaveTheirFormOnAnyMachine) {
  EXPECT_THAT(get_peerid_or_mac(false), testing::MatchesRegex("[0-9a-f]{12}"));
  EXPECT_EQ(get_peerid_or_mac(true), get_peerid_or_mac(false) + std::string(28, '0'));
  EXPECT_THAT(get_local_ip(), testing::MatchesRegex("[1-9][0-9]*(\\.[0-9]+){3}"));

  xo::common::Number number;
  generate_peer_id(number, false);
  const std::string text = to_hex_string(reinterpret_cast<const char*>(number.data()), 20);
  EXPECT_THAT(text, testing::StartsWith("110000000000"));
  EXPECT_NEAR(std::stoll(text.substr(12, 16), nullptr, 16), std::time(nullptr), 600);
}
