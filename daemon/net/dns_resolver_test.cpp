#include "daemon/net/dns_resolver.h"

#include <gtest/gtest.h>

#include <future>

TEST(Resolver, FindsHostsWhileItHasItsPool) {
  npcommon::iosm pool(0);
  pool.init(1, 1, 1, "mpm_main");
  pool.start();
  mxget::dns_resolver resolver;
  std::vector<std::string> options;
  const auto unexpected = [](auto&&...) { FAIL(); };
  EXPECT_EQ(resolver.init(options), -1);
  EXPECT_EQ(resolver.resolve("localhost", 80, unexpected), -1);

  resolver.pool(&pool);
  EXPECT_EQ(resolver.init(options), 0);
  resolver.stop(0);
  EXPECT_EQ(resolver.resolve("", 80, unexpected), -1);
  const struct {
    std::string host;
    uint16_t port;
    bool found;
  } cases[] = {{"localhost", 80, true}, {"localhost", 0, true}, {std::string(64, 'x'), 80, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.host);
    std::promise<void> answered;
    const auto check = [&](const auto& error, const auto& results) {
      EXPECT_EQ(!error, c.found);
      EXPECT_EQ(!results.empty(), c.found);
      for (const auto& result : results) {
        EXPECT_TRUE(result.endpoint().address().is_loopback());
        EXPECT_EQ(result.endpoint().port(), c.port);
      }
      answered.set_value();
    };
    ASSERT_EQ(resolver.resolve(c.host, c.port, check), 0);
    answered.get_future().wait();
  }

  pool.stop(1);
  resolver.fini();
  pool.fini();
  EXPECT_EQ(resolver.resolve("localhost", 80, unexpected), -1);
}
