// Whole downloads by the real program, from good servers and from bad ones.

#include <sys/resource.h>

#include <bit>
#include <set>

#include "common/osal/whole_file.h"
#include "daemon/daemon_under_test.h"
#include "daemon/merge/big_endian.h"
#include "service/local_service.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"
#include "tests/support/temp_folder.h"

namespace mxget {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using namespace std::string_literals;
using support::HttpReply;
using support::HttpRequest;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr size_t kFilmHeader = 34;
constexpr size_t kSegmentHead = 1024;

std::vector<std::string> OutputOf(const std::vector<std::string>& command) {
  support::ChildProcess program(command, "/");
  EXPECT_EQ(program.wait(), 0) << testing::PrintToString(program.lines());
  return program.lines();
}

std::vector<std::string> PictureDigests(const std::string& film) {
  std::vector<std::string> digests;
  for (const std::string& line : OutputOf({"ffmpeg", "-nostdin", "-v", "error", "-i", film, "-an",
                                           "-fps_mode", "passthrough", "-f", "framemd5", "-"})) {
    if (!line.starts_with('#')) digests.push_back(line.substr(line.rfind(' ')));
  }
  return digests;
}

// From the first picture to the last.
double Seconds(const std::string& film) {
  std::set<double> times;
  for (const std::string& line :
       OutputOf({"ffprobe", "-v", "error", "-select_streams", "v", "-show_entries",
                 "packet=pts_time", "-of", "csv=p=0", film})) {
    if (!line.empty()) times.insert(std::stod(line));
  }
  return times.empty() ? 0 : *times.rbegin() - *times.begin();
}

// The bytes of an MP4 film, but for the time of its merge.
std::string WithoutDates(const fs::path& film) {
  std::string bytes = ReadWholeFile(film).value();
  const size_t media = bytes.find("mdat");
  for (const char* box : {"mvhd", "tkhd", "mdhd"}) {
    for (size_t at = 0; (at = bytes.find(box, at + 1)) < media;) bytes.replace(at + 8, 8, 8, '\0');
  }
  return bytes;
}

std::vector<fs::path> FilesIn(const fs::path& folder) {
  std::error_code missing;
  return {fs::directory_iterator(folder, missing), {}};
}

class Download : public testing::Test {
 protected:
  std::string url(const std::string& resource, const std::string& name) const {
    return resource + "?st=mp4&cf=mp4&sn=" + name + "&tf=" + mSegments.string();
  }
  std::string url(const std::string& name) const {
    return url("mvseg://id_" + name + ".html", name);
  }
  fs::path stored(const std::string& name) const { return mHome / ("VideoCache/" + name + ".qvx"); }

  void expectFilm(const std::string& name, const fs::path& original) const {
    const std::string film = "subfile,,start,34,end,0,,:" + stored(name).string();
    EXPECT_EQ(PictureDigests(film), PictureDigests(original)) << name;
    EXPECT_NEAR(Seconds(film), Seconds(original), 1.0 / 25) << name;
  }

  const support::TempHome mHome;
  const fs::path mSegments = mHome / "segments";
};

TEST_F(Download, TakesOneQualityAndLanguageOfSamplesThatShareAClip) {
  service::LocalService service;
  const support::ScopedVariable address("MIRVO_SERVICE", service.baseAddress());
  ASSERT_TRUE(service.films().find(service::samples::kFilmInEnglish));
  const std::string names[] = {service::samples::kFilm, service::samples::kFilmInEnglish,
                               service::samples::episodeId(service::samples::kLongShow, 2)};

  DaemonUnderTest daemon(mHome.path());
  for (const std::string& name : names) daemon.ask("add " + url(name));
  // The first film again, "英语", which is the second.
  daemon.ask("add " + url("mvseg://id_"s + names[0] + ".html", "dubbed") +
             "&lang=%E8%8B%B1%E8%AF%AD&tf=" + (mHome / "others").string());
  daemon.write("start 1\nstart 2\nstart 3\nstart 4\n");
  ASSERT_TRUE(daemon.says("DL_SUCCEEDED", std::size(names) + 1));
  daemon.exit();
  EXPECT_TRUE(WithoutDates(stored("dubbed")) == WithoutDates(stored(names[1])));
  EXPECT_FALSE(WithoutDates(stored("dubbed")) == WithoutDates(stored(names[0])));
  for (const std::string& name : names) {
    EXPECT_NEAR(Seconds("subfile,,start,34,end,0,,:" + stored(name).string()), 40, 0.1) << name;
  }
}

TEST_F(Download, GivesTheFilmsOfBothServicesPictureForPicture) {
  const support::TempFolder films;
  const fs::path mp4 = films / "one.mp4";
  // As a phone writes it that was held upright; its last segment is short.
  OutputOf({"ffmpeg", "-v", "error", "-i", support::mediaFile({.more = "-t 2.2 -g 25"}), "-c",
            "copy", "-metadata:s:v", "rotate=90", mp4});
  const fs::path flv = support::mediaFile({.container = "flv"});
  fs::copy_file(flv, films / "two.flv");
  const service::LocalService service({.films = films.path(), .segmentSeconds = 1});
  const support::ScopedVariable address("MIRVO_SERVICE", service.baseAddress());
  const struct {
    std::string resource, name;
    fs::path original;
  } cases[] = {{"mvseg://id_one.html", "a", mp4},
               {"pnseg://one", "b", mp4},
               {"mvseg://id_two.html", "c", flv},
               {"pnseg://two", "d", flv}};

  DaemonUnderTest daemon(mHome.path());
  // Failed tasks, ahead of the others, hold no slot.
  daemon.write("add mvseg://id_x.html\nadd mvseg://id_y.html\nadd mvseg://id_z.html\n");
  for (const auto& c : cases) daemon.ask("add " + url(c.resource, c.name));
  for (int task = 1; task <= 7; ++task) daemon.write("start " + std::to_string(task) + "\n");
  ASSERT_TRUE(daemon.says("DL_SUCCEEDED", std::size(cases)));
  EXPECT_TRUE(daemon.says("DL_DOWNLOAD_FAILED", 3));
  daemon.exit();
  for (const auto& c : cases) expectFilm(c.name, c.original);
  EXPECT_THAT(FilesIn(mSegments), IsEmpty());

  const std::string bytes = ReadWholeFile(stored("c")).value().substr(kFilmHeader);
  const auto* const film = reinterpret_cast<const uint8_t*>(bytes.data());
  const size_t index = bytes.find("filepositions") + 14;
  ASSERT_GE(GetBE(film + index, 4), 3);
  for (size_t i = 0; i < GetBE(film + index, 4); ++i) {
    const auto position = std::bit_cast<double>(GetBE(film + index + 5 + 9 * i, 8));
    EXPECT_EQ(bytes.at(static_cast<size_t>(position)), 9) << "no video tag for key frame " << i;
  }
}

// A main service whose every answer the test decides.
class ScriptedDownload : public Download {
 protected:
  using Mischief = std::function<void(HttpReply& reply, const std::string& range, int attempt)>;

  ScriptedDownload() {
    mServer.serve("/ups/get.json", [this](const HttpRequest& request) {
      const std::scoped_lock lock(mLock);
      for (const auto& [name, answer] : mAnswers) {
        if (request.target.find("vid=" + name + "&") != std::string::npos) return answer;
      }
      return HttpReply{.status = 404};
    });
  }

  // The mischief is done to the range requests for the second segment.
  HttpReply& offer(const std::string& name, const std::vector<service::Segment>& segments,
                   const Mischief& mischief = {}) {
    std::string list;
    for (size_t i = 0; i < segments.size(); ++i) {
      const std::string id = name + "-" + std::to_string(i);
      mServer.serve("/" + id,
                    {.headers = {"Location: " + mServer.url("/media/" + id)}, .status = 302});
      mServer.serve("/media/" + id, [=, file = segments[i].file,
                                     attempts = std::make_shared<int>(0)](HttpRequest request) {
        HttpReply reply{.file = file};
        if (i == 1 && mischief) mischief(reply, request.headers["range"], (*attempts)++);
        return reply;
      });
      list += (i ? "," : "") + (R"({"fileid":")" + id) + R"(","size":)" +
              std::to_string(segments[i].size) + R"(,"total_milliseconds_video":1000,"cdn_url":")" +
              mServer.url("/" + id) + "\"}";
    }
    const std::scoped_lock lock(mLock);
    return mAnswers[name] = {.body = R"({"e":{"code":0},"data":{"video":{"title":"t","seconds":3},)"
                                     R"("stream":[{"stream_type":"mp4hd","audio_lang":"default",)"
                                     R"("milliseconds_video":3000,"size":1,"segs":[)" +
                                     list + "]}]}}"};
  }

  void changeAnswer(const std::string& name, const std::function<void(std::string&)>& change) {
    const std::scoped_lock lock(mLock);
    change(mAnswers.at(name).body);
  }

  std::vector<std::string> rangesAskedOf(const std::string& id) const {
    std::vector<std::string> ranges;
    for (HttpRequest& request : mServer.requests()) {
      if (request.path() == "/media/" + id) ranges.push_back(request.headers["range"]);
    }
    return ranges;
  }

  const fs::path mFilm = support::mediaFile({.width = 640, .height = 360, .more = "-crf 5 -g 25"});
  const support::TempFolder mCuts;
  const std::vector<service::Segment> mCut =
      service::cutFilm(mFilm, mCuts.path(), 1).value().segments;
  std::mutex mLock;
  std::map<std::string, HttpReply> mAnswers;
  support::HttpServer mServer;
  const support::ScopedVariable mAddress{"MIRVO_SERVICE", mServer.url("")};
};

TEST_F(ScriptedDownload, FetchesOnlyWhatIsMissingAfterAKill) {
  constexpr size_t kBeforeKill = 50000;
  std::atomic<bool> killed = false;
  offer("a", mCut, [&](HttpReply& reply, const std::string&, int attempt) {
    if (attempt == 0) reply.cutAfter = kBeforeKill;
    if (attempt > 0 && !killed) reply.delay = 10min;
  });
  const std::string commands = "add " + url("a") + "\nstart 1\n";
  DaemonUnderTest first(mHome.path());
  first.write(commands);
  ASSERT_TRUE(support::waitUntil([&] { return rangesAskedOf("a-1").size() == 2; }));
  first.kill();
  killed = true;

  DaemonUnderTest second(mHome.path());
  second.write(commands);
  ASSERT_TRUE(second.says("DL_SUCCEEDED"));
  second.exit();
  expectFilm("a", mFilm);
  EXPECT_EQ(rangesAskedOf("a-0").size(), 1);
  // The file's head counts the first block and then every tenth, and the bytes may have come as
  // two.
  const auto firstByte = [](const std::string& range) { return std::stoul(range.substr(6)); };
  const auto behindFirstBlock = testing::AllOf(testing::Ge(32768u), testing::Le(kBeforeKill));
  EXPECT_THAT(rangesAskedOf("a-1"), ElementsAre("bytes=0-", "bytes=50000-",
                                                testing::ResultOf(firstByte, behindFirstBlock)));
}

TEST_F(ScriptedDownload, GivesTheSameFileWhateverTheServerDoes) {
  const std::string size = std::to_string(mCut[1].size);
  // The first attempt is cut, so that the second asks for the middle of the segment.
  const std::pair<std::string, HttpReply> secondAttempts[] = {
      {"cut", {.cutAfter = 1}},
      {"whole", {.ignoreRange = true}},
      {"misplaced",
       {.status = 206,
        .contentRange = "bytes 0-" + std::to_string(mCut[1].size - 1) + "/" + size,
        .ignoreRange = true}},
      {"unplaced", {.status = 206, .ignoreRange = true}},
      {"shrunk", {.contentRange = "bytes 40000-40009/10"}},
      {"stalled", {.delay = 10min}},
      {"refused", {.status = 503}},
      {"chunked", {.chunked = true, .lowerCaseHeaders = true}},
  };
  offer("good", mCut).chunked = true;
  for (const auto& [name, second] : secondAttempts) {
    offer(name, mCut, [bad = second](HttpReply& reply, const std::string&, int attempt) {
      const fs::path file = reply.file;
      if (attempt == 0) reply.cutAfter = 40000;
      if (attempt == 1) reply = bad;
      reply.file = file;
    });
  }

  DaemonUnderTest daemon(mHome.path());
  daemon.write("set_max_concurrent_tasks 20\n");
  int task = 0;
  for (const auto& [name, answer] : mAnswers) {
    daemon.write("add " + url(name) + "\nstart " + std::to_string(++task) + "\n");
  }
  ASSERT_TRUE(daemon.says("DL_SUCCEEDED", mAnswers.size()));
  daemon.exit();
  expectFilm("good", mFilm);
  for (const auto& [name, second] : secondAttempts) {
    EXPECT_TRUE(WithoutDates(stored(name)) == WithoutDates(stored("good"))) << name;
  }
}

TEST_F(ScriptedDownload, TakesTheFirstStreamsLanguageWhenNoneHasTheFilms) {
  offer("a", mCut);
  changeAnswer("a", [](std::string& answer) {
    answer.insert(answer.find("\"stream\""),
                  R"("dvd":{"audiolang":[{"vid":"a","langcode":"guoyu"}]},)");
    answer.insert(answer.size() - 3, R"(,{"stream_type":"mp4hd","audio_lang":"en","size":1})");
  });
  DaemonUnderTest daemon(mHome.path());
  daemon.write("add " + url("a") + "\nstart 1\n");
  ASSERT_TRUE(daemon.says("DL_SUCCEEDED"));
  daemon.exit();
  expectFilm("a", mFilm);
}

TEST_F(ScriptedDownload, AFilmWhoseServerIsAwayLeavesItsPlaceUntilTheServiceListsOneThatSends) {
  offer("a", mCut);
  changeAnswer("a", [&](std::string& list) {
    for (size_t at; (at = list.find(mServer.url("/a-"))) != list.npos;) {
      list.replace(at, mServer.url("").size(), "http://127.0.0.1:1");
    }
  });
  offer("b", mCut, [](HttpReply& reply, const std::string&, int attempt) {
    if (attempt == 0) reply.delay = 10min;
  });
  DaemonUnderTest daemon(mHome.path());
  daemon.write("set_max_concurrent_tasks 1\nadd " + url("a") + "\nadd " + url("b") +
               "\nstart 1\nstart 2\n");
  ASSERT_TRUE(daemon.says(daemon.status(2, "DL_DOWNLOADING")));

  offer("a", mCut, [&](HttpReply& reply, const std::string&, int) {
    reply.bytesPerSecond = mCut[1].size / 3;
  });
  const size_t waits = daemon.count(daemon.status(2, "DL_WAITING"));
  ASSERT_TRUE(daemon.says(daemon.status(2, "DL_WAITING"), waits + 1));
  ASSERT_TRUE(daemon.says("DL_SUCCEEDED", 2));
  daemon.exit();
  expectFilm("a", mFilm);
  expectFilm("b", mFilm);
}

TEST_F(ScriptedDownload, FailsOnAFullDiskAndGoesOnOnceThereIsRoom) {
  offer("a", mCut);
  DaemonUnderTest daemon(mHome.path());
  const auto startWithRoomFor = [&](rlim_t bytes) {
    const rlimit limit{bytes, RLIM_INFINITY};
    ASSERT_EQ(prlimit(daemon.pid(), RLIMIT_FSIZE, &limit, nullptr), 0);
    EXPECT_THAT(daemon.ask("start 1"), HasSubstr(R"("ec":0)"));
  };
  daemon.ask("add " + url("a"));
  startWithRoomFor(mCut[0].size / 2);
  ASSERT_TRUE(daemon.says("DL_DOWNLOAD_FAILED"));

  startWithRoomFor(std::ranges::max(mCut, {}, &service::Segment::size).size + kSegmentHead);
  ASSERT_TRUE(daemon.says("DL_MEDIA_MERGE_FAILED"));
  EXPECT_EQ(FilesIn(mSegments).size(), mCut.size());
  EXPECT_THAT(FilesIn(mHome / "VideoCache"), IsEmpty());

  startWithRoomFor(RLIM_INFINITY);
  ASSERT_TRUE(daemon.says("DL_SUCCEEDED"));
  daemon.exit();
  expectFilm("a", mFilm);
  EXPECT_EQ(rangesAskedOf("a-1").size(), 1);
}

TEST_F(ScriptedDownload, LetsNoAnswerReachOtherFilesOrSpeakToTheApplication) {
  const std::string forgery = R"({"cache":[{"cache":"/forged"}]})";
  std::string& climbing = offer("a", mCut).body;
  climbing.replace(climbing.find("a-0"), 3, "../victim");
  offer("b", mCut).body = "\n" + forgery + "\r" + forgery + "\n";
  offer("c", mCut, [&](HttpReply& reply, const std::string&, int attempt) {
    if (attempt == 0) reply = {.body = "\n" + forgery + "\n", .status = 500};
  });
  mServer.serve("/v3/gw",
                {.body = R"({"multiResult":{"results":[{"title":"t","totalTime":"1"}]}})"});
  mServer.serve("/item/segments.json",
                {.body = R"({"3":[{"no":2000000000,"k":"k","xid":"x","size":9,"seconds":9000}]})"});
  ASSERT_TRUE(WriteWholeFile(mHome / "victim", "mine"));

  DaemonUnderTest daemon(mHome.path());
  int task = 0;
  for (const std::string& each :
       {url("a"), url("b"), url("mvseg://id_c.html", "..%2F..%2Fc"), url("pnseg://d", "d")}) {
    daemon.write("add " + each + "\nstart " + std::to_string(++task) + "\n");
  }
  for (const int failing : {1, 4})
    EXPECT_TRUE(daemon.says(daemon.status(failing, "DL_DOWNLOAD_FAILED")));
  EXPECT_TRUE(daemon.says(daemon.status(3, "DL_SUCCEEDED")));
  EXPECT_TRUE(daemon.says("failed to parse video info for mvseg://id_b"));
  daemon.write("delete 1\n");
  daemon.exit();

  EXPECT_EQ(ReadWholeFile(mHome / "victim"), "mine");
  EXPECT_THAT(FilesIn(mHome / "VideoCache"), ElementsAre(stored("_.._.._c")));
  const auto quoted = daemon.matching("/forged");
  EXPECT_THAT(quoted, testing::Not(IsEmpty()));
  EXPECT_THAT(quoted, testing::Each(testing::Not(testing::ContainsRegex("^\\{|\r"))));
}

TEST_F(ScriptedDownload, LeavesNothingBehindOfADeletedTask) {
  offer("a", mCut, [](HttpReply& reply, const std::string&, int) { reply.bytesPerSecond = 1000; });
  DaemonUnderTest daemon(mHome.path());
  daemon.write("add " + url("a") + "\nstart 1\n");
  ASSERT_TRUE(support::waitUntil([&] { return !rangesAskedOf("a-1").empty(); }));
  ASSERT_THAT(FilesIn(mSegments), testing::Not(IsEmpty()));
  daemon.write("delete 1\n");
  daemon.exit();
  EXPECT_THAT(FilesIn(mSegments), IsEmpty());
}

// So many segments that commands arrive while they are merged.
TEST_F(ScriptedDownload, LosesNothingWhenAMergeIsPausedAgainAndAgain) {
  const std::vector<service::Segment> many(200, mCut[0]);
  offer("disturbed", many);
  offer("calm", many);
  DaemonUnderTest daemon(mHome.path(), {MXGET, "--idle", "--logfile="});
  daemon.write("add " + url("disturbed") + "\nstart 1\n");
  const auto merged = [&] { return daemon.count("DL_SUCCEEDED") > 0; };
  for (size_t round = 1; round <= 5; ++round) {
    ASSERT_TRUE(
        support::waitUntil([&] { return merged() || daemon.count("begin merge") >= round; }));
    daemon.ask("pause 1");
    const bool segmentsStay = FilesIn(mSegments).size() == many.size();
    EXPECT_TRUE(segmentsStay || !FilesIn(mHome / "VideoCache").empty());
    daemon.ask("start 1");
  }
  ASSERT_TRUE(daemon.says("DL_SUCCEEDED"));

  daemon.write("add " + url("calm") + "\nstart 2\n");
  ASSERT_TRUE(daemon.says(daemon.status(2, "DL_SUCCEEDED")));
  daemon.exit();
  EXPECT_TRUE(WithoutDates(stored("disturbed")) == WithoutDates(stored("calm")));
  EXPECT_EQ(FilesIn(mHome / "VideoCache").size(), 2);
}

}  // namespace
}  // namespace mxget
