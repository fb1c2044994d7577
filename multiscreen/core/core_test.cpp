/*
 * Tests the task manager, the mapping of error codes, casting to a renderer and the HTTP server
 * that hands out the film. Core brings the stack up against a scripted renderer on a private
 * network and takes it down again around each test. FileServer starts the HTTP server once per
 * process and asks it through curl and bash. Both use the one MultiScreen instance, so what a test
 * leaves there reaches the next: Core stops the stack, and FileServer withdraws the offered file.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <fstream>
#include <regex>

#include "common/osal/ascii_text.h"
#include "common/osal/whole_file.h"
#include "multiscreen/core/multi_screen.h"
#include "multiscreen/core/task_thread.h"
#include "multiscreen/dlna/control_point.h"
#include "tests/renderer/scripted_renderer.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace multiscreen {
namespace {

using namespace std::chrono_literals;
using support::waitUntil;
using testing::Contains;
using testing::HasSubstr;

struct Work : MSThreadTask {
  explicit Work(std::function<void()> function) : work(std::move(function)) {}
  void Execute() override { work(); }
  const std::function<void()> work;
};

TEST(TaskManager, RunsOneAtATimeAndDropsWhatIsAbortedOrLate) {
  std::atomic<int> running = 0, overlaps = 0, done = 0;
  const auto task = [&] {
    return std::make_shared<Work>([&] {
      // Adds the number of tasks that were already running, so the sum stays 0 only if no two
      // overlap. The sleep gives an overlap time to show.
      overlaps += running++;
      std::this_thread::sleep_for(2ms);
      --running;
      ++done;
    });
  };
  MSTaskManager manager(1);
  for (int i = 0; i < 10; ++i) manager.StartTask(task());
  manager.StartTask(task(), 1h);
  // The ten tasks due at once must be finished when this returns, while the one due in an hour is
  // dropped.
  manager.StopAllTasks();
  EXPECT_EQ(manager.AddTask(task()), -1);
  EXPECT_EQ(done, 10);
  EXPECT_EQ(overlaps, 0);
}

TEST(Codes, InternalOnesBecomePublicAndOthersStay) {
  // Neighbours of mapped codes are included on purpose: 401 and -90004 are translated, 400 and
  // -90006 are not.
  const std::pair<int, int> cases[] = {{0, 0},          {401, 50020},     {-90004, 50004},
                                       {-60003, 50023}, {-50001, 50040},  {-50006, 50045},
                                       {-1, -1},        {-90006, -90006}, {400, 400}};
  for (const auto& [internal, wanted] : cases) EXPECT_EQ(mapErrorCode(internal), wanted);
}

class Core : public testing::Test {
 protected:
  Core() { start(); }
  ~Core() override { stop(); }

  // A function of its own because ASSERT macros return from the function they are in, which a
  // constructor doesn't allow.
  void start() {
    core.Init();
    // Each try sends a new search, so one that goes unanswered doesn't fail the test.
    ASSERT_TRUE(waitUntil([&] { return core.search(), !core.getClients().empty(); }));
  }
  // Waits for the stack to report that it has stopped, so that the next start doesn't meet the old
  // one.
  void stop() {
    core.Release();
    ASSERT_TRUE(waitUntil([] { return dlna::State().stack == dlna::kStopped; }));
  }
  int cast(const std::string& uuid) {
    return core.start({.type = kDlnaProtocol, .uuid = uuid}, "http://films/1", "", 0, 300'000);
  }

  // The renderer needs the network's port, so the network is declared first and destroyed last.
  // The destructor's body stops the stack before either goes.
  const support::PrivateNetwork network;
  support::ScriptedRenderer tv{network.ssdpPort()};
  MultiScreen& core = *MultiScreen::GetInstance();
};

TEST_F(Core, CommandsReachTheChosenRendererUntilItIsStopped) {
  ASSERT_EQ(cast(tv.udn()), 0);
  // 3,723,000 ms are 1 h, 2 min and 3 s, which the renderer must see as 01:02:03.
  EXPECT_EQ(core.seek(3'723'000), 0);
  EXPECT_EQ(core.setVolume(35), 0);
  int volume = 0;
  EXPECT_EQ(core.getVolume(volume), 0);
  EXPECT_EQ(volume, 35);
  // The renderer's own fault code comes back unchanged, and the caller's volume keeps its earlier
  // value.
  tv.script("GetVolume", support::soapFault(701));
  EXPECT_EQ(core.getVolume(volume), 701);
  EXPECT_EQ(volume, 35);
  EXPECT_THAT(tv.actions(), Contains("Seek InstanceID=0 Unit=REL_TIME Target=01:02:03"));

  EXPECT_EQ(cast("uuid:gone"), 50002) << "it must not go to the television before";
  EXPECT_THAT(tv.actions(), Contains(testing::StartsWith("SetAVTransportURI")).Times(1));
  EXPECT_EQ(core.stop(), 0);
  EXPECT_EQ(core.pause(), 50002);
  EXPECT_EQ(core.sendAuthentication({.type = 2}, "word"), 50002);
}

TEST_F(Core, ThePositionIsTheTimeThatMakesSense) {
  const struct {
    std::string relative, absolute;
    // A relative time above zero wins. At zero, an absolute time of 20 s is taken but one of ten
    // minutes is not, and with neither implemented the call still succeeds with -1000.
    int64_t wanted;
  } cases[] = {{"00:00:10", "NOT_IMPLEMENTED", 10'000},
               {"00:00:00", "00:00:20", 20'000},
               {"00:00:00", "00:10:00", 0},
               {"NOT_IMPLEMENTED", "NOT_IMPLEMENTED", -1000}};
  ASSERT_EQ(cast(tv.udn()), 0);
  for (const auto& [relative, absolute, wanted] : cases) {
    const std::string times =
        "<RelTime>" + relative + "</RelTime><AbsTime>" + absolute + "</AbsTime>";
    tv.script("GetPositionInfo", support::soapAnswer("GetPositionInfo", times));
    // No case expects 7, so a call that leaves the position untouched fails.
    int64_t position = 7;
    EXPECT_EQ(core.getCurrentPosition(position), 0);
    EXPECT_EQ(position, wanted) << times;
  }
}

TEST_F(Core, TheStackRestartsWithRequestsUnderWay) {
  struct Ignored : MultiScreenCallback<int64_t> {
    void onError(int) override {}
    void onSuccess(int64_t) override {}
  };
  // Keeps requests coming while the stack goes down and up. The thread is joined at the end of the
  // test's body, before the fixture is torn down.
  const std::jthread asker([&](const std::stop_token& end) {
    for (; !end.stop_requested(); std::this_thread::sleep_for(20ms)) {
      core.getCurrentPosition(std::make_shared<Ignored>());
    }
  });
  for (int round = 0; round < 3; ++round) {
    ASSERT_EQ(cast(tv.udn()), 0);
    stop();
    EXPECT_EQ(core.pause(), 50043);
    // The last round also ends with a running stack, which the destructor then stops.
    start();
  }
}

class FileServer : public testing::Test {
 protected:
  // Seeking far past the start leaves a hole, so the film is 5 GiB and 3 bytes long with little
  // written. Its end can't be reached with 32-bit offsets.
  FileServer() { std::ofstream(film).seekp(kFar) << "end"; }
  ~FileServer() override { core.offerHttpFile({}); }

  static std::string startServer() {
    MultiScreen& core = *MultiScreen::GetInstance();
    // Held until the function returns, so the first start must fail on an occupied port, and a
    // later one must still succeed.
    const upnp::Socket taken = upnp::Socket::listening();
    EXPECT_NE(core.startHttpServer(taken.port()), 0);
    int port = 0;
    EXPECT_TRUE(waitUntil([&] {
      // The temporary socket only finds a free port and is gone after this statement. Another
      // process may take the port in between, hence the new try with another one.
      port = upnp::Socket::listening().port();
      return core.startHttpServer(port) == 0;
    }));
    return std::to_string(port);
  }

  // The script stands in single quotes, so it must not contain any itself. Bash is needed for
  // /dev/tcp and for the numbered descriptors.
  static std::string runBash(const std::string& script) {
    return support::runShell("bash -c '" + script + "'");
  }
  // Gives the body, the status and the content type.
  std::string fetch(const std::string& options, const std::string& target) const {
    // Without --path-as-is, curl would resolve "/../" itself and the server would never see it.
    return "curl -s -m 30 --noproxy \"*\" --path-as-is -w %{http_code}%{content_type} " + options +
           " http://127.0.0.1:" + port + target;
  }
  // Opens so many connections, each with the request.
  std::string connections(int count, const std::string& request) const {
    // Bash picks a new descriptor for each connection and keeps it open until the script ends.
    return "for i in {1.." + std::to_string(count) + "}; do exec {s}<>/dev/tcp/127.0.0.1/" + port +
           "; printf \"" + request + "\" >&$s; done; ";
  }

  static constexpr uint64_t kFar = uint64_t{5} << 30;
  const support::TempFolder folder;
  // The percent sign and the spaces make sure that the name survives being turned into a path.
  const std::string film = folder / "50% a b.mp4";
  MultiScreen& core = *MultiScreen::GetInstance();
  // Runs before the constructor's body writes the film, so a path can be had for a file that isn't
  // there yet.
  const std::string path = core.convertHttpFileName(film);
  const std::string port = [] {
    static const std::string first = startServer();  // the server keeps it
    return first;
  }();
};

TEST_F(FileServer, GivesTheFilmThatIsCastToWhoeverWasToldItsPath) {
  const std::string gone = core.convertHttpFileName(folder / "gone.mp4");
  const struct {
    std::string offered, options, target, wanted;
  } cases[] = {{path, "-r " + std::to_string(kFar) + "-", path + "?x=1", "end206video/mp4"},
               {path, "-I -o /dev/null", path, "200video/mp4"},
               {path, "-X DELETE", path, "405"},
               {path, "", path + "x", "404"},
               {path, "", "/../etc/passwd", "404"},
               {gone, "", path, "404"},
               {gone, "", gone, "404"},
               {path, "", "/localvideo/0", "404"},
               {path, "", "/localvideo/", "404"},
               {path, "-I -o /dev/null --interface 127.0.0.2", path, "200video/mp4"},
               {path, "-H Host:films.example", path, "403"},
               {path, "-H Host:films.example:" + port, path, "403"}};
  // Meanwhile more connections than the server has threads, or keeps, read nothing.
  const std::string stalled = connections(200, "GET " + path + " HTTP/1.1\\r\\n\\r\\n");
  for (const auto& [offered, options, target, wanted] : cases) {
    core.offerHttpFile(offered);
    EXPECT_EQ(runBash(stalled + fetch(options, target)), wanted) << options << " " << target;
  }
  // The server runs in the test's process, so its descriptors are counted there, while the script
  // still holds its connections.
  EXPECT_LT(std::stoi(runBash(stalled + "ls /proc/" + std::to_string(getpid()) + "/fd | wc -l")),
            250);
  core.offerHttpFile({});
  EXPECT_EQ(runBash(fetch("", path)), "404") << "after the cast";
  EXPECT_NE(core.convertHttpFileName(film), path) << "an earlier renderer knows the path";
}

TEST_F(FileServer, GivesADownloadWithoutTheHeaderThatOnlyOurPlayerKnows) {
  const std::string download = folder / "film.qvx";
  // The length is given because the header contains a zero byte: 7 bytes of header and 10 digits.
  ASSERT_TRUE(WriteWholeFile(download, std::string("MV\x07\0\1..0123456789", 17)));
  const std::string target = core.convertHttpFileName(download);
  core.offerHttpFile(target);
  EXPECT_EQ(runBash(fetch("", target)), "0123456789200video/mp4");
  // Offsets count from behind the header, so byte 8 is the digit 8.
  EXPECT_EQ(runBash(fetch("-r 8-", target)), "89206video/mp4");
}

TEST_F(FileServer, GivesOfAServerOfThisMachineOnlyTheFilmAndWhatItsPlaylistsName) {
  support::HttpServer local;
  const std::string ours = "/list/a%20b/index.m3u8";
  const std::string playlist =
      "\xEF\xBB\xBF#EXTM3U\n#EXT-X-KEY:METHOD=AES-128,URI=\"/key?id=1\",IV=0x1\n"
      "#EXTINF:9,\n电影 0.ts\r\n" +
      local.url("/1.ts") + "\nhttp://films.example/2.ts\nhigh/index.m3u8?x=1\n";
  local.serve(ours, support::HttpReply{.body = playlist, .chunked = true});
  // Echoes the target, which shows that the query reached the local server.
  local.serve("/key", [](const support::HttpRequest& request) {
    return support::HttpReply{.body = request.target};
  });
  local.serve("/list/a%20b/high/index.m3u8", support::HttpReply{.body = "../../0.ts"});
  for (const char* part : {"/list/a%20b/%E7%94%B5%E5%BD%B1%200.ts", "/1.ts", "/list/0.ts"})
    local.serve(part, support::HttpReply{.body = part});
  local.serve("/list/a%20b/secret", support::HttpReply{.body = "secret"});

  const std::string target = core.convertHttpFileName(local.url(ours + "?x=1"));
  // What stands before the original path is the prefix that the conversion added.
  const std::string number = target.substr(0, target.find("/list"));
  EXPECT_EQ(target, number + ours + "?x=1");
  const auto get = [&](const std::string& asked, const std::string& options = "") {
    return support::runShell("curl -s -m 30 --noproxy '*' --path-as-is " + options +
                             " 'http://127.0.0.1:" + port + asked + "'");
  };
  EXPECT_EQ(get(target), "") << "before the cast";
  core.offerHttpFile(number + ours);
  // The range must not cut the playlist: all four names are still found in it below. The byte
  // order mark at its front is gone.
  const std::string list = get(target, "-r 3-9");
  EXPECT_EQ(get(target), list) << "a live channel's parts must keep their names";
  std::vector<std::string> named;
  const std::regex ourPath(number + "[^\"\\s]*");
  for (std::sregex_iterator found(list.begin(), list.end(), ourPath), end; found != end; ++found)
    named.push_back(found->str());
  // The key, two parts and the inner playlist get paths of ours. The address on the other host
  // stays as it was.
  ASSERT_EQ(named.size(), 4) << list;
  EXPECT_THAT(list, testing::AllOf(testing::StartsWith("#EXTM3U\n"), HasSubstr("\",IV=0x1\n"),
                                   HasSubstr("\nhttp://films.example/2.ts\n")));
  EXPECT_EQ(get(named[0]), "/key?id=1");
  // Each part's body is its own path, so bytes 1 to 4 of "/list/a%20b/..." are "list".
  EXPECT_EQ(get(named[1], "-r 1-4"), "list");
  EXPECT_EQ(get(named[2]), "/1.ts");
  // The inner playlist's "../../0.ts" counts from /list/a%20b/high/ and so leads to /list/0.ts.
  // Its rewritten name is fetched in a second step.
  EXPECT_EQ(get(std::string(Trimmed(get(named[3])))), "/list/0.ts");

  // The local server has all three, but none is asked for by a name that was handed out, not even
  // /1.ts, which the playlist does contain.
  for (const std::string& asked : {number + "/list/a%20b/secret", number + "/1.ts", ours})
    EXPECT_EQ(get(asked), "") << asked;
  core.offerHttpFile({});
  EXPECT_EQ(get(named[2]), "") << "after the cast";
}

TEST_F(FileServer, GoesWhereAServerOfThisMachineLeadsOnItself) {
  support::HttpServer local;
  local.serve("/here", {.headers = {"Location: film?part=1"}, .status = 302});
  local.serve("/film", {.body = "0123456789", .chunked = true});
  local.serve("/away", {.headers = {"Location: http://films.example/1"}, .status = 302});
  local.serve("/round", {.headers = {"Location: /round"}, .status = 302});
  const std::string server = "http://localhost:" + std::to_string(local.port());
  // Curl isn't told to follow redirects, so a 200 means that the server went there itself. A
  // redirect to another host or in a circle reaches the client as 302.
  const std::pair<const char*, const char*> cases[] = {
      {"/here", "0123456789200"}, {"/away", "302"}, {"/round", "302"}};
  for (const auto& [asked, wanted] : cases) {
    const std::string target = core.convertHttpFileName(server + asked);
    core.offerHttpFile(target);
    EXPECT_EQ(runBash(fetch("", target)), wanted) << asked;
  }
}

TEST_F(FileServer, ManyIdleConnectionsDoNotCutTheFilm) {
  core.offerHttpFile(path);
  const std::string first = std::to_string(kFar - 50'000'000);
  // Asks for the last 50,000,003 bytes and reads only the status line, so the answer is under way
  // before 150 silent connections open. Closing at the end lets wc finish.
  const std::string begin = connections(1, "GET " + path + " HTTP/1.1\\r\\nRange: bytes=" + first +
                                               "-\\r\\nConnection: close\\r\\n\\r\\n") +
                            "film=$s; read -u $film; ";
  // The leading 0 keeps stoi from throwing if the script prints nothing.
  EXPECT_GT(std::stoi("0" + runBash(begin + connections(150, "") + "wc -c <&$film")), 50'000'000);
}

}  // namespace
}  // namespace multiscreen
