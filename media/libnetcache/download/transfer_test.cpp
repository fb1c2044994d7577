#include <gmock/gmock.h>

#include <atomic>
#include <chrono>

#include "common/osal/whole_file.h"
#include "media/libnetcache/download/dl_curl.h"
#include "tests/support/http_server.h"
#include "tests/support/nginx.h"
#include "tests/support/noise.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace {
using namespace std::chrono_literals;
using support::HttpReply;
using support::HttpRequest;
using support::HttpServer;
using support::waitUntil;
using testing::ElementsAre;

const std::string& Film() {
  static const std::string film = support::noise(1'000'000);
  return film;
}

// What a transfer told. Read it after the transfer, but for the atomics.
struct Told {
  std::string data;
  std::vector<int32_t> blocks, phases, events, results;
  DL_Strings headers, invalidAddresses, addresses;
  std::atomic<int64_t> bytes = 0, ticks = 0;

  static void callback(void*, void* self, int32_t event, const void* data, int32_t length) {
    static_cast<Told*>(self)->add(event, {static_cast<const char*>(data), size_t(length)});
  }

  void add(int32_t event, std::string_view text) {
    const auto code = [&] { return *reinterpret_cast<const int32_t*>(text.data()); };
    events.push_back(event);
    if (event == DL_ET_HEADER) headers.emplace_back(text);
    if (event == DL_ET_INVALID_IP) invalidAddresses.emplace_back(text);
    if (event == DL_ET_CONNECT_IP) addresses.emplace_back(text.data());
    if (event == DL_ET_PHASE) phases.push_back(code());
    if (event == DL_ET_FINISH) results.push_back(code());
    if (event == DL_ET_PROGRESS) ++ticks;
    if (event != DL_ET_DATA) return;
    data += text;
    blocks.push_back(static_cast<int32_t>(text.size()));
    bytes += std::ssize(text);
  }
};

// Serves the film on all addresses as "cdn.localhost", with a certificate that it signs itself.
// It offers HTTP/2.
class TlsServer {
 public:
  TlsServer() { EXPECT_TRUE(WriteWholeFile(mFolder / "film", Film())); }

  std::string url(const std::string& host = "cdn.localhost") const {
    return "https://" + host + ':' + mNginx.tlsPort() + "/film";
  }
  std::string certificate() const { return mFolder / "cert"; }
  // Waits until it has logged "address protocol range".
  bool answered(const std::string& request) const {
    return waitUntil(
        [&] { return ReadWholeFile(mFolder / "log").value_or("").find(request) != request.npos; });
  }

 private:
  const support::TempFolder mFolder;
  const support::Nginx mNginx{mFolder.path(), "cdn.localhost"};
};

// Three addresses of one host serve the film; nothing listens on kDead.
class Transfer : public testing::Test {
 protected:
  static constexpr char kDead[] = "127.0.0.9";

  Transfer() { serveAll({.body = Film()}); }
  ~Transfer() override {
    DL_CloseHandle(mSingle);
    MDL_CloseHandle(mMulti);
  }

  void serveAll(const HttpReply& reply) {
    for (HttpServer* server : {&mA, &mB, &mC}) server->serve("/film", reply);
  }
  std::string url(const std::string& host = "cdn.localhost") const {
    return "http://" + host + ':' + std::to_string(mA.port()) + "/film";
  }
  int32_t fetch(const std::string& address, int64_t start = 0, int64_t length = 0,
                const DL_Strings& headers = {}) {
    mTold = std::make_unique<Told>();
    return DL_Download(mSingle, address, start, length, false, Told::callback, mTold.get(),
                       headers);
  }
  int32_t fetchShared(int64_t start, int64_t length,
                      const DL_Strings& addresses = {"127.0.0.2", "127.0.0.3", "127.0.0.4"}) {
    mTold = std::make_unique<Told>();
    MDL_AddResolves(mMulti, "cdn.localhost", addresses);
    return MDL_Download(mMulti, url(), start, length, false, Told::callback, mTold.get(), {});
  }
  void set(DL_Parameter index, int32_t value) {
    ASSERT_EQ(DL_SetParameter(mSingle, index, &value, sizeof(value)), DL_OK);
  }
  bool gotFilm(size_t start, size_t length = 0) const {
    return mTold->data == Film().substr(start, length ? length : std::string::npos);
  }
  static std::string lastRange(const HttpServer& server) {
    const auto requests = server.requests();
    return requests.empty() ? "" : requests.back().headers.at("range");
  }

  HttpServer mA{"127.0.0.2"}, mB{"127.0.0.3", mA.port()}, mC{"127.0.0.4", mA.port()};
  std::unique_ptr<Told> mTold = std::make_unique<Told>();
  DLCurl* mSingle = DL_CreateHandle();
  MDLCurl* mMulti = MDL_CreateHandle();
};

TEST_F(Transfer, TellsItsPhasesThenBlocksThenItsResult) {
  ASSERT_EQ(fetch(mA.url("/film"), 100, 2600), DL_OK);
  EXPECT_TRUE(gotFilm(100, 2600));
  EXPECT_THAT(mTold->blocks, ElementsAre(1024, 1024, 552));
  EXPECT_THAT(mTold->phases, ElementsAre(50505, 50500, 50302, 50303, 50304, 50305));
  EXPECT_THAT(mTold->addresses, ElementsAre("127.0.0.2", "127.0.0.2"));
  EXPECT_THAT(std::vector(mTold->events.end() - 3, mTold->events.end()),
              ElementsAre(DL_ET_ENGINE_CODE, DL_ET_DATA, DL_ET_FINISH));
  DL_DownloadInfo info;
  DL_GetDownloadInfo(mSingle, &info);
  EXPECT_EQ(info.httpCode, 206);
  EXPECT_EQ(info.downloadSize, 2600);

  set(DL_WRITEBUFFER_SIZE_INT, 100'000);
  ASSERT_EQ(fetch(mA.url("/film"), 0, 20'000), DL_OK);
  EXPECT_THAT(mTold->blocks, ElementsAre(16384, 3616));
  EXPECT_THAT(mTold->phases, ElementsAre(50302, 50303, 50304, 50305)) << "the connection is kept";
}

TEST_F(Transfer, GivesRightBytesOrAnError) {
  const struct {
    const char* name;
    HttpReply reply;
    int32_t result;
    size_t bytes;
  } cases[] = {
      {"range ignored", {.body = Film(), .ignoreRange = true}, DL_OK, 700'000},
      {"chunked", {.body = Film(), .ignoreRange = true, .chunked = true}, DL_OK, 700'000},
      {"lower case", {.body = Film(), .lowerCaseHeaders = true}, DL_OK, 700'000},
      {"radio", {.body = Film(), .ignoreRange = true, .likeOldRadio = true}, DL_OK, 700'000},
      {"cut", {.body = Film(), .cutAfter = 2600}, CURLE_PARTIAL_FILE, 2048},
      {"too short", {.body = "abc", .ignoreRange = true}, CURLE_RANGE_ERROR, 0},
      {"late",
       {.body = Film(), .contentRange = "bytes 300001-999999/1000000"},
       CURLE_RANGE_ERROR,
       0},
      {"404", {.status = 404}, DL_ERR_HTTP_404, 0},
      {"429", {.status = 429}, DL_ERR_HTTP_4XX, 0},
      {"503", {.status = 503}, DL_ERR_HTTP_503, 0},
      {"redirect", {.headers = {"Location: " + mB.url("/film")}, .status = 302}, DL_OK, 700'000},
      {"loop", {.headers = {"Location: /film"}, .status = 302}, DL_ERR_TOO_MANY_REDIRECTS, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    mA.serve("/film", c.reply);
    EXPECT_EQ(fetch(mA.url("/film"), 300'000), c.result);
    EXPECT_THAT(mTold->results, ElementsAre(c.result));
    EXPECT_TRUE(mTold->data == Film().substr(300'000, c.bytes)) << mTold->data.size();
  }
  EXPECT_EQ(fetch("http://[/"), DL_ERR_BAD_URL);
}

TEST_F(Transfer, AsksForAnAddressWithBlanks) {
  mA.serve("/my%20film", HttpReply{.headers = {"Location: a film"}, .status = 302});
  mA.serve("/a%20film", HttpReply{.body = "film"});
  EXPECT_EQ(fetch(mA.url("/my film")), DL_OK);
  EXPECT_EQ(mTold->data, "film");
}

TEST_F(Transfer, SendsWideRangesHeadersAndPostBodies) {
  EXPECT_EQ(fetch(mA.url("/film"), 5'000'000'000, 10), DL_ERR_HTTP_416);
  EXPECT_EQ(lastRange(mA), "bytes=5000000000-5000000009");

  EXPECT_EQ(fetch(mA.url("/film"), 0, 0, {"User-Agent: us", "corvix-inter-post-data:abc"}), DL_OK);
  const HttpRequest request = mA.requests().back();
  EXPECT_EQ(request.method, "POST");
  EXPECT_EQ(request.body, "abc");
  EXPECT_EQ(request.headers.at("user-agent"), "us");
  EXPECT_FALSE(request.headers.contains("corvix-inter-post-data"));
}

TEST_F(Transfer, SignsInAsItsServerAsksAndNowhereElse) {
  const std::string address = "http://user:secret@127.0.0.2:" + std::to_string(mA.port());
  mA.serve("/moved", HttpReply{.headers = {"Location: " + mB.url("/film")}, .status = 302});
  for (const std::string scheme : {"Basic", "Digest"}) {
    SCOPED_TRACE(scheme);
    const size_t before = mA.requests().size();
    mA.serve("/film", [&](const HttpRequest& request) {
      if (request.header("authorization").starts_with(scheme)) return HttpReply{.body = Film()};
      return HttpReply{.body = std::string(9000, 'x'),
                       .headers = {"WWW-Authenticate: " + scheme + " realm=\"a\", nonce=\"b\""},
                       .status = 401,
                       .ignoreRange = true};
    });
    EXPECT_EQ(fetch(address + "/film", 5000, 70'000), DL_OK);
    EXPECT_TRUE(gotFilm(5000, 70'000));
    const auto requests = mA.requests();
    ASSERT_EQ(requests.size(), before + 2);
    EXPECT_EQ(requests[before].header("authorization"), "") << "it may be the wrong way to ask";
  }
  EXPECT_EQ(fetch(address + "/moved"), DL_OK);
  EXPECT_EQ(mB.requests().back().header("authorization"), "");
}

TEST_F(Transfer, BringsBackTheCookieThatAnotherTransferGot) {
  mA.serve("/list", {.body = "x", .headers = {"Set-Cookie: pass=1; Path=/"}});
  ASSERT_EQ(fetch(mA.url("/list")), DL_OK);
  ASSERT_EQ(fetch(mA.url("/film")), DL_OK);
  EXPECT_EQ(mA.requests().back().headers["cookie"], "pass=1");
}

TEST_F(Transfer, DecodesACompressedBodyOnlyWhereThatIsAskedFor) {
  const std::string packed = support::runShell("printf text | gzip");
  mA.serve("/list", {.body = packed, .headers = {"Content-Encoding: gzip"}});
  EXPECT_NE(fetch(mA.url("/list")), DL_OK);
  EXPECT_EQ(fetch(mA.url("/list"), 0, 0, {DL_DECODE_HEADER}), DL_OK);
  EXPECT_EQ(mTold->data, "text");
}

TEST_F(Transfer, GoesOnToTheNextAddressAndThenToTheLocalDns) {
  DL_AddResolves(mSingle, "CDN.localhost", {kDead, "127.0.0.3"});
  EXPECT_EQ(fetch(url()), DL_OK);
  EXPECT_TRUE(gotFilm(0));
  EXPECT_THAT(mTold->invalidAddresses, ElementsAre(kDead));
  EXPECT_EQ(mB.requests().size(), 1u);

  for (const std::string scheme : {"http", "rtmp"}) {
    DL_AddResolves(mSingle, "cdn.localhost", {"127.0.0.8", kDead});
    EXPECT_EQ(fetch(scheme + url().substr(4)), DL_ERR_CONNECT);
    EXPECT_THAT(mTold->invalidAddresses, ElementsAre("127.0.0.8", kDead));
    DL_DebugData debug;
    DL_GetDownloadDebugData(mSingle, &debug);
    EXPECT_EQ(debug.failurePhase, DL_FAIL_CONNECT);
    EXPECT_EQ(debug.engineCode, CURLE_COULDNT_CONNECT);
    EXPECT_THAT(debug.addressText(), testing::AnyOf("127.0.0.1", "::1"));
  }
}

TEST_F(Transfer, StaysAwayFromAnAddressThatWasReplaced) {
  for (const char* address : {"127.0.0.2", "127.0.0.3", "127.0.0.3"}) {
    DL_AddResolves(mSingle, "cdn.localhost", {address});
    EXPECT_EQ(fetch(url(), 0, 10), DL_OK);
  }
  EXPECT_EQ(mA.requests().size(), 1u);
  EXPECT_EQ(mB.requests().size(), 2u);
}

TEST_F(Transfer, KeepsToASpeedLimitUntilItIsLifted) {
  mA.serve("/film", HttpReply{.body = std::string(8'000'000, 'x')});
  DL_SetDownloadSpeed(mSingle, true, 0, 200'000, false);
  const auto began = std::chrono::steady_clock::now();
  ASSERT_EQ(DL_Download(mSingle, mA.url("/film"), 0, 0, true, Told::callback, mTold.get(), {}),
            DL_OK);
  ASSERT_TRUE(waitUntil([&] { return mTold->bytes > 300'000; }));
  EXPECT_GT(std::chrono::steady_clock::now() - began, 1s);

  DL_SetDownloadSpeed(mSingle, false, 0, 0, false);
  EXPECT_TRUE(waitUntil([&] { return mTold->bytes > 7'990'000; }));
}

TEST_F(Transfer, AStopEndsAStall) {
  const support::SilentServer silent;
  for (const std::string scheme : {"http", "https", "rtmp"}) {
    Told told;
    set(DL_CONN_TIMEOUT_INT, 3600);
    const std::string address = scheme + "://127.0.0.2:" + silent.port() + "/app/film";
    ASSERT_EQ(DL_Download(mSingle, address, 0, 0, true, Told::callback, &told, {}), DL_OK);
    ASSERT_TRUE(waitUntil([&] {
      DL_DebugData debug;
      DL_GetDownloadDebugData(mSingle, &debug);
      return scheme != "rtmp" ? told.ticks > 8 : debug.phase == DL_PHASE_CONNECTED;
    }));
    EXPECT_EQ(fetch(address), DL_ERR_BUSY);
    EXPECT_EQ(DL_AddResolves(mSingle, "", {}), DL_ERR_BUSY);
    EXPECT_EQ(DL_ResetCurlHandle(mSingle), DL_ERR_NULL_HANDLE);

    EXPECT_EQ(DL_StopDownload(mSingle), DL_OK);
    EXPECT_THAT(told.results, ElementsAre(DL_ERR_ABORTED));
  }
  EXPECT_EQ(fetch(mA.url("/film")), DL_OK);
}

TEST_F(Transfer, ABoundedStopGivesUpOnABlockedCallback) {
  std::atomic<int> step = 0;
  const auto block = [](void*, void* data, int32_t event, const void*, int32_t) {
    auto& at = *static_cast<std::atomic<int>*>(data);
    if (event != DL_ET_DATA || at != 0) return;
    at = 1;
    EXPECT_TRUE(waitUntil([&] { return at == 2; }));
  };
  ASSERT_EQ(DL_Download(mSingle, mA.url("/film"), 0, 0, true, block, &step, {}), DL_OK);
  ASSERT_TRUE(waitUntil([&] { return step == 1; }));
  EXPECT_EQ(DL_StopDownload(mSingle, 1'000'000), DL_ERR_TIMEOUT);
  step = 2;
  EXPECT_EQ(DL_StopDownload(mSingle), DL_OK);
}

TEST_F(Transfer, TheInterruptCheckAborts) {
  const auto always = [](void*) { return 1; };
  EXPECT_EQ(
      DL_Download(mSingle, mA.url("/film"), 0, 0, false, Told::callback, mTold.get(), {}, always),
      DL_ERR_ABORTED);
  EXPECT_EQ(
      MDL_Download(mMulti, mA.url("/film"), 0, 0, false, Told::callback, mTold.get(), {}, always),
      DL_ERR_ABORTED);
}

TEST_F(Transfer, RefusesBadArguments) {
  const char text[300] = {};
  EXPECT_EQ(DL_StopDownload(nullptr), DL_ERR_NULL_HANDLE);
  EXPECT_EQ(DL_Download(mSingle, url(), 0, 0, true, nullptr, nullptr, {}), DL_ERR_INVALID_PARAM);
  EXPECT_EQ(DL_SetParameter(mSingle, DL_RESERVED_INT, text, 9), DL_ERR_INVALID_PARAM);
  EXPECT_EQ(DL_SetParameter(mSingle, 10, text, 4), DL_ERR_INVALID_PARAM);
  EXPECT_EQ(DL_SetParameter(mSingle, DL_RESOLVE_ENTRY_STR, text, 300), DL_OK);
  set(DL_RESET_ENABLE_INT, 0);
  EXPECT_EQ(DL_ResetCurlHandle(mSingle), DL_ERR_INVALID_PARAM);
}

TEST_F(Transfer, ThreeAddressesShareARange) {
  ASSERT_EQ(fetchShared(100, 400'000), DL_OK);
  EXPECT_TRUE(gotFilm(100, 400'000));
  EXPECT_EQ(lastRange(mA), "bytes=100-133433");
  EXPECT_EQ(lastRange(mB), "bytes=133434-266766");
  EXPECT_EQ(lastRange(mC), "bytes=266767-400099");
  EXPECT_EQ(std::ranges::count(mTold->headers, "\r\n"), 1);

  std::vector<DL_DebugData> debug;
  MDL_GetDownloadDebugData(mMulti, &debug);
  ASSERT_EQ(debug.size(), 3u);
  EXPECT_EQ(debug[2].addressText(), "127.0.0.4");
}

TEST_F(Transfer, SharesFitWhatTheFileHas) {
  const struct {
    int64_t start, length;
    bool shared;
  } cases[] = {
      {100, 0, true},
      {0, 8192, false},
      {0, 50'000'000, false},
      {900'000, 500'000, true},
      {990'000, 20'000, false},  // the primary asks for less than it must
                                 // bring
      {599'999, 400'002, true},  // likewise, by one byte
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.length);
    const size_t before = mB.requests().size();
    EXPECT_EQ(fetchShared(c.start, c.length), DL_OK);
    EXPECT_TRUE(gotFilm(c.start, c.length));
    EXPECT_EQ(mB.requests().size() - before, c.shared);
    EXPECT_EQ(std::ranges::count(mTold->headers, "\r\n"), 1);
  }
}

TEST_F(Transfer, OneBadAddressNeverLeavesAHole) {
  const struct {
    const char* name;
    HttpServer& server;
    HttpReply reply;
    int32_t result;
  } cases[] = {
      {"primary ignores range", mA, {.body = Film(), .ignoreRange = true}, DL_OK},
      {"secondary ignores range", mB, {.body = Film(), .ignoreRange = true}, DL_OK},
      {"primary short",
       mA,
       {.body = Film().substr(0, 2000), .contentRange = "bytes 1000-1999/1000000"},
       DL_ERR_WRITE},
      {"secondary short",
       mB,
       {.body = Film().substr(0, 102'000), .contentRange = "bytes 101000-101999/1000000"},
       DL_ERR_WRITE},
      {"another file", mB, {.body = 'x' + Film()}, DL_ERR_WRITE},
      {"another file, whole", mB, {.body = 'x' + Film(), .ignoreRange = true}, DL_ERR_WRITE},
      {"cut", mC, {.body = Film(), .cutAfter = 5000}, CURLE_PARTIAL_FILE},
      {"long error page",
       mB,
       {.body = Film(), .status = 503, .ignoreRange = true},
       DL_ERR_HTTP_503},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    serveAll({.body = Film()});
    c.server.serve("/film", c.reply);
    EXPECT_EQ(fetchShared(1000, 300'000), c.result);
    EXPECT_TRUE(mTold->data == Film().substr(1000, c.result ? mTold->data.size() : 300'000));
  }
  mA.serve("/film", HttpReply{.body = Film(), .status = 404, .ignoreRange = true});
  EXPECT_EQ(fetchShared(1000, 300'000), DL_ERR_HTTP_404);
}

TEST_F(Transfer, AProxyIsAskedForTheSharesAndNotForTunnels) {
  const support::ScopedVariable proxy("http_proxy", mC.url("")), exceptions("no_proxy", "other");
  mC.serve(url(), HttpReply{.body = Film()});
  EXPECT_EQ(fetchShared(0, 300'000, {"127.0.0.2", "127.0.0.3"}), DL_OK);
  EXPECT_TRUE(gotFilm(0, 300'000));
  EXPECT_EQ(mC.requests().size(), 2u);
}

TEST_F(Transfer, ADeadAddressIsTriedAsOftenAsAskedFor) {
  const int32_t attempts = 2;
  MDL_SetParameter(mMulti, DL_IP_ATTEMPTS_INT, &attempts, sizeof(attempts));
  EXPECT_EQ(fetchShared(0, 300'000, {"127.0.0.2", kDead}), DL_ERR_CONNECT);
  EXPECT_THAT(mTold->invalidAddresses, ElementsAre(kDead, kDead));
}

TEST_F(Transfer, AStopEndsAStalledSecondary) {
  mB.serve("/film", HttpReply{.body = Film(), .delay = 1h});
  MDL_AddResolves(mMulti, "cdn.localhost", {"127.0.0.2", "127.0.0.3"});
  ASSERT_EQ(MDL_Download(mMulti, url(), 0, 200'000, true, Told::callback, mTold.get(), {}), DL_OK);
  ASSERT_TRUE(waitUntil([&] { return mTold->bytes == 100'000; }));
  EXPECT_EQ(MDL_SetDownloadSpeed(mMulti, true, 1, 2, false), DL_ERR_THREAD);
  EXPECT_EQ(MDL_ResetCurlHandle(mMulti), DL_ERR_NULL_HANDLE);

  EXPECT_EQ(MDL_StopDownload(mMulti), DL_OK);
  EXPECT_THAT(mTold->results, ElementsAre(DL_ERR_ABORTED));
  EXPECT_EQ(MDL_ResetCurlHandle(mMulti), DL_OK);
  EXPECT_EQ(fetchShared(0, 200'000, {"127.0.0.2", "127.0.0.4"}), DL_OK);
}

TEST_F(Transfer, HttpsNeedsAKnownCertificateForTheRightName) {
  const TlsServer server;
  DL_AddResolves(mSingle, "cdn.localhost", {"127.0.0.2"});
  EXPECT_EQ(fetch(server.url()), CURLE_PEER_FAILED_VERIFICATION);

  const support::ScopedVariable authorities("SSL_CERT_FILE", server.certificate());
  EXPECT_EQ(fetch(server.url("127.0.0.2")), CURLE_PEER_FAILED_VERIFICATION);
  EXPECT_EQ(fetch(server.url(), 100), DL_OK);
  EXPECT_TRUE(gotFilm(100));
  EXPECT_THAT(mTold->phases, ElementsAre(50505, 50500, 50302, 50303, 50304, 50305));

  mA.serve("/film", HttpReply{.headers = {"Location: " + server.url()}, .status = 302});
  EXPECT_EQ(fetch(mA.url("/film"), 5000, 70'000), DL_OK);
  EXPECT_TRUE(gotFilm(5000, 70'000));
}

TEST_F(Transfer, HttpsSharesARangeOverConnectionsOfTheirOwn) {
  const TlsServer server;
  const support::ScopedVariable authorities("SSL_CERT_FILE", server.certificate());
  MDL_AddResolves(mMulti, "cdn.localhost", {"127.0.0.2", "127.0.0.3"});
  EXPECT_EQ(MDL_Download(mMulti, server.url(), 0, 400'000, false, Told::callback, mTold.get(), {}),
            DL_OK);
  EXPECT_TRUE(gotFilm(0, 400'000));
  EXPECT_TRUE(server.answered("127.0.0.2 HTTP/1.1 bytes=0-199999"));
  EXPECT_TRUE(server.answered("127.0.0.3 HTTP/1.1 bytes=200000-399999"));
}

TEST_F(Transfer, HandlesMayBeClosedAtAnyMoment) {
  for (int round = 0; round < 20; ++round) {
    std::array<Told, 12> told;
    std::vector<OwnedDLCurl> handles;
    for (Told& one : told) {
      handles.emplace_back(DL_CreateHandle());
      ASSERT_EQ(DL_Download(handles.back().get(), mA.url("/film"), 0, 50'000, true, Told::callback,
                            &one, {}),
                DL_OK);
    }
    handles.clear();
    for (const Told& one : told)
      EXPECT_THAT(one.results, ElementsAre(testing::AnyOf(DL_OK, DL_ERR_ABORTED)));
  }
}

}  // namespace
