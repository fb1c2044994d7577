/*
 * Tests the calls of mvcache.h against the one manager that CMVCacheManager::getInstance() gives.
 * The tests share it, so each ends with mvcache_finish, lest its settings and sources reach the
 * next. The first test starts the cache with mvcache_init; the fixture's tests start the manager
 * with made-up makers, call the interface and look at the settings, the made-up source or the
 * mocked preload manager.
 */
#include "media/libnetcache/api/mvcache.h"

#include <gmock/gmock.h>

#include "media/libnetcache/base/test_doubles.h"
#include "media/libnetcache/manager/mv_cache_manager.h"
#include "media/libnetcache/manager/test_doubles.h"
#include "media/libnetcache/tools/mvplog.h"
#include "tests/support/temp_folder.h"

namespace {
using testing::Return;

const std::string kFilm = "http://h/v/film.mp4";

TEST(CacheLife, NothingIsServedBeforeItsStartOrAfterItsEnd) {
  const support::TempHome home;
  // `log` is local and the callback holds only its address, so the callback is cleared before the
  // lambda returns.
  const auto expectRefusals = [] {
    std::string log;
    mvplog_set_callback(
        &log, [](void* all, const char* line) { static_cast<std::string*>(all)->append(line); });
    EXPECT_EQ(mvcache_create_from_uri(kFilm, nullptr), -1);
    mvplog_clear_callback();
    EXPECT_THAT(log, testing::EndsWith("[-1][please initialize cache manage first"));
    EXPECT_EQ(mvcache_get_source(0), nullptr);
    EXPECT_EQ(mvcache_get_download_speed(1), -1);
    EXPECT_EQ(mvcache_check_active_player(1), 1);
    EXPECT_EQ(set_property(10, "5"), -1);
  };
  for (int run = 0; run < 2; ++run) {
    expectRefusals();
    ASSERT_EQ(mvcache_init(home.path(), 64, 1, nullptr, 0), 0);
    // The first run leaves 5 here through property 10, so 32 in the second run shows that settings
    // don't outlive the cache.
    EXPECT_EQ(CMVCacheManager::getInstance().getConfig()->getInt32("Queue-Max_size", 0), 32);
    EXPECT_EQ(set_property(10, "5"), 0);
    mvcache_finish();
  }
}

class CacheInterface : public testing::Test {
 protected:
  CacheInterface() {
    // The makers get the address of mPreloads and must be in place before initManager uses them.
    mManager.setMakers(MadeUpMakers(&mPreloads));
    mManager.initManager(mHome.path(), 64, 0, nullptr, 0);
  }
  // Runs before the members are destroyed, so the cache ends while its folder still exists.
  ~CacheInterface() override { mvcache_finish(); }

  support::TempHome mHome;
  MockPreloadManager* mPreloads = nullptr;
  CMVCacheManager& mManager = CMVCacheManager::getInstance();
};

TEST_F(CacheInterface, LetsAPlayerReadASource) {
  const auto client = std::make_shared<RecordingListener>();
  const int32_t id = mvcache_create_from_uri_with_listener(SliceUri(kFilm, 7), nullptr, client);
  ASSERT_EQ(mvcache_open(id, false), 0);
  char text[32] = {};
  EXPECT_EQ(mvcache_seek(id, 11, SEEK_SET), 11);
  EXPECT_EQ(mvcache_read(id, text, -1), MVERR_IO);
  EXPECT_EQ(mvcache_read(id, text, sizeof(text)), 8);
  EXPECT_STREQ(text, "film.mp4");
  EXPECT_EQ(mvcache_read(id, text, sizeof(text)), MVERR_EOF);
  // 1000 + 2: the answer shows that the time and the flags both reach the source.
  EXPECT_EQ(mvcache_read_seek(id, 1000, 0, 2), 1002);

  const auto source = std::static_pointer_cast<MadeUpSource>(mvcache_get_source(id));
  source->speed = 20;
  EXPECT_EQ(mvcache_get_download_speed(7), 20);
  EXPECT_EQ(source->listener.get(), client);
  mvcache_interrupt(id);
  EXPECT_TRUE(source->interrupted);
  mvcache_close(id);
  EXPECT_FALSE(source->isOpen);
  mvcache_release(id, 0);
  EXPECT_EQ(mvcache_read(id, text, sizeof(text)), MVERR_IO);
}

TEST_F(CacheInterface, LogsNoSignature) {
  std::string log;
  mvplog_set_callback(
      &log, [](void* all, const char* line) { static_cast<std::string*>(all)->append(line); });
  mvcache_create_from_uri(SliceUri(kFilm + "?sign=secret", 7), nullptr);
  mvplog_clear_callback();
  EXPECT_THAT(log, testing::HasSubstr(kFilm));
  EXPECT_THAT(log, testing::Not(testing::HasSubstr("secret")));
}

TEST_F(CacheInterface, StoresPropertiesWithTheirTypes) {
  // The cases run in order on the same settings: the refused "x7" must leave the 7000 of the case
  // before it. `stored` has the setting's exact type, hence the int64_t{5}.
  const struct {
    int32_t key;
    const char *text, *setting;
    int32_t result;
    MVMessage::Value stored;
  } cases[] = {
      {3, "7", "CDN-Read_Timeout", 0, 7000},
      {3, "x7", "CDN-Read_Timeout", -1, 7000},
      {3, "99999999999999999999", "CDN-Read_Timeout", 0, INT32_MAX},
      {31, "25", "Multi-Task_Number", 0, 10},
      {31, "0", "Multi-Task_Number", 0, 1},
      {61, "-1", "initial_speed", 0, -1024},
      {61, "2k", "initial_speed", 0, 2048},
      {308, "5", "total_timeout_ms", 0, int64_t{5}},
      {73, "", "ip_validity_duration", 0, int64_t{360}},
      {77, "1.5", "switch_speed_multiple", 0, 1.5},
      {2, "5,10", "CDN_Conn_Retry", 0, "5,10"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(set_property(c.key, c.text), c.result) << c.text;
    const MVCacheConfig& config = *mManager.getConfig();
    // Follows the order of types in MVMessage::Value, so that the index of the expected value
    // picks the getter of its type. The empty entry holds the place of a type that no case stores.
    // -7 would show a missing setting.
    const MVMessage::Value ofEachType[] = {config.getInt32(c.setting, -7),
                                           config.getInt64(c.setting, -7),
                                           config.getDouble(c.setting, -7),
                                           {},
                                           config.getString(c.setting)};
    EXPECT_TRUE(ofEachType[c.stored.index()] == c.stored) << c.text;
  }
  EXPECT_EQ(set_property(999, "1"), -1);
  EXPECT_EQ(mvcache_set_user_agent("abc"), 0);
  EXPECT_EQ(mManager.getConfig()->getString("User-Agent"), "abc");
}

TEST_F(CacheInterface, ReachesThePreloadManager) {
  EXPECT_CALL(*mPreloads, setMaxRunning(3));
  EXPECT_CALL(*mPreloads, addPreloadTask(kFilm, 5)).WillOnce(Return(2));
  EXPECT_CALL(*mPreloads, delPreloadTask(0, false));
  EXPECT_EQ(set_property(482, "3"), 0);
  EXPECT_EQ(mvcache_add_preload_task(kFilm, 5), 2);
  // Turns delete_preload_task_async off, which is the `false` that delPreloadTask expects when the
  // source is created.
  set_property(239, "0");
  mvcache_create_from_uri(kFilm, nullptr);
}

TEST_F(CacheInterface, RemembersOneActivePlayer) {
  mvcache_set_active_player(3, 0);
  mvcache_set_active_player(-1, 1);
  EXPECT_EQ(mvcache_check_active_player(3), 0);
  EXPECT_EQ(mvcache_check_active_player(5), 1);
  // Player 3 got 0 above. Asking about player 5 has changed that, so a check is more than a look
  // and the order of these lines matters.
  EXPECT_EQ(mvcache_check_active_player(3), 1);
}

TEST_F(CacheInterface, KeepsNoAddressesBetweenCalls) {
  mvcache_ip_list_update({.ip = "10.0.0.1", .host = "h"});
  std::vector<std::string> ips = {"10.0.0.2"};
  bool hasUnused = false;
  EXPECT_EQ(mvcache_ip_list_get(&ips, "h", &hasUnused), IMVIpAdaptive::kOk);
  EXPECT_THAT(ips, testing::ElementsAre("10.0.0.2"));
  mvcache_ip_list_clear();
}

TEST_F(CacheInterface, ForgetsAPlayersTaskLimitWithTheStatistics) {
  const auto limit = [] {
    // Starts at 0, so that the 1 after the reset must come from the cache.
    int32_t number = 0;
    mvcache_get_info_by_player_id(7, MV_SET_MAX_TASK_NUM, &number);
    return number;
  };
  mvcache_create_from_uri(SliceUri(kFilm, 7), nullptr);
  mvcache_set_max_task_num(7, 4);
  EXPECT_EQ(limit(), 4);
  mvcache_reset_statistics();
  EXPECT_EQ(limit(), 1);
}
}  // namespace
