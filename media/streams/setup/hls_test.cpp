#include <sys/stat.h>

#include <thread>

#include "media/player_types/renewable_address.h"
#include "media/streams/hls/hls_playlist.h"
#include "media/streams/setup/test_films.h"

namespace {
using Hls = Streams;

const std::string kCut = "-c copy -f hls -hls_time 1 -hls_playlist_type vod ";

std::string ListOf(const std::vector<std::string>& urls, const std::string& head = "",
                   const std::string& end = "#EXT-X-ENDLIST\n") {
  std::string text = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n" + head;
  for (const std::string& url : urls) text += "#EXTINF:1,\n" + url + "\n";
  return text + end;
}

TEST_F(Hls, PlaysAndSeeksEveryFormFromServerAndDisk) {
  write("key", "0123456789abcdef");
  write("key.info", "key\nkey\n");
  for (const std::string form :
       {"", "-hls_segment_type fmp4", "-hls_key_info_file key.info", "-hls_flags single_file",
        "-hls_segment_type fmp4 -hls_flags single_file",
        "-hls_key_info_file key.info -hls_flags single_file",
        "-map 0:v -map 0:a -var_stream_map 'v:0,agroup:g a:0,agroup:g' -master_pl_name l.m3u8"}) {
    make(kCut + form + (form.starts_with("-map") ? " v%v.m3u8" : " l.m3u8"));
    for (const std::string& url : {mServer.url("/l.m3u8"), (mFolder / "l.m3u8").string()}) {
      SCOPED_TRACE(form + " " + url);
      TestInput input(url);
      ASSERT_EQ(input.result, 0);
      EXPECT_STREQ(input.context->iformat->name, "hls,applehttp");
      EXPECT_NEAR(input.context->duration, 3000000, 100000);
      const auto all = input.Read();
      EXPECT_EQ(input.result, AVERROR_EOF);
      ASSERT_EQ(all.size(), 75u);
      EXPECT_TRUE(rises(all));

      ASSERT_EQ(input.Seek(2500), 0);
      const auto last = input.Read();
      ASSERT_EQ(last.size(), 25u);
      EXPECT_EQ(last[0].ms, all[50].ms);
      EXPECT_TRUE(last[0].bytes == all[50].bytes);
      ASSERT_EQ(input.Seek(0), 0);
      EXPECT_GE(input.Read(AVMEDIA_TYPE_AUDIO).size(), 125u);
    }
  }
}

TEST_F(Hls, APeriodWhoseTimesBeginAnewKeepsItsPlaceInTheList) {
  make(kCut + "l.m3u8");
  const std::string again = "#EXT-X-DISCONTINUITY\n#EXTINF:1,\nl0.ts\n#EXTINF:1,\nl1.ts\n";
  TestInput input(
      serve("/two.m3u8", {.body = ListOf({"l0.ts", "l1.ts"}, "", again + "#EXT-X-ENDLIST\n")}));
  const auto all = input.Read();
  ASSERT_EQ(all.size(), 100u);
  EXPECT_TRUE(rises(all));
  ASSERT_EQ(input.Seek(3500), 0);
  const auto last = input.Read();
  ASSERT_EQ(last.size(), 25u);
  EXPECT_NEAR(all[75].ms, all[0].ms + 3000, 50);
  EXPECT_NEAR(last[0].ms, all[75].ms, 50);
}

TEST_F(Hls, PlaysChunkedSegmentsAndAListBehindADataSource) {
  make(kCut + "l.m3u8");
  serve("/l1.ts", {.file = mFolder / "l1.ts", .ignoreRange = true, .chunked = true});
  EXPECT_EQ(TestInput(mServer.url("/l.m3u8")).Read().size(), 75u);

  for (const char* path : {"/old/l.m3u8", "/watch/77"}) {
    const std::string moved =
        serve(path, {.headers = {"Location: " + mServer.url("/l.m3u8")}, .status = 302});
    const int32_t id =
        manager().AddDataSource(MVSchemeParser::encode(moved, {{"ads", "0"}}).c_str(), nullptr);
    EXPECT_EQ(TestInput(manager().GetDataSourceUrl(id)).Read().size(), 75u) << path;
    manager().DelDataSource(id);
  }
}

TEST_F(Hls, TimesBareSoundByItsId3Tags) {
  make("-vn -c copy -t 1 a.aac");
  const std::string sound = support::runShell("cat a.aac", mFolder.path());
  using namespace std::string_literals;
  const std::string tag = "ID3\4\0\0\0\0\0\x3fPRIV\0\0\0\x35\0\0"s +
                          "com.apple.streaming.transportStreamTimestamp" + "\0\0\0\0\0\0"s;
  write("0.aac", tag + "\x0d\xbb\xa0" + sound);  // 10 s
  write("1.aac", tag + "\x1b\x77\x40" + sound);  // 20 s
  const auto packets =
      TestInput(write("l.m3u8", ListOf({"0.aac", "1.aac"}))).Read(AVMEDIA_TYPE_AUDIO);
  ASSERT_GT(packets.size(), 80u);
  EXPECT_EQ(packets[0].ms, 10000);
  EXPECT_EQ(packets[packets.size() / 2].ms, 20000);
}

TEST_F(Hls, FollowsALiveWindowAcrossADiscontinuityAndAStall) {
  make("-c copy -t 1 -output_ts_offset 1000 s.ts");
  // Each segment has the same time stamps, so each follows a discontinuity.
  mServer.serve("/live.m3u8", [loads = std::make_shared<int>()](const support::HttpRequest&) {
    const int first = std::array{100, 101, 120}[std::min((*loads)++, 2)];
    std::string text = ListOf({}, "#EXT-X-MEDIA-SEQUENCE:" + std::to_string(first) + "\n", "");
    for (int n = first; n < first + 5; ++n)
      text += "#EXT-X-DISCONTINUITY\n#EXTINF:1,\ns.ts?" + std::to_string(n) + "\n";
    return support::HttpReply{.body = text};
  });
  TestInput input(mServer.url("/live.m3u8"));
  const auto pictures = input.Read(AVMEDIA_TYPE_VIDEO, 7 * 25);
  ASSERT_EQ(pictures.size(), 7u * 25);
  for (size_t i = 25; i < pictures.size(); i += 25)
    EXPECT_NEAR(pictures[i].ms - pictures[i - 25].ms, 1000, 100) << i;
  EXPECT_LE(manager().CountDataSources(), 5u);
  std::vector<std::string> asked;
  for (const auto& request : mServer.requests()) {
    if (const size_t at = request.target.find('?'); at != std::string::npos)
      asked.push_back(request.target.substr(at + 1, 3));
  }
  EXPECT_EQ(asked.front(), "102");
  EXPECT_GT(asked.back(), "120");
}

TEST_F(Hls, ASeekInAListThatStillGrowsLeavesOutWhatLiesBeforeIt) {
  make(kCut + "early.m3u8");
  make("-output_ts_offset 3 " + kCut + "late.m3u8");
  const std::vector<std::string> all = {"early0.ts", "early1.ts", "early2.ts",
                                        "late0.ts",  "late1.ts",  "late2.ts"};
  TestInput input(serve("/l.m3u8", {.body = ListOf(all, "#EXT-X-PLAYLIST-TYPE:EVENT\n", "")}));
  const int64_t start = input.Read(AVMEDIA_TYPE_VIDEO, 1).at(0).ms;
  ASSERT_EQ(input.Seek(1500), 0);
  EXPECT_EQ(input.Read(AVMEDIA_TYPE_VIDEO, 1).at(0).ms, start + 1000);
  for (const auto& request : mServer.requests()) EXPECT_FALSE(request.target.starts_with("/early"));
}

TEST_F(Hls, ASeekOverADiscontinuityInAListThatStillGrowsKeepsItsTimes) {
  make(kCut + "l.m3u8");
  TestInput input(serve("/event.m3u8",
                        {.body = ListOf({"l0.ts", "l1.ts", "l2.ts"}, "#EXT-X-PLAYLIST-TYPE:EVENT\n",
                                        "#EXT-X-DISCONTINUITY\n#EXTINF:1,\nl0.ts\n")}));
  const int64_t start = input.Read(AVMEDIA_TYPE_VIDEO, 60).at(0).ms;
  for (const int64_t second : {0, 2, 1}) {
    ASSERT_EQ(input.Seek(second * 1000 + 500), 0);
    EXPECT_NEAR(input.Read(AVMEDIA_TYPE_VIDEO, 1).at(0).ms, start + second * 1000, 50);
  }
}

// With the mark that some editors put before a text.
support::HttpReply LiveWindow(int first, const std::string& end = "") {
  std::string text =
      "\xEF\xBB\xBF" + ListOf({}, "#EXT-X-MEDIA-SEQUENCE:" + std::to_string(first) + "\n", "");
  for (int n = 0; n < 3; ++n) text += "#EXT-X-DISCONTINUITY\n#EXTINF:1,\ns.ts\n";
  return {.body = text + end};
}

TEST_F(Hls, ALiveListMayBeGoneForAMoment) {
  make("-c copy -t 1 s.ts");
  const support::HttpReply busy{.body = "busy", .status = 503}, nothing;
  TestInput input(
      serveInTurn("/l.m3u8", {LiveWindow(7), busy, nothing, LiveWindow(8, "#EXT-X-ENDLIST\n")}));
  EXPECT_EQ(input.Read().size(), 4 * 25u);
}

// A letter stands for the segment of that name.
support::HttpReply Window(int first, std::string_view letters, const std::string& end = "") {
  std::string text = ListOf({}, "#EXT-X-MEDIA-SEQUENCE:" + std::to_string(first) + "\n", "");
  for (const char letter : letters)
    text += std::string("#EXT-X-DISCONTINUITY\n#EXTINF:1,\n") + letter + ".ts\n";
  return {.body = text + end};
}

TEST_F(Hls, AChannelWhoseAddressExpiresGoesOnFromItsNewOne) {
  const support::HttpReply expired{.status = 403};
  make("-c copy -t 1 s.ts");
  const support::HttpReply segment{.file = mFolder / "s.ts"};
  for (const char* path : {"/a.ts", "/b.ts", "/d.ts", "/e.ts"}) serve(path, segment);
  const struct {
    int first;  // of the new list
    bool isMaster = false;
    bool isCached = false;
    bool segmentsExpire = false;
  } cases[] = {{51}, {0}, {51, true}, {0, false, true}, {51, false, false, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    serveInTurn("/old.m3u8", {Window(50, "abc"), expired});
    serve("/new.m3u8", Window(c.first, "bcde", "#EXT-X-ENDLIST\n"));
    c.segmentsExpire ? serveInTurn("/c.ts", {expired, segment}) : serve("/c.ts", segment);
    std::string url = addressOf("old.m3u8", c.isMaster);
    RenewableAddress address(url, [&] { address.renew(addressOf("new.m3u8", c.isMaster)); });
    int32_t id = -1;
    if (c.isCached) {
      id = manager().AddDataSource(MVSchemeParser::encode(url, {{"ads", "0"}}).c_str(), nullptr);
      url = manager().GetDataSourceUrl(id);
    }
    const size_t before = mServer.requests().size();
    EXPECT_EQ(TestInput(url).Read().size(), 5 * 25u);
    const auto asked = mServer.requests();
    std::string segments;
    for (size_t i = before; i < asked.size(); ++i) {
      if (asked[i].target.ends_with(".ts")) segments += asked[i].target[1];
    }
    EXPECT_EQ(segments, c.segmentsExpire ? "abccde" : "abcde");
    manager().DelDataSource(id);
  }
}

TEST_F(Hls, AListThatNobodyCanRenewMayBeRefusedForAMoment) {
  make("-c copy -t 1 s.ts");
  const support::HttpReply refused{.status = 403};
  TestInput input(
      serveInTurn("/l.m3u8", {LiveWindow(7), refused, refused, LiveWindow(8, "#EXT-X-ENDLIST\n")}));
  EXPECT_EQ(input.Read().size(), 4 * 25u);
}

TEST_F(Hls, ACookieGoesOnlyToTheServerThatHasSetIt) {
  support::HttpServer other("127.0.0.4");
  write("key", "0123456789abcdef");
  other.serve("/key", support::HttpReply{.body = "0123456789abcdef"});
  write("key.info", other.url("/key") + "\nkey\n");
  make(kCut + "-hls_key_info_file key.info l.m3u8");
  serve("/l.m3u8", {.file = mFolder / "l.m3u8", .headers = {"Set-Cookie: login=secret; Path=/"}});
  EXPECT_EQ(TestInput(mServer.url("/l.m3u8")).Read().size(), 75u);
  EXPECT_EQ(mServer.requests().back().header("cookie"), "login=secret");
  EXPECT_EQ(other.requests().at(0).header("cookie"), "");
}

TEST_F(Hls, FollowsALiveListWhoseAddressDoesNotTellIt) {
  make("-c copy -t 1 s.ts");
  const std::string channel =
      serveInTurn("/get.php", {LiveWindow(7), LiveWindow(8), LiveWindow(9, "#EXT-X-ENDLIST\n")});
  const std::string slice = MVSchemeParser::encode(channel + "?ch=4", {{"ads", "0"}});
  const int32_t id = manager().AddDataSource(slice.c_str(), nullptr);
  EXPECT_EQ(TestInput(manager().GetDataSourceUrl(id)).Read().size(), 5 * 25u);
  manager().DelDataSource(id);
}

TEST_F(Hls, AnEncryptedFilmOutlastsItsServersOutage) {
  write("key", "0123456789abcdef");
  write("key.info", "key\nkey\n");
  make(kCut + "-hls_key_info_file key.info l.m3u8");
  const auto segment = mFolder / "l1.ts";
  const auto half = static_cast<int64_t>(file_size(segment)) / 2;
  const support::HttpReply away{.status = 503};
  serveInTurn("/l1.ts",
              {away, away, {.file = segment, .cutAfter = half}, away, away, {.file = segment}});
  EXPECT_EQ(TestInput(mServer.url("/l.m3u8")).Read().size(), 75u);
}

TEST_F(Hls, DeliversSubtitleLinesAsTheirSegmentsCome) {
  const std::pair<std::string, size_t> encodings[] = {// the mark, and where a character stands
                                                      {"", 0},
                                                      {"\xef\xbb\xbf", 0},
                                                      {"\xff\xfe", 0},
                                                      {"\xfe\xff", 1}};
  for (const auto& [mark, at] : encodings) {
    const auto encoded = [&](const std::string& text) {
      std::string bytes = mark;
      for (const char c : text) {
        bytes += c;
        if (mark.size() == 2) bytes.insert(bytes.end() - at, '\0');
      }
      return bytes;
    };
    write("0.ass", encoded("[Script Info]\n[Events]\nFormat: Layer\n"
                           "Dialogue: 1,0:00:01.00,0:00:02.50,A\r\n"));
    write("1.ass", encoded("Dialogue: 0,0:00:03.00,broken\nDialogue: 0,0:00:04.00,0:00:05.00,B\n"));
    TestInput input(serveInTurn("/l.m3u8", {{.body = ListOf({"0.ass"}, "", "")},
                                            {.body = ListOf({"0.ass", "1.ass"}, "", "")}}));
    const auto lines = input.Read(AVMEDIA_TYPE_SUBTITLE, 2);
    ASSERT_EQ(lines.size(), 2u) << testing::PrintToString(mark);
    EXPECT_EQ(lines[0].bytes, "0,1,A");
    EXPECT_EQ(lines[1].bytes, "1,0,B");
    EXPECT_EQ(lines[1].ms, 4000);
  }
}

TEST_F(Hls, EndsDamagedAndHostileListsWithoutReadingLocalFiles) {
  make(kCut + "l.m3u8");
  write("noise.ts", noise(20000));
  const std::string local = mFolder / "l0.ts";
  const int32_t id = manager().AddDataSource(
      MVSchemeParser::encode(mServer.url("/l0.ts"), {{"ads", "0"}}).c_str(), nullptr);
  std::string twelve = "#EXTM3U";
  for (int n = 0; n < 12; ++n)
    twelve += "\n#EXT-X-STREAM-INF:X=1\nl.m3u8?" + std::string(900, 'a' + n);
  const struct {
    std::string text;
    size_t pictures;  // 0: it does not open
  } cases[] = {{ListOf({"l0.ts", "missing.ts", "l2.ts"}), 50},
               {ListOf({"l0.ts?\":]][[:ads=\"7"}), 25},
               {twelve, 12 * 75},
               {ListOf({"missing.ts"}), 0},
               {ListOf({"noise.ts"}), 0},
               {ListOf({}), 0},
               {ListOf({"file://" + local, "file:" + local, "crypto+file:" + local,
                        "concat:" + local, "http://m.invalid" + local, "datasrc://cInterface: 0x1",
                        manager().GetDataSourceUrl(id)}),
                0},
               {ListOf({"l0.ts"}, "#EXT-X-KEY:METHOD=AES-128,URI=\"file:" + local + "\"\n"), 0},
               {ListOf({"x.m3u8"}), 0},
               {"#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nx.m3u8\n", 0},
               {"#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nfile:" + local + "/../l.m3u8\n", 0}};
  for (const auto& c : cases) {
    TestInput input(serve("/x.m3u8", {.body = c.text}));
    EXPECT_EQ(input.result < 0, c.pictures == 0) << c.text;
    EXPECT_EQ(input.Read().size(), c.pictures) << c.text;
  }
  manager().DelDataSource(id);
}

TEST_F(Hls, AListOnDiskPlaysFilesOfAnyNameAndAddresses) {
  make("-c copy -t 1 s.ts");
  const std::string film = mFolder / "s.ts";
  std::vector<std::string> urls{film, "file://" + film, mServer.url("/s.ts")};
  for (const char* name :
       {"a b.ts", "100%.ts", "a%20b.ts", "第1集.ts", "第2集: 山，水.ts", "Film: 1.ts"}) {
    std::filesystem::copy(film, mFolder / name);
    urls.emplace_back(name);
  }
  for (const std::string& url : urls)
    EXPECT_EQ(TestInput(write("l.m3u8", ListOf({url}))).Read().size(), 25u) << url;
}

TEST_F(Hls, AListOnDiskCanSendNoFileToAServer) {
  using namespace std::string_literals;
  const std::string head = write("head", ListOf({}, "#EXTINF:1,\n" + mServer.url("/"), ""));
  const std::string end = write("end", "\n#EXT-X-ENDLIST\n");
  const std::string joined = "concat:" + head + "|" + write("secret", "SECRET") + "|" + end;
  for (const std::string& url :
       {joined, "crypto:" + joined, "crypto+" + joined, "subfile,,start,0,end,0,,:" + head,
        "subfile,/start/0/end/0//:" + head}) {
    const std::string master = "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\n" + url + "\n";
    for (const std::string& text : {master, "MV\x22\0\1"s + std::string(29, 'x') + master,
                                    "#PLSEXTM3U\n#EXTINF:1\n" + url + "\n"}) {
      EXPECT_LT(TestInput(write("film.mp4", text)).result, 0) << text;
    }
  }
  EXPECT_TRUE(mServer.requests().empty());
}

TEST_F(Hls, AListOnDiskDoesNotWaitForANamedPipe) {
  make("-c copy -t 1 s.ts");
  ASSERT_EQ(mkfifo((mFolder / "pipe.ts").c_str(), 0600), 0);
  EXPECT_EQ(TestInput(write("l.m3u8", ListOf({"pipe.ts", "s.ts"}))).Read().size(), 25u);
}

TEST_F(Hls, DoesNotAskForASegmentThatTheServerHasLost) {
  make(kCut + "l.m3u8");
  const std::string rest = "#EXT-X-GAP\n#EXTINF:1,\nl1.ts\n#EXTINF:1,\nl2.ts\n#EXT-X-ENDLIST\n";
  EXPECT_EQ(TestInput(serve("/gap.m3u8", {.body = ListOf({"l0.ts"}, "", rest)})).Read().size(),
            50u);
  for (const auto& request : mServer.requests()) EXPECT_NE(request.target, "/l1.ts");
}

TEST_F(Hls, GivesWayToAStopWhileTheServerIsSilent) {
  serve("/s.ts", {.delay = std::chrono::minutes(1)});
  std::atomic<bool> stop{false};
  const std::string url = serve("/l.m3u8", {.body = ListOf({"s.ts"})});
  const std::jthread viewer([&] {
    EXPECT_TRUE(support::waitUntil([&] { return mServer.requests().size() >= 2; }));
    stop = true;
  });
  EXPECT_EQ(TestInput(url, 0, &stop).result, AVERROR_EXIT);
}

TEST_F(Hls, AsksForALiveListWithoutDurationsNowAndThen) {
  make("-c copy -t 1 s.ts");
  std::atomic<bool> stop{false};
  std::atomic<int> asked = 0;
  mServer.serve("/l.m3u8", [&](const support::HttpRequest&) {
    ++asked;
    return support::HttpReply{.body = "#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:0\n#EXTINF:\ns.ts\n"};
  });
  const std::jthread viewer([&] { TestInput(mServer.url("/l.m3u8"), 0, &stop).Read(); });
  EXPECT_TRUE(support::waitUntil([&] { return asked > 0; }));
  const int64_t began = SteadyMs();
  EXPECT_TRUE(support::waitUntil([&] { return asked > 3; }));
  EXPECT_GT(SteadyMs() - began, 1400);
  stop = true;
}

TEST(HlsPlaylist, RefusesAddressesThatAddUpToGigabytes) {
  using namespace streams::hls;
  const std::string base = "http://h/" + std::string(4000, 'b') + "/l";
  std::string text = "#EXTM3U\n#EXT-X-KEY:METHOD=AES-128,URI=\"" + std::string(4000, 'k') + "\"\n";
  while (text.size() < 300000) text += "#EXTINF:1\na\n";
  ParsedPlaylist parsed;
  EXPECT_EQ(parse_playlist(text, base, &parsed), AVERROR_INVALIDDATA);
}

TEST(HlsPlaylist, NumbersSlices) {
  using namespace streams::hls;
  ParsedPlaylist parsed;
  ASSERT_EQ(parse_playlist("#EXTM3U\r\n#EXT-X-MEDIA-SEQUENCE:100\r\n#EXTINF:10,\r\na",
                           "http://h/l?a&currentQuality=hd3", &parsed),
            0);
  EXPECT_EQ(parsed.media.segments.at(0).slice_id, 99);
  EXPECT_EQ(parsed.media.cur_quality, 3);
  EXPECT_EQ(default_reload_interval(parsed.media, 60000000, 30000000), 30000000);
  EXPECT_EQ(default_reload_interval(parsed.media, 60000000, 55000000), 10000000);
}
}  // namespace
