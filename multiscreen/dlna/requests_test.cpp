/*
 * Drives the control point against a scripted renderer on a private network and checks both ends
 * of a request: the action text the renderer received and the line the delegate wrote. SetUp
 * starts the search and waits until the television is listed, so a test begins with a usable
 * device. Answers come on other threads, so the tests await a journal line before they look at the
 * renderer's actions. A cookie that writes a line when freed shows the end of a request that the
 * delegate isn't told about.
 */
#include <gmock/gmock.h>

#include "multiscreen/dlna/action_results.h"
#include "multiscreen/dlna/test_fixture.h"

namespace dlna {
namespace {

using support::waitUntil;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

constexpr char kFilm[] = "http://host/film?a=1&b=2";

class Requests : public ControlPointTest {
 protected:
  void SetUp() override {
    start();
    mDevice = awaitListed(mTelevision.udn());
  }

  // Needs the port of the base's network, and exists before SetUp so that the search can find it.
  // It is destroyed before the base's destructor runs Uninit.
  support::ScriptedRenderer mTelevision{mNetwork.ssdpPort()};
  DmrDevice mDevice;
};

TEST_F(Requests, ACastStartsByItselfAndIsThenDriven) {
  const DmrDevice* tv = &mDevice;
  ASSERT_EQ(mPoint.SetAVTransportURI("0", kFilm, "<t>a&b&amp;c</t>", cookie(), tv), 0);
  EXPECT_EQ(mHeard.await("cast"), "cast 0 " + tv->UDN);
  // The play that follows a cast is reported with an empty UDN, so its line ends after the code;
  // the explicit Play below names the renderer.
  EXPECT_EQ(mHeard.await("play"), "play 0");
  // The address arrives with its plain ampersand, while the metadata's ampersands arrive escaped
  // once more: "a&b&amp;c" becomes "a&amp;b&amp;amp;c".
  EXPECT_THAT(mTelevision.actions(),
              ElementsAre(std::string("SetAVTransportURI InstanceID=0 CurrentURI=") + kFilm +
                              " CurrentURIMetaData=<t>a&amp;b&amp;amp;c</t>",
                          "Play InstanceID=0 Speed=1"));

  // An ASSERT in a lambda leaves only the lambda, so the test goes on after a refused request.
  // Awaiting the empty prefix takes the next line whatever it says, so an unexpected report fails
  // here.
  const auto expect = [&](int32_t result, const std::string& sent, const std::string& heard) {
    ASSERT_EQ(result, 0);
    EXPECT_EQ(mHeard.await(""), heard);
    EXPECT_EQ(mTelevision.actions().back(), sent);
  };
  expect(mPoint.Pause("0", cookie(), tv), "Pause InstanceID=0", "pause 0");
  expect(mPoint.GetTransportInfo("0", cookie(), tv), "GetTransportInfo InstanceID=0",
         "state 0 PAUSED_PLAYBACK");
  expect(mPoint.Seek("0", "REL_TIME", "00:01:05", cookie(), tv),
         "Seek InstanceID=0 Unit=REL_TIME Target=00:01:05", "seek 0");
  expect(mPoint.GetPositionInfo("0", cookie(), tv), "GetPositionInfo InstanceID=0",
         "position 0 00:01:05");
  expect(mPoint.GetMediaInfo("0", cookie(), tv), "GetMediaInfo InstanceID=0",
         std::string("media 0 ") + kFilm);
  expect(mPoint.Play("0", cookie(), tv), "Play InstanceID=0 Speed=1", "play 0 " + tv->UDN);
  expect(mPoint.SetVolume("0", "Master", "35", cookie(), tv),
         "SetVolume InstanceID=0 Channel=Master DesiredVolume=35", "set volume 0");
  expect(mPoint.GetVolume("0", "LF", cookie(), tv), "GetVolume InstanceID=0 Channel=LF",
         "volume 0 Master 35");
  expect(mPoint.SetMute("0", "Master", "true", cookie(), tv),
         "SetMute InstanceID=0 Channel=Master DesiredMute=true", "set mute 0");
  expect(mPoint.GetMute("0", "Master", cookie(), tv), "GetMute InstanceID=0 Channel=Master",
         "mute 0 Master on");
  expect(mPoint.GetProtocolInfo("0", cookie(), tv), "GetProtocolInfo", "other 0 GetProtocolInfo");
  expect(mPoint.GetCurrentConnectionIDs("0", cookie(), tv), "GetCurrentConnectionIDs",
         "other 0 GetCurrentConnectionIDs");
  expect(mPoint.GetCurrentConnectionInfo("0", "7", cookie(), tv),
         "GetCurrentConnectionInfo ConnectionID=7", "other 0 GetCurrentConnectionInfo");
  expect(mPoint.Stop("0", cookie(), tv), "Stop InstanceID=0", "stop 0");
}

TEST_F(Requests, AFailedCastIsReportedAndStillFollowedByPlay) {
  mTelevision.script("Play", support::soapFault(701));
  // The delegate gets 714 as it is but 401 as 0; the error report below carries the fault's own
  // code in both cases.
  for (const auto& [fault, heard] : {std::pair(714, "cast 714 "), std::pair(401, "cast 0 ")}) {
    mTelevision.script("SetAVTransportURI", support::soapFault(fault));
    mPoint.SetAVTransportURI("0", kFilm, "", cookie(), &mDevice);
    EXPECT_EQ(mHeard.await("cast"), heard + mDevice.UDN);
    EXPECT_EQ(mList.GetPlayingMedia().state, PlayingMedia::kCompleted);
  }
  for (const std::string fault : {"714", "401"}) {
    EXPECT_THAT(mHeard.await("dlna_error_set_avt: errorcode:" + fault),
                AllOf(HasSubstr(", mainifacturer:Acme,errorString:<?xml version=\"1.0\"?>\r\n"),
                      HasSubstr("<errorCode>" + fault)));
    // Each await takes its line, so two passes need two failed plays, one after each failed cast.
    EXPECT_THAT(mHeard.await("dlna_error_play"), HasSubstr(": errorcoe:701, errinfo:<?xml"));
  }
}

// Tells when the request that carries it has ended.
struct WatchedCookie : RequestCookie {
  explicit WatchedCookie(support::Journal& heard) : journal(heard) {}
  ~WatchedCookie() override { journal.write("cookie freed"); }
  support::Journal& journal;
};

TEST_F(Requests, AStopCallsOffThePlayOfThatRendererOnly) {
  // It appears after SetUp's search, so it has to announce itself to be listed.
  const support::ScriptedRenderer other(mNetwork.ssdpPort());
  other.announce();
  const DmrDevice otherDevice = awaitListed(other.udn());
  // A stop before the cast must not call off the play that comes later, and neither must the stop
  // sent to the other renderer. Hence three actions are awaited below: Stop, SetAVTransportURI and
  // Play.
  mPoint.Stop("0", cookie(), &otherDevice);
  mPoint.SetAVTransportURI("0", kFilm, "", cookie(), &otherDevice);
  mPoint.SetAVTransportURI("0", kFilm, "", std::make_unique<WatchedCookie>(mHeard), &mDevice);
  mPoint.Stop("0", cookie(), &mDevice);

  EXPECT_NE(mHeard.await("cookie freed"), "");
  EXPECT_TRUE(waitUntil([&] { return other.actions().size() == 3; }));
  // A further round trip gives a wrongly sent Play time to reach the renderer before its actions
  // are searched.
  mPoint.Pause("0", cookie(), &mDevice);
  EXPECT_EQ(mHeard.await("pause"), "pause 0");
  EXPECT_THAT(mTelevision.actions(), testing::Not(testing::Contains(StartsWith("Play"))));
}

TEST_F(Requests, AWithheldAnswerFreesItsCookieAndAnUnsentRequestLeavesIt) {
  // While the cast is only requested, the state answer is withheld, so the first line heard is
  // that of the freed cookie.
  mList.SetPlayingMedia(kFilm, PlayingMedia::kRequested, 0);
  ASSERT_EQ(mPoint.GetTransportInfo("0", std::make_unique<WatchedCookie>(mHeard), &mDevice), 0);
  EXPECT_EQ(mHeard.await(""), "cookie freed");

  // Moving only offers the cookie. A request that isn't sent leaves it here, which is why the same
  // one serves every call below and is still set at the end.
  Cookie kept = cookie();
  EXPECT_EQ(mPoint.Play("0", std::move(kept), nullptr), kNothingSent);
  upnp::UpnpFinish();
  EXPECT_EQ(mPoint.Play("0", std::move(kept), &mDevice), upnp::kNotStarted);
  EXPECT_EQ(mPoint.SetAVTransportURI("0", "next", "", std::move(kept), &mDevice),
            upnp::kNotStarted);
  upnp::UpnpInit();
  // From here on the result is kNothingSent instead of the stack's kNotStarted, because the
  // control point has no client left.
  mPoint.Uninit();
  EXPECT_EQ(mPoint.Pause("0", std::move(kept), &mDevice), kNothingSent);
  EXPECT_EQ(mPoint.SetAVTransportURI("0", "next", "", std::move(kept), &mDevice), kNothingSent);
  EXPECT_NE(kept, nullptr);
  // The new address is recorded although no cast went out.
  EXPECT_EQ(mList.GetPlayingMedia().uri, "next");
  EXPECT_THAT(
      mHeard.take(),
      ElementsAre("dlna_error_send: send play fail code=-116",
                  "dlna_error_send: send setAVTransportURI fail code=-116, manifacture=Acme",
                  "dlna_error_stack: dlan client is invalid"));
}

TEST_F(Requests, APositionIsPassedOnOnlyWhenItFitsTheCast) {
  // Parsing the XML removes one layer of escaping and leaves "&amp;", which must still count as
  // the address in kFilm.
  const std::string same = "http://host/film?a=1&amp;amp;b=2";
  // With a duration of 600, 0:10:00 just fits and 0:11:00, or 660 seconds, doesn't; a duration of
  // 0 sets no limit. When the relative time is 0 the absolute one is judged: 0:09:00 is 540
  // seconds and exceeds 300. Another address or state 1 withholds even the first second.
  const struct {
    std::string uri, relative, absolute;
    int32_t state;
    int64_t duration;
    bool delivered;
  } cases[] = {
      {same, "0:10:00", "NOT_IMPLEMENTED", 2, 600, true},
      {same, "0:11:00", "NOT_IMPLEMENTED", 2, 600, false},
      {same, "0:11:00", "NOT_IMPLEMENTED", 2, 0, true},
      {same, "0:00:00", "0:09:00", 2, 300, false},
      {same, "0:00:00", "9:00:00", 2, 300, true},
      {same, "0:00:01", "0:00:01", 1, 600, false},
      {"http://host/earlier", "0:00:01", "0:00:01", 2, 600, false},
      {"", "0:11:00", "0:11:00", 0, 600, true},
  };
  for (const auto& c : cases) {
    mList.SetPlayingMedia(kFilm, PlayingMedia::kRecorded, c.duration);
    // Without an address this changes the state and keeps the duration set above, or the second
    // case would have no limit to exceed.
    mList.SetPlayingMedia(std::nullopt, c.state, 0);
    DmrActionContext record{.actionName = "GetPositionInfo", .renderer = mDevice};
    const std::string answer = "<r><TrackDuration>0:10:00</TrackDuration><TrackURI>" + c.uri +
                               "</TrackURI><RelTime>" + c.relative + "</RelTime><AbsTime>" +
                               c.absolute + "</AbsTime></r>";
    ActionResultCallback(nullptr, {0, answer}, &record);
    EXPECT_EQ(mHeard.take().size(), c.delivered ? 1u : 0u) << answer;
  }
}

TEST_F(Requests, ASubscriptionIsMadeAndCancelled) {
  // The report names the current device, not the one the request was for, so the two are made the
  // same.
  mList.SetCurrentDevice(mDevice.UDN);
  mPoint.SubscribeEvent("0", "name", cookie(), &mDevice);
  EXPECT_EQ(mHeard.await(""), "subscribed 0 " + mDevice.UDN);
  mPoint.UnSubscribeEvent("0", "name", std::make_unique<WatchedCookie>(mHeard), &mDevice);
  EXPECT_EQ(mHeard.await(""), "cookie freed");
  EXPECT_THAT(mTelevision.actions(), ElementsAre("SUBSCRIBE", "UNSUBSCRIBE"));
}

}  // namespace
}  // namespace dlna
