// Playlists over HTTP, as a player reads them.

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "media/libnetcache/api/test_fixture.h"
#include "media/libnetcache/tools/mv_actions_client.h"

namespace {
using namespace std::chrono_literals;
using support::HttpReply;
using testing::HasSubstr;

constexpr int32_t kRetryTimes = 309;  // properties
constexpr int32_t kConnectTimeout = 310;
constexpr int32_t kQueueMib = 10;
constexpr int32_t kProtoInfoUpload = 480;

class TimedStream : public CacheOverHttp {
 protected:
  // Asks for one byte more than the text has, so that the read ends with the end of the file or an
  // error and bytes too many would be noticed.
  std::string readAll(Reader& reader) { return reader.read(mText.size() + 1); }

  const std::string mText = noise(100'000);
};

TEST_F(TimedStream, ComesRightFromServersThatMisbehave) {
  const HttpReply good{.body = mText};
  // The target of the row with the redirect: "moved/list.m3u8" is relative to /list.m3u8 and so
  // leads here.
  serve("/moved/list.m3u8", good);
  const std::vector<HttpReply> cases[] = {
      {{.body = mText, .headers = {"Via: HTTP/1.1 x"}, .lowerCaseHeaders = true}},
      {{.body = mText, .headers = {"Content-Location: /x"}, .cutAfter = 5000}, good},
      {{.body = mText, .ignoreRange = true, .chunked = true}},
      {{.body = "gone", .headers = {"Location: moved/list.m3u8"}, .status = 302}},
      {{.body = mText, .cutAfter = 60'000}, {.body = mText, .cutAfter = 20'000}, good},
      {{.body = mText, .cutAfter = 30'000, .ignoreRange = true, .chunked = true}, good},
  };
  for (const auto& replies : cases) {
    Reader reader(serveInTurn("/list.m3u8", replies));
    // The difference of the addresses is the row's index, which names the row in a failure.
    EXPECT_TRUE(readAll(reader) == mText) << &replies - cases;
    EXPECT_EQ(reader.error, MVERR_EOF) << &replies - cases;
  }
}

TEST_F(TimedStream, EndsInAnErrorRatherThanInWrongBytes) {
  // Counts requests, not repeats: the row that is cut each time ends after three in all.
  set_property(kRetryTimes, "3");
  const HttpReply cut{.body = mText, .cutAfter = 30'000};
  const std::string page(4096, 'x');
  // A 403 takes its tag from the last three digits of the code in its headers: 403101 gives C101
  // and 403002 gives C002. After a cut, a body of another size or with other bytes must end the
  // stream at the second request.
  const struct {
    std::vector<HttpReply> replies;
    int32_t error;
    size_t requests;
  } cases[] = {
      {{{.body = page, .status = 404}}, mv_error_tag("H404"), 1},
      {{cut, {.body = page, .status = 503}}, mv_error_tag("H503"), 2},
      {{{.headers = {"Via: cache1 [403101]"}, .status = 403}}, mv_error_tag("C101"), 1},
      {{{.headers = {"Forbidden-Reason: 403002"}, .status = 403}}, mv_error_tag("C002"), 1},
      {{cut}, MVERR_HTTP_TIMEOUT, 3},
      {{cut, {.body = noise(mText.size(), 2)}}, MVERR_OPERATION, 2},
      {{cut, {.body = mText.substr(0, 100)}}, MVERR_OPERATION, 2},
      {{{.status = 204}}, MVERR_OPERATION, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const size_t before = mServer.requests().size();
    Reader reader(serveInTurn("/list.m3u8", c.replies));
    EXPECT_TRUE(mText.starts_with(readAll(reader)));
    EXPECT_EQ(reader.error, c.error);
    EXPECT_EQ(mServer.requests().size() - before, c.requests);
  }
}

TEST_F(TimedStream, TellsItsClientWhereItCameFrom) {
  const std::string target = serve("/b/list.m3u8", {.body = mText});
  // A second URL is joined on behind a semicolon, while the semicolon within the path belongs to
  // the first URL. The target checked below shows that the first one was asked.
  Reader reader(serve("/a;b.m3u8", {.headers = {"Location: /b/list.m3u8"}, .status = 302}) +
                ";http://films.invalid/");
  readAll(reader);
  // Closed before the checks, as they read the closing record too.
  mvcache_close(reader.id);

  EXPECT_EQ(reader.heard->all(MV_NOTICE_INFO).at(0).stringOr("dl_session_redirect_url"), target);
  const MVMessage complete = reader.heard->all(MV_NOTICE_COMPLETE).at(0);
  EXPECT_EQ(complete.stringOr("source_url"), target);
  EXPECT_EQ(complete.int32Or("source_id", -1), reader.id);
  const std::string record = reader.heard->infos(MV_INFO_CLOSING).at(0).stringOr("vpm_info");
  EXPECT_THAT(record, HasSubstr(";127.0.0.3;" + target + "&error_code=0;"));
  // Both numbers are the size of mText.
  EXPECT_THAT(record, HasSubstr(";100000;100000;"));
}

TEST_F(TimedStream, AsksTheNextAddressForWhatOneLacks) {
  // Serves nothing and comes first in the resolver's answer. It takes the main server's port,
  // because the URL names one port for both addresses.
  support::HttpServer lacking("127.0.0.4", mServer.port());
  serve("/list.m3u8", {.body = mText});
  mvcache_set_httpdns_resolver([](const char*, char* out, int32_t size) {
    return snprintf(out, size, "127.0.0.4;127.0.0.3");
  });
  Reader reader(namedUrl("/list.m3u8"));
  EXPECT_TRUE(readAll(reader) == mText);
  EXPECT_EQ(lacking.requests().size(), 1);
}

TEST_F(TimedStream, GoesAroundAProxyThatIsGone) {
  serve("/list.m3u8", {.body = mText});
  const std::string port = std::to_string(mServer.port());
  Reader reader("http://127.0.0.1:1/127.0.0.3:" + port + "/list.m3u8?iscdn=p2p");
  EXPECT_TRUE(readAll(reader) == mText);
}

TEST_F(TimedStream, GivesAProxyThatIsBackOneMoreChance) {
  // Static, since a lambda passed as a plain function pointer cannot capture; set to 0 below so
  // that a repeated run in the same process counts afresh.
  static std::atomic<int> questions;
  questions = 0;
  mvcache_set_pcdn_callbacks(nullptr, [](const char*, const char*, char* answer, int32_t size) {
    ++questions;
    snprintf(answer, size, "p2p_started");
  });
  serve("/list.m3u8", {.body = mText});
  const std::string port = std::to_string(mServer.port());
  Reader reader("http://127.0.0.1:1/127.0.0.3:" + port + "/list.m3u8?iscdn=p2p");
  EXPECT_TRUE(readAll(reader) == mText);
  EXPECT_EQ(questions, 1);
}

TEST_F(TimedStream, TriesHttpsAfterEndlessRedirects) {
  const std::string url = serve("/a.m3u8", {.headers = {"Location: /a.m3u8"}, .status = 302});
  static std::atomic<bool> askedForHttps;
  askedForHttps = false;
  // The source is made without a listener, so the log shows the attempt over https. The flag is
  // atomic because the line may be written on another thread.
  mvplog_set_callback(nullptr, [](void*, const char* line) {
    if (strstr(line, "url[https://127.0.0.3:")) askedForHttps = true;
  });
  const int32_t id = mvcache_create_from_uri(url, nullptr);
  mvcache_open(id, true);
  EXPECT_TRUE(support::waitUntil([] { return askedForHttps.load(); }));
  mvcache_release(id, 0);
}

TEST_F(TimedStream, TellsTheServerOfTheNetworkWhenAskedTo) {
  struct Client : MVEmptyActionsClient {
    std::string GetNetInfo() override { return "wifi"; }
  };
  mv_set_actions_client_maker([] { return std::unique_ptr<IMVActionsClient>(new Client); });
  const std::string url = serve("/list.m3u8", {.body = mText});
  // One reader for each value, opened and released in turn, so that request 0 belongs to "0" and
  // request 1 to "1".
  for (const char* upload : {"0", "1"}) {
    set_property(kProtoInfoUpload, upload);
    Reader reader(url);
  }
  // The fixture does not take the maker back, so it is done here to keep the client out of later
  // tests.
  mv_set_actions_client_maker(nullptr);
  EXPECT_FALSE(mServer.requests().at(0).headers.contains("ruv-x-proto-info"));
  EXPECT_EQ(mServer.requests().at(1).headers.at("ruv-x-proto-info"), "wifi");
}

TEST_F(TimedStream, AsksAgainWhenNothingComes) {
  set_property(kConnectTimeout, "0");
  // The first reply stays silent for ten minutes, so the text has to come from a second request.
  Reader reader(serveInTurn("/list.m3u8", {{.delay = 10min}, {.body = mText}}));
  EXPECT_TRUE(readAll(reader) == mText);
}

TEST_F(TimedStream, StartsOverAfterARestartOrASeek) {
  set_property(kQueueMib, "1");
  // The long one is still waiting for room in the queue.
  for (const std::string& text : {mText, noise(3 << 20)}) {
    Reader reader(serve("/list.m3u8", {.body = text}));
    EXPECT_TRUE(reader.read(1000) == text.substr(0, 1000));
    MVMessage restartCommand(MV_CMD_RESTART);
    mvcache_get_source(reader.id)->config(restartCommand);
    // Begins at byte 0 again, not at 1000 where the read before the restart stopped.
    EXPECT_TRUE(reader.read(5000) == text.substr(0, 5000));
    EXPECT_EQ(mvcache_read_seek(reader.id, 0, 0, 0), 0);
    EXPECT_TRUE(reader.read(text.size() + 1) == text);
  }
}

TEST_F(TimedStream, StopsWaitingForAServerWhenItIsInterruptedOrClosed) {
  const std::string url = serve("/list.m3u8", {.delay = 10min});
  for (const auto stop : {mvcache_interrupt, mvcache_close}) {
    const size_t before = mServer.requests().size();
    const int32_t id = mvcache_create_from_uri(url, nullptr);
    // The opening blocks until the server answers, so it needs a thread of its own; the stop must
    // make it return -1.
    const std::jthread player([id] { EXPECT_EQ(mvcache_open(id, false), -1); });
    // Once the request has arrived, the opening is really waiting for the server, and the stop
    // meets it there.
    EXPECT_TRUE(support::waitUntil([&] { return mServer.requests().size() > before; }));
    stop(id);
  }
}

TEST_F(TimedStream, IsOpenedSoughtAndClosedUnderItsReader) {
  set_property(kQueueMib, "1");
  const std::string text = noise(2 << 20);
  // Three states to be closed in: 2 MiB at 200,000 bytes a second takes about ten seconds and is
  // still loading, the fast one can fill the queue of 1 MiB, and the last finds no server.
  const std::string urls[] = {serve("/slow.m3u8", {.body = text, .bytesPerSecond = 200'000}),
                              serve("/fast.m3u8", {.body = text}), "rtmp://127.0.0.2:1/refused"};
  for (int round = 0; round < 200; ++round) {
    const int32_t id = mvcache_create_from_uri(urls[round % 3], nullptr);
    ASSERT_EQ(mvcache_open(id, round % 2), 0);
    std::jthread player([&] {
      std::string bytes(100, '\0');
      mvcache_read_seek(id, round, 0, 0);
      const int32_t count = mvcache_read(id, bytes.data(), round % 3 == 2 ? 0 : 100);
      // The text is expected from its beginning whatever round was given to the seek. An error
      // counts as an empty string, which passes.
      EXPECT_TRUE(text.starts_with(bytes.substr(0, std::max(count, 0))));
    });
    std::this_thread::sleep_for(round % 7 * 1ms);  // to meet it in different places
    MVDownloadStatInfo info;
    mvcache_get_source(id)->getDownloadStatInfo(info);
    // Closes while the player may still be reading. The release waits for the join, so that the id
    // stays valid for as long as the thread uses it.
    mvcache_close(id);
    player.join();
    mvcache_release(id, 0);
  }
}
}  // namespace
