/*
 * Tries the DLNA control point of the test fixture against scripted renderers and a real one, and
 * checks speed, behaviour and memory. Calls go out through mPoint, and their outcomes come back as
 * lines of text that mHeard waits for by their first words, so most steps are a call followed by
 * its line. One group sends malformed and oversized replies and watches the heap; the last test
 * lets renderers come and go at random and expects the device list to empty in the end.
 */
#include <gmock/gmock.h>
#include <malloc.h>

#include <array>
#include <cstdio>
#include <random>

#include "multiscreen/dlna/discovery.h"
#include "multiscreen/dlna/test_fixture.h"
#include "multiscreen/dlna/text.h"
#include "multiscreen/upnp/http_client.h"
#include "tests/support/media_file.h"

namespace dlna {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using support::ScriptedRenderer;
using support::waitUntil;
using testing::StartsWith;

using Proof = ControlPointTest;

TEST_F(Proof, ARendererIsFoundWithinTwoSeconds) {
  const ScriptedRenderer television(mNetwork.ssdpPort());
  // The clock starts before the control point does, so the time to start it counts too.
  const auto begin = Clock::now();
  start();
  awaitListed(television.udn());
  const auto took = Clock::now() - begin;
  std::printf("found after %ld ms\n", static_cast<long>(took / 1ms));
  EXPECT_LT(took, 2s);
}

// The script has started it on the machine's first interface.
TEST_F(Proof, ARealRendererPlaysAFilm) {
  support::HttpServer server;
  server.serve("/film.mp4", {.file = support::mediaFile({.seconds = 30, .more = "-g 25"})});
  upnp::UpnpSetNetwork({});
  start();
  const DmrDevice renderer = awaitListed("uuid:mirvo-bench");
  // The lambdas capture this pointer by reference, so once it is turned to the returned device
  // further down, state() asks that one.
  const DmrDevice* tv = &renderer;
  const auto state = [&] {
    mPoint.GetTransportInfo("0", cookie(), tv);
    return mHeard.await("state ");
  };
  // Reads what stands behind the last space of the line, so one that ends in 00:00:21 gives 21.
  // The pause keeps waitUntil from flooding the renderer with questions.
  const auto position = [&] {
    std::this_thread::sleep_for(100ms);
    mPoint.GetPositionInfo("0", cookie(), tv);
    const std::string line = mHeard.await("position 0 ");
    return TimeTextToSeconds(line.substr(line.rfind(' ') + 1));
  };

  mPoint.SubscribeEvent("0", "", cookie(), tv);
  EXPECT_EQ(mHeard.await("subscribed"), "subscribed 0");
  // The ampersand has to be escaped in the XML of the request and arrive whole, or the renderer
  // would ask for another address.
  mPoint.SetAVTransportURI("0", server.url("/film.mp4?a=1&b=2"), "", cookie(), tv);
  ASSERT_THAT(mHeard.await("cast"), StartsWith("cast 0"));
  // Nothing here calls for play, so the control point has to send it by itself after the cast.
  ASSERT_EQ(mHeard.await("play"), "play 0");
  EXPECT_EQ(state(), "state 0 PLAYING");
  EXPECT_TRUE(waitUntil([&] { return position() >= 2; }));

  mPoint.Seek("0", "REL_TIME", "00:00:20", cookie(), tv);
  EXPECT_EQ(mHeard.await("seek"), "seek 0");
  EXPECT_TRUE(waitUntil([&] { return position() >= 20; }, 10s));
  mPoint.Pause("0", cookie(), tv);
  EXPECT_EQ(mHeard.await("pause"), "pause 0");
  EXPECT_EQ(state(), "state 0 PAUSED_PLAYBACK");

  mPoint.SetVolume("0", "Master", "35", cookie(), tv);
  EXPECT_EQ(mHeard.await("set volume"), "set volume 0");
  mPoint.GetVolume("0", "Master", cookie(), tv);
  EXPECT_EQ(mHeard.await("volume"), "volume 0 Master 35");

  // It leaves the network for a moment, and comes back with the film.
  mList.RemoveDeviceByUdn(renderer.UDN);
  ASSERT_NE(mHeard.await("removed"), "");
  // The renderer has been running all along and only its entry is gone; the search makes it answer
  // and be listed again.
  mPoint.Search();
  const DmrDevice returned = awaitListed(renderer.UDN);
  tv = &returned;
  EXPECT_EQ(state(), "state 0 PAUSED_PLAYBACK");
  mPoint.Stop("0", cookie(), tv);
  EXPECT_EQ(mHeard.await("stop"), "stop 0");
  EXPECT_EQ(state(), "state 0 STOPPED");
}

// Each reply strains another part of the reading: data after the root, a broken tag, a repeated
// attribute, tags hidden in a quoted doctype, a body that is cut off, ten megabytes in chunks, a
// redirect to itself, and a well-formed answer with a huge value.
std::vector<support::HttpReply> hostileReplies() {
  const std::string filler(200'000, 'x');
  // Grows to 66,667 open tags of three bytes, the first length to reach 200,000.
  std::string deep;
  while (deep.size() < filler.size()) deep += "<a>";
  return {{.body = "<r/>" + filler},
          {.body = "<r</r>>" + filler + "</r>"},
          {.body = "<r a='" + filler + "' a=''/>"},
          {.body = "<!DOCTYPE ' >" + deep + "'>"},
          {.body = "<r>" + filler + "</r>", .cutAfter = 1000},
          {.body = std::string(10'000'000, 'x'), .chunked = true},
          {.headers = {"Location: /hostile"}, .status = 302},
          support::soapAnswer("GetVolume", filler)};
}

// uordblks covers the blocks handed out from the arenas and hblkhd those mapped on their own, so
// small and large allocations both count.
long heapKilobytes() {
  const auto heap = mallinfo2();
  return static_cast<long>((heap.uordblks + heap.hblkhd) / 1024);
}

// meetOne takes one renderer from its announcement to its removal and clears what was heard, so
// each round starts from the same state and the heap can be compared between rounds.
class HostileDevices : public ControlPointTest {
 protected:
  // A new renderer sends each reply as a description, as an answer and as an event.
  void meetOne() {
    ScriptedRenderer television(mNetwork.ssdpPort());
    television.announce();
    const DmrDevice renderer = awaitListed(television.udn());
    mPoint.SubscribeEvent("0", "", cookie(), &renderer);
    ASSERT_EQ(mHeard.await("subscribed"), "subscribed 0");
    // The subscription is the renderer's latest request. Its callback header has the address in
    // angle brackets, which the next line strips.
    const std::string callback = television.server().requests().back().headers.at("callback");
    const std::string eventUrl = callback.substr(1, callback.size() - 2);
    const std::vector<std::string> eventHeaders = {"NT: upnp:event", "NTS: upnp:propchange",
                                                   "SID: " + television.udn() + "-events"};
    for (const support::HttpReply& reply : mReplies) {
      television.server().serve("/hostile", reply);
      // Hands the address straight to the discovery code, as if a device had announced this reply
      // as its description.
      HandleDiscovery({.location = television.server().url("/hostile")});
      television.script("GetVolume", reply);
      mPoint.GetVolume("0", "Master", cookie(), &renderer);
      // Whatever the answer says, one has to be reported; the wait also keeps the next reply from
      // being set too early.
      ASSERT_NE(mHeard.await("volume"), "");
      upnp::HttpExchange({"NOTIFY", eventUrl, eventHeaders, reply.body}, {});
    }
    television.sayByebye();
    ASSERT_NE(mHeard.await("removed"), "");
    mHeard.take();
  }

  const std::vector<support::HttpReply> mReplies = hostileReplies();
};

TEST_F(HostileDevices, MakeMemoryGrowNoFurther) {
  start();
  // What is allocated once and then kept falls into these rounds, before the first reading.
  for (int i = 0; i < 20; ++i) meetOne();
  const long before = heapKilobytes();
  for (int i = 0; i < 200; ++i) meetOne();
  const long growth = heapKilobytes() - before;
  std::printf("200 hostile renderers: the heap grew by %ld KB\n", growth);
  // If one body of 200,000 bytes stayed behind in each round, the growth would be about 39,000 KB.
  EXPECT_LT(growth, 2048);
}

TEST_F(Proof, FiftyRenderersComeAndGoForAMinute) {
  start();
  const DlnaDeviceTimer timer(mList, 200ms);
  std::array<std::optional<ScriptedRenderer>, 50> places;
  // The fixed seed repeats the same sequence of choices, though the machine's speed decides how
  // many steps fit into the minute.
  std::mt19937 random(1);
  int steps = 0;
  for (const auto end = Clock::now() + 1min; Clock::now() < end; ++steps) {
    auto& place = places[random() % places.size()];
    if (place) {
      // About half of the renderers leave without a word, so their entries have to go without a
      // farewell.
      if (random() % 2) place->sayByebye();
      place.reset();
    } else {
      place.emplace(mNetwork.ssdpPort()).announce();
    }
    const std::vector<DmrDevice> listed = mList.CopyDevices();
    ASSERT_LE(listed.size(), DmrDeviceManager::kMostDevices);
    // The first one listed may be gone already, so calls into the void are part of the trial.
    // Nobody waits for the answer here.
    if (!listed.empty()) mPoint.GetVolume("0", "Master", cookie(), &listed.front());
    if (steps % 100 == 0) mPoint.Search();
    // Steps 499, 999 and so on restart the control point while renderers are present and answers
    // may be under way.
    if (steps % 500 == 499) {
      mPoint.Uninit();
      start();
    }
    std::this_thread::sleep_for(10ms);
  }

  for (auto& place : places) place.reset();
  // No farewell is sent for the remaining renderers, so the list has to drop them by itself.
  EXPECT_TRUE(waitUntil([&] { return mList.CopyDevices().empty(); }));
  const std::vector<std::string> heard = mHeard.take();
  const auto count = [&](const char* word) {
    return std::ranges::count_if(heard, [&](const auto& line) { return line.starts_with(word); });
  };
  std::printf("%d comings and goings: %ld added, %ld removed, %ld answers\n", steps, count("added"),
              count("removed"), count("volume 0"));
  EXPECT_GE(count("added"), 50);
}

}  // namespace
}  // namespace dlna
