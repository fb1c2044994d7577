// Preloading over HTTP, and what a player gains from it.

#include <gmock/gmock.h>

#include <future>

#include "media/libnetcache/api/test_fixture.h"
#include "media/libnetcache/manager/test_doubles.h"

namespace {
using support::HttpReply;
using testing::ElementsAre;

constexpr int32_t kMiB = 1 << 20;
constexpr int32_t kPlayer = 7;
// Stands for a negative id, when no load began. It differs from the 0 of a load that went well.
constexpr int32_t kNotStarted = 1;

class Preloading : public CacheOverHttp {
 protected:
  // The base class is constructed first, so a cache that it started is ended here before one with
  // a preload folder begins. The two folders are kept apart.
  Preloading() {
    mvcache_finish();
    mvcache_init(mHome / "cache", 64, 4, (mHome / "preload").c_str(), 64);
  }

  // 0, or the error that the callback got. A second call of it would throw.
  static int32_t store(const std::string& url) {
    // The callback writes here through a bare pointer. The promise outlives that call because
    // get() below blocks until the value is set.
    std::promise<int32_t> told;
    const auto callback = [](void* promise, int32_t code, int32_t error, int32_t, int32_t) {
      EXPECT_EQ(code, error == 0 ? MV_NOTICE_PRELOAD_DONE : MV_NOTICE_PRELOAD_FAILED);
      static_cast<std::promise<int32_t>*>(promise)->set_value(error);
    };
    const int32_t id = mvcache_preload_source(url, callback, &told);
    // No callback is awaited for a refused load: get() would block for ever.
    if (id < 0) return kNotStarted;
    const int32_t error = told.get_future().get();
    mvcache_release(id, 0);
    return error;
  }
  std::vector<std::string> paths() const {
    std::vector<std::string> asked;
    for (const support::HttpRequest& request : mServer.requests()) asked.push_back(request.path());
    return asked;
  }

  const std::string mFilm = noise(3 * kMiB);
};

TEST_F(Preloading, StoresAFilmsFirstBlockOnceForALaterPlayer) {
  const std::string url = serve("/v/film.mp4", {.body = mFilm});
  EXPECT_EQ(store(url), 0);
  EXPECT_EQ(store(url), kNotStarted);
  // One request for both calls. It covers 1,048,576 bytes, the first of the film's three MiB, and
  // the player's own load goes on at byte 1048576.
  EXPECT_THAT(ranges(), ElementsAre("bytes=0-1048575"));

  Reader reader(SliceUri(url, kPlayer));
  EXPECT_TRUE(reader.read(mFilm.size()) == mFilm);
  EXPECT_EQ(ranges().at(1), "bytes=0-0") << "asks whether the film is still the same";
  EXPECT_THAT(ranges().at(2), testing::StartsWith("bytes=1048576-"));
}

TEST_F(Preloading, TellsOfAFailureOnceAndMayThenBeTriedAgain) {
  constexpr int32_t kCutShort = -18;
  // `again` is the result of a second try, which gets the whole film. After a success it doesn't
  // start, as the block is stored; after a failure it loads and gives 0. A film of 500,000 bytes
  // is shorter than a block and still counts as stored.
  const struct {
    HttpReply reply;
    int32_t result, again;
  } cases[] = {
      {{.body = mFilm, .headers = {"Via: HTTP/1.1 x"}, .lowerCaseHeaders = true}, 0, kNotStarted},
      {{.body = mFilm.substr(0, 500'000)}, 0, kNotStarted},
      {{.body = mFilm, .cutAfter = 300'000}, kCutShort, 0},
      {{.body = mFilm, .ignoreRange = true}, MVERR_OPERATION, 0},
      {{.body = std::string(4096, 'x'), .status = 503}, -2009, 0},
      {{.body = mFilm.substr(0, 4096), .contentRange = "bytes 0-4095/3145728"}, MVERR_OPERATION, 0},
  };
  for (const auto& c : cases) {
    // The index comes from the address of `c`, so the loop must go by reference. A path for each
    // case keeps what one stored from the next.
    const std::string path = "/v/" + std::to_string(&c - cases) + ".mp4";
    const std::string url = serveInTurn(path, {c.reply, {.body = mFilm}});
    EXPECT_EQ(store(url), c.result) << path;
    EXPECT_EQ(store(url), c.again) << path;
  }
}

TEST_F(Preloading, OfAFeedLeavesEachSourceToThePlayerThatAsksForIt) {
  const std::string urls[] = {serve("/v/a.mp4", {.body = mFilm}),
                              serve("/v/b.mp4", {.body = mFilm})};
  const int32_t ids[] = {mvcache_add_preload_task(urls[0], 4000),
                         mvcache_add_preload_task(urls[1], 4000)};
  // Once the second film is asked for, both preloads have had their turn, and the player comes to
  // sources that already exist.
  ASSERT_TRUE(support::waitUntil([&] { return std::ranges::count(paths(), "/v/b.mp4") > 0; }));
  for (const int i : {0, 1}) {
    Reader reader(SliceUri(urls[i], kPlayer));
    // The same id: the player takes over the preloading source and reads past the 4000 bytes to
    // the end.
    EXPECT_EQ(reader.id, ids[i]);
    EXPECT_TRUE(reader.read(mFilm.size()) == mFilm);
  }
}

TEST_F(Preloading, OfAPlaylistGoesOnToTheSegmentOfTheStartTime) {
  const std::string segment = noise(200'000);
  const std::string segmentUrl = serve("/v/b.ts", {.body = segment});
  serve("/v/list.m3u8", {.body = "#EXTM3U\n#EXT-X-TARGETDURATION:20\n#EXTINF:20,\na.ts\n"
                                 "#EXTINF:20,\nb.ts\n#EXTINF:20,\nc.ts\n#EXT-X-ENDLIST\n"});
  const std::string url = serve("/a.m3u8", {.headers = {"Location: /v/list.m3u8"}, .status = 302});
  // Segments last 20 seconds, so second 30 lies in the second one, b.ts. Its name is resolved
  // against the address after the redirect, which gives /v/b.ts and not /b.ts.
  const int32_t id = mvcache_add_preload_task_with_header(url, "preload_size=8000,start_time=30");
  ASSERT_GE(id, 0);
  ASSERT_TRUE(support::waitUntil([&] { return !mvcache_get_source(id) && paths().size() > 2; }));

  MVMessage options;
  options.setInt32("keep_alive", 1);
  Reader reader(SliceUri(segmentUrl, kPlayer), options);
  EXPECT_TRUE(reader.read(segment.size()) == segment);
  // The three requests were all made before the reader came, so it read the segment without a new
  // one.
  EXPECT_THAT(paths(), ElementsAre("/a.m3u8", "/v/list.m3u8", "/v/b.ts"));
}
}  // namespace
