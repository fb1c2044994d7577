// Loading ahead without a player, through the process's network cache.

#include <gmock/gmock.h>

#include <fstream>

#include "media/libnetcache/api/mvcache.h"
#include "player/corvaplayer/facade/test_player.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"

using support::mediaFile;
using support::waitUntil;

namespace {
// Gives each test a network cache of its own in a temporary folder, and a server that records the
// requests.
class PreloadTest : public testing::Test {
 protected:
  void SetUp() override {
    // Asked before the cache is started, so -1 also shows that an earlier test's cache was really
    // finished.
    EXPECT_EQ(CorvaPlayer::getNetCacheInfo(0, MV_PLAYER_TASK_LIMIT, nullptr), -1);
    ASSERT_EQ(CorvaPlayer::initNetCache(mHome / "cache", 64, 16, (mHome / "ahead").c_str(), 64), 0);
  }
  // Runs before the members are destroyed, so the cache ends while its folder and the server still
  // exist.
  void TearDown() override { mvcache_finish(); }

  size_t Requests(const std::string& path) const {
    return std::ranges::count(mServer.requests(), path, &support::HttpRequest::path);
  }

  const support::TempHome mHome;
  support::HttpServer mServer;
};

TEST_F(PreloadTest, ASourceBeginsToLoadOnceAndOnlyFromItsBeginning) {
  // Serves a file under the path and answers its address wrapped in the cache's scheme.
  const auto address = [&](const char* path) {
    mServer.serve(path, {.file = mediaFile()});
    return CorvaPlayer::encodeMvsScheme(mServer.url(path), "[ads:0]");
  };
  const std::string film = address("/film.mp4");
  const int32_t id = CorvaPlayer::PreloadDataSource(film.c_str(), nullptr);
  ASSERT_GE(id, 0);
  EXPECT_TRUE(waitUntil([&] { return Requests("/film.mp4") > 0; }));
  // The plain address is refused although the source was added in its wrapped form: wrapping does
  // not make another source of it.
  EXPECT_EQ(CorvaPlayer::PreloadDataSource(mServer.url("/film.mp4").c_str(), nullptr),
            PLAYER_ALREADY_EXISTS);

  const SourceOptions later{{"datasource_start_time_ms", "1000"}};
  const int32_t waiting = CorvaPlayer::PreloadDataSource(address("/later.mp4").c_str(), &later);
  EXPECT_GT(waiting, id);
  // Nothing may happen here, so the wait has to run its full 300 ms before the test can go on.
  EXPECT_FALSE(
      waitUntil([&] { return Requests("/later.mp4") > 0; }, std::chrono::milliseconds(300)));

  for (const int32_t known : {id, waiting})
    EXPECT_EQ(CorvaPlayer::closePreloadDataSource(known), PLAYER_OK);
  // The first close removed the id, so a second one must not succeed.
  EXPECT_NE(CorvaPlayer::closePreloadDataSource(id), PLAYER_OK);
  EXPECT_EQ(CorvaPlayer::closePreloadDataSource(-1), PLAYER_BAD_VALUE);
  EXPECT_EQ(CorvaPlayer::PreloadDataSource(nullptr, nullptr), PLAYER_BAD_VALUE);
}

TEST_F(PreloadTest, ALocalPlaylistsFirstSegmentIsFetchedAhead) {
  mServer.serve("/a.ts", {.file = mediaFile({.container = "ts"})});
  const std::string list = mHome / "list.m3u8";
  std::ofstream(list) << "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\n"
                      << mServer.url("/a.ts") << "\n#EXT-X-ENDLIST\n";
  ASSERT_EQ(CorvaPlayer::addHlsPreloadContext(list.c_str(), 0), 0);
  // A playlist can be held once at a time. After the close below, the same path is accepted again,
  // which shows that the close let it go.
  EXPECT_NE(CorvaPlayer::addHlsPreloadContext(list.c_str(), 0), 0);
  EXPECT_TRUE(waitUntil([&] { return Requests("/a.ts") > 0; }));
  EXPECT_EQ(CorvaPlayer::closeHlsPreloadContext(list.c_str()), 0);
  EXPECT_EQ(CorvaPlayer::addHlsPreloadContext(list.c_str(), 0), 0);
  EXPECT_EQ(CorvaPlayer::closeAllHlsPreloadContexts(), 0);
  EXPECT_NE(CorvaPlayer::addHlsPreloadContext(nullptr, 0), 0);
}

TEST_F(PreloadTest, AFilmsBeginningIsStoredOnce) {
  mServer.serve("/fileid/A1/film.mp4", {.file = mediaFile()});
  const std::string url = mServer.url("/fileid/A1/film.mp4");
  // Atomic, as the callback may count on another thread while the test waits.
  std::atomic<int> done = 0;
  // Captures nothing, so that it converts to a plain function pointer. The counter reaches it
  // through the context.
  const auto callback = [](void* count, int32_t, int32_t error, int32_t, int32_t) {
    EXPECT_EQ(error, 0);
    ++*static_cast<std::atomic<int>*>(count);
  };
  // Answers whether a load was started and its callback came. A source that was obtained is
  // released either way, so tries do not pile up.
  const auto loads = [&] {
    // Taken before the call, since the callback may come before preloadSource returns.
    const int before = done;
    const int32_t source = CorvaPlayer::preloadSource(url, callback, &done);
    const bool loaded = source >= 0 && waitUntil([&] { return done > before; });
    if (source >= 0) CorvaPlayer::releaseNetCacheSource(source);
    return loaded;
  };
  EXPECT_TRUE(loads());
  // What is stored already is not loaded again, so no callback comes. Once the file is cleaned, a
  // load must succeed again, and is retried until it does.
  EXPECT_FALSE(loads());
  EXPECT_EQ(CorvaPlayer::cleanCacheFile(url), 0);
  EXPECT_TRUE(waitUntil(loads));
  EXPECT_EQ(CorvaPlayer::getNetCacheSpeed(nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(CorvaPlayer::getAvailableMemory(), 262144);
}
}  // namespace
