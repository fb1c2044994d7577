/*
 * Plays short HLS films through the extractor and checks which pictures come out, when, and what
 * the server was asked for. A test builds a playlist from a short plan string, serves it from a
 * local HTTP server or writes it to disk, and wraps its address in a Player. The Player stands in
 * for the surrounding program: it owns the config, the bitrate controller and the extractor,
 * answers buffer queries and records failure messages. Settings and replacement controllers must
 * be in place before Open starts the extractor; Read then drains it, and the last result tells how
 * playing ended. The final test calls the playlist helpers directly, without a player.
 */
#include "media/streams/extractor/hls_extractor.h"

#include <gmock/gmock.h>

#include "common/osal/clock_time.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/rezav/config/config.h"
#include "media/streams/bitrate/quality_names.h"
#include "media/streams/setup/test_films.h"

namespace {
using testing::ElementsAre;

// These results let Read go on. Another one, end of stream included, ends its loop and stays in
// `result` for the test to judge.
bool IsPassing(int32_t result) {
  return result == ME_OK || result == ME_PENDING || result == AVERROR(EAGAIN) ||
         result == AVERROR_EXIT;
}

// An extractor with what the sourcer would give it.
struct Player : CObject, IBufferQuery, IDataSourceListener {
  // The address is registered first, because the extractor is created from the data source with
  // that id. The live flag goes into the source context before the extractor exists. An
  // adaptiveType of 0 is used by tests that hand over a controller of their own afterwards.
  explicit Player(const std::string& url, int32_t adaptiveType = 1, bool live = false)
      : id(CDataSourceManager::GetInstance()->AddDataSource(url.c_str(), nullptr)) {
    Query<IConfigEnvContext>(config.get())
        ->GetSourceContext()
        ->options.setInt32("datasource_live_type", live);
    controller = CreateBitrateController(adaptiveType, this, config.get());
    extractor = CExtractorFactory::GetInstance()->Create(
        CDataSourceManager::GetInstance()->GetDataSource(id));
    // The extractor gets a bare pointer while the player keeps ownership. A test that replaces
    // `controller` destroys the old one, so it has to call SetBitrateController again before
    // opening.
    extractor->SetBitrateController(controller.get());
    extractor->SetAbrScheme(adaptiveType);
    extractor->SetEnvironment(tracks, config.get());
    extractor->SetListener(this);
  }
  ~Player() override {
    // The extractor goes first, while its data source, its controller and the listener it reports
    // to still exist.
    extractor.reset();
    CDataSourceManager::GetInstance()->DelDataSource(id);
  }

  int32_t MsgProc(SMsg& message) override {
    int32_t code = 0, extendCode = 0;
    message.param.findInt32("info_extend_code", &extendCode);
    // Messages with another code are ignored. The cause is stored before the count is raised, so
    // whoever sees the new count also finds its cause.
    if (message.param.findInt32("info_code", &code) && code == HLS_PREPARE_FAILED) {
      cause = extendCode;
      ++failures;
    }
    return ME_OK;
  }
  int32_t GetBufferInfo(AMessage* query) override {
    // Just the buffered duration varies. It starts at 20000, above the high mark of 10000, and a
    // test lowers it to make the buffer look nearly empty.
    query->setInt32("buffer duration", bufferedMs);
    query->setInt32("buffer high duration", 10000);
    query->setInt32("buffer full duration", 200000);
    return ME_OK;
  }
  bool Open() {
    // The outcome is kept in `result`, so a test that expects a failure can look at the reason
    // after Open has returned false.
    extractor->Start();
    return (result = extractor->WaitReady(30000)) == ME_OK;
  }
  // The times of the next pictures to be shown, in milliseconds.
  std::vector<int64_t> Read(size_t most = SIZE_MAX) {
    std::vector<int64_t> times;
    // The loop is bounded by the count and by 30 seconds, so an extractor that delivers nothing
    // fails the test instead of hanging it.
    for (const int64_t end = SteadyMs() + 30000; times.size() < most && SteadyMs() < end;) {
      CMediaSample sample;
      result = extractor->read(&sample);
      // Pictures flagged for discarding are decoded but not shown, as happens before the target of
      // a seek, so they are left out. The pts is in microseconds: 1040000 becomes 1040.
      if (result == ME_OK && sample.type == MEDIA_VIDEO &&
          (sample.packet->flags & AV_PKT_FLAG_DISCARD) == 0)
        times.push_back(sample.pts / 1000);
      if (!IsPassing(result)) break;
      // Nothing was ready, so it pauses briefly instead of spinning.
      if (result != ME_OK) CThread::Sleep(std::chrono::milliseconds(1));
    }
    return times;
  }

  const int32_t id;
  const Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create({});
  const sp<SMediaInfo> tracks = std::make_shared<SMediaInfo>();
  // Atomic because a server's reply handler may change it while the extractor is running.
  std::atomic<int32_t> bufferedMs{20000};
  std::atomic<int32_t> failures{0};  // to prepare, of which it has told
  std::atomic<int32_t> cause{0};     // of the last one
  // Declared before the extractor, which holds a bare pointer to it, so that members destroyed in
  // reverse order would also go in the right sequence.
  std::unique_ptr<IBitrateController> controller;
  Owned<CExtractor> extractor;
  int32_t result = 0;
};

struct Extractor : Streams {
  // Three segments of a second, s0.ts to s2.ts.
  Extractor() { make("-c copy -f hls -hls_time 1 s.m3u8"); }

  // A digit stands for that segment, "|" for a discontinuity, another letter for a file of its own.
  static std::string List(std::string_view plan, const std::string& folder = "", int first = 0) {
    // List("0|1", "", 100) gives media sequence 100, then s0.ts?n=100, a discontinuity tag and
    // s1.ts?n=101.
    std::string text =
        "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:" + std::to_string(first) + "\n";
    for (const char step : plan) {
      // The query carries the segment's sequence number. It makes two uses of one file differ in
      // address, and lets a test read from the requests which numbers were fetched. An absolute
      // folder means files on disk, whose names take no query.
      const std::string query = folder.starts_with('/') ? "" : "?n=" + std::to_string(first);
      text += step == '|' ? "#EXT-X-DISCONTINUITY\n"
                          : "#EXTINF:1,\n" + folder + "s" + step + ".ts" + query + "\n";
      // A discontinuity is not a segment and uses up no number.
      first += step != '|';
    }
    return text;
  }
  std::string Film(std::string_view plan, int first = 0) {
    return serve("/l.m3u8", {.body = List(plan, "", first) + kEnd});
  }
  // "mp4hd" and "mp4sd", whose lists read alike.
  std::string TwoGears(std::string_view plan) {
    // The higher bandwidth is listed first, but the extractor sorts by rising bandwidth. So mp4sd
    // becomes gear 0 and mp4hd gear 1.
    std::string master = "#EXTM3U\n";
    for (const auto& [name, bandwidth] :
         {std::pair<std::string, int>{"mp4hd", 2000}, {"mp4sd", 1000}}) {
      master += "#EXT-X-STREAM-INF:BANDWIDTH=" + std::to_string(bandwidth) + ",STREAMTYPE=\"" +
                name + "\"\n" + name + "/l.m3u8\n";
      serve("/" + name + "/l.m3u8", {.body = List(plan) + kEnd});
      // Both gears deliver the same files, so just the folder in the request shows which gear was
      // used.
      for (const std::string file : {"/s0.ts", "/s1.ts", "/s2.ts"})
        serve("/" + name + file, {.file = mFolder / file.substr(1)});
    }
    return serve("/l.m3u8", {.body = master});
  }
  // The letters of the gears from which segments came.
  std::string GearsAsked() {
    std::string gears;
    for (const auto& request : mServer.requests()) {
      // In "/mp4hd/s0.ts" the character at index 4 is 'h', in "/mp4sd/s0.ts" it is 's'. Playlist
      // requests are left out, as they lack ".ts".
      if (request.target.find(".ts") != std::string::npos) gears += request.target[4];
    }
    return gears;
  }
  // Whether these are the pictures of so many seconds from this one on, each once.
  static bool Shows(const std::vector<int64_t>& times, int64_t from, int64_t seconds) {
    // The film has 25 pictures a second, 40 ms apart. From second 1 for 5 seconds that means 125
    // pictures, the first near 1000 ms and the last near 5960. The tolerance of 100 ms is wider
    // than two pictures, so it is the count that reveals a single lost or repeated one.
    bool right = std::ssize(times) == seconds * 25;
    for (int64_t i = 0; right && i < std::ssize(times); ++i)
      right = std::abs(times[i] - from * 1000 - i * 40) < 100;
    // Fails the test by itself, so callers may ignore the return value. Those that cannot usefully
    // go on wrap the call in ASSERT_TRUE.
    EXPECT_TRUE(right) << times.size() << testing::PrintToString(times);
    return right;
  }

  const std::string kEnd = "#EXT-X-ENDLIST\n";
};

TEST_F(Extractor, PlaysEveryPictureOnceAcrossPeriods) {
  for (const std::string plan : {"0", "012", "012|0", "0|01|2|012"}) {
    SCOPED_TRACE(plan);
    // Counts the digits and skips the bars: "0|01|2|012" has seven, so 7 seconds and 175 pictures
    // in four periods.
    const int64_t seconds = std::ranges::count_if(plan, isdigit);
    // Numbering from 100 makes sure that sequence numbers are not mistaken for indexes into the
    // list.
    Player player(Film(plan, 100));
    ASSERT_TRUE(player.Open());
    EXPECT_EQ(player.tracks->video.at(0).codec.width, 320);
    EXPECT_EQ(player.extractor->GetDuration(), seconds * 1000000);
    Shows(player.Read(), 0, seconds);
    EXPECT_EQ(player.result, kExtractorEndOfStream);
  }
}

TEST_F(Extractor, SeeksWithinAndBetweenPeriods) {
  // The third segment keeps the first period open for the first seeks.
  serve("/sw.ts", {.file = mFolder / "s2.ts", .delay = std::chrono::milliseconds(500)});
  Player player(Film("01w|012|0"));
  ASSERT_TRUE(player.Open());
  // The plan puts seconds 0 to 2 in the first period, 3 to 5 in the second and 6 in the third. The
  // seeks go back within a period, on to a later one and back to the first. Each aims at the
  // middle of a segment, and pictures are expected from that segment's beginning.
  for (const int64_t second : {1, 0, 4, 3, 6, 1}) {
    ASSERT_EQ(player.extractor->Seek(second * 1000 + 500, 0), ME_OK);
    ASSERT_TRUE(Shows(player.Read(25), second, 1)) << second;
  }
  // The last seek went to second 1 and one second was read, so seconds 2 to 6 remain.
  Shows(player.Read(), 2, 5);
  // A target behind the end of the film begins the last segment.
  player.extractor->Seek(99000, 0);
  Shows(player.Read(), 6, 1);
  EXPECT_EQ(player.result, kExtractorEndOfStream);
}

TEST_F(Extractor, BeginsWhileALongListIsStillArriving) {
  std::string text = List("012|012");
  while (text.size() < 20000) text += "#" + std::string(99, 'x') + "\n";
  // At least 20000 bytes at 40000 a second take about half a second to arrive. The segments stand
  // at the front and the rest is comment lines, so there is something to play well before the end
  // of the list.
  Player player(serve("/l.m3u8", {.body = text + kEnd, .bytesPerSecond = 40000}));
  // Sought before the start: 1500 lies in second 1, which leaves five of the six seconds.
  player.extractor->Seek(1500, 0);
  ASSERT_TRUE(player.Open());
  Shows(player.Read(), 1, 5);
  EXPECT_EQ(player.config->GetInt32("pre playing while parse list"), 1);
}

TEST_F(Extractor, BeginsInTheStartGear) {
  Player player(TwoGears("012"), 0);
  Query<IConfigEnvContext>(player.config.get())
      ->SetZeruvidValue4({.startPlayGearIndex = QUALITY_HD});
  // The start gear was set after the constructor had made its controller, so another is made with
  // the setting in place.
  player.controller = CreateBitrateController(1, &player, player.config.get());
  player.extractor->SetBitrateController(player.controller.get());
  ASSERT_TRUE(player.Open());
  // Just the first segment is checked, as the controller may shift afterwards.
  EXPECT_EQ(GearsAsked().front(), 'h');
}

TEST_F(Extractor, PlaysTheOtherGearWhenTheServerLacksOne) {
  for (const std::string missing : {"mp4hd", "mp4sd"}) {
    for (const int32_t scheme : {1, 2}) {
      // Served anew in each round, which brings back the list that the round before had replaced
      // with a 404.
      const std::string url = TwoGears("012");
      // If the start gear is the missing one, selectStartPlaylist drops it and chooses again. If
      // it is found missing while all lists are being loaded, fetchFullPlaylist drops it.
      serve("/" + missing + "/l.m3u8", {.status = 404});
      Player player(url, scheme);
      ASSERT_TRUE(player.Open()) << missing << scheme;
      Shows(player.Read(), 0, 3);
    }
  }
}

TEST_F(Extractor, ShiftsUpAndDownAndFetchesEachNumberOnce) {
  // Fast change: the speed alone decides, while there is some buffer.
  Player player(TwoGears("012|012|012"), 0);
  auto* const env = Query<IConfigEnvContext>(player.config.get());
  env->SetZeruvidValue7({.usingNetCacheBufferState = 0});
  env->SetZeruvidValue9({.gearContinue = 0, .fastChangeGear = 1});
  // Made again so that the controller starts with the settings above.
  player.controller = CreateBitrateController(1, &player, player.config.get());
  player.extractor->SetBitrateController(player.controller.get());
  for (const std::string path :
       {"/mp4sd/s0", "/mp4sd/s1", "/mp4sd/s2", "/mp4hd/s0", "/mp4hd/s1", "/mp4hd/s2"}) {
    // The path is captured by value, because the handler runs after the loop variable is gone.
    mServer.serve(path + ".ts", [&, path](const support::HttpRequest&) {
      if (path.starts_with("/mp4hd")) player.bufferedMs = 1000;  // it runs dry
      // Index 7 of "/mp4sd/s0" is where the file name begins, so this gives "s0.ts".
      return support::HttpReply{.file = mFolder / (path.substr(7) + ".ts"),
                                .delay = std::chrono::milliseconds(30)};
    });
  }
  ASSERT_TRUE(player.Open());
  Shows(player.Read(), 0, 9);
  // Nine segments and nine letters, so no number was fetched in both gears. The second comes from
  // mp4hd; its request lowers the buffer to 1000, and the rest come from mp4sd.
  EXPECT_EQ(GearsAsked(), "shsssssss");
}

TEST_F(Extractor, AsksAgainForASegmentThatWasCutShort) {
  // The broken segment begins its period in each plan, so s0.ts has the right timestamps for it.
  // It is tried at the start of the film, at the start of a later period and as a period's sole
  // segment.
  for (const std::string plan : {"c12", "012|c1", "1|c"}) {
    const auto file = mFolder / "s0.ts";
    // Set up anew for each plan, so that the first request is again the one that breaks off after
    // 3000 bytes.
    serveInTurn("/sc.ts", {{.file = file, .cutAfter = 3000}, {.file = file}});
    Player player(Film(plan));
    ASSERT_TRUE(player.Open());
    Shows(player.Read(), 0, std::ranges::count_if(plan, isalnum));
    EXPECT_EQ(player.result, kExtractorEndOfStream) << plan;
  }
}

TEST_F(Extractor, PassesOverSegmentsThatTheServerHasLost) {
  std::string text = List("0g2g");
  // Marks each "g" segment as a gap. The inserted tag has 11 characters, so the step of 20 lands
  // behind the start of the entry just found, which is then not found again.
  for (size_t at = 0; (at = text.find("#EXTINF:1,\nsg", at)) != text.npos; at += 20)
    text.insert(at, "#EXT-X-GAP\n");
  Player player(serve("/l.m3u8", {.body = text + kEnd}));
  ASSERT_TRUE(player.Open());
  const std::vector<int64_t> times = player.Read();
  EXPECT_EQ(player.result, kExtractorEndOfStream);
  ASSERT_EQ(times.size(), 50u);
  // The lost second leaves a hole instead of pulling later pictures forward: picture 25 is the
  // first of segment 2 and stands near 2000 ms.
  EXPECT_NEAR(times[25], 2000, 100);
  // The target lies in a lost segment, so playing goes on from the next one there is, at second 2.
  player.extractor->Seek(1500, 0);
  Shows(player.Read(), 2, 1);
}

TEST_F(Extractor, GivesUpASegmentThatCrawlsAndAsksForItAgain) {
  enum Way { kTimeOut, kCancel };
  for (const Way way : {kTimeOut, kCancel}) {
    for (const std::string plan : {"012|01c", "012|012|0c|0", "012|01|c12"}) {
      SCOPED_TRACE(plan + (way == kCancel ? " cancelled" : " timed out"));
      // A period's first segment is given no time-out.
      if (way == kTimeOut && plan.find("|c") != plan.npos) continue;
      // The place of "c" within its period, which selects the file whose timestamps fit there. In
      // "012|01c" it stands at 6 and its period begins at 4, so the file is s2.ts. Without a bar
      // before it, npos + 1 wraps to 0 and the period begins with the plan.
      const size_t place = plan.find('c') - (plan.rfind('|', plan.find('c')) + 1);
      const auto file = mFolder / ("s" + std::to_string(place) + ".ts");
      // Counted in the server's handler and read by the test. Just the first request gets the
      // crawling reply of 8000 bytes a second.
      std::atomic<int> asked = 0;
      mServer.serve("/sc.ts", [&](const support::HttpRequest&) {
        return support::HttpReply{.file = file, .bytesPerSecond = asked++ == 0 ? 8000u : 0u};
      });
      serve("/sd.m3u8", {.body = List(plan) + kEnd});
      // The extra comment line makes the text of this list differ from that of the other gear.
      serve("/hd.m3u8", {.body = List(plan) + "#hd\n" + kEnd});
      Player player(
          serve("/l.m3u8",
                {.body = "#EXTM3U\n"
                         "#EXT-X-STREAM-INF:BANDWIDTH=1000,STREAMTYPE=\"mp4sd\"\nsd.m3u8\n"
                         "#EXT-X-STREAM-INF:BANDWIDTH=2000,STREAMTYPE=\"mp4hd\"\nhd.m3u8\n"}),
          0);
      auto* const env = Query<IConfigEnvContext>(player.config.get());
      env->SetAIBitRateConfig({.assignedTimeout = 1});
      // Downloads in the lowest gear, and those at the start, are never cancelled.
      env->SetZeruvidValue2({.maxGearKeep = 0, .usingFixedGear = 1, .fixedGearIndex = QUALITY_HD});
      env->SetZeruvidValue4({.startPlayGearIndex = QUALITY_HD});
      env->SetZeruvidValue8({.bufferMonitorSafeBuffer = 5});
      env->SetZeruvidValue9({.gearContinue = 0});
      env->SetZeruvidValue5({.maxDurationInStart = 0});
      // The two ways of giving up are tried under different schemes, so the controller and the
      // extractor's scheme are both set again; the constructor was given 0.
      const int32_t scheme = way == kTimeOut ? 2 : 1;
      player.controller = CreateBitrateController(scheme, &player, player.config.get());
      player.extractor->SetBitrateController(player.controller.get());
      player.extractor->SetAbrScheme(scheme);
      ASSERT_TRUE(player.Open());
      if (way == kCancel) {
        // The crawling request must have reached the server first, or there would be no download
        // to cancel. The 1 reported then lies below the safe buffer of 5 set above.
        ASSERT_TRUE(support::waitUntil([&] { return asked > 0; }));
        player.extractor->NotifyCurrentBuffer(1);
      }
      Shows(player.Read(), 0, std::ranges::count_if(plan, isalnum));
      EXPECT_EQ(player.result, kExtractorEndOfStream);
      // Without this the test would also pass if the slow download had simply run to its end.
      EXPECT_GE(asked, 2);
    }
  }
}

TEST_F(Extractor, FollowsALiveWindowAcrossADiscontinuityAndAStall) {
  // The windows hold numbers 100 to 104, 101 to 105, 120 to 124 and 121 to 125. Playing begins at
  // the third segment from the end, 102, and goes on to 105. The window has then moved past 106,
  // so playing resumes at 122 and ends with 125: eight segments, eight seconds.
  Player player(serveInTurn("/l.m3u8", {{.body = List("00|012", "", 100)},
                                        {.body = List("0|012|0", "", 101)},
                                        {.body = List("00|012", "", 120)},
                                        {.body = List("0|012|0", "", 121) + kEnd}}),
                1, true);
  ASSERT_TRUE(player.Open());
  Shows(player.Read(), 0, 8);
  EXPECT_EQ(player.result, kExtractorEndOfStream);
  // Sources opened for segments along the way must not pile up.
  EXPECT_LE(manager().CountDataSources(), 3u);
  std::vector<int> asked;
  for (const auto& request : mServer.requests()) {
    // Requests for the list itself have no "?n=" and are skipped.
    if (const size_t at = request.target.find("?n="); at != std::string::npos)
      asked.push_back(std::stoi(request.target.substr(at + 3)));
  }
  EXPECT_THAT(asked, ElementsAre(102, 103, 104, 105, 122, 123, 124, 125));
}

TEST_F(Extractor, EndsDamagedAndHostileListsWithAnError) {
  write("sn.ts", noise(20000));
  const std::string local = mFolder / "s0.ts";
  const auto naming = [&](const std::string& url) {
    return "#EXTM3U\n#EXTINF:1,\n" + url + "\n" + kEnd;
  };
  write("good.m3u8", List("0") + kEnd);
  // Twelve variants with addresses of more than 900 characters, each padded with a letter of its
  // own.
  std::string twelve = "#EXTM3U";
  for (int n = 0; n < 12; ++n)
    twelve += "\n#EXT-X-STREAM-INF:X=1\ngood.m3u8?" + std::string(900, 'a' + n);
  // `mayOpen` allows Open to succeed but does not demand it; `ends` demands that the film opens
  // and plays to a regular end. So a missing segment between two good ones is passed over, while
  // noise after a good one must end in an error, before or after opening. The last list names
  // itself as its own variant.
  const struct {
    std::string text;
    bool mayOpen;
    bool ends;
  } cases[] = {{twelve, true, true},
               {naming("s0.ts?\":]][[:ads=\"7"), true, true},
               {List("0x2") + kEnd, true, true},
               {List("0|n") + kEnd, true, false},
               {List("x") + kEnd, false, false},
               {List("n") + kEnd, false, false},
               {naming("file://" + local), false, false},
               {naming("http://m.invalid" + local), false, false},
               {"#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nmissing.m3u8\n", false, false},
               {"#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nl.m3u8\n", false, false}};
  for (const auto& c : cases) {
    // Cut because the list of twelve is more than 10000 characters long.
    SCOPED_TRACE(c.text.substr(0, 200));
    Player player(serve("/l.m3u8", {.body = c.text}));
    // A failure right behind the first segment may come before the probe is over.
    if (!player.Open()) {
      EXPECT_TRUE(player.result == ME_FAILED || player.result == ME_NO_MODULE);
      EXPECT_FALSE(c.ends);
      continue;
    }
    EXPECT_TRUE(c.mayOpen);
    player.Read();
    EXPECT_EQ(player.result == kExtractorEndOfStream, c.ends) << player.result;
    // A passing result here would mean that Read ran out of time and the extractor never came to
    // an end.
    EXPECT_FALSE(IsPassing(player.result));
  }
}

TEST_F(Extractor, TellsWhatTheServerHasAnsweredInPlaceOfTheList) {
  for (const int status : {403, 404, 503}) {
    Player player(serve("/l.m3u8", {.status = status}));
    EXPECT_FALSE(player.Open());
    // The HTTP status must reach the listener in the failure message, so that a 403 can be told
    // from a 503.
    EXPECT_EQ(player.cause, mv_error_tag('H', status));
  }
}

TEST_F(Extractor, AsksForALiveListNowAndThenThoughItsTextChanges) {
  std::atomic<int> asked = 0;
  // Each reply has a different comment line but the same three segments, so a changed text alone
  // must not count as progress.
  mServer.serve("/l.m3u8", [&](const support::HttpRequest&) {
    return support::HttpReply{.body = List("012") + "# " + std::to_string(++asked) + "\n"};
  });
  Player player(mServer.url("/l.m3u8"), 1, true);
  ASSERT_TRUE(player.Open());
  player.Read(2 * 25);
  const int64_t began = SteadyMs();
  const int before = asked;
  EXPECT_TRUE(support::waitUntil([&] { return asked > before + 3; }));
  // With a target duration of 1, refreshes are at least 500 ms apart. Four more requests span
  // three such waits, about 1500 ms, whereas asking without a pause would take far less than 1000.
  EXPECT_GT(SteadyMs() - began, 1000);
}

TEST_F(Extractor, GoesOnWhenALiveListComesBackOrCountsAnew) {
  // Twelve refusals in a row are more than kRefreshAttempts, which does not end a refresh while no
  // list arrives.
  std::vector<support::HttpReply> replies(12, {.body = "busy", .status = 503});
  replies.insert(replies.begin(), {.body = List("012", "", 100)});
  // Numbers 100 to 102 are followed by 103 after the outage, and then by a list that counts from
  // 3. That makes three, one and three segments, 7 seconds.
  for (const std::string& text :
       {List("12|0", "", 101), List("012", "", 3), List("012", "", 3) + kEnd})
    replies.push_back({.body = text});
  Player player(serveInTurn("/l.m3u8", replies), 1, true);
  ASSERT_TRUE(player.Open());
  Shows(player.Read(), 0, 7);
  EXPECT_EQ(player.result, kExtractorEndOfStream);
}

TEST_F(Extractor, AChannelWhoseAddressExpiresGoesOnFromItsNewOne) {
  // The new list either keeps the numbering, directly or behind a master, or starts again at 0. In
  // the last case the place has to be found by file: s2.ts was number 102 and is now number 1, so
  // playing goes on with number 2. Each case adds one segment to the first three.
  for (const auto& [first, isMaster] :
       {std::pair(101, false), std::pair(101, true), std::pair(0, false)}) {
    SCOPED_TRACE(std::to_string(first) + (isMaster ? " master" : ""));
    serveInTurn("/old.m3u8", {{.body = List("012", "", 100)}, {.status = 403}});
    serve("/new.m3u8", {.body = List("12|0", "", first) + kEnd});
    const std::string url = addressOf("old.m3u8", isMaster);
    RenewableAddress address(url, [&] { address.renew(addressOf("new.m3u8", isMaster)); });
    Player player(url, 1, true);
    ASSERT_TRUE(player.Open());
    Shows(player.Read(), 0, 4);
    EXPECT_EQ(player.result, kExtractorEndOfStream);
  }
}

TEST_F(Extractor, TellsOfASilentServerAndGivesWayToAStop) {
  serve("/sq.ts", {.delay = std::chrono::minutes(1)});
  // Once the list arrives and its segment does not, and once the list itself does not.
  for (const std::string& url : {Film("q"), serve("/q.m3u8", {.delay = std::chrono::minutes(1)})}) {
    Player player(url);
    player.extractor->Start();
    EXPECT_EQ(player.extractor->WaitReady(200), ME_TIMEOUT);
    EXPECT_EQ(player.failures, 1);
    const int64_t began = SteadyMs();
    player.extractor->Stop();
    // Far less than the minute for which the server holds its reply back, so Stop cannot have
    // waited for it.
    EXPECT_LT(SteadyMs() - began, 8000);
  }
}

TEST_F(Extractor, TakesOverAPreloadedList) {
  const std::string path = write("l.m3u8", List("012|01", mFolder.path().string() + "/") + kEnd);
  for (const int64_t second : {1, 4}) {
    ASSERT_EQ(HlsExtractor::addPreloadContext(path.c_str(), second * 1000 + 600), ME_OK);
    // A second context for the same path is refused while the first is held.
    EXPECT_EQ(HlsExtractor::addPreloadContext(path.c_str(), 0), ME_FAILED);
    Player player(path);
    // Closed after the player is built and before it opens. The test does not seek, so starting at
    // `second` shows that the preloaded position was taken over.
    HlsExtractor::closePreloadContext(path.c_str());
    ASSERT_TRUE(player.Open());
    if (second == 1) player.extractor->SetParameter("rebuild", "rebuild");
    Shows(player.Read(), second, 5 - second);
    EXPECT_EQ(player.result, kExtractorEndOfStream);
  }
  // Left open on purpose, so that closing all has something to close.
  ASSERT_EQ(HlsExtractor::addPreloadContext(path.c_str(), 0), ME_OK);
  HlsExtractor::closeAllPreloadContext();
}

TEST_F(Extractor, FindsWhatAListOnDiskNamesBesideIt) {
  const std::string master = "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\ns.m3u8\n";
  // Relative names must be looked up in the folder of the list, for segments as well as for a
  // variant.
  for (const std::string& path : {(mFolder / "s.m3u8").string(), write("master.m3u8", master)}) {
    Player player(path);
    ASSERT_TRUE(player.Open());
    Shows(player.Read(), 0, 3);
  }
}

TEST_F(Extractor, BeginsAListOnDiskThatLacksTheBetterGear) {
  // Appending an empty name leaves a trailing slash, which List needs in front of the file name.
  write("long.m3u8", List(std::string(30, '0'), mFolder / "") + kEnd);
  const std::string path = write("master.m3u8",
                                 "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1000\nlong.m3u8\n"
                                 "#EXT-X-STREAM-INF:BANDWIDTH=2000\nmissing.m3u8\n");
  // The switch may come before the first picture.
  for (int round = 0; round < 10; ++round) EXPECT_TRUE(Player(path).Open());
}

TEST_F(Extractor, LeavesAFilmOnDiskThatIsTooLargeForTheMemoryToTheDemuxer) {
  // Grows the empty file to 100 << 20, that is 104857600 bytes, without writing them here.
  std::filesystem::resize_file(write("film.ts", ""), 100 << 20);
  Player player(write("l.m3u8", "#EXTM3U\n#EXTINF:3,\nfilm.ts\n#EXT-X-ENDLIST\n"));
  EXPECT_FALSE(player.Open());
  EXPECT_EQ(player.result, ME_NO_MODULE);
}

TEST_F(Extractor, MayBeSoughtAndStoppedAtAnyMoment) {
  const std::string url = Film("012|012");
  // Default-seeded, so the sequence of pauses and targets is the same in each run.
  std::minstd_rand random;
  for (int round = 0; round < 40; ++round) {
    Player player(url);
    player.extractor->Start();
    for (int seek = 0; seek < 5; ++seek) {
      CThread::Sleep(std::chrono::microseconds(random() % 8000));
      player.extractor->Seek(random() % 6000, 0);
    }
    // Three rounds in four destroy the player in whatever state the seeks left it. The others
    // check that the last seek wins: from 4000, two of the six seconds remain.
    if (round % 4 != 0) continue;
    player.extractor->Seek(4000, 0);
    ASSERT_TRUE(player.Open());
    ASSERT_TRUE(Shows(player.Read(), 4, 2)) << round << " " << player.result;
  }
}

TEST(PlaylistItems, FindsSegmentsByTimeAndTellsWhatIsCached) {
  std::string text = "#EXTM3U\n";
  for (int i = 0; i < 5; ++i) text += "#EXTINF:10,\ns.ts\n";
  const Playlist list("http://h/", text.data(), text.size());
  // Milliseconds, mode and expected index, with segments of 10 seconds. At 25000, mode 0 takes the
  // segment that holds the time, 2, and mode 1 the one after it. Mode 2 takes the nearer
  // beginning: 24900 gives 2 and the exact middle gives 3. A time behind the end gives the last
  // segment.
  const int32_t cases[][3] = {
      {25000, 0, 2}, {25000, 1, 3}, {25000, 2, 3}, {24900, 2, 2}, {99000, 0, 4}};
  for (const auto& [ms, mode, index] : cases)
    EXPECT_EQ(findStartSegment(ms * 1000L, mode, list), index);
  const std::string_view clear = "#EXTM3U\n#EXT-X-KEY:METHOD=NONE\n#EXTINF:1,\ns.ts\n";
  EXPECT_FALSE(HoldsOtherThanFiles({"http://h/", clear.data(), clear.size()}));
  // Numbers count from 1, so 2 stands for 10000 to 20000. Order and repeats do not matter,
  // neighbours are joined, and a trailing comma is accepted.
  EXPECT_EQ(CachedDurations("3,1,2,2", list), "0-30000");
  EXPECT_EQ(CachedDurations("2,4,", list), "10000-20000,30000-40000");
}
}  // namespace
