// Whole downloads from the main service, and what may happen on their way.

#include <sstream>

#include "daemon/source/download_rig.h"
#include "daemon/source/source_mv_resource.h"
#include "tests/support/full_disk.h"

namespace mxget {
namespace {

using namespace rig;
using namespace std::string_literals;
using namespace testing;
using support::HttpReply;

const std::string kBytes = noise(300'000);
const HttpReply kWhole{.body = kBytes};
const HttpReply kCut{.body = kBytes, .cutAfter = 100'000};
const HttpReply kSlow{.body = kBytes, .bytesPerSecond = 50'000};
const std::string kUrl = "mvseg://id_clip.html?st=mp4&sn=clip&tf=parts";
const std::string kFilm = "VideoCache/clip.qvx";

// Its video is one segment, which is only copied: any bytes will do.
struct ClipDaemon : Daemon<source_mv_resource> {
  explicit ClipDaemon(std::vector<HttpReply> media = {kWhole}) {
    announce(kBytes.size());
    server.serve("/where",
                 HttpReply{.headers = {"Location: " + server.url("/media")}, .status = 302});
    serve_in_turn("/media", std::move(media));
  }

  std::string play_info(size_t size) const {
    return replaced(R"({"data":{"video":{"title":".a/b","seconds":9},"stream":[{
        "stream_type":"mp4hd","size":SIZE,"segs":[{"fileid":"seg","size":SIZE,
        "total_milliseconds_video":9000,"cdn_url":")" +
                        server.url("/where") + R"("}]}]}})",
                    "SIZE", std::to_string(size));
  }
  void announce(size_t size) {
    server.serve("/ups/get.json", HttpReply{.body = play_info(size), .chunked = true});
  }
  task_ptr add_and_receive_some(const std::string& url = kUrl) {
    const task_ptr task = add(url);
    EXPECT_TRUE(tick_until(task, [&] { return task->get_source()->get_download_offset() > 0; }));
    return task;
  }
  task_ptr add_and_reach_merge() {
    const task_ptr task = add(kUrl);
    EXPECT_TRUE(tick_until(task, [&] { return task->status() == DL_MEDIA_MERGING; }));
    return task;
  }
  // As if killed when it wrote the first line with this text; the segments are gone, though.
  void load_until_killed_at(const std::string& text, const std::string& url = kUrl) {
    log.onLine = [&](const std::string& line) {
      if (line.find(text) == line.npos || fs::exists("asKilled")) return;
      fs::copy("VideoCache", "asKilled");
    };
    expect_success(add(url));
    log.onLine = nullptr;
    fs::remove_all("VideoCache");
    fs::rename("asKilled", "VideoCache");
  }
  void expect_success(const task_ptr& task, const std::string& path = kFilm) {
    EXPECT_EQ(finish(task), DL_SUCCEEDED);
    EXPECT_TRUE(film(path) == kBytes);
    EXPECT_THAT(files_in("parts"), IsEmpty());
  }
};

TEST(MainSource, DownloadsAndMergesAFilmOfTheLocalService) {
  for (const auto& [container, atOnce] : {std::pair("mp4", 1), {"flv", 2}}) {
    Daemon<source_mv_resource> daemon;
    const fs::path original = daemon.serve_film({.container = container});
    daemon.settings().maxConcurrentSegments = atOnce;
    const task_ptr task = daemon.add("mvseg://film?st=hd3&sn=..%2Fmy+film_id_7");
    // One tick opens; the segments follow each other without further ones.
    daemon.tick(task);
    ASSERT_TRUE(support::waitUntil([&] { return task->get_source()->state() == source::FETCHED; }));
    EXPECT_EQ(task->get_source()->get_segments_n(), 3);
    EXPECT_EQ(task->get_source()->get_download_offset(), task->get_source()->get_total_bytes());

    ASSERT_EQ(daemon.finish(task), DL_SUCCEEDED);
    const std::string stored = "VideoCache/_.._my film_id_7.qvx";
    EXPECT_EQ(task->get_source()->store_name(), stored);
    EXPECT_THAT(daemon.log.with(stored + ".tmp.enc"), SizeIs(1)) << "listed while it is merged";
    EXPECT_EQ(daemon.pictures(daemon.film(stored)), daemon.pictures(*ReadWholeFile(original)));
  }
}

TEST(MainSource, BadAnswersToARangeNeverGiveAWrongFile) {
  const std::string junk(kBytes.size(), '\1');
  const std::string page = "<html>" + std::string(5000, ' ') + "Please sign in</html>";
  const HttpReply early{.body = kBytes, .cutAfter = 1000};
  const std::string kMost = "bytes=1000-";
  const std::string kAll = "bytes=0-", kRest = "bytes=100000-";
  const struct {
    const char* what;
    std::vector<HttpReply> media;
    std::vector<std::string> ranges;
  } cases[] = {
      {"cut", {kCut, kWhole}, {kAll, kRest}},
      {"200 to a range", {kCut, {.body = kBytes, .ignoreRange = true}}, {kAll, kRest}},
      {"chunked, small letters",
       {kCut, {.body = kBytes, .chunked = true, .lowerCaseHeaders = true}},
       {kAll, kRest}},
      {"another start",
       {kCut, {.body = junk, .contentRange = "bytes 5-200004/300000"}, kWhole},
       {kAll, kRest, kRest}},
      {"206 without a range",
       {kCut, {.body = junk, .status = 206, .ignoreRange = true}, kWhole},
       {kAll, kRest, kRest}},
      {"a total below what is stored",
       {kCut, {.body = noise(5), .ignoreRange = true}, kWhole},
       {kAll, kRest, kRest}},
      {"a larger file before",
       {{.body = junk + junk, .cutAfter = 100'000}, kWhole},
       {kAll, kRest, kAll}},
      {"a larger file before, and 200 to a range",
       {{.body = junk + junk, .cutAfter = 100'000}, {.body = kBytes, .ignoreRange = true}},
       {kAll, kRest, kAll}},
      {"a larger file before, and a smaller one in the end",
       {{.body = junk + junk, .cutAfter = 400'000}, {.body = junk + junk + junk}, kWhole},
       {kAll, "bytes=400000-", kAll}},
      {"a total beyond reason",
       {{.body = junk, .contentRange = "bytes 0-299999/9223372036854775807"}, kWhole},
       {kAll, kAll}},
      {"a packed body",
       {{.body = junk, .headers = {"Content-Encoding: gzip"}, .ignoreRange = true}, kWhole},
       {kAll, kAll}},
      {"an error page", {{.body = junk, .status = 503}, kWhole}, {kAll, kAll}},
      {"a page as success", {{.body = page, .ignoreRange = true}, kWhole}, {kAll, kAll}},
      {"a page without a length",
       {{.body = page, .ignoreRange = true, .chunked = true}, kWhole},
       {kAll, kAll}},
      {"a few words, slowly",
       {{.body = R"({"error":"太忙"})", .bytesPerSecond = 100}, kWhole},
       {kAll, kAll}},
      {"a page after some bytes",
       {early, {.body = page, .ignoreRange = true}, kWhole},
       {kAll, kMost, kMost}},
      {"a range of a page", {early, {.body = page}, kWhole}, {kAll, kMost, kMost}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    ClipDaemon daemon(c.media);
    daemon.expect_success(daemon.add(kUrl));
    EXPECT_EQ(daemon.ranges(), c.ranges);
    EXPECT_THAT(daemon.host.reports.with("error_type=0302&error_code=0206"),
                SizeIs(c.media.front().cutAfter ? 1 : 0));
  }
}

TEST(MainSource, AServerThatNeverAnswersUsablyFailsTheTaskUntilItIsStartedAgain) {
  const struct {
    const char* what;
    const char* path;
    HttpReply always;
  } cases[] = {
      {"no JSON", "/ups/get.json", {.body = "<html>"}},
      {"an empty answer", "/ups/get.json", {}},
      {"no address", "/where", {.status = 404}},
      {"a dead address", "/where", {.headers = {"Location: http://127.0.0.1:1/"}, .status = 302}},
      {"another start", "/media", {.body = kBytes, .contentRange = "bytes 5-200004/300000"}},
      {"a page", "/media", {.body = "<html>Please sign in</html>"}},
      {"refusals, also by new addresses", "/media", {.status = 403}},
      {"the same bytes", "/media", {.body = kBytes, .cutAfter = 100'000, .ignoreRange = true}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    ClipDaemon daemon;
    daemon.server.serve(c.path, c.always);
    const task_ptr task = daemon.add(kUrl);
    ASSERT_EQ(daemon.finish(task), DL_DOWNLOAD_FAILED);
    EXPECT_THAT(daemon.log.with(R"({"err")"), ElementsAre(HasSubstr(R"("eclo":2003)")));
    EXPECT_THAT(daemon.host.reports.with("error_type=0001"), SizeIs(c.what == "a dead address"s));

    daemon.announce(kBytes.size());
    daemon.server.serve("/where", kWhole);
    task->start();
    daemon.expect_success(task);
  }
}

TEST(MainSource, AServerThatMostlyFailsIsAskedForAsLongAsItBringsNewBytes) {
  std::vector<HttpReply> media;
  for (int round = 0; round < 3; ++round) {
    media.insert(media.end(), retry_limit::kTicks - 2, {.status = 500});
    media.push_back({.body = kBytes, .cutAfter = 1000});
  }
  media.push_back(kWhole);
  ClipDaemon daemon(media);
  const task_ptr task = daemon.add(kUrl);
  daemon.settled_ticks(task, static_cast<int>(media.size()));
  daemon.expect_success(task);
}

TEST(MainSource, AnOutageUsesUpNoneOfTheTimeForUselessAnswers) {
  std::vector<HttpReply> media(retry_limit::kAttempts, {.status = 500});
  media.insert(media.end(), 8, {.status = 503});
  media.insert(media.end(), {{.status = 500}, kWhole});
  ClipDaemon daemon(media);
  const task_ptr task = daemon.add(kUrl);
  daemon.settled_ticks(task, 2 * retry_limit::kTicks);
  daemon.expect_success(task);
}

TEST(MainSource, ADownloadThatHasBegunOutlastsALossOfTheNetworkOrOfItsServer) {
  const std::pair<HttpReply, std::string> losses[] = {
      {{.headers = {"Location: http://127.0.0.1:1/"}, .status = 302}, R"("refused":1)"},
      {{.cutHeadAfter = 0}, R"("bconnect":2005)"},
      {{.body = kBytes, .cutAfter = 0}, R"("bconnect":2005)"},
      {{.status = 502}, R"("status":502)"},
      {{.body = "<html>", .status = 504}, R"("status":504)"}};
  for (const auto& [loss, told] : losses) {
    ClipDaemon daemon({kCut});
    const task_ptr task = daemon.add_and_receive_some();
    daemon.server.serve("/where", loss);
    daemon.settled_ticks(task, 2 * retry_limit::kTicks);
    EXPECT_THAT(daemon.log.with(R"({"connect")"), Contains(HasSubstr(told)));
    daemon.server.serve("/where", kWhole);
    daemon.expect_success(task);
  }
}

TEST(MainSource, ANewListLosesNothingOfWhatHasCome) {
  // Of several pieces, as the file's head doesn't count each. Two refusals lead to the new list.
  const HttpReply pieces{.body = kBytes, .bytesPerSecond = 500'000, .cutAfter = 100'000};
  ClipDaemon daemon({pieces, {.status = 403}, {.status = 403}, kWhole});
  daemon.expect_success(daemon.add(kUrl));
  const std::string rest = "bytes=100000-";
  EXPECT_THAT(daemon.ranges(), ElementsAre("bytes=0-", rest, rest, rest));
}

TEST(MainSource, ABrokenTransferLeavesAMarkOfAllThatHasCome) {
  const HttpReply pieces{.body = kBytes, .bytesPerSecond = 500'000, .cutAfter = 100'000};
  ClipDaemon daemon({pieces, {.status = 503}});
  const task_ptr task = daemon.add(kUrl);
  ASSERT_TRUE(daemon.tick_until(task, [&] { return daemon.ranges().size() > 1; }));
  EXPECT_THAT(ReadWholeFile("parts/seg").value(), HasSubstr("i100000ei100000e"));
}

TEST(MainSource, AFilmThatIsReplacedWhileItLoadsIsFetchedAnewAndLeavesNothingBehind) {
  ClipDaemon daemon({kCut, kWhole});
  const task_ptr task = daemon.add_and_receive_some();
  daemon.server.serve("/where", HttpReply{.status = 404});
  const std::string info = replaced(daemon.play_info(kBytes.size()), "/where", "/new");
  daemon.server.serve("/ups/get.json", HttpReply{.body = replaced(info, "\"seg\"", "\"new\"")});
  daemon.server.serve("/new", kWhole);
  daemon.settled_ticks(task, 4);
  daemon.expect_success(task);
}

TEST(MainSource, AReplacedSegmentLeadsToANewListByWhichFinishedOnesAreFetchedAnewToo) {
  ClipDaemon daemon({{.body = noise(400'000), .cutAfter = 100'000}, kWhole});
  const auto announce = [&](size_t size) {
    const std::string first =
        R"("segs":[{"fileid":"first","total_milliseconds_video":9000,"size":)" +
        std::to_string(size) + R"(,"cdn_url":")" + daemon.server.url("/first") + "\"},";
    const std::string info = replaced(daemon.play_info(size), "\"segs\":[", first);
    daemon.server.serve("/ups/get.json", HttpReply{.body = info});
    daemon.server.serve("/first", HttpReply{.body = noise(size)});
  };
  announce(400'000);
  const task_ptr task = daemon.add(kUrl);
  ASSERT_TRUE(
      daemon.tick_until(task, [&] { return task->get_source()->get_download_offset() > 400'000; }));
  announce(300'000);
  EXPECT_EQ(daemon.finish(task), DL_MEDIA_MERGE_FAILED) << "noise is no film";
  EXPECT_EQ(fs::file_size("parts/first"), kSwapHeadSize + 300'000);
}

TEST(MainSource, ADeleteTakesTheOldPartsOfAFilmWhoseNewListIsOfNoUse) {
  ClipDaemon daemon({kCut, {.status = 404}});
  task_ptr task = daemon.add_and_receive_some();
  const std::string info = replaced(daemon.play_info(kBytes.size()), "\"seg\"", "\"../new\"");
  daemon.server.serve("/ups/get.json", HttpReply{.body = info});
  EXPECT_EQ(daemon.finish(task), DL_DOWNLOAD_FAILED);
  daemon.remove(task);
  daemon.on_main([] {});
  EXPECT_THAT(daemon.files_in("parts"), IsEmpty());
}

TEST(MainSource, AnAddressThatHasExpiredDuringAPauseIsReplacedAlsoAfterEarlierRefusals) {
  ClipDaemon daemon({kCut, {.status = 403}});
  const task_ptr task = daemon.add_and_receive_some();
  daemon.settled_ticks(task, retry_limit::kTicks - 4);
  task->pause();
  const std::string info = replaced(daemon.play_info(kBytes.size()), "/where", "/new");
  daemon.server.serve("/ups/get.json", HttpReply{.body = info});
  daemon.server.serve("/new", kWhole);
  task->start();
  daemon.expect_success(task);
}

TEST(MainSource, EachSecondRefusalLeadsToANewList) {
  for (const size_t refusals : {1, 2, 4}) {
    std::vector<HttpReply> media(refusals, {.status = 403});
    media.insert(media.begin(), kCut);
    media.push_back(kWhole);
    ClipDaemon daemon(media);
    const task_ptr task = daemon.add(kUrl);
    daemon.settled_ticks(task, retry_limit::kTicks / 2);
    daemon.expect_success(task);
    EXPECT_THAT(daemon.targets("/ups"), SizeIs(1 + refusals / 2));
  }
}

TEST(MainSource, TextWithinTheMediaIsNotTakenForAPage) {
  std::string media = kBytes;
  media.replace(0, 3, "FLV").replace(100'000, 5000, 5000, 'x');
  ClipDaemon daemon({{.body = media, .cutAfter = 100'000}, {.body = media}});
  EXPECT_EQ(daemon.finish(daemon.add(kUrl)), DL_SUCCEEDED);
  EXPECT_TRUE(daemon.film(kFilm) == media);
}

TEST(MainSource, TheMediaServerCorrectsTheSegmentsSize) {
  for (const size_t announced : {1000, 400'000}) {
    ClipDaemon daemon;
    daemon.announce(announced);
    daemon.expect_success(daemon.add(kUrl));
  }
}

TEST(MainSource, FindsTheSegmentBehindEachKindOfFlashPathAnswer) {
  const struct {
    const char* what;
    HttpReply first;
    size_t flashPathRequests;
    size_t unreachable = 0;
  } cases[] = {
      {"JSON in chunks",
       {.body = R"([{"server":"MEDIA"}])", .bytesPerSecond = 400, .chunked = true},
       1},
      {"the media itself, without end",
       {.body = noise(3'000'000), .bytesPerSecond = 700'000, .cutAfter = 2'900'000},
       2},
      {"no JSON", {.body = "?"}, 2},
      {"an address on the same host", {.headers = {"Location: /media"}, .status = 302}, 1},
      {"an address that has moved", {.headers = {"Location: /moved"}, .status = 301}, 1},
      {"an error", {.status = 500}, 3},
      {"a server that refuses",
       {.headers = {"Location: http://127.0.0.1:1/"}, .status = 302},
       3,
       1},
      {"a useless address", {.headers = {"Location: ftp:"}, .status = 302}, 3},
  };
  for (auto c : cases) {
    SCOPED_TRACE(c.what);
    ClipDaemon daemon;
    c.first.body = replaced(c.first.body, "MEDIA", daemon.server.url("/media"));
    daemon.serve_in_turn("/where", {c.first, kWhole});
    daemon.server.serve("/moved", HttpReply{.headers = {"Location: /media"}, .status = 308});
    daemon.expect_success(daemon.add(kUrl));
    EXPECT_THAT(daemon.targets("/where"), SizeIs(c.flashPathRequests));
    EXPECT_THAT(daemon.host.reports.with("error_type=0301"), SizeIs(c.unreachable));
  }
}

TEST(MainSource, ResumesOnlyAFileWhoseHeadIsSound) {
  const struct {
    const char* head;
    size_t held;
    size_t from;
    bool continues = true;
  } cases[] = {
      {"i0ei300000ei300000ei1000ei1000e3:mp4", 1500, 1000},
      {"i0ei300000ei300000ei300000ei300000e3:mp4", 300'000, 300'000},
      {"i0ei300000ei300000ei1000ei1000e3:mp4", 1500, 0, false},
      {"i0ei300000ei300000ei1000ei1000e3:mp4", 999, 0},
      {"i0ei299999ei299999ei290000ei290000e3:mp4", 290'000, 0},
      {"i0ei300000ei5ei1000ei1000e3:mp4", 1500, 0},
      {"i0ei300000ei300000ei290000ei1000e3:mp4", 1500, 0},
      {"i0ei300000ei300000ei290000e3:mp4", 1500, 0},
      {"de", 1500, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.head);
    ClipDaemon daemon;
    daemon.settings().continueDownloads = c.continues;
    std::string file = c.head;
    file.resize(kSwapHeadSize);
    file += kBytes.substr(0, c.from) + std::string(c.held - c.from, 'x');
    fs::create_directory("parts");
    ASSERT_TRUE(WriteWholeFile("parts/seg", file));

    daemon.expect_success(daemon.add(kUrl));
    std::vector<std::string> expected;
    if (c.from < kBytes.size()) expected.push_back("bytes=" + std::to_string(c.from) + "-");
    EXPECT_EQ(daemon.ranges(), expected);
  }
}

TEST(MainSource, ALaterRunGoesOnFromTheHeadThatThisOneWrote) {
  ClipDaemon daemon({kSlow, kWhole});
  daemon.add_and_receive_some();
  ASSERT_TRUE(daemon.sources_are_gone());
  const std::string head = ReadWholeFile("parts/seg")->c_str();
  ASSERT_THAT(head, MatchesRegex("i0ei300000ei300000e(i[1-9][0-9]*e){2}3:mp4"));
  const std::string count = head.substr(20, head.find('e', 20) - 20);

  daemon.expect_success(daemon.add(kUrl));
  EXPECT_THAT(daemon.ranges(), ElementsAre("bytes=0-", "bytes=" + count + "-"));
}

TEST(MainSource, AFullDiskFailsTheTaskUntilThereIsRoom) {
  ClipDaemon daemon;
  const task_ptr task = daemon.add(kUrl);
  const dl_status outcome = support::onFullDisk(280'000, [&] { return daemon.finish(task); });
  EXPECT_EQ(outcome, DL_DOWNLOAD_FAILED);

  task->start();
  daemon.expect_success(task);
}

TEST(MainSource, APauseEndsTheTransferAndKeepsItsBytes) {
  ClipDaemon daemon({kSlow, kWhole});
  const task_ptr task = daemon.add_and_receive_some();
  task->pause();
  daemon.tick(task);
  const int64_t kept = task->get_source()->get_download_offset();
  task->start();
  daemon.expect_success(task);
  EXPECT_THAT(daemon.ranges(), ElementsAre("bytes=0-", "bytes=" + std::to_string(kept) + "-"));
}

TEST(MainSource, AnAnswerThatComesAfterAPauseOrADeleteStartsNothing) {
  for (const bool deleted : {false, true}) {
    ClipDaemon daemon;
    Gate answering;
    daemon.server.serve("/ups/get.json", [&, wait = answering.waiter()](const auto&) {
      wait();
      return HttpReply{.body = daemon.play_info(kBytes.size())};
    });
    task_ptr task = daemon.add(kUrl);
    ASSERT_TRUE(daemon.tick_until(task, [&] { return !daemon.targets("/ups").empty(); }));
    deleted ? daemon.remove(task) : void(task->pause());
    answering.open();

    if (deleted) {
      ASSERT_TRUE(daemon.sources_are_gone());
      EXPECT_FALSE(fs::exists("parts"));
    } else {
      ASSERT_TRUE(
          support::waitUntil([&] { return task->get_source()->state() == source::OPENED; }));
      ASSERT_TRUE(support::waitUntil([&] { return task->get_source().use_count() == 1; }));
    }
    EXPECT_THAT(daemon.log.with("download_i"), IsEmpty());
  }
}

TEST(MainSource, ADeleteLeavesNoFilesAndTheVideoCanBeAddedAgain) {
  for (const bool merging : {false, true}) {
    ClipDaemon daemon({merging ? kWhole : kSlow, kWhole});
    Gate merges;
    daemon.hold_merges(merges);
    task_ptr task = merging ? daemon.add_and_reach_merge() : daemon.add_and_receive_some();
    daemon.remove(task);
    EXPECT_THAT(daemon.files_in("parts"), IsEmpty());

    task = daemon.add_and_reach_merge();
    merges.open();
    daemon.expect_success(task);
    EXPECT_THAT(daemon.files_in("VideoCache"), ElementsAre("clip.qvx"));
  }
}

TEST(MainSource, AMergeThatIsPausedAndStartedAgainEndsOnce) {
  ClipDaemon daemon;
  Gate merges;
  daemon.hold_merges(merges);
  const task_ptr task = daemon.add_and_reach_merge();
  task->pause();
  task->start();
  ASSERT_TRUE(daemon.tick_until(task, [&] { return task->status() == DL_MEDIA_MERGING; }));
  merges.open();
  daemon.expect_success(task);
  EXPECT_EQ(task->get_source()->store_name(), kFilm);
  EXPECT_THAT(daemon.log.with("DL_MEDIA_MERGED"), SizeIs(1));
  EXPECT_THAT(daemon.log.with("FAILED"), IsEmpty());
}

TEST(MainSource, PausesAtAnyMomentChangeNothingInTheFilm) {
  Daemon<source_mv_resource> daemon;
  daemon.serve_film({});
  ASSERT_EQ(daemon.finish(daemon.add("mvseg://film?sn=calm")), DL_SUCCEEDED);
  ASSERT_TRUE(daemon.sources_are_gone());

  const task_ptr task = daemon.add("mvseg://film?sn=shaken");
  for (int round = 0; round < 300 && task->pause() == 0; ++round) {
    task->start();
    daemon.tick(task);
    std::this_thread::sleep_for(std::chrono::microseconds(20 * round));
  }
  EXPECT_EQ(daemon.finish(task), DL_SUCCEEDED);
  EXPECT_EQ(daemon.pictures(daemon.film("VideoCache/shaken.qvx")),
            daemon.pictures(daemon.film("VideoCache/calm.qvx")));
  EXPECT_THAT(daemon.files_in("VideoCache"), SizeIs(2));
}

TEST(MainSource, AFailedMergeKeepsTheSegmentsForTheNextStart) {
  ClipDaemon daemon;
  ASSERT_TRUE(WriteWholeFile("VideoCache", "in the way"));
  const task_ptr task = daemon.add("mvseg://clip?tf=parts");
  EXPECT_EQ(daemon.finish(task), DL_MEDIA_MERGE_FAILED);

  fs::remove("VideoCache");
  task->start();
  daemon.expect_success(task, "VideoCache/_.a_b.qvx");  // without a name, the title
  EXPECT_THAT(daemon.ranges(), SizeIs(1));
}

TEST(MainSource, MergedMediaThatCouldNotBeStoredWaitsForAStartOrGoesWithADelete) {
  for (const bool deleted : {false, true}) {
    ClipDaemon daemon;
    fs::create_directories(kFilm);
    task_ptr task = daemon.add(kUrl + "&ovwf=1");
    EXPECT_EQ(daemon.finish(task), DL_MEDIA_MERGE_FAILED);
    fs::remove(kFilm);
    EXPECT_THAT(daemon.files_in("VideoCache"), ElementsAre("clip.qvx.tmp"));
    if (deleted) {
      daemon.remove(task);
    } else {
      task->start();
      daemon.expect_success(task);
    }
    EXPECT_THAT(daemon.files_in("VideoCache"), SizeIs(deleted ? 0 : 1));
  }
}

TEST(MainSource, MergedMediaThatWaitsIsNotLostToAFilmOfTheSameName) {
  ClipDaemon daemon;
  fs::create_directories(kFilm);
  const task_ptr waiting = daemon.add(kUrl + "&ovwf=1");
  EXPECT_EQ(daemon.finish(waiting), DL_MEDIA_MERGE_FAILED);
  fs::remove(kFilm);
  EXPECT_EQ(daemon.finish(daemon.add(kUrl + "&tf=./others/")), DL_SUCCEEDED);

  waiting->start();
  EXPECT_EQ(daemon.finish(waiting), DL_SUCCEEDED);
  EXPECT_THAT(daemon.files_in("VideoCache"), SizeIs(2));
}

TEST(MainSource, AFilmWhoseTaskWasKilledBeforeItsEndIsMadeAgainInItsPlace) {
  ClipDaemon daemon;
  fs::create_directories("VideoCache");
  for (const char* ending : {"", ".tmp"}) ASSERT_TRUE(WriteWholeFile(kFilm + ending, "earlier"));
  daemon.expect_success(daemon.add(kUrl));
  EXPECT_THAT(daemon.files_in("VideoCache"), SizeIs(1));
}

TEST(MainSource, AKillBeforeAFilmIsReportedLeavesOneCopyAndNothingToFetch) {
  ClipDaemon daemon;
  daemon.load_until_killed_at("DL_MEDIA_MERGED");
  daemon.expect_success(daemon.add(kUrl));
  EXPECT_THAT(daemon.files_in("VideoCache"), ElementsAre("clip.qvx"));
  EXPECT_THAT(daemon.ranges(), SizeIs(1));
}

TEST(MainSource, AFilmThatNobodyHeardOfIsKnownToTheNextTaskOrGoesWithIt) {
  for (const bool deleted : {false, true}) {
    ClipDaemon daemon;
    daemon.host.heard = false;
    daemon.expect_success(daemon.add(kUrl));
    daemon.host.heard = true;

    task_ptr next = daemon.add(kUrl);
    deleted ? daemon.remove(next) : daemon.expect_success(next);
    daemon.on_main([] {});
    EXPECT_THAT(daemon.files_in("VideoCache"), SizeIs(deleted ? 0 : 1));
    EXPECT_THAT(daemon.ranges(), SizeIs(1));
  }
}

TEST(MainSource, ADeleteAfterAKillTakesNoFilmButTheTasksOwn) {
  for (const bool overwrites : {false, true}) {
    ClipDaemon daemon;
    const std::string url = kUrl + (overwrites ? "&ovwf=1" : "");
    fs::create_directories("VideoCache");
    EXPECT_TRUE(!overwrites || WriteWholeFile(kFilm, "earlier"));
    daemon.load_until_killed_at(".tmp.enc", url);
    const std::string another = "mvseg://other?sn=clip&tf=parts";
    EXPECT_TRUE(overwrites || daemon.finish(daemon.add(another)) == DL_SUCCEEDED);

    task_ptr task = daemon.add(url);
    daemon.remove(task);
    daemon.on_main([] {});
    EXPECT_THAT(daemon.files_in("VideoCache"), SizeIs(1));
  }
}

TEST(MainSource, ASecondTaskForTheSameSegmentsIsRefusedAndLeavesThemAlone) {
  ClipDaemon daemon({kSlow, kWhole});
  const task_ptr first = daemon.add_and_receive_some();
  first->pause();
  task_ptr second = daemon.add("mvseg://clip?sn=other&tf=./parts/");
  EXPECT_EQ(daemon.finish(second), DL_DOWNLOAD_FAILED);
  daemon.remove(second);

  first->start();
  daemon.expect_success(first);
}

TEST(MainSource, AReaderGetsTheBytesAsTheyArrive) {
  ClipDaemon daemon(
      {{.body = kBytes, .bytesPerSecond = 1'000'000, .cutAfter = 299'999}, {.status = 503}});
  const task_ptr task = daemon.add(kUrl + "&pwd=secret");
  source& video = *task->get_source();
  std::string bytes(kBytes.size(), '\0');
  int got = 0;
  EXPECT_EQ(video.read(bytes.data(), 1, got), kNotNow);
  const auto opening = std::make_shared<source_async_open_ctx>();
  opening->resourceName = kUrl;
  EXPECT_EQ(video.open(opening, 1), kTimedOut);

  daemon.tick(task);
  ASSERT_EQ(video.open(opening, 0), 0);
  for (int have = 0; have < 299'999; have += got) {
    ASSERT_GT(video.read(&bytes[have], 70'000, got), 0);
  }
  EXPECT_TRUE(bytes.compare(0, 299'999, kBytes, 0, 299'999) == 0);
  EXPECT_FALSE(video.end_of_segment());
  EXPECT_FALSE(video.can_read_non_block(0, 1));
  video.set_segment_nth(0);
  EXPECT_TRUE(video.can_read_non_block(0, 1));

  std::ostringstream out;
  for (std::vector<std::string> words : {std::vector{"ca"s, "0"s}, {"ca"s, "1"s}, {"ca"s}}) {
    video.dump(words, out);
  }
  EXPECT_THAT(out.str(), AllOf(HasSubstr("0-299998/2 299999-299999/0 \n\tOut of range\nAvailable"),
                               HasSubstr("\t\tno 0 t 0-8 fs 300000\n\ttitle .a/b\n\tpreload 0 0\n"),
                               Not(HasSubstr("secret"))));
  EXPECT_EQ(video.close(std::make_shared<source_async_close_ctx>(), true), 0);
  EXPECT_EQ(video.state(), source::IDLE);
}

}  // namespace
}  // namespace mxget
