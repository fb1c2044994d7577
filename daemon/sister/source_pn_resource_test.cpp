#include "daemon/sister/source_pn_resource.h"

#include <sstream>

#include "daemon/source/download_rig.h"
#include "daemon/source/retry_limit.h"

namespace mxget {
namespace {

using namespace rig;
using namespace std::string_literals;
using namespace testing;
using support::HttpReply;

const std::string kBytes = noise(300'000);
const HttpReply kWhole{.body = kBytes};
const std::string kUrl = "pnseg://abc?st=mp4&sn=My%20Clip&tf=parts";

std::string segment(const std::string& number, const std::string& xid, int milliseconds = 9000) {
  return R"({"k":"key","size":300000,"no":)" + number + R"(,"xid":")" + xid + R"(","seconds":)" +
         std::to_string(milliseconds) + "}";
}

// Its video is one segment, which is only copied: any bytes will do.
struct SisterDaemon : Daemon<source_pn_resource> {
  explicit SisterDaemon(const std::string& segments = segment("0", "seg")) {
    list(R"({"3":[)" + segments + "]}");
    server.serve("/f", address("/media.flv"));
    server.serve("/media.flv", kWhole);
  }

  void list(const std::string& json) {
    server.serve("/item/segments.json",
                 HttpReply{.body = json, .bytesPerSecond = 1000, .chunked = true});
  }
  HttpReply address(const std::string& path) const {
    return {.body = "<f>" + server.url(path) + "?a=1&amp;b</f>", .chunked = true};
  }
  HttpReply redirection(const std::string& path) const {
    return {.headers = {"Location: " + server.url(path)}, .status = 302};
  }
  void expect_success() {
    EXPECT_EQ(finish(add(kUrl)), DL_SUCCEEDED);
    EXPECT_TRUE(film("VideoCache/My Clip.qvx") == kBytes);
    EXPECT_THAT(files_in("parts"), IsEmpty());
  }
};

TEST(SisterSource, DownloadsAndMergesAFilmOfTheLocalService) {
  for (const char* container : {"mp4", "flv"}) {
    Daemon<source_pn_resource> daemon;
    const fs::path original = daemon.serve_film({.container = container});
    const task_ptr task = daemon.add("pnseg://film?sn=copy");
    ASSERT_EQ(daemon.finish(task), DL_SUCCEEDED);
    EXPECT_EQ(daemon.pictures(daemon.film("VideoCache/copy.qvx")),
              daemon.pictures(*ReadWholeFile(original)));
    EXPECT_TRUE(
        support::waitUntil([&] { return task->get_source()->get_seg_info().title == "film"; }));
  }
}

TEST(SisterSource, AsksForTheAddressAgainAfterEachFailedRange) {
  SisterDaemon daemon;
  daemon.serve_in_turn("/item/segments.json",
                       {{.status = 503}, {.body = R"({"3":[)" + segment("0", "seg") + "]}"}});
  daemon.serve_in_turn("/f", {{.body = "<f>"}, {.body = "<g/>"}, daemon.address("/media.flv")});
  daemon.serve_in_turn(
      "/media.flv", {{.body = kBytes, .cutAfter = 100'000},
                     {.body = std::string(300'000, '\1'), .contentRange = "bytes 0-199999/300000"},
                     {.body = kBytes, .ignoreRange = true}});
  daemon.expect_success();
  EXPECT_THAT(daemon.ranges(), ElementsAre("bytes=0-", "bytes=100000-", "bytes=100000-"));
  EXPECT_THAT(daemon.targets("/f"), AllOf(SizeIs(5), Each("/f?id=key&sid=91001&hd=3")));
  EXPECT_THAT(daemon.targets("/media"), Each("/media.flv?a=1&b&9201"));
  EXPECT_THAT(
      daemon.targets("/v3"),
      Contains("/v3/gw?method=item.info.get&appKey=4e2a6c1f0d93b7a5&format=json&itemCodes=abc"));
}

TEST(SisterSource, AnEndlessChainOfRedirectionsFailsTheRange) {
  SisterDaemon daemon;
  daemon.server.serve("/f", daemon.redirection("/f"));
  const task_ptr task = daemon.add(kUrl);
  daemon.settled_ticks(task, 1);
  EXPECT_THAT(daemon.targets("/f"), SizeIs(6));

  daemon.server.serve("/f", HttpReply{.headers = {"Location: moved"}, .status = 302});
  daemon.server.serve("/moved", daemon.address("/media.flv"));
  EXPECT_EQ(daemon.finish(task), DL_SUCCEEDED);
}

TEST(SisterSource, AnInterfaceThatNeverAnswersUsablyFailsTheTask) {
  for (const char* path : {"/item/segments.json", "/f", "/media.flv"}) {
    SCOPED_TRACE(path);
    SisterDaemon daemon;
    daemon.server.serve(path, HttpReply{.status = 404});
    EXPECT_EQ(daemon.finish(daemon.add(kUrl)), DL_DOWNLOAD_FAILED);
    EXPECT_THAT(daemon.log.with(R"({"err")"), ElementsAre(HasSubstr(R"("eclo":2003)")));
  }
}

TEST(SisterSource, ASegmentWithoutAnXidIsNamedOnceFromItsAddressAndResumed) {
  SisterDaemon daemon(segment("0", ""));
  std::string file = "i0ei300000ei300000ei1000ei1000e3:flv";
  file.resize(kSwapHeadSize);
  fs::create_directory("parts");
  ASSERT_TRUE(WriteWholeFile("parts/first.flv", file + kBytes.substr(0, 1000)));
  daemon.serve_in_turn(
      "/f", {daemon.address("/.."), daemon.address("/first.flv"), daemon.address("/media.flv")});
  daemon.server.serve("/first.flv", HttpReply{.body = kBytes, .cutAfter = 100'000});
  daemon.expect_success();
  EXPECT_THAT(daemon.ranges(), ElementsAre("bytes=1000-", "bytes=101000-"));
}

TEST(SisterSource, ATaskWaitsForTheNetworkHoweverLongItIsAway) {
  SisterDaemon daemon;
  const task_ptr task = [&] {
    const support::ScopedVariable away("MIRVO_SERVICE", "http://127.0.0.1:1");
    const task_ptr waiting = daemon.add(kUrl);
    daemon.settled_ticks(waiting, 2 * retry_limit::kTicks);
    return waiting;
  }();
  EXPECT_EQ(daemon.finish(task), DL_SUCCEEDED);
}

TEST(SisterSource, AListThatCanNeverBeDownloadedFailsTheTask) {
  for (const std::string& segments :
       {""s, segment("2000000000", "seg"), segment("0", "a") + "," + segment("2", "b"),
        segment("0", "a", 0) + "," + segment("1", "b"), segment("0", "a") + "," + segment("1", "a"),
        segment("0", "../../victim")}) {
    SCOPED_TRACE(segments);
    SisterDaemon daemon(segments);
    EXPECT_EQ(daemon.finish(daemon.add(kUrl)), DL_DOWNLOAD_FAILED);
    EXPECT_THAT(daemon.log.with(R"({"err")"), ElementsAre(HasSubstr(R"("eclo":2002)")));
    EXPECT_THAT(daemon.ranges(), IsEmpty());
  }
}

TEST(SisterSource, TakesTheNearestQuality) {
  const struct {
    const char* query;
    std::vector<const char*> offered;
    const char* chosen;
  } cases[] = {{"?st=hd2", {"2", "3", "99"}, "3"},
               {"?st=hd2", {"2", "8"}, "8"},
               {"?st=hd3", {"99", "5"}, "99"},
               {"", {"1", "2", "3"}, "2"}};
  for (const auto& c : cases) {
    std::string json;
    for (const char* quality : c.offered)
      json += ",\""s + quality + "\":[" + segment("0", "s") + "]";
    SisterDaemon daemon;
    daemon.list("{" + json.substr(1) + "}");
    const task_ptr task = daemon.add("pnseg://abc"s + c.query);
    ASSERT_EQ(daemon.finish(task), DL_SUCCEEDED);
    EXPECT_THAT(daemon.targets("/f"), ElementsAre(EndsWith("&hd="s + c.chosen)));

    std::vector<std::string> words = {"metainfo"};
    std::ostringstream dump;
    task->get_source()->dump(words, dump);
    EXPECT_EQ(dump.str(),
              "ID_PN_SEGS_INFO: \n{" + json.substr(1) + "}\nID_PN_VIDEO_INFO: \nnull\n");
  }
}

TEST(SisterSource, AListThatComesAfterADeleteStartsNothing) {
  SisterDaemon daemon;
  Gate answering;
  daemon.server.serve("/item/segments.json", [wait = answering.waiter()](const auto&) {
    wait();
    return HttpReply{.body = R"({"3":[)" + segment("0", "seg") + "]}"};
  });
  task_ptr task = daemon.add(kUrl);
  ASSERT_TRUE(daemon.tick_until(task, [&] { return !daemon.targets("/item").empty(); }));
  daemon.remove(task);
  answering.open();
  ASSERT_TRUE(daemon.sources_are_gone());
  EXPECT_FALSE(fs::exists("parts"));
}

}  // namespace
}  // namespace mxget
