// The sourcer over the real extractor, controller, limiter and cache.

#include "common/osal/clock_time.h"
#include "media/modules/sourcer/test_rig.h"
#include "media/streams/setup/test_films.h"

namespace {
struct AdaptiveStream : Streams {
  // All gears have the same segments, and each declares four times the bandwidth of the one below.
  void ServeLadder() {
    make("-c copy -f hls -hls_time 1 s.m3u8");
    std::string master = "#EXTM3U\n";
    for (int32_t gear = 0; gear < 3; ++gear) {
      const std::string name = std::array{"mp4sd", "mp4hd", "mp4hd2"}[gear];
      // Multiplication binds before the shift: gears 0, 1 and 2 get 10000, 40000 and 160000.
      master += "#EXT-X-STREAM-INF:BANDWIDTH=" + std::to_string(10000 << 2 * gear) +
                ",STREAMTYPE=\"" + name + "\"\n" + name + ".m3u8\n";
      std::string list = "#EXTM3U\n";
      // All entries lead to the same segment, whose timestamps start over each time, so each needs
      // a discontinuity before it. The query tells the server gear and number.
      for (int32_t n = 0; n < 40; ++n)
        list += "#EXT-X-DISCONTINUITY\n#EXTINF:1,\ns.ts?" + std::to_string(gear) + "," +
                std::to_string(n) + "\n";
      serve("/" + name + ".m3u8", {.body = list + "#EXT-X-ENDLIST\n"});
    }
    mUrl = serve("/l.m3u8", {.body = master});
  }
  // The id and the options have to be in place before rig.Open(), because the sourcer reads them
  // while it is being made. Nothing runs after a failed open.
  bool Open(SourcerRig& rig) {
    mId = manager().AddDataSource(mUrl.c_str(), nullptr);
    rig.config->SetInt32("data source id", mId);
    rig.source.options.setInt32("source select type", 1);
    rig.source.options.setInt32("source adaptive type", 1);
    if (!rig.Open(mUrl)) return false;
    rig.Run();
    return true;
  }
  ~AdaptiveStream() override { manager().DelDataSource(mId); }

  std::string mUrl;
  int32_t mId = -1;
};

TEST_F(AdaptiveStream, TheGearFollowsTheLineAndNoNumberComesTwice) {
  ServeLadder();
  // Fast until the highest gear has been reached; then too slow for it.
  mServer.serve("/s.ts", [this](const support::HttpRequest& request) {
    const bool high = request.target.find("?2,") != std::string::npos;
    return support::HttpReply{.file = mFolder / "s0.ts", .bytesPerSecond = high ? 20000u : 0u};
  });
  SourcerRig rig;
  rig.env->SetZeruvidValue7({.usingNetCacheBufferState = 0});
  rig.env->SetZeruvidValue9(
      {.gearContinue = 0, .fastChangeGear = 1, .fastChangeGearSafeBuffer = 0});
  ASSERT_TRUE(Open(rig));
  std::string gears;
  // Each poll rebuilds the string from all requests. "/s.ts?1,17" has its gear at index 6 and its
  // number from index 8: the 1 is appended, and 17 must be the count of segments before it, so a
  // repeated or skipped number fails. The wait ends at the first step down from gear 2.
  ASSERT_TRUE(support::waitUntil([&] {
    gears.clear();
    for (const auto& request : mServer.requests()) {
      if (!request.target.starts_with("/s.ts?")) continue;
      EXPECT_EQ(std::stoul(request.target.substr(8)), gears.size());
      gears += request.target[6];
    }
    return gears.find("21") != gears.npos || gears.find("20") != gears.npos;
  })) << gears;
  EXPECT_EQ(gears[0], '0');
  EXPECT_GE(rig.Messages(MSG_GEAR_SWITCH_REPORT).size(), 2u);
}

TEST_F(AdaptiveStream, WhatTheExtractorCannotPlayComesWholeThroughTheDemuxer) {
  write("key", "0123456789abcdef");
  write("key.info", "key\nkey\n");
  // In this order: fMP4 segments, encryption, byte ranges in a single file, and sound in a list of
  // its own.
  for (const std::string form :
       {"-hls_segment_type fmp4 l.m3u8", "-hls_key_info_file key.info l.m3u8",
        "-hls_flags single_file l.m3u8",
        "-map 0:v -map 0:a -var_stream_map 'v:0,agroup:g a:0,agroup:g' -master_pl_name l.m3u8 "
        "v%v.m3u8"}) {
    SCOPED_TRACE(form);
    make("-c copy -f hls -hls_time 1 -hls_playlist_type vod " + form);
    mUrl = mServer.url("/l.m3u8");
    SourcerRig rig;
    ASSERT_TRUE(Open(rig));
    const auto taken = rig.TakeAll();
    ASSERT_EQ(taken.size(), 2u);
    EXPECT_EQ(taken[0].size(), 75u + 1);
    EXPECT_GT(taken[1].size(), 125u);
    // mId becomes -1, so the destructor won't remove this source again; after a failed ASSERT it
    // still holds the id and the destructor does the removal.
    manager().DelDataSource(std::exchange(mId, -1));
  }
}

TEST_F(AdaptiveStream, ALiveListOfWhichNobodyToldIsFollowedToItsEnd) {
  make("-c copy -f hls -hls_time 1 s.m3u8");
  // The counter sits behind a shared_ptr because a lambda that isn't mutable can't change its own
  // copies. Loads 1 to 3 give two segments and no end; from the 4th on there is a third and the
  // end mark.
  mServer.serve("/l.m3u8", [loads = std::make_shared<int>()](const support::HttpRequest&) {
    std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\ns0.ts\n#EXTINF:1,\ns1.ts\n";
    if (++*loads > 3) list += "#EXTINF:1,\ns2.ts\n#EXT-X-ENDLIST\n";
    return support::HttpReply{.body = list};
  });
  mUrl = mServer.url("/l.m3u8");
  SourcerRig rig;
  ASSERT_TRUE(Open(rig));
  EXPECT_EQ(rig.TakeAll()[0].size(), 75u + 1);
}

TEST_F(AdaptiveStream, TheLimiterSlowsTheDownloadBeyondItsTarget) {
  // Half a megabyte for each second, which takes 0.1 s without a limit.
  make(
      "-t 1 -c:v libx264 -preset ultrafast -b:v 4M -maxrate 4M -bufsize 400k -nal-hrd cbr "
      "thick.ts");
  serve("/thick.ts", {.file = mFolder / "thick.ts", .delay = std::chrono::milliseconds(100)});
  std::string list = "#EXTM3U\n";
  for (int32_t n = 0; n < 400; ++n) list += "#EXTINF:1,\nthick.ts?" + std::to_string(n) + "\n";
  mUrl = serve("/l.m3u8", {.body = list + "#EXT-X-ENDLIST\n"});
  SourcerRig rig;
  rig.env->SetSpeedControlConfig({.adaptiveMode = 1, .targetBufferSize = 10, .windowSize = 3});
  ASSERT_TRUE(Open(rig));
  rig.Send(CMD_BEGIN_PLAYBACK);
  size_t requests = 0;
  int64_t lastRequestMs = SteadyMs();
  // A changed request count restarts the quiet time. The wait is over when more than 15 s are
  // buffered and no request has come for 2 s.
  ASSERT_TRUE(support::waitUntil([&] {
    if (const size_t now = mServer.requests().size(); std::exchange(requests, now) != now)
      lastRequestMs = SteadyMs();
    return rig.Ask("buffer duration") > 15000 && SteadyMs() - lastRequestMs > 2000;
  }));
  // A segment is 1 s of film, so the download must pause with less than two minutes of it fetched.
  EXPECT_LT(requests, 120u) << "it paused only when the queue was full";
}
}  // namespace
