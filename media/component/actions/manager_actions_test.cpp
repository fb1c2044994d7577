/*
 * Drives CManagerActions with a clock that the tests set by hand and a cache that writes down its
 * commands, so times, buffer levels and the order of calls can be checked exactly. Settings go
 * into the config or the options first, since they are handed over by Attach. Then stalls and
 * periodic updates move the clock, and the answers of the manager or the recorded commands are
 * compared. The last test uses a clock that runs by itself and works one manager from several
 * threads.
 */
#include "media/component/actions/manager_actions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "media/libnetcache/tools/mv_callbacks.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Calls = std::vector<std::string>;

constexpr int32_t kId = 7;
constexpr int32_t kSeek = 1;

// Writes each command down as text in the order of the calls. Take empties the list, so a check
// sees just what came since the check before it. IsDownloading is a question rather than a command
// and leaves no entry.
struct RecordingCache : NetCacheControl {
  void ReportAddresses(int32_t) override { calls.push_back("report"); }
  void SwitchIp(int32_t, int32_t level) override {
    calls.push_back("switch " + std::to_string(level));
  }
  void SwitchCdnToP2p(int32_t) override { calls.push_back("p2p"); }
  void SetMaxTaskNum(int32_t, int32_t tasks) override {
    calls.push_back("tasks " + std::to_string(tasks));
  }
  bool IsDownloading(int32_t) override { return downloading; }
  Calls Take() { return std::exchange(calls, {}); }

  Calls calls;
  bool downloading = true;
};

// The audio lasts 500 ms longer than the video, yet the tests expect a buffer level equal to
// `milliseconds`: the shorter of the two counts. With the default speed the download runs exactly
// at the bitrate.
PlayInfo Buffered(int32_t milliseconds, float speed = 1000) {
  return {.audioDuration = milliseconds + 500,
          .videoDuration = milliseconds,
          .bitrate = 1000,
          .downloadSpeed = speed};
}

class Actions : public testing::Test {
 protected:
  void Attach(int32_t id = kId) {
    manager.Attach(id, config.get(), options);
    manager.NotifyFirstFrame(id);
  }
  // The clock moves between start and end, so the loading lasts exactly `milliseconds`. The result
  // is the buffer target given at its start, or -1 for none.
  int32_t Stall(int64_t milliseconds, int32_t id = kId) {
    const int32_t target = manager.LoadingStart(id, kLoadingKindStall);
    now += milliseconds;
    manager.LoadingEnd(id);
    return target;
  }
  // Two updates for each second, 500 ms apart, which is the pace by which the multi download
  // controller turns seconds into samples.
  void Play(int seconds, const PlayInfo& info) {
    for (int update = 0; update < seconds * 2; ++update) {
      now += 500;
      manager.UpdateEveryFrame(kId, info);
      manager.UpdateEvery500Ms(kId, info);
    }
  }

  const Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create({});
  IConfigEnvContext* const environment = Query<IConfigEnvContext>(config.get());
  AMessage options;
  // Must not start at 0, because the net info controller reads an analysis time of 0 as "not
  // analyzed yet".
  std::atomic<int64_t> now = 1000;
  RecordingCache cache;
  // Declared last, so it is destroyed first, while the clock and the cache that it refers to still
  // exist.
  CManagerActions manager{[this] { return now.load(); }, &cache};
};

TEST_F(Actions, ALongLoadingAsksForLessStepByStepUntilTheFuseBlows) {
  environment->SetLoadingControlConfig({.s3EnableFuse = 1});
  Attach();
  const int64_t start = now;
  EXPECT_EQ(manager.LoadingStart(kId, kLoadingKindStall), -1);
  // Pairs of elapsed time and expected answer. Exactly 20000 ms is still too early and 20001 gives
  // 8000, but asking again at 20002 gives -1 because that step was already handed out. The
  // lowering ends at 3000 until 80000 ms, where the answer drops to 500.
  const std::pair<int64_t, int32_t> polls[] = {
      {20000, -1},   {20001, 8000}, {20002, -1},   {30001, 6000}, {40001, 4000},
      {50001, 3000}, {60001, 3000}, {70001, 3000}, {79999, -1},   {80000, 500}};
  for (const auto& [elapsed, required] : polls) {
    now = start + elapsed;
    EXPECT_EQ(manager.GetLoadingEndTimeMs(kId), required) << elapsed;
  }
  manager.LoadingEnd(kId);
  EXPECT_EQ(manager.GetLoadingEndTimeMs(kId), -1);
}

TEST_F(Actions, QuietTimeLowersTheTargetByTheLists) {
  // The target starts from 10000. The decrease belongs to the longest interval that was exceeded
  // and is not added to the shorter ones: 400000 ms passes both 60000 and 300000 and gives 10000 -
  // 3000 = 7000. Exactly 60000 passes none. An interval without a decrease of its own falls back
  // to the one before it, text that is no number lowers nothing, and a huge decrease stops at
  // 5000.
  const struct {
    const char *intervals, *decreases;
    int64_t quiet;
    int32_t target;
  } cases[] = {{"", "", 600000, 8000},
               {"", "", 6000000, 5000},
               {"60000,300000", "500,3000", 400000, 7000},
               {"60000,300000", "500,3000", 100000, 9500},
               {"60000,300000", "500,3000", 60000, 10000},
               {"60000,300000", "500", 400000, 9500},
               {",", ",", 300000, 9000},
               {"soon", "500", 400000, 10000},
               {"1", "2000000000", 400000, 5000}};
  for (const auto& c : cases) {
    environment->SetLoadingControlConfig({.s2Enable = 1,
                                          .s2EnableFirst = 1,
                                          .s2FirstPlayerBufferDecrease = c.decreases,
                                          .s2FirstDecreaseTimeInterval = c.intervals});
    Attach();
    now += c.quiet;
    EXPECT_EQ(Stall(1), c.target) << c.intervals << " after " << c.quiet;
  }
}

// The first stall gets no target because s2EnableFirst is not set here. The seek after it gets
// none either, and the next stall still begins at 9000. From there the targets climb to 12000 and
// stay, until 900000 quiet milliseconds bring back 9000.
TEST_F(Actions, StallsRaiseTheTargetUpToItsLimitAndSeeksDoNot) {
  environment->SetHalBufferConfig({.loadingBufferSec = 7});
  environment->SetLoadingControlConfig({.s2Enable = 1});
  Attach();
  EXPECT_EQ(Stall(100), -1);
  EXPECT_EQ(manager.LoadingStart(kId, kSeek), -1);
  manager.LoadingEnd(kId);
  for (const int32_t target : {9000, 11000, 12000, 12000}) EXPECT_EQ(Stall(100), target);
  now += 900000;
  EXPECT_EQ(Stall(100), 9000);

  manager.Detach(kId);
  EXPECT_EQ(Stall(100), -1);
}

TEST_F(Actions, APlayerStaysAttachedUntilItsLastSourceHasGone) {
  environment->SetLoadingControlConfig({.s2Enable = 1, .s2EnableFirst = 1});
  // The second round would fail at its first stall if the surplus Detach of the first round had
  // been counted, since one of its two Attach calls would then be used up.
  for (int film = 0; film < 2; ++film) {
    Attach();
    Attach();  // the queued source
    manager.Detach(kId);
    EXPECT_EQ(Stall(100), 10000);
    EXPECT_TRUE(manager.QueryIpStrategy(kId));

    manager.Detach(kId);
    EXPECT_EQ(Stall(100), -1);
    EXPECT_FALSE(manager.QueryIpStrategy(kId));
    manager.Detach(kId);  // one too many does not count against the next film
  }
}

TEST_F(Actions, ManyStallsOrALongOneSuspendTheSpeedLimitForFiveMinutes) {
  environment->SetLoadingControlConfig({.s4 = {.enable = 1}});
  const auto update = [&] { return manager.UpdateEvery500Ms(kId, Buffered(0)); };
  Attach();
  // Three stalls just under a minute suspend the limit by their number; none of them is long
  // enough to do so alone. The 2 is the action that disables the limit.
  for (const int32_t action : {0, 0, 2}) {
    Stall(59999);
    EXPECT_EQ(update(), action);
  }
  now += 299999;
  EXPECT_EQ(update(), 0);
  now += 1;
  EXPECT_EQ(update(), ACTION_ENABLE_SPEED_LIMIT);
  // The three old stalls still reach the allowed number, but none has been added since the
  // suspension, so the limit stays on.
  EXPECT_EQ(update(), 0);

  Attach();
  // One millisecond longer than the stalls above, and a single stall is now enough.
  Stall(60000);
  EXPECT_EQ(update(), ACTION_DISABLE_SPEED_LIMIT);
}

TEST_F(Actions, TheScoreFollowsTheSpeedAndTheStallsOfAllPlayers) {
  // The stalls add up from row to row, because all of them fall within the last minute: the row
  // with 3 has 4 in total and the last row 9. That last row scores 9 - 3 for stalls - 4 for a
  // speed of exactly half the bitrate = 2. The first row would reach 9 + 1 + 1 = 11 and is cut to
  // 10.
  const struct {
    int stalls;
    float speed;
    bool downloading;
    int32_t score;
  } cases[] = {{0, 1600, true, 10}, {0, 1000, true, 9}, {0, 400, true, 6}, {0, 4000, false, 8},
               {1, 2000, true, 10}, {3, 600, true, 4},  {5, 500, true, 2}};
  Attach();
  EXPECT_EQ(manager.GetNetInfoValue(), -1);
  for (const auto& c : cases) {
    Attach(kId + 1);
    // The stalls belong to another player than the one that is updated, so the score can only see
    // them if it counts over all players.
    for (int stall = 0; stall < c.stalls; ++stall) Stall(10, kId + 1);
    cache.downloading = c.downloading;
    now += 1000;
    manager.UpdateEvery500Ms(kId, Buffered(0, c.speed));
    now += 999;
    manager.UpdateEvery500Ms(kId, Buffered(0, 0));  // too soon to count
    EXPECT_EQ(manager.GetNetInfoValue(), c.score) << c.stalls << " stalls at " << c.speed;
  }
}

TEST_F(Actions, TheNetInfoTextEndsWithItsCheckValue) {
  EXPECT_EQ(manager.GetNetInfo(kId), "");
  Attach();
  // With no known network type the third field is 7, the number after the six known types. The
  // last shown field is 1, for a player that is still starting.
  EXPECT_THAT(manager.GetNetInfo(kId), testing::StartsWith("0,1,7,0,0,0,1,"));

  PlayInfo info = Buffered(2000);
  info.audioBytes = 30;
  info.videoBytes = 400;
  info.nothingQueuedYet = false;
  manager.UpdateEvery500Ms(kId, info);
  mvcache_set_network_type_callback([](std::string& type) { type = "WiFi"; });
  // WiFi is 5, the bytes are 30 + 400 = 430 and the durations 2500 + 2000 = 4500. The 3 stands for
  // playing, as something is queued and no seek runs.
  EXPECT_EQ(manager.GetNetInfo(kId), "0,1,5,1000,430,4500,3,2691580564");
  // The callback is not part of the manager, so it would otherwise stay set for the tests that
  // follow.
  mvcache_set_network_type_callback(nullptr);
}

TEST_F(Actions, OnlyASlowDownloadWithALowBufferSwitchesTheAddress) {
  // Changes one member of a state that would switch, so each row shows the effect of that member
  // alone.
  const auto with = [](auto PlayInfo::*member, auto value) {
    PlayInfo info = Buffered(19999);
    info.*member = value;
    return info;
  };
  // The limits are a speed of twice the bitrate, where 2000 still switches and 2001 does not, and
  // a buffer below 20000 ms. A speed limit of 1000 that the download has reached explains the
  // slowness and prevents the switch; 1001 does not, and 0 counts as no limit.
  const struct {
    const char* option;
    int32_t value;
    PlayInfo info;
    bool switches;
  } cases[] = {
      {"", 0, Buffered(19999, 2000), true},
      {"", 0, Buffered(19999, 2001), false},
      {"", 0, Buffered(20000), false},
      {"", 0, with(&PlayInfo::seeking, true), false},
      {"", 0, with(&PlayInfo::adaptiveSpeedLimit, [] { return 1000.0; }), false},
      {"", 0, with(&PlayInfo::adaptiveSpeedLimit, [] { return 1001.0; }), true},
      {"", 0, with(&PlayInfo::adaptiveSpeedLimit, [] { return 0.0; }), true},
      {"datasource_live_type", 1, Buffered(19999), false},
      {"source enable switch ip", 0, Buffered(19999), false},
      {"source enable switch ip when buffer low", 0, Buffered(19999), true},
      {"source enable switch ip when buffer low", 0, with(&PlayInfo::bufferState, PLAY_BUFFER_LOW),
       false},
  };
  for (int row = 0; const auto& c : cases) {
    options.clear();
    options.setInt32(c.option, c.value);
    Attach();
    // The first switch needs 10000 ms after the start. The second update at that same time must
    // add nothing, so one switch is expected, with the buffer level as its argument and the
    // address report before it.
    now += 9999;
    manager.UpdateEveryFrame(kId, c.info);
    EXPECT_THAT(cache.Take(), IsEmpty());
    now += 1;
    manager.UpdateEveryFrame(kId, c.info);
    manager.UpdateEveryFrame(kId, c.info);
    EXPECT_EQ(cache.Take(), (c.switches ? Calls{"report", "switch 19999"} : Calls{})) << row;
    ++row;
  }
}

TEST_F(Actions, AfterASwitchHalfAMinuteOfHealthyBufferBringsThePeersBack) {
  // With forced connections and no forced tasks the multi download controller sends no task
  // numbers, which keeps the recorded list to the commands tested here.
  environment->SetMultiDownloadConfig({.forceMultiConnection = 1});
  Attach();
  Play(10, Buffered(0));
  EXPECT_THAT(cache.Take(), ElementsAre("report", "switch 0"));
  Play(29, Buffered(30000));
  // One second just below 30000 ends the healthy stretch after 29 seconds, so the time before it
  // does not count towards the half minute. The long play at the end brings the peers back once,
  // not repeatedly.
  Play(1, Buffered(29999));
  Play(30, Buffered(30000));
  EXPECT_THAT(cache.Take(), IsEmpty());
  Play(100, Buffered(30000));
  EXPECT_THAT(cache.Take(), ElementsAre("report", "p2p"));
}

// Adds a listener that writes its messages into the same list as the cache commands, so their
// order relative to each other is checked too. Switching of addresses is off to keep its commands
// out of the list.
class MultiDownload : public Actions {
 protected:
  MultiDownload() {
    options.setInt32("source enable switch ip", 0);
    const auto collect = [](void* self, SMsg& msg) {
      std::string text = std::to_string(msg.code);
      for (const char* item : {"switch type", "average bufferWater", "average speed",
                               "reference bufferWater", "reference speed"}) {
        // Shows up in the text if the message lacks the item. The switch time is left out, as it
        // comes from the wall clock.
        int32_t value = -1;
        msg.param.findInt32(item, &value);
        text += ' ' + std::to_string(value);
      }
      auto* test = static_cast<MultiDownload*>(self);
      test->cache.calls.push_back(text);
      test->Connections(0);  // a listener may call back
    };
    // Has to happen before Attach, which copies the reporter out of the config.
    AppReporter{collect, this}.StoreIn(*config);
  }
  int32_t Connections(int32_t length) {
    int32_t connections = 0;
    manager.GetMultiDownloadInfo(kId, "host", length, &connections);
    return connections;
  }
};

TEST_F(MultiDownload, EachWindowsAverageBufferChoosesTheMode) {
  // A ratio of 2.5 is cut to 2, so the reference speed is 1000 * 2 = 2000. Zero seconds are out of
  // range and leave the default, which the loop below shows to be 10 seconds.
  environment->SetMultiDownloadConfig(
      {.bitrateRatio = 2.5, .detectSeconds = 0, .taskNumber = 3, .multiConnCount = 4});
  // Levels of exactly 20000 and 30000 leave the mode alone. The window after a switch adds a
  // result message of type 0, and in the last row it comes before the message of the new switch,
  // while the task number comes before both.
  const struct {
    int32_t water;
    Calls calls;
    int32_t connections;
  } windows[] = {{20000, {}, 1},
                 {25000, {"tasks 1", "307 7 25000 0 30000 2000"}, 4},
                 {30000, {"307 0 30000 0 0 0"}, 4},
                 {35000, {"tasks 3", "307 6 35000 0 30000 2000"}, 1},
                 {15000, {"tasks 1", "307 0 15000 0 0 0", "307 5 15000 0 20000 2000"}, 1}};
  Attach();
  for (const auto& window : windows) {
    // Less than a whole second of download gives speed 0. The 800 ms would grow past a second in
    // the next window if the sums were carried over.
    manager.AddMultiDownloadBytes(kId, 0, 5000, 800);
    // Half the samples lie 100 below the level and half 100 above, so only the average of the full
    // window meets it.
    Play(5, Buffered(window.water - 100));
    EXPECT_THAT(cache.Take(), IsEmpty());
    Play(5, Buffered(window.water + 100));
    EXPECT_EQ(cache.Take(), window.calls);
    // 10240000 is 10000 * 1024, the default threshold, and only a longer request gets several
    // connections.
    EXPECT_EQ(Connections(10240000), 1);
    EXPECT_EQ(Connections(10240001), window.connections);
  }
}

TEST_F(MultiDownload, ForcedModesIgnoreTheBuffer) {
  environment->SetMultiDownloadConfig({.forceMultiTask = 1,
                                       .forceMultiConnection = 1,
                                       .detectSeconds = 1,
                                       .taskNumber = 2,
                                       .multiConnCount = 3});
  Attach();
  // Together 4000000000 bytes, more than an int32_t holds, in 4 seconds: 1000000000 per second.
  // The second window has no download and reports 0, and the three windows after it report nothing
  // because the mode no longer changes.
  for (int half = 0; half < 2; ++half) manager.AddMultiDownloadBytes(kId, 0, 2000000000, 2000);
  Play(5, Buffered(100));
  EXPECT_THAT(cache.Take(), ElementsAre("tasks 2", "307 1 100 1000000000 100 1000000000",
                                        "307 0 100 0 100 1000000000"));
  EXPECT_EQ(Connections(1), 3);
}

// The sanitizers see a context that goes while it is used.
TEST(ActionThreads, APlayerMayBeAttachedAnewWhileItsLoadersAndOtherPlayersWork) {
  const auto config = ZudGeneralConfig::Create({});
  NetCacheControl cache;
  std::atomic<int64_t> now = 1;
  // Each reading moves the clock by 500 ms, so the threads pass the timed branches without
  // waiting.
  CManagerActions manager([&] { return now += 500; }, &cache);
  const auto play = [&](int32_t id) {
    for (int round = 0; round < 200; ++round) {
      manager.Attach(id, config.get(), AMessage());
      manager.NotifyFirstFrame(id);
      manager.LoadingStart(id, kLoadingKindStall);
      manager.UpdateEveryFrame(id, Buffered(0));
      manager.UpdateEvery500Ms(id, Buffered(0));
      manager.Detach(id);
    }
  };
  const auto load = [&] {
    for (int round = 0; round < 200; ++round) {
      std::vector<std::string> ips;
      int32_t number = 0;
      manager.UpdateIpStrategy(1, {.ip = "a", .host = "host"});
      manager.GetIpList(1, "host", 1, 1, &ips, &number);
      manager.GetMultiDownloadInfo(1, "host", 1, &number);
      manager.GetNetInfo(1);
      // Also holds for an empty list, which is what a loader may get while player 1 is detached.
      EXPECT_THAT(ips, testing::Each("a"));
    }
  };
  // Declared last, so the threads are joined before the manager, the cache and the config that
  // they use are destroyed.
  const std::jthread threads[] = {std::jthread(play, 1), std::jthread(play, 2), std::jthread(load)};
}

}  // namespace
