#include "multiscreen/dlna/device_manager.h"

#include <gmock/gmock.h>

#include "multiscreen/dlna/json.h"
#include "multiscreen/dlna/test_fixture.h"

namespace dlna {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Lines = std::vector<std::string>;

DmrDevice device(const std::string& udn, const std::string& name = "TV ",
                 const std::string& ip = "1", int32_t origin = 0,
                 const std::string& manufacturer = "Acme") {
  return {
      .UDN = udn,
      .friendlyName = name,
      .manufacturer = manufacturer,
      .serviceList = {{kRenderingControl}, {.serviceType = kAvTransport, .controlURL = "/" + udn}},
      .ip = ip,
      .port = "80",
      .origin = origin};
}

class RendererList : public testing::Test {
 protected:
  RendererList() { mList.SetDelegate(&mHeard); }

  // Each entry as its UDN and origin.
  std::string listed() const {
    std::string text;
    mList.Lock();
    for (const DmrDevice& entry : mList.LockedDevices())
      text += entry.UDN + std::to_string(entry.origin);
    mList.Unlock();
    return text;
  }

  RecordingDelegate mHeard;
  DmrDeviceManager mList;
};

TEST_F(RendererList, ARendererThatComesAgainUpdatesItsEntry) {
  const struct {
    int32_t firstOrigin;
    DmrDevice again;
    const char* list;
    Lines reports;
  } cases[] = {
      {0, device("a"), "a0b0", {}},
      {1, device("a", "TV ", "1", 1), "a1b0", {}},
      {0, device("a", "TV ", "1", 1), "a0b0", {}},
      {1, device("a"), "a0b0", {"added a TV at 1 from 0"}},
      {1, device("a", "TV ", "1", 2), "a0b0", {"added a TV at 1 from 0"}},
      {0, device("a", "TV ", "2"), "a0b0", {"removed a at 1", "added a TV at 2 from 0"}},
      {1, device("a", "New ", "1", 2), "a0b0", {"added a New at 1 from 2"}},
      {0, device("a", "New ", "2"), "a0b0a0", {"added a New at 2 from 0"}},
      {0, device("a", "TV ", "1", 0, "Other"), "a0b0a0", {"added a TV at 1 from 0"}},
      {0, device(""), "a0b0", {}},
  };
  for (const auto& c : cases) {
    mList.ClearDevices();
    mList.AddDevice(device("a", "TV ", "1", c.firstOrigin));
    mList.AddDevice(device("b"));
    mList.SetCurrentDevice("a");
    mHeard.take();
    mList.AddDevice(c.again);
    EXPECT_EQ(listed(), c.list);
    EXPECT_EQ(mHeard.take(), c.reports);
    EXPECT_EQ(mList.CopyCurrentDevice().value().friendlyName, "TV ");
  }
}

TEST_F(RendererList, AFullListTakesNoNewRendererButFollowsItsOwn) {
  for (int i = 0; i < 16; ++i) mList.AddDevice(device(std::to_string(i)));
  mHeard.take();
  mList.AddDevice(device("new"));
  mList.AddDevice(device("3", "TV ", "2"));
  EXPECT_THAT(mHeard.take(), ElementsAre("removed 3 at 1", "added 3 TV at 2 from 0"));
  EXPECT_FALSE(mList.FindDevice("new"));
}

TEST_F(RendererList, RemovalsAreReportedAndMostEndTheCurrentRenderer) {
  const struct {
    std::function<void()> remove;
    bool removes, staysCurrent;
  } cases[] = {
      {[&] { mList.RemoveDeviceByUdn("a"); }, true, false},
      {[&] { mList.RemoveDeviceByControlUrl("/a"); }, true, false},
      {[&] { mList.RemoveDevice(device("a")); }, true, false},
      {[&] { mList.RemoveDeviceByAddress("1", "80"); }, true, true},
      {[&] { mList.RemoveStaleDevices(mList.FindDevice("a")->lastSeen + 41); }, true, true},
      {[&] { mList.RemoveStaleDevices(mList.FindDevice("a")->lastSeen + 40); }, false, true},
      {[&] { mList.RemoveDevice(device("a", "TV ", "2")); }, false, true},
      {[&] { EXPECT_FALSE(mList.SetCurrentDevice("unlisted")); }, false, true},
  };
  for (const auto& c : cases) {
    mList.AddDevice(device("a"));
    ASSERT_TRUE(mList.SetCurrentDevice("a"));
    mHeard.take();
    c.remove();
    EXPECT_EQ(mHeard.take(), c.removes ? Lines{"removed a at 1"} : Lines{});
    EXPECT_EQ(mList.FindDeviceByName("TV ").has_value(), !c.removes);
    EXPECT_EQ(mList.CopyCurrentDevice().has_value(), c.staysCurrent);
  }
}

TEST_F(RendererList, OnlyANewCastForgetsTheDuration) {
  mList.SetPlayingMedia("first", PlayingMedia::kRecorded, 600);
  mList.SetPlayingMedia("first", PlayingMedia::kRequested, 0);
  mList.SetPlayingMedia(std::nullopt, PlayingMedia::kRecorded, 0);
  EXPECT_EQ(mList.GetPlayingMedia().duration, 600);
  mList.SetPlayingMedia("second", PlayingMedia::kRecorded, 0);
  mList.CompletePlayingMedia("first");
  EXPECT_EQ(mList.GetPlayingMedia().duration, 0);
  EXPECT_EQ(mList.GetPlayingMedia().state, PlayingMedia::kRecorded);
}

TEST_F(RendererList, TheHistoryKeepsTheLastFourAndReadsItsOwnText) {
  EXPECT_EQ(mList.SaveHistory(), "");
  for (const DmrDevice& seen : {device("a"), device("b"), device("c"), device("d"), device("b"),
                                device("b", "TV ", "1", 0, "Other")}) {
    mList.RememberDevice(&seen);
  }
  const std::string text = mList.SaveHistory();
  const std::vector<Json> entries = Json::parse(text)["devList"].elements();
  std::string order;
  for (const Json& entry : entries) order += entry["UDN"].text().value();
  EXPECT_EQ(order, "cdbb");
  EXPECT_EQ(entries.at(0).printOnOneLine(),
            R"({"serviceList":[{"serviceType":"urn:schemas-upnp-org:service:AVTransport:1",)"
            R"("serviceId":"","controlURL":"/c","eventSubURL":"","SCPDURL":""}],"deviceType":"",)"
            R"("UDN":"c","friendlyName":"TV ","manufacturer":"Acme","rcsPort":"","modelName":"",)"
            R"("modelVersion":""})");

  mList.ClearHistory();
  mList.LoadHistory("not JSON");
  mList.LoadHistory(text.c_str());
  EXPECT_EQ(mList.SaveHistory(), text);
  EXPECT_THAT(mList.CopyDevices(), IsEmpty());
}

}  // namespace
}  // namespace dlna
