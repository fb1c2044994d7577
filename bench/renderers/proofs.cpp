/*
 * Puts the control point of the test fixture through three trials: how fast it finds a scripted
 * renderer, whether it can play, seek, pause and set the volume on a real one, and whether its
 * list stays within bounds while up to fifty scripted ones come and go. In the playing test each
 * call on mPoint is followed by a wait for the line that reports its outcome, so the calls never
 * overlap; the random run does not wait for its answers.
 */
#include <gmock/gmock.h>

#include <array>
#include <cstdio>
#include <random>

#include "multiscreen/dlna/test_fixture.h"
#include "multiscreen/dlna/text.h"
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
  // Taken before start(), so that the control point's own start is part of the two seconds.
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
  const DmrDevice* tv = &renderer;
  const auto state = [&] {
    mPoint.GetTransportInfo("0", cookie(), tv);
    return mHeard.await("state ");
  };
  // Asks anew on each call, after a short pause, and turns the text behind the last space into
  // seconds: 00:00:02 gives 2.
  const auto position = [&] {
    std::this_thread::sleep_for(100ms);
    mPoint.GetPositionInfo("0", cookie(), tv);
    const std::string line = mHeard.await("position 0 ");
    return TimeTextToSeconds(line.substr(line.rfind(' ') + 1));
  };

  mPoint.SubscribeEvent("0", "", cookie(), tv);
  EXPECT_EQ(mHeard.await("subscribed"), "subscribed 0");
  mPoint.SetAVTransportURI("0", server.url("/film.mp4?a=1&b=2"), "", cookie(), tv);
  ASSERT_THAT(mHeard.await("cast"), StartsWith("cast 0"));
  // Play is not called in this test; the control point has to follow the cast with it.
  ASSERT_EQ(mHeard.await("play"), "play 0");
  EXPECT_EQ(state(), "state 0 PLAYING");
  EXPECT_TRUE(waitUntil([&] { return position() >= 2; }));

  mPoint.Seek("0", "REL_TIME", "00:00:20", cookie(), tv);
  EXPECT_EQ(mHeard.await("seek"), "seek 0");
  // Playback goes on after the jump, so the position is compared with "at least" and not with
  // exactly 20.
  EXPECT_TRUE(waitUntil([&] { return position() >= 20; }, 10s));
  mPoint.Pause("0", cookie(), tv);
  EXPECT_EQ(mHeard.await("pause"), "pause 0");
  EXPECT_EQ(state(), "state 0 PAUSED_PLAYBACK");

  mPoint.SetVolume("0", "Master", "35", cookie(), tv);
  EXPECT_EQ(mHeard.await("set volume"), "set volume 0");
  mPoint.GetVolume("0", "Master", cookie(), tv);
  EXPECT_EQ(mHeard.await("volume"), "volume 0 Master 35");
  mPoint.Stop("0", cookie(), tv);
  EXPECT_EQ(mHeard.await("stop"), "stop 0");
  EXPECT_EQ(state(), "state 0 STOPPED");
}

TEST_F(Proof, FiftyRenderersComeAndGoForAMinute) {
  start();
  const DlnaDeviceTimer timer(mList, 200ms);
  std::array<std::optional<ScriptedRenderer>, 50> places;
  std::mt19937 random(1);
  int steps = 0;
  for (const auto end = Clock::now() + 1min; Clock::now() < end; ++steps) {
    auto& place = places[random() % places.size()];
    // A place that is taken is emptied and an empty one filled, so the number of renderers wanders
    // between 0 and 50.
    if (place) {
      if (random() % 2) place->sayByebye();
      place.reset();
    } else {
      place.emplace(mNetwork.ssdpPort()).announce();
    }
    const std::vector<DmrDevice> listed = mList.CopyDevices();
    ASSERT_LE(listed.size(), DmrDeviceManager::kMostDevices);
    // The entry may belong to a renderer that has just left, so some of these calls get no answer.
    if (!listed.empty()) mPoint.GetVolume("0", "Master", cookie(), &listed.front());
    if (steps % 100 == 0) mPoint.Search();
    // The control point is shut down and started again at every 500th step, in the midst of the
    // traffic.
    if (steps % 500 == 499) {
      mPoint.Uninit();
      start();
    }
    std::this_thread::sleep_for(10ms);
  }

  for (auto& place : places) place.reset();
  // The last renderers go without sayByebye, so this passes only if silent ones are dropped too.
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
