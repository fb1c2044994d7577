#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>

#include "media/component/actions/manager_actions.h"
#include "media/component/actions/manager_actions_client.h"
#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/rezav/utils/component_utils.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Addresses = std::vector<std::string>;

Addresses Choice(actions::IMVIpAdaptive& strategy) {
  Addresses ips;
  bool flag = false;
  strategy.getIpList(&ips, "host", &flag);
  return ips;
}

TEST(IpAdaptive, TheAddressesComeFromTheUrlOrElseFromTheResolver) {
  mvcache_set_httpdns_resolver(
      [](const char*, char* addresses, int32_t size) { return snprintf(addresses, size, "r;s;"); });
  const struct {
    const char* url;
    bool proxy;
    const char *answer, *proxyIps;
    Addresses choice;
  } cases[] = {
      {"/f?corvacdn_ip=a,b&x=1", false, "a,b", "old", {"a", "b", "localDnsIp"}},
      {"/f?corvacdn_ip=a,,a,b", true, "a,,a,b", "a_b", {"127.0.0.1", "a", "b", "localDnsIp"}},
      {"/f?corvacdn_ip=a,b,c,d,e,f",
       false,
       "a,b,c,d,e,f",
       "old",
       {"a", "b", "c", "d", "e", "localDnsIp"}},
      {"/f?corvacdn_ip=&x=1", false, "r;s;", "old", {"r", "s", "localDnsIp"}},
  };
  for (const auto& c : cases) {
    actions::IMVIpAdaptive strategy;
    std::string proxyIps = "old";
    EXPECT_EQ(strategy.getHttpdns(c.url, "host", &proxyIps, c.proxy), c.answer);
    EXPECT_EQ(proxyIps, c.proxyIps);
    EXPECT_EQ(Choice(strategy), c.choice);
  }
  mvcache_set_httpdns_resolver(nullptr);
}

TEST(IpAdaptive, ThroughTheProxyItComesFirstAndTheOthersKeepTheirOrder) {
  actions::IMVIpAdaptive strategy;
  for (const char* ip : {"a", "127.0.0.1", "b"})
    strategy.updateIpList({.ip = ip, .host = "host", .p2pMode = 1});
  EXPECT_THAT(Choice(strategy), ElementsAre("127.0.0.1", "b", "a"));
}

// A loader's view of an attached player.
class ActionsClient : public testing::Test {
 protected:
  ActionsClient() {
    CManagerActions::CreateInstance()->Attach(1, config.get(), AMessage());
    CManagerActionsClient::Install();
    client = mv_make_actions_client();
    client->Attach(1);
  }
  ~ActionsClient() override {
    mv_set_actions_client_maker(nullptr);
    CManagerActions::DeleteInstance();
  }
  void Fail(const char* ip, int times) {
    while (times-- > 0) client->UpdateIpStrategy({.ip = ip, .host = "host", .failed = true});
  }
  Addresses List(int32_t count) {
    Addresses ips;
    client->GetIpList("host", count, 1000, &ips, &timeout);
    return ips;
  }

  const Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create({});
  std::unique_ptr<IMVActionsClient> client;
  int32_t timeout = -1;
};

TEST_F(ActionsClient, TheFastestAddressComesFirstAndFillsTheList) {
  client->UpdateIpStrategy({.ip = "slow", .host = "host", .speed = 100});
  client->UpdateIpStrategy({.ip = "fast", .host = "host", .speed = 300});
  EXPECT_THAT(List(3), ElementsAre("fast", "fast", "slow"));
  EXPECT_EQ(timeout, 14);
  EXPECT_THAT(List(1), ElementsAre("fast"));
  EXPECT_EQ(timeout, 9);
  client->NotifyIpStrategy();
  EXPECT_THAT(List(1), IsEmpty());
}

TEST_F(ActionsClient, AFailingAddressSinksThenGoesAndReturnsWhenItsRecordIsOld) {
  const int64_t began = GetTimeUs() - 1000'000'000;
  client->UpdateIpStrategy({.ip = "a", .host = "host", .speed = 9, .sessionId = began});
  client->UpdateIpStrategy({.ip = "b", .host = "host"});
  Fail("a", 2);
  EXPECT_THAT(List(2), ElementsAre("b", "a"));
  EXPECT_THAT(client->GetNetInfo(), testing::StartsWith("1,"));
  List(2);
  EXPECT_THAT(client->GetNetInfo(), testing::StartsWith("0,"));
  Fail("a", 1);
  EXPECT_THAT(List(2), ElementsAre("b", "b"));
  Fail("b", 3);
  EXPECT_THAT(List(2), IsEmpty());

  client->UpdateIpStrategy({.ip = "b", .host = "host", .validitySeconds = 1000, .failed = true});
  EXPECT_THAT(List(1), ElementsAre("a"));
}

TEST_F(ActionsClient, ReachesOnlyItsOwnPlayerAndNoneOnceDetached) {
  client->UpdateIpStrategy({.ip = "a", .host = "host"});
  CManagerActions::CreateInstance()->Attach(2, config.get(), AMessage());
  client->Attach(2);
  EXPECT_THAT(List(1), IsEmpty());

  client->Attach(1);
  client->Detach();
  client->NotifyIpStrategy();
  timeout = -1;
  EXPECT_THAT(List(1), IsEmpty());
  EXPECT_EQ(timeout, -1);
  EXPECT_EQ(client->GetNetInfo(), "");

  client->Attach(1);
  EXPECT_THAT(List(1), ElementsAre("a"));
  CManagerActions::CreateInstance()->Detach(1);
  EXPECT_THAT(List(1), IsEmpty());
}

}  // namespace
