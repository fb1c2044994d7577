// Streams of slices over HTTP, as a player reads them.

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "common/osal/whole_file.h"
#include "media/libnetcache/api/test_fixture.h"
#include "media/libnetcache/tools/mv_actions_client.h"
#include "media/m3u/playlist_url.h"
#include "tests/support/media_file.h"

namespace {
using namespace std::chrono_literals;
using support::HttpReply;
using support::HttpRequest;
using support::HttpServer;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr int32_t kMiB = 1 << 20;
constexpr int32_t kPlayer = 7;
// More than the noise bodies below leave to be read, so a read of this length runs to the end of
// the stream or to an error instead of stopping at its count.
constexpr size_t kAll = 8 * kMiB;
constexpr char kSliceId[] = "playlist slice id";

// The player's address strategy: one connection to each of `addresses`, or to the first only.
struct Strategy : MVEmptyActionsClient {
  int32_t GetIpList(const std::string&, int32_t, int32_t, std::vector<std::string>* ips,
                    int32_t*) override {
    const std::scoped_lock guard(lock);
    *ips = addresses;
    return 0;
  }
  void GetMultiDownloadInfo(const std::string&, int32_t, int32_t* count) override {
    *count = connections;
  }

  // The cache makes its own Strategy objects through the maker, so the list and the count are
  // static and a later call also reaches objects already made. Call it before opening the stream
  // that shall use the addresses.
  static void use(std::vector<std::string> list, int32_t count = 1) {
    const std::scoped_lock guard(lock);
    addresses = std::move(list);
    connections = count;
    mv_set_actions_client_maker(
        []() -> std::unique_ptr<IMVActionsClient> { return std::make_unique<Strategy>(); });
  }

  static inline std::mutex lock;
  static inline std::vector<std::string> addresses;
  static inline std::atomic<int32_t> connections;
};

// Takes and returns the message by value so that calls can be nested: With("a", 1, With("b", 2))
// sets b first, then a.
MVMessage With(const char* key, int32_t value, MVMessage message = MVMessage()) {
  message.setInt32(key, value);
  return message;
}

// A source whose first slice, number 0, is `url`.
class Stream : public Reader {
 public:
  // The base class opens the source at once, so error already holds the result of the opening when
  // the constructor returns. With single false, further slices can follow through append().
  explicit Stream(const std::string& url, bool single = true, bool preload = false)
      : Reader(MVSchemeParser::encode(url, {{"playerid", std::to_string(kPlayer)},
                                            {"ads", "0"},
                                            {"sliceid", "0"},
                                            {"singleslice", single ? "1" : "0"}}),
               With("keep_alive", 1, With("url_type", 2)), preload) {}

  void config(MVMessage message) const { mvcache_get_source(id)->config(message); }
  // Each call also moves max_segment_no to its own slice, so slices are appended in rising order:
  // after append(1) and append(2) the stream ends behind slice 2.
  void append(int32_t sliceId, const std::string& url, MVMessage more = MVMessage()) const {
    more.setString("append_new_url", url);
    more.setInt32("append_new_url_chunkid", sliceId);
    more.setInt32("max_segment_no", sliceId);
    config(std::move(more));
  }
  // A message without the key gives -1 and keeps its place, so there is one value for each notice.
  std::vector<int32_t> heardValues(int32_t code, const char* key) const {
    std::vector<int32_t> values;
    for (const MVMessage& message : heard->all(code)) values.push_back(message.int32Or(key, -1));
    return values;
  }
  // Having read the last byte does not show that the notice has been heard, so tests wait here
  // before they compare notices.
  bool awaitCompleted(size_t count) const {
    return support::waitUntil([&] { return heard->all(MV_NOTICE_COMPLETE).size() >= count; });
  }
};

class Slices : public CacheOverHttp {
 protected:
  // Runs before the base class finishes the cache, and keeps a Strategy from reaching the next
  // test.
  ~Slices() override { mv_set_actions_client_maker(nullptr); }

  static void set(const char* key, int32_t value) {
    mvcache_set_config(MV_PLAYER_NONE, With(key, value));
  }
  static std::string pathOf(const std::string& name) { return "/show/" + name + ".ts"; }
  // Needs at least one reply, as the last one answers all further requests. Serving a name again
  // starts anew with the first reply. The vid lets a slice be kept on disk; tests that want none
  // build the URL from pathOf() themselves.
  std::string serve(const std::string& name, std::vector<HttpReply> replies) {
    return serveInTurn(pathOf(name), std::move(replies)) + "?vid=show";
  }
  // Counts from the start of the test, also across restart(), since the server belongs to the
  // fixture. The query plays no part in the comparison.
  size_t requestsFor(const std::string& name) const {
    return std::ranges::count(mServer.requests(), pathOf(name), &HttpRequest::path);
  }

  // Ranges in the tests rest on this size: the last byte is 299999 and a third is 100,000 bytes.
  const std::string mSlice = noise(300'000);
};

TEST_F(Slices, AFaultyServerGivesRightBytesOrAnErrorAlsoOnDisk) {
  const HttpReply good{.body = mSlice}, cut{.body = mSlice, .cutAfter = 100'000};
  const HttpReply busy{.body = std::string(4096, 'x'), .status = 503, .ignoreRange = true};
  // Each name is a path of its own, so that the rows can be read together. But "moved" leads to
  // /show/lower.ts, the path of the row "lower", and needs that row. In "changed" the size differs
  // after the cut, in "replaced" only the ETag and the bytes do; joining the two pieces would give
  // wrong bytes, so both must fail.
  const struct {
    const char* name;
    std::vector<HttpReply> replies;
    int32_t error = MVERR_EOF;
  } cases[] = {
      {"lower", {{.body = mSlice, .lowerCaseHeaders = true}}},
      {"via", {{.body = mSlice, .headers = {"Via: HTTP/1.1 x", "Content-Location: /y"}}}},
      {"cut", {cut, good}},
      {"norange", {cut, {.body = mSlice, .ignoreRange = true}}},
      {"chunked", {{.body = mSlice, .ignoreRange = true, .chunked = true}}},
      {"chunkedcut",
       {{.body = mSlice, .cutAfter = 100'000, .ignoreRange = true, .chunked = true}, good}},
      {"moved", {{.headers = {"Location: lower.ts"}, .status = 302}}},
      {"busy", {cut, busy, busy, busy, busy, busy, busy, busy, good}},
      {"late", {{.body = "no", .status = 404}, good}},
      {"changed", {cut, {.body = noise(400'000, 2)}}, MVERR_FILE_IO},
      {"headcut", {{.body = mSlice, .cutHeadAfter = 40}, good}},
      {"login",
       {{.body = "<html>Log in</html>",
         .headers = {"Content-Type: text/html"},
         .ignoreRange = true},
        good}},
      {"mistyped", {{.body = mSlice, .headers = {"Content-Type: text/html"}}}},
      {"gzip", {{.body = "packed", .headers = {"Content-Encoding: gzip"}}, good}},
      {"unplaced", {cut, {.body = mSlice, .status = 206, .ignoreRange = true}, good}},
      {"replaced",
       {{.body = mSlice, .headers = {"ETag: 1"}, .cutAfter = 100'000},
        {.body = noise(mSlice.size(), 2), .headers = {"ETag: 2"}}},
       MVERR_FILE_IO},
      {"nototal",
       {{.body = mSlice.substr(0, 1000), .contentRange = "bytes 0-999/*"},
        {.body = mSlice, .contentRange = "bytes 1000-299999/*"},
        good}},
      {"missing", {cut, {.body = "no", .status = 404}}, mv_error_tag("H404")},
      {"huge", {{.body = mSlice, .contentRange = "bytes 0-299999/99999999999999"}}, MVERR_NOMEM},
  };
  const auto read = [&](const auto& c) {
    SCOPED_TRACE(c.name);
    Stream stream(serve(c.name, c.replies));
    const std::string got = stream.read(kAll);
    EXPECT_EQ(stream.error, c.error);
    EXPECT_TRUE(c.error == MVERR_EOF ? got == mSlice : mSlice.starts_with(got));
  };
  {
    // At once, as some wait for seconds before they try again.
    std::vector<std::jthread> readers;
    // The captured c refers to the row itself and stays valid after the loop step. The threads are
    // joined at the end of the block, before restart() takes the cache away from them.
    for (const auto& c : cases) readers.emplace_back([&read, &c] { read(c); });
  }
  restart();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const size_t before = requestsFor(c.name);
    EXPECT_TRUE(Stream(serve(c.name, {good})).read(kAll) == mSlice);
    // A row that ended well must be whole on disk and need no request. One that ended in an error
    // must need exactly one, to the server that is now good.
    EXPECT_EQ(requestsFor(c.name) - before, c.error == MVERR_EOF ? 0u : 1u);
  }
}

TEST_F(Slices, KeepTheirOrderAndOneThatRanOutOfTimeIsFetchedAgainInTheNextRun) {
  std::vector<std::string> parts, urls;
  for (const int seconds : {1, 2, 3}) {
    const auto file = support::mediaFile({.seconds = seconds, .container = "ts"});
    parts.push_back(ReadWholeFile(file).value());
    std::vector<HttpReply> replies = {{.body = parts.back()}};
    // The first request for the two-second slice gets 200 bytes a second, so that its timeout of 1
    // strikes after a small part; later requests get the whole at full speed.
    if (seconds == 2) replies.insert(replies.begin(), {.body = parts[1], .bytesPerSecond = 200});
    urls.push_back(serve(std::to_string(seconds), replies));
  }
  {
    Stream stream(urls[0], false);
    stream.append(1, urls[1], With("download timeout", 1));
    stream.append(2, urls[2]);
    const std::string got = stream.read(kAll);
    EXPECT_EQ(stream.error, MVERR_EOF);
    // If got were shorter than the two whole parts, this would wrap round to a huge number and the
    // next check would fail.
    const size_t arrived = got.size() - parts[0].size() - parts[2].size();
    EXPECT_LT(arrived, parts[1].size());
    EXPECT_TRUE(got == parts[0] + parts[1].substr(0, arrived) + parts[2]);
    ASSERT_TRUE(stream.awaitCompleted(3));
    EXPECT_THAT(stream.heardValues(MV_NOTICE_COMPLETE, "dl_timeout"), ElementsAre(0, 1, 0));
    EXPECT_THAT(stream.heardValues(MV_NOTICE_SLICE_READ_END, kSliceId), ElementsAre(0, 1, 2));
  }
  restart();
  const size_t before = mServer.requests().size();
  Stream stream(urls[0], false);
  stream.append(1, urls[1]);
  stream.append(2, urls[2]);
  EXPECT_TRUE(stream.read(kAll) == parts[0] + parts[1] + parts[2]);
  // Slices 0 and 2 come from disk. The one request is for slice 1, whose path is "2" because the
  // files are named by their seconds.
  ASSERT_EQ(mServer.requests().size(), before + 1);
  EXPECT_EQ(mServer.requests().back().path(), pathOf("2"));
}

TEST_F(Slices, NoneWithoutAVideosIdComesFromTheDisk) {
  // Both rounds use the same URL without a vid but different bytes, so a copy kept over the
  // restart would show up as the first body in the second round.
  for (const int seed : {1, 2}) {
    const std::string slice = noise(300'000, seed);
    serve("a", {{.body = slice}});
    EXPECT_TRUE(Stream(mServer.url(pathOf("a"))).read(kAll) == slice);
    restart();
  }
}

TEST_F(Slices, AnEmptyOneAndAWrongSizeInThePlaylistHoldNobodyUp) {
  Stream stream(serve("empty", {{.ignoreRange = true}}), false);
  const HttpReply whole{.body = mSlice, .ignoreRange = true};
  // The sizes given are wrong both ways, 900,000 and 10 for a slice of 300,000 bytes; what the
  // server sends must decide.
  stream.append(1, serve("a", {whole}), With("chunk_size", 900'000));
  stream.append(2, serve("b", {whole}), With("chunk_size", 10));
  EXPECT_TRUE(stream.read(kAll) == mSlice + mSlice);
  EXPECT_EQ(stream.error, MVERR_EOF);
}

TEST_F(Slices, AFewThatTheServerHasLostArePassedOver) {
  // Three lost slices in a row are skipped, while a fourth ends the stream with the server's 404.
  const struct {
    int32_t missing, error;
  } cases[] = {{1, MVERR_EOF}, {3, MVERR_EOF}, {4, mv_error_tag("H404")}};
  for (const auto& c : cases) {
    Stream stream(serve("a", {{.body = mSlice}}), false);
    for (int32_t n = 1; n <= c.missing; ++n)
      stream.append(n, mServer.url("/show/lost" + std::to_string(n) + ".ts?vid=show"));
    stream.append(c.missing + 1, serve("b" + std::to_string(c.missing), {{.body = mSlice}}));
    EXPECT_TRUE(stream.read(kAll) == (c.error == MVERR_EOF ? mSlice + mSlice : mSlice));
    EXPECT_EQ(stream.error, c.error) << c.missing;
  }
}

TEST_F(Slices, WaitOnDiskWhileMemoryIsFull) {
  // With the second URL nothing is stored, so that what was loaded ahead must be fetched again.
  for (const std::string query : {"?vid=show", "?v=show"}) {
    for (const int32_t tasks : {1, 3}) {
      restart();
      set("buffer_control", 1);
      set("fast_mode_extarnal_size_mb", 16);
      mvcache_set_max_task_num(kPlayer, tasks);
      std::string film;
      std::optional<Stream> stream;
      for (int32_t i = 0; i < 5; ++i) {
        // Names 10 to 14 for one task and 30 to 34 for three keep the second round from finding
        // the slices of the first on disk.
        const std::string part = noise(kMiB, i), name = std::to_string(tasks * 10 + i);
        serve(name, {{.body = part}});
        const std::string url = mServer.url(pathOf(name)) + query;
        i == 0 ? void(stream.emplace(url, false)) : stream->append(i, url);
        film += part;
      }
      // Nothing has been read yet, so the five slices must finish without a reader making room.
      ASSERT_TRUE(stream->awaitCompleted(5));
      EXPECT_THAT(stream->heardValues(MV_NOTICE_COMPLETE, "cache queue size"), testing::Each(1));
      EXPECT_TRUE(stream->read(kAll) == film) << query << " " << tasks;
    }
  }
}

TEST_F(Slices, NoneStartsBetweenAbortAndResume) {
  Stream stream(serve("a", {{.body = mSlice}}), false);
  stream.config(MVMessage(MV_CMD_ABORT));
  // Answered in turn: when it is heard, the abort and the new slice have been dealt with.
  const auto scanned = [&](size_t times) {
    // Each call is expected to bring two notices, and the list is not emptied in between, so
    // scanned(2) waits for four.
    mvcache_config_by_player_id(kPlayer, MV_SET_STREAM_TYPE, "show");
    return support::waitUntil(
        [&] { return stream.heard->all(MV_NOTICE_CACHED_FILES).size() >= 2 * times; });
  };
  ASSERT_TRUE(scanned(1));
  stream.append(1, serve("b", {{.body = mSlice}}));
  // Asks for exactly the first slice: one byte more would have to wait for slice 1, which may not
  // start before the resume.
  EXPECT_TRUE(stream.read(mSlice.size()) == mSlice);
  ASSERT_TRUE(stream.awaitCompleted(1) && scanned(2));
  EXPECT_EQ(stream.heard->infos(MV_INFO_DOWNLOAD_URL).size(), 1u);
  stream.config(MVMessage(MV_CMD_RESUME));
  EXPECT_TRUE(stream.read(kAll) == mSlice);
}

TEST_F(Slices, ASingleOneIsSoughtBeforeItHasBegunAndAfterItsEnd) {
  // Opened as a preload from a server that waits 50 ms, so that the seek can come before the first
  // answer.
  Stream stream(serve("a", {{.body = mSlice, .delay = 50ms}}), true, true);
  EXPECT_TRUE(stream.readAt(1000, kAll) == mSlice.substr(1000));
  EXPECT_EQ(stream.error, MVERR_EOF);
  // Works after the end because readAt() clears the error, with which read() would return at once.
  EXPECT_TRUE(stream.readAt(7, 50) == mSlice.substr(7, 50));
}

TEST_F(Slices, LocalFilesAreReadButNoRedirectLeadsToOne) {
  // The temporary stream is destroyed at the end of the statement, which flushes and closes the
  // file before it is read.
  std::ofstream(mHome / "a.ts") << mSlice;
  const std::string local = kLocalContentSentinel + (mHome / "a.ts").string();
  EXPECT_TRUE(Stream(local).read(kAll) == mSlice);
  EXPECT_EQ(Stream(local + "x").error, MVERR_FILE_IO);

  set("retry_times", 1);
  // The path that could be opened directly above must fail when a server names it in a redirect;
  // which error comes is left open.
  EXPECT_LT(Stream(serve("a", {{.headers = {"Location: " + local}, .status = 302}})).error, 0);
}

TEST_F(Slices, ASpeedLimitHoldsForTheNextOneToo) {
  Stream stream(serve("a", {{.body = "first"}}), false);
  ASSERT_TRUE(stream.awaitCompleted(1));
  stream.config(With("limit_speed", 200'000));
  const auto start = std::chrono::steady_clock::now();
  stream.append(1, serve("b", {{.body = mSlice}}));
  EXPECT_TRUE(stream.read(kAll) == "first" + mSlice);
  ASSERT_TRUE(stream.awaitCompleted(2));
  // 300,000 bytes at 200,000 a second take 1.5 seconds, so the bound leaves a wide margin. The
  // first slice was complete before the limit was set and adds nothing.
  EXPECT_GT(std::chrono::steady_clock::now() - start, 500ms);
}

TEST_F(Slices, APlayersLimitHoldsForItsLaterSourcesUntilItIsLifted) {
  const auto limit = [](int32_t speed) {
    ASSERT_EQ(mvcache_config_by_player_id(kPlayer, MV_SET_LIMIT_SPEED, &speed), 0);
  };
  // Opened before the limit is set, while the source that is measured comes after it and must take
  // the limit over from the player.
  Stream first(serve("a", {{.body = "first"}}));
  limit(200'000);
  const auto start = std::chrono::steady_clock::now();
  const std::string slice = noise(kAll);  // 40 seconds at that rate
  Stream later(serve("b", {{.body = slice}}));
  EXPECT_TRUE(later.read(400'000) == slice.substr(0, 400'000));
  EXPECT_GT(std::chrono::steady_clock::now() - start, 500ms);
  limit(0);
  EXPECT_TRUE(later.read(kAll) == slice.substr(400'000));
  // At the limit the rest alone would take about 40 seconds, so less than 30 in all shows that it
  // was lifted.
  EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
}

TEST_F(Slices, APausedPlayerBeginsNoSliceInItsLaterSourcesEither) {
  const Stream first(serve("a", {{.body = "first"}}));
  Stream later(serve("b", {{.body = "second"}}), false);
  ASSERT_TRUE(later.awaitCompleted(1));
  EXPECT_EQ(mvcache_config_by_player_id(kPlayer, MV_SET_STOP_DOWNLOAD, nullptr), 0);
  later.append(1, serve("c", {{.body = mSlice}}));
  // Waits for what must not happen: the condition gets 300 ms to come true and must still be
  // false.
  EXPECT_FALSE(support::waitUntil([&] { return requestsFor("c") > 0; }, 300ms));
  EXPECT_EQ(mvcache_config_by_player_id(kPlayer, MV_SET_RESUME_DOWNLOAD, nullptr), 0);
  EXPECT_TRUE(later.read(kAll) == "second" + mSlice);
}

TEST_F(Slices, RetriesEnd) {
  set("retry_times", 2);
  EXPECT_EQ(Stream(serve("a", {{.body = mSlice, .cutAfter = 0}}), true, true).read(kAll), "");
  // One first request and two retries.
  EXPECT_EQ(requestsFor("a"), 3u);
  // Nothing is expected to listen on port 1. The refused connection gives the same error as a
  // timeout, already on opening.
  EXPECT_EQ(Stream("http://127.0.0.2:1/show/a.ts").error, MVERR_HTTP_TIMEOUT);
}

TEST_F(Slices, AServerThatNeverSendsOneIsSoonGivenUp) {
  const HttpReply packed{.body = "packed", .headers = {"Content-Encoding: gzip"}};
  Stream stream(serve("a", {packed}));
  EXPECT_EQ(stream.read(kAll), "");
  EXPECT_EQ(stream.error, MVERR_HTTP_TIMEOUT);
  // The same packed answer comes to every request, and the tries end after six although this test
  // sets no retry_times.
  EXPECT_EQ(requestsFor("a"), 6u);
}

TEST_F(Slices, ASilentServerIsAskedAgain) {
  set("first_packet_timeout", 1);
  EXPECT_TRUE(Stream(serve("a", {{.delay = 60s}, {.body = mSlice}})).read(kAll) == mSlice);
}

TEST_F(Slices, ASlowOneGetsMoreTimeAndAtLastAllThatItNeeds) {
  set("complete_timeout_init", 1);
  set("complete_timeout_max", 2);
  // At 2000 bytes a second the first reply would need 150 seconds and runs into the limit. The
  // second waits 1.5 seconds, more than the initial limit of 1 but less than the maximum of 2, so
  // it gets through only if the limit has grown.
  Stream stream(
      serve("a", {{.body = mSlice, .bytesPerSecond = 2000}, {.body = mSlice, .delay = 1500ms}}));
  EXPECT_TRUE(stream.read(kAll) == mSlice);
  EXPECT_EQ(requestsFor("a"), 2u);
}

TEST_F(Slices, AStalledReaderHasItsSliceResumed) {
  set("first_packet_timeout", 600);
  set("complete_timeout_init", 0);
  // The second reply is silent for ten minutes, as long as first_packet_timeout allows, so it is
  // the waiting reader that must bring about the third request. That one goes on behind the 5000
  // bytes received.
  Stream stream(
      serve("a", {{.body = mSlice, .cutAfter = 5000}, {.delay = 10min}, {.body = mSlice}}));
  EXPECT_TRUE(stream.read(kAll) == mSlice);
  EXPECT_EQ(ranges().back(), "bytes=5000-299999");
}

TEST_F(Slices, ACancelledOneIsReadAsFarAsItCameAndDoesNotEndTheStream) {
  const std::string url = serve("a", {{.body = mSlice, .bytesPerSecond = 2000}, {.body = mSlice}});
  Stream stream(url, false);
  stream.config(With("max_segment_no", 0));
  std::string got = stream.read(100);
  stream.config(With("action for slice id", 0, With("cancel download", 1)));
  ASSERT_TRUE(support::waitUntil([&] {
    char bytes[4096];
    // A negative result, such as a stall, appends nothing.
    got.append(bytes, std::max(mvcache_read(stream.id, bytes, sizeof(bytes)), 0));
    return !stream.heard->all(MV_NOTICE_SLICE_READ_END).empty();
  }));
  EXPECT_TRUE(mSlice.starts_with(got));
  char byte = 0;
  // Slice 0 was named as the last, yet after its cancelling the stream waits for more instead of
  // reporting its end.
  EXPECT_EQ(mvcache_read(stream.id, &byte, 1), MVERR_STALL);

  // The same number may be appended again and is then read from its beginning, not from where the
  // cancelled one stopped.
  stream.append(0, url);
  EXPECT_TRUE(stream.read(kAll) == mSlice);
  EXPECT_EQ(stream.error, MVERR_EOF);
  ASSERT_TRUE(stream.awaitCompleted(2));
  EXPECT_THAT(stream.heardValues(MV_NOTICE_COMPLETE, "dl_timeout"), ElementsAre(1, 0));
}

TEST_F(Slices, EndlessRedirectsAreTriedOnceMoreOverHttps) {
  set("retry_times", 0);
  Stream stream(serve("a", {{.headers = {"Location: a.ts"}, .status = 302}}));
  EXPECT_LT(stream.error, 0);
  const std::vector<MVMessage> tries = stream.heard->infos(MV_INFO_DOWNLOAD_URL);
  // Without retries there is one try over http and one over https.
  EXPECT_EQ(tries.size(), 2u);
  MVDownloadStatInfo info;
  mvcache_get_download_stat_info(kPlayer, info);
  EXPECT_THAT(info.url.c_str(), testing::StartsWith("https://127.0.0.3"));
}

TEST_F(Slices, LaterOnesComeFromTheNewDomain) {
  HttpServer other("127.0.0.4");
  other.serve(pathOf("b"), {.body = "second"});
  Stream stream(serve("a", {{.body = "first"}}), false);
  const std::string domain = "127.0.0.4:" + std::to_string(other.port());
  mvcache_config_by_player_id(kPlayer, MV_SET_SWITCH_DOMAIN, domain.c_str());
  // The URL still names the first server, which has nothing under this path, so "second" can come
  // from the new domain alone.
  stream.append(1, mServer.url(pathOf("b")));
  EXPECT_EQ(stream.read(kAll), "firstsecond");
}

TEST_F(Slices, TheClientHearsWhichAreOnDisk) {
  set("enable_cached_duration_update", 1);
  // The list is made of the ts_seg_no values, not of slice numbers: slice 0 is reported as "1".
  Stream stream(serve("1", {{.body = mSlice}}) + "&ts_seg_no=1", false);
  const auto heardLast = [&](const std::string& list) {
    return support::waitUntil([&] {
      const std::vector<MVMessage> all = stream.heard->all(MV_NOTICE_CACHED_FILES);
      return !all.empty() && all.back().stringOr("cached_files") == list;
    });
  };
  ASSERT_TRUE(heardLast("1"));
  stream.append(1, serve("2", {{.body = mSlice}}) + "&ts_seg_no=2");
  EXPECT_TRUE(heardLast("1,2"));
}

TEST_F(Slices, ASlowTimeIsReportedWhenItIsOver) {
  set("jitter_duration_threshold", 1);
  set("jitter_low_threshold", 400);
  // The silence of 2.5 seconds is the slow time. 1 MiB at 200,000 bytes a second then takes about
  // five seconds more, in which its end can be noticed.
  Stream stream(serve("a", {{.body = noise(kMiB), .delay = 2500ms, .bytesPerSecond = 200'000}}));
  ASSERT_TRUE(support::waitUntil([&] { return !stream.heard->infos(MV_INFO_JITTER).empty(); }));
  EXPECT_EQ(stream.heard->infos(MV_INFO_JITTER)[0].stringOr("jitter_event_ip"), "127.0.0.3");
}

TEST_F(Slices, AClosedAddressIsPassedOver) {
  serve("a", {{.body = mSlice}});
  // The test has no server at the first address, and the system cannot resolve the name, so the
  // bytes must come through the second entry.
  Strategy::use({"127.0.0.2", "127.0.0.3"});
  Stream stream(namedUrl(pathOf("a")));
  EXPECT_TRUE(stream.read(kAll) == mSlice);
  EXPECT_EQ(stream.heard->infos(MV_INFO_ADDRESS_CHANGED).back().stringOr("upload cdn ip"),
            "127.0.0.3");
}

TEST_F(Slices, ThreeAddressesBringAThirdEach) {
  HttpServer second("127.0.0.4", mServer.port()), third("127.0.0.5", mServer.port());
  for (HttpServer* server : {&mServer, &second, &third})
    server->serve(pathOf("a"), {.body = mSlice});
  Strategy::use({"127.0.0.3", "127.0.0.4", "127.0.0.5"}, 3);
  EXPECT_TRUE(Stream(namedUrl(pathOf("a"))).read(kAll) == mSlice);
  EXPECT_EQ(requestsFor("a"), 1u);
  // 300,000 bytes over three connections make 100,000 each; the first server keeps bytes 0 to
  // 99999.
  EXPECT_EQ(second.requests().at(0).headers.at("range"), "bytes=100000-199999");
  EXPECT_EQ(third.requests().at(0).headers.at("range"), "bytes=200000-299999");
}

TEST_F(Slices, ASwitchOfAddressGoesOnBehindWhatHasCome) {
  HttpServer fast("127.0.0.4", mServer.port());
  fast.serve(pathOf("a"), {.body = mSlice});
  serve("a", {{.body = mSlice, .bytesPerSecond = 2000}});
  Strategy::use({"127.0.0.3"});
  Stream stream(namedUrl(pathOf("a")));
  const std::string first = stream.read(100);

  Strategy::use({"127.0.0.4"});
  stream.config(With("dl_water_level_switch_ip", 900, MVMessage(MV_CMD_SWITCH_IP)));
  EXPECT_TRUE(first + stream.read(kAll) == mSlice);
  // The new server must be asked from behind the bytes that have arrived; a range from 0 would
  // fetch them twice.
  EXPECT_FALSE(fast.requests().at(0).headers.at("range").starts_with("bytes=0-"));
  ASSERT_TRUE(stream.awaitCompleted(1));
  EXPECT_THAT(stream.heard->infos(MV_INFO_SWITCH_IP).at(0).stringOr("switch_ip_slice_info"),
              HasSubstr("isSuccess=1;beforeIP=;afterIP=127.0.0.4;realUseIp=0;bufferState=900;"));
}

TEST_F(Slices, AProxyThatIsGoneIsLeftForTheContentServer) {
  serve("a", {{.body = mSlice}});
  mvcache_set_pcdn_callbacks(nullptr, [](const char*, const char*, char* answer, int32_t size) {
    snprintf(answer, size, "1");
  });
  const std::string host = "127.0.0.3:" + std::to_string(mServer.port());
  set("retry_times", 1);
  // The proxy's URL carries the content server's host as the first part of its path, so the
  // content server can still be found when the proxy does not answer.
  Stream stream("http://127.0.0.1:1/" + host + pathOf("a") + "?iscdn=p2p");
  EXPECT_TRUE(stream.read(kAll) == mSlice);
  EXPECT_FALSE(stream.heard->infos(MV_INFO_DOWNLOAD_FAILED).empty());
}

TEST_F(Slices, APlayerThatTakesAPreloadOverHearsWhatItHasMissed) {
  const std::string url = serve("a", {{.body = mSlice}});
  MVMessage options = With("keep_alive", 1, With("url_type", 2));
  options.setInt64("preload_source", 1000);
  Reader preload(MVSchemeParser::encode(url, {{"playerid", "-999"}, {"ads", "0"}}), options, true);
  ASSERT_TRUE(support::waitUntil([&] { return !preload.heard->all(MV_NOTICE_COMPLETE).empty(); }));

  Stream stream(url);
  // The same id means that the player got the preload's source, not a new one. The completion,
  // heard once when loading ended, must then be heard a second time.
  ASSERT_EQ(stream.id, preload.id);
  EXPECT_EQ(preload.heard->all(MV_NOTICE_COMPLETE).size(), 2u);
  EXPECT_EQ(preload.heard->infos(MV_INFO_PRELOAD_RESULT).at(0).int32Or("result", 0), 5);
  EXPECT_TRUE(stream.read(kAll) == mSlice);
  EXPECT_THAT(mServer.requests().at(0).headers.at("user-agent"), HasSubstr(";Preload:feeds"));
}

TEST_F(Slices, OpenSeekAndClose200TimesUnderAReader) {
  const std::string url = serve("a", {{.body = mSlice, .bytesPerSecond = 500'000}});
  for (int32_t round = 0; round < 200; ++round) {
    Stream stream(url, true, round % 2);
    std::jthread reader([&] {
      const int64_t offset = round * 13;
      std::string bytes(2000, '\0');
      if (mvcache_seek(stream.id, offset, SEEK_SET) != offset) return;
      const int32_t count = mvcache_read(stream.id, bytes.data(), 2000);
      // An error counts as zero bytes, and empty pieces compare equal. The offset is at most 199 *
      // 13 = 2587, far inside the slice.
      EXPECT_EQ(mSlice.compare(offset, std::max(count, 0), bytes, 0, std::max(count, 0)), 0);
    });
    MVDownloadStatInfo info;
    mvcache_get_download_stat_info(kPlayer, info);
    stream.config(MVMessage(round % 3 ? MV_CMD_REPORT_URLS : MV_CMD_SWITCH_IP));
    // In every tenth round the read ends before the close; in the others the close may meet it
    // midway. The reader is declared after the stream, so it is joined before the stream is
    // released.
    if (round % 10 == 0) reader.join();
    mvcache_close(stream.id);
  }
}
}  // namespace
