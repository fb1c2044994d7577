// The program's commands and channels, its start and its end.

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ip/udp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include <csignal>

#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "common/xo/util/encodings.h"
#include "daemon/daemon_under_test.h"
#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"

namespace mxget {
namespace {

namespace asio = boost::asio;
namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;

const std::string kUnknown = "unkown command, type 'help' command for all supported now.";
const std::string kOk = R"("ec":0,"em":"Success")";
const std::string kRefused = R"("ec":-22,"em":"Unknown error")";

// Gives each test a home folder of its own and a local server in place of the service. The address
// is taken from the server, so mService has to be declared before mAddress.
class Program : public testing::Test {
 protected:
  Program() { mService.serve("/ups/get.json", {.delay = 10min}); }  // tasks stay "opening"

  // Counts the requests of every daemon that the test has started, in the order in which they
  // came.
  std::vector<support::HttpRequest> requestsFor(const std::string& path) const {
    auto requests = mService.requests();
    std::erase_if(requests, [&](const auto& request) { return request.path() != path; });
    return requests;
  }
  bool asked(const std::string& path, size_t times = 1) const {
    return support::waitUntil([&] { return requestsFor(path).size() >= times; });
  }

  support::HttpServer mService;
  const support::TempHome mHome;
  const support::ScopedVariable mAddress{"MIRVO_SERVICE", mService.url("")};
};

// One daemon goes through the whole dialogue, so the lines depend on each other: task numbers,
// running tasks and limits carry over. A line added in the middle can change the answers after it.
TEST_F(Program, AnswersEachCommandWithItsMembersInOrder) {
  // The end of an answer about a task. The number rises to 1 when task 3 starts and stays there,
  // as no later line succeeds in pausing that task.
  const auto running = [](int n) {
    return ",\"download_context_count\":" + std::to_string(n) + "}";
  };
  const std::string add = R"({"cmd":"add","tid":)";
  // The first URL becomes task 1; adding it again returns that number with error 1. An add without
  // a URL uses up no number, so the next task is 2. The second start of task 3 is refused because
  // it runs already. A tab or several spaces separate words, and those after the tag are ignored.
  // A refused task limit of 0 reports the 2 still in force, while the refused segment limit
  // reports the -5 that was sent. The JSON exit is only answered: the lines after it still get
  // replies.
  const std::pair<std::string, std::string> dialogue[] = {
      {R"({"connect":{"time_stamp":17}})",
       R"({"cmd":"connect","tag":"",)" + kOk + R"(,"time_stamp":"17"})"},
      {R"({"add":[{"URL":"pnseg://a?password=hush","tag":"t"}]})",
       add + R"("1","tag":"t","url":"pnseg://a?password=hush",)" + kOk + running(0)},
      {"add pnseg://a?password=hush",
       add +
           R"("1","tag":"","url":"pnseg://a?password=hush","ec":1,"em":"Operation not permitted")" +
           running(0)},
      {R"({"add":[{}]})", add + R"("","tag":"","url":"",)" + kRefused + running(0)},
      {R"({"add":[{"url":"ftp://b","flags":"1"}]})",
       add + R"("2","tag":"","url":"ftp://b",)" + kOk + running(0)},
      {"start 2", R"({"cmd":"start","tid":"2","tag":"",)" + kRefused + running(0)},
      {"delete\t2  x y", R"({"cmd":"delete","tid":"2","tag":"x",)" + kOk + running(0)},
      {"add mvseg://id_c.html",
       add + R"("3","tag":"","url":"mvseg://id_c.html",)" + kOk + running(0)},
      {R"({"start":[{"tid":3},{"tid":"3"}],"pause":[{"tid":"3x"}]})",
       R"({"cmd":"start","tid":"3","tag":"",)" + kOk + running(1) +
           R"(,{"cmd":"start","tid":"3","tag":"",)" + kRefused + running(1) +
           R"(,{"cmd":"pause","tid":"3x","tag":"",)" + kRefused + running(1)},
      {R"({"pause":{"tid":"3"}})", R"({"cmd":"pause","tid":"","tag":"",)" + kRefused + running(1)},
      {"order 3,,x,3,1 t", R"({"cmd":"order","tag":"t",)" + kOk + "}"},
      {R"({"order":{"SEQ":[1],"seq":[9,"1"]}})",
       R"({"cmd":"order","tag":"",)" + kRefused + R"(},{"cmd":"order","tag":"",)" + kRefused + "}"},
      {"pause 1", R"({"cmd":"pause","tid":"1","tag":"",)" + kOk + running(1)},
      {R"({"set_max_concurrent_tasks":{"n":"2"}})",
       R"({"cmd":"set_max_concurrent_tasks","tag":"",)" + kOk + R"(,"n":2})"},
      {"set_max_concurrent_tasks 0",
       R"({"cmd":"set_max_concurrent_tasks","tag":"",)" + kRefused + R"(,"n":2})"},
      {"set_max_concurrent_download_segs -5",
       R"({"cmd":"set_max_concurrent_download_segs","tag":"",)" + kRefused + R"(,"n":-5})"},
      {"set_max_dl_speed 9", R"({"cmd":"set_max_dl_speed","tag":"",)" + kOk + R"(,"n":9})"},
      {R"({"exit":[{"tag":"t"}]})", R"({"cmd":"exit","tid":"","tag":"t"})"},
      {R"({"refresh_auth_info":[{}],"addition_param":[1]})", ""},
      {"[1,[2]]", ""},
  };
  DaemonUnderTest daemon(mHome.path());
  for (const auto& [command, elements] : dialogue) {
    EXPECT_EQ(daemon.ask(command), R"({"resp":[)" + elements + "]}") << command;
  }
  daemon.exit();  // with the pipe open, and a request that will never be answered
  EXPECT_EQ(daemon.count("Goodbye"), 1);
  // The password came in with two of the commands and was repeated in the replies, but the log
  // must not contain it.
  EXPECT_THAT(ReadWholeFile(mHome / "mxget_pbl").value(),
              testing::AllOf(HasSubstr("ID_VERSION: 4.0.2.1102\n"), Not(HasSubstr("hush"))));
}

TEST_F(Program, SleepsWhileThereIsNothingToDo) {
  DaemonUnderTest daemon(mHome.path());
  // The answer shows that the start is over, so its work doesn't count as waking up.
  daemon.ask("pause 1");
  // The kernel counts a voluntary switch each time the main thread goes to sleep, so the
  // difference tells how often it woke up.
  const auto wakeUps = [&] {
    const std::string status =
        ReadWholeFile("/proc/" + std::to_string(daemon.pid()) + "/status").value();
    // The line break in front matters: without it, the text would also be found inside
    // "nonvoluntary_ctxt_switches:".
    const std::string mark = "\nvoluntary_ctxt_switches:";
    return std::stol(status.substr(status.find(mark) + mark.size()));
  };
  const long before = wakeUps();
  std::this_thread::sleep_for(500ms);
  // In 500 ms, a poll every 10 ms would give about 50.
  EXPECT_LE(wakeUps() - before, 5);
  daemon.exit();
}

TEST_F(Program, HelpsAPersonAtTheConsole) {
  DaemonUnderTest daemon(mHome.path(), {MXGET, "--idle", "pnseg://a"});
  daemon.write("help\nhelp me\nlist\n\n{oops\nadd\ndump 2\ndump 1\ndump shm\nmodule\nexit");
  daemon.closeInput();
  ASSERT_EQ(daemon.wait(), 0);

  std::string output;
  // Lines that start with "[" are dropped, as they could stand between the answers, which are
  // compared as one unbroken text.
  for (const std::string& line : daemon.lines()) output += line.starts_with('[') ? "" : line + "\n";
  EXPECT_THAT(output,
              HasSubstr("allowed commands:\n\nadd\ndelete\ndump\nexit\nhelp\nmodule\norder\n"
                        "pause\nset_max_concurrent_download_segs\nset_max_concurrent_tasks\n"
                        "set_max_dl_speed\nstart\n\n\n\n" +
                        kUnknown + "\n\n" + kUnknown +
                        "\n\n\nusage: \n\tadd mvseg://xxxxxx [optional tag]\n"
                        "\tadd pnseg://xxxxxx [optional tag]\n\n"
                        "usage: \n\tdump [download_context_id]\n\tdump shm\n\n"
                        "Available commands:\n\tdump source\n\tdump dlctx\n\n\n"
                        "current active modules:"));
  // Searched for on its own, as other modules may be listed before it.
  EXPECT_THAT(output, HasSubstr("\tmpm_shell\t"));
}

// Covers three ways to have nothing to do: no task at all, a request for help, which wins over
// --idle, and the deletion of the only task.
TEST_F(Program, EndsAtOnceWhenThereIsNothingToDo) {
  EXPECT_EQ(DaemonUnderTest(mHome.path(), {MXGET}).wait(), 0);
  DaemonUnderTest help(mHome.path(), {MXGET, "--idle", "-h"});
  const std::string pid = std::to_string(help.pid());
  EXPECT_EQ(help.wait(), 0);
  // One for each option in the help text, so a new option changes this number.
  EXPECT_EQ(help.count("\t--"), 25);
  // The file is read after the process has ended: even a run that only prints help writes its
  // number, and leaves it there.
  EXPECT_EQ(ReadWholeFile(mHome / "childPid"), pid);

  DaemonUnderTest daemon(mHome.path(), {MXGET, "pnseg://a"});
  EXPECT_THAT(daemon.ask("delete 1"), HasSubstr(kOk));
  EXPECT_EQ(daemon.wait(), 0);
}

TEST_F(Program, EndsWhenTheApplicationIsGone) {
  // cat stands in for the application, as it lives until its input ends or it is killed.
  support::ChildProcess application({"cat"}, mHome.path());
  // The file has to exist before the daemon starts, which learns from it which process to watch.
  ASSERT_TRUE(WriteWholeFile(mHome / "pid", std::to_string(application.pid())));
  DaemonUnderTest daemon(mHome.path());
  daemon.write("add mvseg://id_a.html\nstart 1\n");
  ASSERT_TRUE(daemon.says(daemon.status(1, "DL_DOWNLOADING"), 3));  // it has looked once by now
  EXPECT_EQ(ReadWholeFile(mHome / "childPid"), std::to_string(daemon.pid()));
  // The task still waits for its answer, so it isn't a lack of work that ends the daemon.
  application.kill();
  daemon.closeInput();
  EXPECT_EQ(daemon.wait(), 0);
}

// The ftp task only takes number 1 and is never started. Tasks 2 and 3 compete for the single
// slot, first in the order of adding, then in the order that the command gives.
TEST_F(Program, GivesItsSlotsToTheFirstTasksOfTheOrder) {
  DaemonUnderTest daemon(mHome.path());
  daemon.write(
      "set_max_concurrent_tasks 1\nadd ftp://erroneous\nadd mvseg://id_a.html\n"
      "add mvseg://id_b.html\nstart 2\nstart 3\n");
  ASSERT_TRUE(daemon.says(daemon.status(2, "DL_DOWNLOADING"), 3));
  // Task 3 was started as well, but must not have had the slot at any time so far.
  EXPECT_EQ(daemon.count(daemon.status(3, "DL_DOWNLOADING")), 0);

  daemon.ask("order 3,2");
  EXPECT_TRUE(daemon.says(daemon.status(3, "DL_DOWNLOADING")));
  // The task that loses its slot goes back to waiting, so it can go on later without a new start.
  EXPECT_TRUE(daemon.says(daemon.status(2, "DL_WAITING"), 2));
  daemon.exit();
}

TEST_F(Program, SignsItsRequestsWithTheLibraryAboveItsFolder) {
  // The program is copied one level down, so that the folder above it is the temporary home, where
  // the test can put a library.
  fs::create_directory(mHome / "mxget");
  fs::copy_file(MXGET, mHome / "mxget/mxget");
  DaemonUnderTest daemon(mHome.path(), {mHome / "mxget/mxget", "--idle"});
  daemon.write("add mvseg://id_a.html\nstart 1\n");
  // Without the library the daemon reports the failure, and the task's own request still goes out,
  // as the check further down shows.
  ASSERT_TRUE(asked("/mx/mx_pcclient.mvpc-safety-chain.log"));
  EXPECT_THAT(requestsFor("/mx/mx_pcclient.mvpc-safety-chain.log")[0].target,
              HasSubstr("&error_msg=eree&"));
  ASSERT_TRUE(asked("/ups/get.json"));

  // Builds a small library from source on standard input. The daemon keeps running meanwhile, so
  // it has to find the library for its next task without a restart.
  support::ChildProcess compiler({COMPILER, "-shared", "-fPIC", "-I", INCLUDE_ROOT, "-xc++", "-",
                                  "-o", "libClientToken_64.so"},
                                 mHome.path());
  // Returns its arguments joined together: the key, the type, seven characters of the file name
  // and two of the values. The ckey in the request thus shows what the daemon passed in. extern
  // "C" keeps the plain name by which the function is looked up.
  compiler.write(R"(
      #include "common/xo/util/signing_library.h"
      extern "C" std::string _signRequest(int type, const std::string& file, const std::string& key,
                                          std::map<SecureSignatureDefine, std::string>& values) {
        return key + std::to_string(type) + file.substr(file.rfind('/') + 1, 7) +
               values[kSignedClientCode] + values[kSignedVideoId];
      })");
  // The end of input tells the compiler that the source is complete; waiting without it would not
  // end.
  compiler.closeInput();
  ASSERT_EQ(compiler.wait(), 0);
  // The tokens and parameters go in before the second task is added, so that its request carries
  // them.
  daemon.write(R"({"refresh_auth_info":[{"auth_mvtk":"M","auth_stoken":"S"}],)"
               R"("addition_param":{"addition_param":"7.1||6.2|P|more"}})"
               "\nadd mvseg://id_b.html\nstart 2\n");
  ASSERT_TRUE(asked("/ups/get.json", 2));
  // The parameter text is split at each "|": the first field becomes app_ver, the third os_ver and
  // the fourth pid. The empty second field keeps its place.
  for (const char* item : {"ckey=MirvoClientKey16Corvana03020201b", "mvtk=M", "stoken=S",
                           "app_ver=7.1", "os_ver=6.2", "pid=P"}) {
    // Index 1 is the request of the second task; the first was sent before the library existed.
    EXPECT_THAT(requestsFor("/ups/get.json")[1].target, HasSubstr(item));
  }
  daemon.exit();
}

TEST_F(Program, ReportsACrashOnceAtItsNextStartWithoutWaitingForTheCollector) {
  const std::string crashInfo = "/mx/mx_pcclient.client_pccrashinfo.log";
  // The collector doesn't answer during the test, so a start that waited for it would fail at the
  // first command.
  mService.serve(crashInfo, {.delay = 10min});
  ASSERT_TRUE(WriteWholeFile(FolderPath(ProductFolder::kConfig) / "services.json",
                             R"({"keys":{"crash_app_key":"12345678"}})"));
  // A status above 128 is the usual sign of an end by a signal.
  EXPECT_GT(support::ChildProcess({MXGET, "--idle", "--crash"}, mHome.path()).wait(), 128);
  const fs::path report = FolderPath(ProductFolder::kLog) / "mxget.crash";
  EXPECT_THAT(ReadWholeFile(report).value_or(""), HasSubstr("libc.so"));
  // The crashing run only writes its report to a file. Sending is left to the next start.
  EXPECT_THAT(mService.requests(), testing::IsEmpty());

  DaemonUnderTest daemon(mHome.path());
  EXPECT_EQ(daemon.ask("{}"), R"({"resp":[]})");
  // The report is gone although the collector hasn't answered, which is why a further start can't
  // send it again.
  EXPECT_FALSE(fs::exists(report));
  ASSERT_TRUE(asked(crashInfo) && asked("/rest/ur"));
  EXPECT_THAT(requestsFor(crashInfo)[0].target,
              MatchesRegex(".*\\?sw_bit=64&ver=[.0-9]+&sw_os=[.0-9]+&mac=[0-9a-f]{12}"
                           "&peerid=[0-9a-f]{12}&product=mvmac&proc=mxget"));
  daemon.exit();
}

// Starts daemons in debug mode and gives them the port of a UDP socket on which the test listens.
// The same socket then sends commands back to whichever daemon spoke last.
class DebugMode : public Program {
 protected:
  using udp = asio::ip::udp;
  using tcp = asio::ip::tcp;

  std::string receive() {
    std::string text(4096, '\0');
    // receive_from would block for good without a datagram, so a silent daemon gives "nothing"
    // instead of a hanging test.
    if (!support::waitUntil([&] { return mSocket.available() > 0; })) return "nothing";
    // This also stores the sender in mPeer, to which the tests address their commands.
    text.resize(mSocket.receive_from(asio::buffer(text), mPeer));
    return text;
  }

  // All that comes back before the daemon closes the connection.
  std::string request(uint16_t port, const std::string& head) {
    tcp::socket socket(mLoop);
    // Errors are ignored on purpose: a port where nobody listens gives an empty answer, just like
    // a connection closed without one.
    boost::system::error_code error;
    socket.connect({asio::ip::address_v4::loopback(), port}, error);
    asio::write(socket, asio::buffer(head + "\r\n\r\n"), error);
    std::string answer;
    asio::read(socket, asio::dynamic_buffer(answer), error);
    return answer;
  }

  // `more` holds further header lines. Each begins with its own line break, as the text follows
  // directly on the Host value.
  std::string get(uint16_t port, const std::string& target, const std::string& more = "") {
    return request(
        port, "GET /" + target + " HTTP/1.1\r\nHost: localhost:" + std::to_string(port) + more);
  }

  asio::io_context mLoop;
  // Port 0 lets the system pick a free one. mCommand reads it from the socket and so has to be
  // declared after it.
  udp::socket mSocket{mLoop, {asio::ip::address_v4::loopback(), 0}};
  udp::endpoint mPeer;
  const std::vector<std::string> mCommand = {MXGET, "--idle", "--debug", "-U",
                                             std::to_string(mSocket.local_endpoint().port())};
};

TEST_F(DebugMode, AnswersEachLineOfADatagramAsThePipeDoes) {
  DaemonUnderTest first(mHome.path(), mCommand);
  // Taken before the second daemon starts, as both announce themselves to the same socket. From
  // the next datagram on, mPeer is the second one.
  const std::string taken = receive();
  DaemonUnderTest daemon(mHome.path(), mCommand);
  const std::string announced = receive();
  ASSERT_EQ(announced, "127.0.0.1:" + std::to_string(mPeer.port()));
  // The first daemon still holds its port, so the second has to find another.
  EXPECT_NE(announced, taken);

  // The last of these writes a "t" as a JSON escape, so the check has to look at the decoded URL.
  for (const std::string add : {"add mvseg://a?tf=/etc", "add mvseg://a?st=mp4&new_domain=evil",
                                R"({"add":{"url":"mvseg://a?\u0074f=/etc"}})"}) {
    mSocket.send_to(asio::buffer(add), mPeer);
    EXPECT_THAT(receive(), testing::StartsWith("refused")) << add;
  }
  const std::string json = R"({"connect":{"time_stamp":"1"}})";
  // One datagram with four lines, of which the third is empty, brings four answers in the same
  // order. The first daemon gets the same commands through its pipe for comparison.
  mSocket.send_to(asio::buffer(json + "\r\npause 7\n\nexit\r\n"), mPeer);
  EXPECT_EQ(receive(), first.ask(json));
  EXPECT_EQ(receive(), first.ask("pause 7"));
  EXPECT_EQ(receive(), kUnknown + "\n");
  EXPECT_EQ(receive(), "Goodbye\n");
  EXPECT_EQ(daemon.wait(), 0);
}

TEST_F(DebugMode, AnswersAGetAsThePipeDoesButNotForAWebPage) {
  DaemonUnderTest daemon(mHome.path(), mCommand);
  // Its port isn't announced, and other daemons may run: ours is the one that knows this number.
  const std::string mark = std::to_string(daemon.pid());
  // The process number serves as the task limit, so that no other daemon is likely to have the
  // same.
  daemon.ask("set_max_concurrent_tasks " + mark);
  uint16_t port = 0;
  ASSERT_TRUE(support::waitUntil([&, attempt = 0]() mutable {
    // Tries the 32 ports from 27376 to 27407 in turn. A limit of 0 is refused but answered with
    // the one in force, so asking changes nothing in a foreign daemon.
    port = 27376 + attempt++ % 32;
    return get(port, "set_max_concurrent_tasks+0").ends_with(":" + mark + "}]}");
  }));

  const std::string json = R"({"order":{"seq":[1,2]}})";
  // Browsers send "none" when the user enters the address, so this request is let through, unlike
  // those of pages below.
  EXPECT_THAT(get(port, xo::utils::urlencode(json, false), "\r\nSec-Fetch-Site: none"),
              testing::AllOf(HasSubstr(" 200 "), EndsWith("\r\n\r\n" + daemon.ask(json))));
  EXPECT_THAT(get(port, "favicon.ico"), HasSubstr(" 404 "));
  // Each of these lines marks a request that a web page has caused. The lower case of the first
  // shows that header names match in any case.
  for (const char* line :
       {"\r\nsec-fetch-site: cross-site", "\r\nOrigin: null", "\r\nUpgrade: websocket"}) {
    EXPECT_THAT(get(port, "exit", line), HasSubstr(" 403 ")) << line;
  }
  // The target has to be decoded before the URL is checked: "%3Ftf%3D" is "?tf=".
  EXPECT_THAT(get(port, "add+mvseg://a%3Ftf%3D/etc"), HasSubstr("refused"));
  // A head this long gets no answer at all, and its command isn't carried out.
  EXPECT_EQ(get(port, "exit", "\r\nCookie: " + std::string(100'000, 'x')), "");
  // The port is right, but the name isn't one for this machine. A page whose own name leads to the
  // loopback address would send such a Host line.
  EXPECT_THAT(request(port, "GET /exit HTTP/1.1\r\nHost: evil.example:" + std::to_string(port)),
              HasSubstr(" 403 "));
  EXPECT_EQ(request(port, "POST /exit HTTP/1.1\r\nHost: localhost:" + std::to_string(port)), "");
  EXPECT_EQ(request(port, "\x01"), "");
  // Still answered, which shows that none of the refused exits above has ended the daemon.
  EXPECT_THAT(get(port, "exit"), EndsWith("Goodbye\n"));
  EXPECT_EQ(daemon.wait(), 0);
}

}  // namespace
}  // namespace mxget
