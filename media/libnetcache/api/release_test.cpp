// The manager keeps no calls apart: every kind of source must bear a release at any moment.

#include <thread>

#include "media/libnetcache/api/test_fixture.h"
#include "media/libnetcache/manager/test_doubles.h"
#include "media/libnetcache/tools/mv_actions_client.h"

namespace {
using namespace std::chrono_literals;

constexpr int32_t kPlayer = 7;

// Asks the cache from whichever thread tells it something.
struct CuriousClient : IMVCacheListener {
  // These calls go back into the cache from within its own notification. Were a lock that they
  // need held at that time, the test would hang.
  void notify(const MVMessage&) override {
    const int32_t unlimited = 0;
    mvcache_get_download_speed(kPlayer);
    mvcache_config_by_player_id(kPlayer, MV_SET_LIMIT_SPEED, &unlimited);
  }
};

// Opening fails if the release came first. Otherwise the loop ends with the first error other than
// a stall or a retry, be it the film's end or the release.
void PlayUntilRefused(int32_t id, const std::string& film) {
  if (mvcache_open(id, false) < 0) return;
  for (size_t at = 0;;) {
    char bytes[3000];
    const int32_t count = mvcache_read(id, bytes, sizeof(bytes));
    if (count == MVERR_STALL || count == MVERR_AGAIN) continue;
    if (count < 0) return;
    ASSERT_TRUE(film.compare(at, count, bytes, count) == 0) << "at " << at;
    at += count;
  }
}

using AnySource = CacheOverHttp;

TEST_F(AnySource, MayBeClosedAndReleasedAtOnceUnderItsPlayer) {
  const std::string film = noise(300'000);
  // The fixed seed gives the same row of delays in each run.
  std::mt19937 random(4);
  for (const char* path : {"/v/whole.mp4", "/v/slice.ts", "/v/list.m3u8"}) {
    SCOPED_TRACE(path);
    // At this rate 300,000 bytes take about 0.75 seconds, so a release within 8 ms finds the load
    // at work.
    const std::string url = serve(path, {.body = film, .delay = 1ms, .bytesPerSecond = 400'000});
    for (int round = 0; round < 50; ++round) {
      const int32_t id =
          mvcache_create_from_uri_with_listener(SliceUri(url, kPlayer, {{"singleslice", "1"}}),
                                                nullptr, std::make_shared<CuriousClient>());
      // Taken before the release, after which the id leads nowhere.
      const MVRefPtr<MVSource> source = mvcache_get_source(id);
      {
        const std::jthread player(PlayUntilRefused, id, std::cref(film));
        // Odd rounds wait less than 200 microseconds, to hit the opening; even ones up to 8 ms, to
        // hit the reading.
        std::this_thread::sleep_for(random() % (round % 2 ? 200 : 8000) * 1us);
        // Close and release compete on two threads. Both jthreads are joined at the end of the
        // block, before the source is asked about its state.
        const std::jthread closer(mvcache_close, id);
        mvcache_release(id, 0);
      }
      MVMessage query;
      // Set to 1 beforehand, so a source that leaves the query unanswered fails the test.
      query.setInt32("is_running", 1);
      source->getInfo(query);
      ASSERT_EQ(query.int32Or("is_running", 1), 0) << "round " << round;
    }
  }
}

TEST_F(AnySource, TellsThePlayersActionsWhatItFetches) {
  // Static, because a local struct can't use the test's local variables.
  static std::atomic<int64_t> fetched;
  struct Client : MVEmptyActionsClient {
    void AddMultiDownloadBytes(int32_t bytes, int32_t) override { fetched += bytes; }
  };
  mv_set_actions_client_maker([] { return std::unique_ptr<IMVActionsClient>(new Client); });
  const std::string film = noise(300'000);
  for (const char* path : {"/v/whole.mp4", "/v/slice.ts", "/v/list.m3u8"}) {
    fetched = 0;
    Reader(SliceUri(serve(path, {.body = film}), kPlayer, {{"singleslice", "1"}}))
        .read(film.size());
    // The counts may arrive after the last byte is read, hence the wait. The upper bound below
    // shows that nothing is counted twice.
    EXPECT_TRUE(support::waitUntil([&] { return fetched >= std::ssize(film); })) << path;
    EXPECT_LT(fetched, std::ssize(film) + 2000) << path;
  }
  mv_set_actions_client_maker(nullptr);
}
}  // namespace
