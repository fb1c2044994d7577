#include "multiscreen/dlna/discovery.h"

#include <gmock/gmock.h>

#include <deque>

#include "multiscreen/dlna/json.h"
#include "multiscreen/dlna/test_fixture.h"
#include "multiscreen/upnp/settings.h"

namespace dlna {
namespace {

using namespace std::chrono_literals;
using support::ScriptedRenderer;
using support::waitUntil;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;

using Discovery = ControlPointTest;

TEST_F(Discovery, StartAndStopGoInTheirOrder) {
  EXPECT_EQ(mPoint.StartSearch(), 1);
  upnp::UpnpSetNetwork({"no such interface"});
  mPoint.Init();
  EXPECT_EQ(mPoint.IsInited(), kStopped);

  upnp::UpnpSetNetwork({"lo", mNetwork.ssdpPort()});
  const ScriptedRenderer television(mNetwork.ssdpPort());
  start();
  EXPECT_EQ(mPoint.IsInited(), kRunning);
  EXPECT_EQ(mPoint.StartSearch(), upnp::kAlreadyRegistered);
  EXPECT_EQ(awaitListed(television.udn()).serviceList.size(), 3u);
  mPoint.Init();
  awaitListed(television.udn());

  mList.SetCurrentDevice(television.udn());
  EXPECT_EQ(mPoint.Uninit(), 0);
  EXPECT_EQ(mPoint.IsInited(), kStopped);
  EXPECT_THAT(mList.CopyDevices(), IsEmpty());
  EXPECT_FALSE(mList.CopyCurrentDevice());
  EXPECT_EQ(mPoint.Search(), 0);
}

TEST_F(Discovery, ARendererComesWithItsAnnouncementAndGoesWithItsByebye) {
  start();
  const ScriptedRenderer television(mNetwork.ssdpPort());
  television.announce();
  EXPECT_EQ(awaitListed(television.udn()).friendlyName, "Television ");
  television.sayByebye();
  EXPECT_NE(mHeard.await("removed " + television.udn()), "");
}

TEST_F(Discovery, TheSettingChoosesWhatIsSearchedFor) {
  const std::string root = "upnp:rootdevice";
  const std::pair<int32_t, std::vector<std::string>> cases[] = {
      {1, {root, root}},
      {2, {kMediaRenderer, kMediaRenderer, root, root}},
      {7, {kMediaRenderer, kMediaRenderer}}};
  start();
  for (const auto& [type, targets] : cases) {
    const ScriptedRenderer television(mNetwork.ssdpPort());
    upnp::StoreSettings(upnp::DlnaSettings{.discover_type = type});
    EXPECT_EQ(mPoint.Search(), 0);
    awaitListed(television.udn());
    EXPECT_TRUE(waitUntil([&] { return television.searches() == targets; })) << type;
  }
}

TEST_F(Discovery, WhatIsPlainlyNoNewRendererCostsNoDownload) {
  start();
  ScriptedRenderer television(mNetwork.ssdpPort());
  const struct {
    upnp::DlnaSettings settings;
    std::string type, query;
    bool fetched;
  } cases[] = {
      {{}, "", "?/igd.xml", false},
      {{}, "", "?http://192.168.1.1:80", false},
      {{.discover_only_mediarender = true}, "", "", false},
      {{.is_check_des = true, .discover_only_mediarender = true}, kMediaRenderer, "", true},
      {{.is_check_des = true}, "", "", false},
      {{}, "", "", true},
  };
  for (const auto& c : cases) {
    upnp::StoreSettings(c.settings);
    const size_t before = television.server().requests().size();
    HandleDiscovery({.deviceType = c.type, .location = television.location() + c.query});
    EXPECT_EQ(television.server().requests().size() > before, c.fetched);
  }
}

TEST_F(Discovery, ASlowDeviceHoldsUpTheOthersOnlyOnce) {
  ScriptedRenderer slow(mNetwork.ssdpPort());
  slow.server().serve("/description.xml", support::HttpReply{.delay = 3500ms, .status = 404});
  start();
  for (int i = 0; i < 5; ++i) slow.announce();
  ASSERT_TRUE(waitUntil([&] { return !slow.server().requests().empty(); }));
  const ScriptedRenderer television(mNetwork.ssdpPort());
  television.announce();
  awaitListed(television.udn());
  EXPECT_EQ(slow.server().requests().size(), 1u);
}

TEST_F(Discovery, AListOfAddressesBringsTenRenderersBehindOurRouter) {
  start();
  std::deque<ScriptedRenderer> televisions;
  std::string entries = R"(5, "no JSON", "{}")";
  for (int i = 0; i < 12; ++i) {
    const std::string url = televisions.emplace_back(mNetwork.ssdpPort()).location();
    entries +=
        R"(,"{\"desUrl\":\")" + url + R"(\",\"MacAddr\":\")" + (i ? "ours" : "other") + R"(\"}")";
  }
  mPoint.SetCurrentRounterMac("ours");
  EXPECT_EQ(mPoint.DownloadDeviceDesUrls(2, "no JSON"), -1);
  EXPECT_EQ(mPoint.DownloadDeviceDesUrls(2, ("{\"result\":[" + entries + "]}").c_str()), 0);
  for (size_t i = 1; i <= 10; ++i) EXPECT_EQ(awaitListed(televisions[i].udn()).origin, 2);
  EXPECT_THAT(televisions.front().server().requests(), IsEmpty());
  EXPECT_THAT(televisions.back().server().requests(), IsEmpty());
}

support::Journal gSavedHistories;

int saveHistory(const char* text) {
  gSavedHistories.write(text);
  return 0;
}

TEST_F(Discovery, TheTimerDropsASilentRendererButNotOneThatRefusesAndSavesTheHistory) {
  std::optional<ScriptedRenderer> silent(mNetwork.ssdpPort());
  ScriptedRenderer refusing(mNetwork.ssdpPort());
  refusing.script("GetTransportInfo", support::soapFault(501));
  mPoint.SetHistoryReadAndWrite(nullptr, saveHistory);
  mPoint.SetVantorStrData(R"({"is_check_des":"true"})");
  start();
  const std::string udn = awaitListed(silent->udn()).UDN;
  awaitListed(refusing.udn());

  silent.reset();
  const DlnaDeviceTimer timer(mList, 50ms);
  EXPECT_NE(mHeard.await("removed " + udn), "");
  EXPECT_EQ(Json::parse(gSavedHistories.await("{"))["devList"].elements().size(), 2u);
  EXPECT_TRUE(waitUntil([&] { return refusing.actions().size() >= 3; }));
  EXPECT_TRUE(mList.FindDevice(refusing.udn()));
  EXPECT_THAT(mHeard.take(), testing::Not(testing::Contains(testing::StartsWith("state"))));
}

TEST_F(Discovery, ARememberedRendererIsListedWhenItAnswersAndReplacedWhenFound) {
  static std::string saved;
  mPoint.SetHistoryReadAndWrite([](void*) { return saved.c_str(); }, saveHistory);
  // They hear no search: only the history can bring them back.
  const upnp::Socket elsewhere = upnp::Socket::udp("127.0.0.1");
  const ScriptedRenderer television(elsewhere.port());
  std::optional<ScriptedRenderer> gone(elsewhere.port());
  start();
  HandleDiscovery({.location = gone->location()});
  HandleDiscovery({.location = television.location()});
  gSavedHistories.take();
  mPoint.Uninit();
  saved = gSavedHistories.await("{");
  gone.reset();
  mHeard.take();

  start();
  mPoint.LoadHistoryDevices();
  const DmrDevice remembered = awaitListed(television.udn());
  EXPECT_EQ(remembered.ip, "");
  EXPECT_EQ(mPoint.GetVolume("0", "Master", cookie(), &remembered), kNothingSent);
  EXPECT_NE(mHeard.await("connect error"), "");
  EXPECT_THAT(mHeard.await("dlna_error_soap_send"), EndsWith("-204"));
  EXPECT_EQ(mList.CopyDevices().size(), 1u);

  HandleDiscovery({.location = television.location()});
  EXPECT_THAT(mHeard.take(), ElementsAre("removed " + television.udn() + " at ",
                                         testing::StartsWith("added " + television.udn())));
}

}  // namespace
}  // namespace dlna
