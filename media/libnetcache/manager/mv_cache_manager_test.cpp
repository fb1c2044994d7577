/*
 * Drives a CMVCacheManager against made-up sources and a mock preload manager, so that its
 * choices, locking and bookkeeping show without a network. The fixture starts the manager on a
 * folder under a temporary home; sources are then made by URL, and `source` gives the MadeUpSource
 * behind an id, which tells what it was made from and last configured with. Several concurrency
 * tests set a hook on a source or on the mock's `stop` and use the manager from another thread
 * inside it. A manager lock held across such a call would make the join hang.
 */
#include "media/libnetcache/manager/mv_cache_manager.h"

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "common/osal/product_folders.h"
#include "media/libnetcache/base/test_doubles.h"
#include "media/libnetcache/manager/test_doubles.h"
#include "media/libnetcache/url/file_id.h"
#include "media/libnetcache/url/mv_url.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace {
namespace fs = std::filesystem;
using testing::_;

// Its file id is "film", the last part of the path without the extension; tests compare and store
// under that id.
const std::string kFilm = "http://h/v/film.mp4?ccode=1";

class Manager : public testing::Test {
 protected:
  // The makers have to be in place before `start`, since a part without a maker isn't made. The
  // manager fills mPreloads through the pointer when it makes its preload manager.
  Manager() {
    mManager.setMakers(MadeUpMakers(&mPreloads));
    start(100);
  }

  // Finishing comes first because initManager on a running manager returns 0 and changes nothing,
  // so a second `start` would keep the old size. The folder may exist from an earlier call;
  // create_directory then returns false without an error.
  void start(int64_t externalMb) {
    mManager.finishManager();
    fs::create_directory(mHome / "disk");
    EXPECT_EQ(mManager.initManager(mHome / "disk", externalMb, 0, nullptr, 0), 0);
  }
  // The downcast holds because the fixture's makers build nothing but MadeUpSource. An id without
  // a source gives null, so a caller that dereferences the result needs an id that is in use.
  std::shared_ptr<MadeUpSource> source(int32_t id) {
    return std::static_pointer_cast<MadeUpSource>(mManager.getSource(id));
  }
  int32_t create(const std::string& url, int32_t player) {
    return mManager.createFromUri(SliceUri(url, player), nullptr);
  }
  // With false this is an open for playing, which also asks for the size, so a URL containing
  // "sizeless" would fail the expectation.
  int32_t createOpen(const std::string& url, int32_t player) {
    const int32_t id = create(url, player);
    EXPECT_EQ(mManager.open(id, false), 0);
    return id;
  }
  // Goes through createSource to pass mClient as the listener, so that a test can tell later
  // whether the source still reports to it.
  int32_t createPreloading(const std::string& url) {
    MVMessage options;
    options.setInt64("preload_source", 4000);
    return mManager.createSource(SliceUri(url, MV_PLAYER_PRELOAD), &options, mClient);
  }
  // The manager writes through an untyped pointer, so T must be the type it uses for this code,
  // such as int64_t for byte sums and int32_t for counts. A preset that comes back unchanged shows
  // that the call succeeded but wrote nothing.
  template <class T>
  T info(int32_t player, int32_t code, T preset = {}) {
    EXPECT_EQ(mManager.getInfoByPlayerId(player, code, &preset), 0) << code;
    return preset;
  }
  // The disk cache takes nothing before its first scan has ended.
  void storeSegment(const char* stream, const char* segment) {
    const uint8_t data[] = {1};
    // ASSERT needs a void function and returns from this helper alone: a timeout is recorded as a
    // failure, but the calling test goes on.
    ASSERT_TRUE(support::waitUntil(
        [&] { return mManager.getStorage()->saveBuffer(stream, segment, 0, data, 1); }));
  }

  // Members are destroyed from the last to the first: the manager goes before the listener and the
  // folder it works with.
  support::TempHome mHome;
  // Borrowed from the manager, which owns the mock. A new `start` replaces it.
  MockPreloadManager* mPreloads = nullptr;
  std::shared_ptr<RecordingListener> mClient = std::make_shared<RecordingListener>();
  CMVCacheManager mManager;
};

TEST_F(Manager, ChoosesTheKindOfSourceByUrlAndOptions) {
  // Rows that differ in one column show what decides. The .ts URL with keep_alive 0 changes from
  // "cache" to "general" when singleslice is 1; with keep_alive 1 it is "general" for url_type 0
  // and "cache" for 1. A folder named m3u8 doesn't make a playlist.
  const struct {
    const char* url;
    int32_t keepAlive, urlType;
    const char *singleSlice, *kind;
  } cases[] = {
      {"http://h/v/a.mp4", 1, 0, "0", "cache"},  {"http://h/v/a.mp4", 1, 4, "0", "general"},
      {"rtmp://h/live", 1, 0, "0", "timed"},     {"rtmpe://h/live", 1, 2, "0", "general"},
      {"http://h/v/a.m3u8", 1, 0, "0", "timed"}, {"http://h/m3u8/a.ts", 0, 2, "0", "cache"},
      {"http://h/v/a.ts", 0, 0, "0", "cache"},   {"http://h/v/a.ts", 0, 0, "1", "general"},
      {"http://h/v/a.ts", 1, 0, "0", "general"}, {"http://h/v/a.ts", 1, 1, "0", "cache"},
  };
  for (const auto& c : cases) {
    MVMessage options;
    options.setInt32("keep_alive", c.keepAlive);
    options.setInt32("url_type", c.urlType);
    const std::string uri = SliceUri(c.url, 1, {{"singleslice", c.singleSlice}});
    // The pointer difference is the row's index, printed when that row fails.
    EXPECT_EQ(source(mManager.createFromUri(uri, &options))->kind, c.kind) << &c - cases;
  }
}

TEST_F(Manager, ConfiguresASourceFromUrlAndOptions) {
  MVMessage options;
  options.setInt32("res_hd", 4);
  options.setInt32("dl_timeout", 9);
  // The URL says hd 2 and the options say res_hd 4; the source must be told 4.
  const std::string uri = SliceUri(kFilm, 3, {{"hd", "2"}, {"sliceid", "5"}, {"duration", "60"}});
  const MVMessage given = source(mManager.createFromUri(uri, &options))->lastConfig();
  const std::pair<const char*, int32_t> expected[] = {
      {"playerid", 3},   {"hd", 4},           {"sliceid", 5}, {"source_duration", 60},
      {"dl_timeout", 9}, {"first_slice", -7}, {"ads", 0},     {"slice_gear_index", -1}};
  // The fallback -7 marks a key that is absent. That is expected for first_slice, while any other
  // missing key fails by showing -7.
  for (const auto& [key, value] : expected) EXPECT_EQ(given.int32Or(key, -7), value) << key;
  EXPECT_EQ(given.stringOr("url"), kFilm);
  EXPECT_EQ(given.stringOr("fileid"), "film");

  // A plain URL has no player of its own and its file id is a hash of the URL, where the slice URL
  // above gave "film".
  const MVMessage plain = source(mManager.createFromUri(kFilm, nullptr))->lastConfig();
  EXPECT_EQ(plain.int32Or("playerid", 0), MV_PLAYER_PLAIN_URL);
  EXPECT_EQ(plain.stringOr("fileid"), mv_file_id_from_hash(kFilm));
}

TEST_F(Manager, RefusesBadSliceUrls) {
  // The first two rows each leave out a required attribute. In the third, SliceUri puts its own
  // ads="0" after the given "2", so the row relies on the earlier one being read.
  const std::pair<std::string, int32_t> cases[] = {
      {MVSchemeParser::encode(kFilm, {{"ads", "0"}}), MVERR_URLPARAM},
      {MVSchemeParser::encode(kFilm, {{"playerid", "1"}}), MVERR_URLPARAM},
      {SliceUri(kFilm, 1, {{"ads", "2"}}), MVERR_URLPARAM},
      {SliceUri("", 1), MVERR_URL},
  };
  for (const auto& [uri, error] : cases) EXPECT_EQ(mManager.createFromUri(uri, nullptr), error);
}

TEST_F(Manager, SharesNothingOfAUrlWithoutAUsableFileId) {
  struct Careless : IMVUrlParser {
    // Assigns an id that would climb out of a folder and, as it isn't empty, reports success.
    bool parse(const std::string&, std::string* id) override { return !(*id = "../x").empty(); }
    int32_t id() const override { return 1; }
  };
  mManager.registerUrlParser(std::make_shared<Careless>());
  const std::string first = source(create("rtmp://h/a", 1))->request.fileId;
  // The manager replaces the id with three numbers of its own, and they differ between two sources
  // of the same URL, so neither finds the other's data.
  EXPECT_THAT(first, testing::MatchesRegex("[0-9]+-[0-9]+-[0-9]+"));
  EXPECT_NE(source(create("rtmp://h/a", 1))->request.fileId, first);
}

TEST_F(Manager, HandsAPreloadingSourceToOnePlayer) {
  const int32_t id = createPreloading(kFilm);
  // gmock tries the newest expectation first: the call for this id must come exactly once, and
  // calls for other ids fall back to this line.
  EXPECT_CALL(*mPreloads, delPreloadTask(_, _)).Times(testing::AnyNumber());
  EXPECT_CALL(*mPreloads, delPreloadTask(id, true));
  MVMessage options;
  // Host, query and letter case differ, yet both URLs give the file id "film", so the player gets
  // the preloading source instead of a new one.
  EXPECT_EQ(mManager.createSource(SliceUri("https://other/w/FILM.mp4?ccode=2", 3), &options,
                                  std::make_shared<RecordingListener>()),
            id);
  EXPECT_EQ(options.int32Or("reuse_source", 0), 1);
  // The source keeps the listener it was made with, not the one passed by the player.
  EXPECT_EQ(source(id)->listener.get(), mClient);
  // The source now belongs to player 3 and no longer counts as preloading, so player 4 can't get
  // it as well.
  EXPECT_NE(create(kFilm, 4), id);

  // With 1 as the second argument a release spares a source that a player has taken over, but
  // removes one that is still preloading.
  mManager.releaseSource(id, 1);
  EXPECT_NE(source(id), nullptr);
  const int32_t untouched = createPreloading("http://h/v/other.mp4");
  mManager.releaseSource(untouched, 1);
  EXPECT_EQ(source(untouched), nullptr);
}

TEST_F(Manager, ReusesTheLowestFreeIdButNotForAPlaylist) {
  for (int32_t id = 0; id < 5; ++id) EXPECT_EQ(create(kFilm, 1), id);
  mManager.releaseSource(3, 0);
  mManager.releaseSource(1, 0);
  // Ids 1 and 3 are free, but a playlist gets a new one at the end. The films afterwards fill the
  // gaps from the lowest up: 1, then 3.
  EXPECT_EQ(createPreloading("http://h/v/a.m3u8"), 5);
  EXPECT_EQ(create("http://h/v/a.m3u8", 1), 6);
  EXPECT_EQ(create(kFilm, 1), 1);
  EXPECT_EQ(create(kFilm, 1), 3);
}

TEST_F(Manager, AsksForTheSizeUnlessItPreloads) {
  // A failed open is reported even when preloading. The size matters only to the open with false,
  // which turns the same source's missing size into MVERR_SIZE.
  EXPECT_EQ(mManager.open(create("http://h/v/broken.mp4", 1), true), MVERR_IO);
  const int32_t id = create("http://h/v/sizeless.mp4", 1);
  EXPECT_EQ(mManager.open(id, true), 0);
  EXPECT_EQ(mManager.open(id, false), MVERR_SIZE);
}

TEST_F(Manager, LetsNoBadIdThrough) {
  // Leaves id 0 as a slot without a source, so the loop covers a negative id, an emptied slot and
  // an id past the end.
  mManager.releaseSource(create(kFilm, 1), 0);
  for (const int32_t id : {-1, 0, 1}) {
    EXPECT_EQ(mManager.open(id, false), MVERR_IO);
    EXPECT_EQ(mManager.read(id, {}), MVERR_IO);
    EXPECT_EQ(mManager.seek(id, 0, SEEK_SET), MVERR_IO);
    EXPECT_EQ(mManager.read_seek(id, 0, 0), MVERR_IO);
    mManager.setListener(id, mClient);
    mManager.interruptSource(id);
    mManager.close(id);
    mManager.releaseSource(id, 0);
  }
}

TEST_F(Manager, KeepsASourceAliveUnderItsReader) {
  const int32_t id = createOpen(kFilm, 1);
  const std::weak_ptr<MadeUpSource> watched = source(id);
  // A bare reference, because a shared pointer held here would itself keep the source alive and
  // hide what the test looks for.
  MadeUpSource& reading = *source(id);
  reading.whileReading = [&] {
    // Runs while the manager is inside `read`. Finishing closes the source, but the reference held
    // by that read must keep the object until it returns.
    std::thread([&] { mManager.finishManager(); }).join();
    ASSERT_FALSE(watched.expired());
    EXPECT_FALSE(reading.isOpen);
  };
  uint8_t buffer[4];
  EXPECT_EQ(mManager.read(id, buffer), 4);
  EXPECT_TRUE(watched.expired());
}

TEST_F(Manager, LeavesNothingLoadingWhenAReleaseOvertakesAnOpen) {
  const int32_t id = create(kFilm, 1);
  const auto opening = source(id);
  // MadeUpSource sets isOpen after this hook, so the close made by the release comes too early.
  // The manager has to notice after opening that the id is gone and close the source again.
  opening->whileOpening = [&] { std::thread([&] { mManager.releaseSource(id, 0); }).join(); };
  EXPECT_EQ(mManager.open(id, false), MVERR_IO);
  EXPECT_FALSE(opening->isOpen);
}

TEST_F(Manager, ServesOthersWhileASourceIsSlowToClose) {
  const int32_t id = createOpen(kFilm, 1);
  int32_t other = -1;
  // The hook runs inside the release, and the manager must serve another player meanwhile.
  source(id)->whileClosing = [&] {
    std::thread([&] {
      other = createOpen(kFilm, 2);
      EXPECT_EQ(mManager.configByPlayerId(2, MV_SET_STOP_DOWNLOAD, nullptr), 0);
    }).join();
  };
  mManager.releaseSource(id, 0);
  // The closing source's id stays reserved until it has closed, so the new source gets 1 and not
  // 0.
  EXPECT_EQ(other, id + 1);
}

TEST_F(Manager, ServesManyPlayersAtOnce) {
  // The threads are joined when the vector is destroyed at the end of the body, before the fixture
  // goes.
  std::vector<std::jthread> players;
  for (int32_t player = 0; player < 4; ++player) {
    players.emplace_back([this, player] {
      // Each player has its own URL, so bytes read from another player's source would show in the
      // comparison below.
      const std::string url = kFilm + std::to_string(player);
      for (int round = 0; round < 200; ++round) {
        const int32_t id = createOpen(url, player);
        std::vector<uint8_t> bytes(url.size());
        EXPECT_EQ(mManager.read(id, bytes), std::ssize(url));
        EXPECT_EQ(std::string(bytes.begin(), bytes.end()), url);
        MVDownloadStatInfo record;
        // Asks about the next player, with 3 going round to 0, so that lookups meet sources which
        // other threads are opening or releasing.
        mManager.getDownloadStatInfo((player + 1) % 4, record);
        mManager.releaseSource(id, 0);
      }
    });
  }
}

TEST_F(Manager, FinishesWhileThePreloadThreadMakesASource) {
  std::shared_ptr<MadeUpSource> late;
  // Plays the part of a preload thread that still makes a source while it is being stopped.
  // Sources must therefore be closed after `stop`, or this one would stay open.
  EXPECT_CALL(*mPreloads, stop()).WillOnce([&] {
    std::thread([&] { late = source(createOpen(kFilm, 1)); }).join();
  });
  mManager.finishManager();
  EXPECT_FALSE(late->isOpen);
  EXPECT_FALSE(mManager.isInitialized());
  // A finished manager refuses new work by return value: an error code here, -1 for a preload.
  EXPECT_EQ(create(kFilm, 1), MVERR_NOMEM);
  EXPECT_EQ(mManager.addPreloadTask(kFilm, 1), -1);
}

TEST_F(Manager, StartsOnceWithLimitedSizes) {
  // Wanted sizes are limited to the range from 64 to 256, so 10 becomes 64 and 1000 becomes 256.
  for (const auto& [wanted, size] : {std::pair(10, 64), {1000, 256}}) {
    start(wanted);
    // Returns 0 although the manager is already running; the checks after it show that the size
    // and path of the first call stay.
    EXPECT_EQ(mManager.initManager(mHome / "other", 99, 0, nullptr, 0), 0);
    EXPECT_EQ(mManager.getConfig()->getInt32("external_cache_size_mb", 0), size);
    EXPECT_EQ(mManager.getConfig()->getString("external_cache_path"), mHome / "disk");
  }
}

TEST_F(Manager, LearnsTheSchedulingHostFromTheSettings) {
  // The temporary stream is closed at the end of the statement, so the file is complete before
  // `start` reads the settings.
  std::ofstream(FolderPath(ProductFolder::kConfig) / "services.json")
      << R"({"keys": {"cdn_scheduling_host": "k.example"}})";
  start(100);
  EXPECT_EQ(mv_get_url_type("http://k.example/a"), MV_URL_SCHEDULER);
}

TEST_F(Manager, WorksWithoutAUsableDisk) {
  mManager.finishManager();
  // A regular file stands where the folders' parent should be, so neither path can be created. The
  // manager still starts and plays; just the cleaning fails.
  std::ofstream(mHome / "file") << "x";
  EXPECT_EQ(mManager.initManager(mHome / "file/a", 64, 0, (mHome / "file/b").c_str(), 1), 0);
  EXPECT_EQ(createOpen(kFilm, 1), 0);
  EXPECT_EQ(mManager.cleanFile(kFilm, 0), -1);
}

TEST_F(Manager, KeepsOnlyPreloadSourcesThatStart) {
  EXPECT_EQ(mManager.preloadSource("rtmp://h/a", nullptr, nullptr), -1);
  EXPECT_EQ(mManager.preloadSource("http://h/v/broken.mp4", nullptr, nullptr), -1);
  // Id 0 shows that the two failed attempts above hold no id.
  EXPECT_EQ(mManager.preloadSource(kFilm, nullptr, this), 0);
  EXPECT_EQ(source(0)->kind, "preload");
  EXPECT_EQ(source(0)->request.callbackContext, this);
  EXPECT_TRUE(source(0)->isOpen);
}

TEST_F(Manager, AsksAPlayersRunningMediaBeforeItsPlaylist) {
  const auto runningUrl = [this] {
    MVMessage request(MV_QUERY_SOURCE_INFO);
    request.setString("url", "");
    mManager.query(7, request);
    return request.stringOr("url");
  };
  createOpen("http://h/v/other.mp4", 8);
  createOpen("http://h/v/a.m3u8", 7);
  createOpen("http://h/v/b.m3u8", 7);
  const int32_t film = create(kFilm, 7);
  // Both playlists are open and the film isn't yet, so the last playlist answers. Once the film is
  // open it wins, although its id is higher.
  EXPECT_EQ(runningUrl(), "http://h/v/b.m3u8");
  mManager.open(film, false);
  EXPECT_EQ(runningUrl(), kFilm);
}

TEST_F(Manager, FallsBackToTheLastReportedSpeed) {
  const auto speed = [this] {
    MVMessage request(MV_QUERY_DOWNLOAD_SPEED);
    mManager.query(7, request);
    return request.doubleOr("download_speed", -5);
  };
  const double reported = 30;
  mManager.setInfoByPlayerId(7, MV_PLAYER_SPEED, &reported);
  // Without a source the answer is 0, in spite of the reported 30. That report counts only when a
  // running source has no speed to tell, which MadeUpSource signals by a negative one.
  EXPECT_EQ(speed(), 0);
  const auto running = source(createOpen(kFilm, 7));
  running->speed = 20;
  EXPECT_EQ(speed(), 20);
  running->speed = -1;
  EXPECT_EQ(speed(), 30);
}

TEST_F(Manager, GivesBackWhatLoadersReport) {
  // One counter answers 0 before any report; the next one succeeds but leaves the preset of -5 as
  // it was.
  EXPECT_EQ(info<int64_t>(7, MV_PLAYER_STORAGE_BYTES, -5), 0);
  EXPECT_EQ(info<int64_t>(7, MV_PLAYER_DIRECT_BYTES, -5), -5);
  for (const int32_t code :
       {MV_PLAYER_STORAGE_BYTES, MV_PLAYER_DIRECT_BYTES, MV_PLAYER_PEER_BYTES}) {
    // Each report passes an int32_t and is added up, so two of them come back as 2 * code in an
    // int64_t.
    for (int i = 0; i < 2; ++i) mManager.setInfoByPlayerId(7, code, &code);
    EXPECT_EQ(info<int64_t>(7, code), 2 * code);
  }
  // Here a report is itself the event to count, so it needs no value.
  mManager.setInfoByPlayerId(7, MV_PLAYER_ERROR_EVENTS, nullptr);
  EXPECT_EQ(info<int32_t>(7, MV_PLAYER_ERROR_EVENTS), 1);

  const int32_t count = 10;
  EXPECT_EQ(mManager.setInfoByPlayerId(-2, MV_PLAYER_PERIOD_BYTES, &count), -1);
  mManager.setInfoByPlayerId(7, MV_PLAYER_PERIOD_BYTES, &count);
  EXPECT_EQ(info<int32_t>(7, MV_PLAYER_PERIOD_BYTES), 10);
  // Reading the period's bytes sets them back to 0, while the total keeps the 10 until the
  // counters are cleared.
  EXPECT_EQ(info<int32_t>(7, MV_PLAYER_PERIOD_BYTES), 0);
  EXPECT_EQ(info<int64_t>(7, MV_PLAYER_TOTAL_BYTES), 10);
  EXPECT_EQ(mManager.configByPlayerId(7, MV_SET_CLEAR_COUNTERS, nullptr), 0);
  EXPECT_EQ(info<int64_t>(7, MV_PLAYER_TOTAL_BYTES), 0);
}

TEST_F(Manager, TurnsAPlayersSettingsIntoCommands) {
  const int32_t number = 4;
  // With no source to receive the command the result is -1, and the stored limit isn't changed to
  // 4.
  EXPECT_EQ(mManager.configByPlayerId(7, MV_SET_MAX_TASK_NUM, &number), -1);
  EXPECT_EQ(info<int32_t>(7, MV_PLAYER_TASK_LIMIT), 1);

  const auto target = source(create(kFilm, 7));
  const MVSwitchIpRequest address{500, "1.2.3.4"};
  const struct {
    int32_t key;
    const void* value;
    int32_t code;
    MVMessage::Entries entries;
  } cases[] = {
      {5001, &number, -1, {{"limit_speed", 4}}},
      {5002, &number, -1, {{"preload_size", int64_t{4}}}},
      {5003, nullptr, 769, {}},
      {5004, nullptr, 770, {}},
      {5008, &address, 771, {{"dl_water_level_switch_ip", 500}, {"candidate_ip", "1.2.3.4"}}},
      {5009, nullptr, 772, {}},
      {5010, "hd2", 18, {{"streamtypecode", "hd2"}}},
      {5011, &number, 774, {{"max_task_num", 4}}},
      {5012, nullptr, 775, {}},
      {5014, "new.example", 777, {{"switchDomainName", "new.example"}}},
      {5013, nullptr, 776, {}},
      {5007, "tag", 776, {}},  // sends nothing
  };
  // The order of the rows matters: the last one sends nothing, so the source must still show the
  // command of the row before it, code 776 without entries.
  for (const auto& c : cases) {
    EXPECT_EQ(mManager.configByPlayerId(7, c.key, c.value), 0) << c.key;
    EXPECT_EQ(target->lastConfig().msgCode, c.code) << c.key;
    EXPECT_TRUE(target->lastConfig().entries() == c.entries) << c.key;
  }
  EXPECT_EQ(mManager.configByPlayerId(7, MV_SET_LIMIT_SPEED, nullptr), -1);
  EXPECT_EQ(info<int32_t>(7, MV_PLAYER_TASK_LIMIT), 4);
  EXPECT_EQ(info<int32_t>(7, MV_PLAYER_INITIAL_SPEED), 4);
  // The tag went to no source in the loop above, but the manager keeps it for the player.
  EXPECT_STREQ(info<const char*>(7, MV_SET_TAG), "tag");
}

TEST_F(Manager, TakesTheInitialSpeedForANegativeLimit) {
  MVMessage settings;
  settings.setInt32("initial_speed", 800);
  // The result is -1, yet the initial speed is taken over, as the checks below show.
  EXPECT_EQ(mManager.setConfig(MV_PLAYER_NONE, settings), -1);
  const auto target = source(create(kFilm, 7));
  const int32_t unlimited = -1;
  mManager.configByPlayerId(7, MV_SET_LIMIT_SPEED, &unlimited);
  EXPECT_EQ(target->lastConfig().int32Or("limit_speed", 0), 800);
  EXPECT_EQ(info<int32_t>(8, MV_PLAYER_INITIAL_SPEED), 800);
  EXPECT_EQ(target->request.context->initialSpeed(8), 800);
  // Player 8 gets 800 without having a source; preloads are left without an initial speed.
  EXPECT_EQ(target->request.context->initialSpeed(MV_PLAYER_PRELOAD), -1);
}

TEST_F(Manager, CopiesTheHostNameForItsCaller) {
  char* name = nullptr;
  EXPECT_EQ(mManager.getInfoByPlayerId(7, MV_PLAYER_HOST_NAME, &name), -1);
  MVMessage host;
  host.setString("host_name", "h");
  source(create(kFilm, 7))->config(host);
  // The name comes in memory that the caller owns and must release with `free`.
  name = info<char*>(7, MV_PLAYER_HOST_NAME);
  EXPECT_STREQ(name, "h");
  free(name);
}

TEST_F(Manager, FindsAndCleansAStreamsSegments) {
  const std::string url = "http://h/v/seg.ts?vid=ABCD==&streamtypecode=hd2&ts_seg_no=3";
  // The URL's vid without its "==" and its streamtypecode make the stream "ABCD-hd2"; ts_seg_no=3
  // makes the segment "seg-3".
  storeSegment("ABCD-hd2", "seg-3");
  // `cut` has room for four characters and the terminator, so a longer path must be cut there. A
  // refused call has to leave "none" in it.
  char path[512], cut[5] = "none";
  ASSERT_EQ(mManager.getCachePath(SliceUri(url, 1), path), 0);
  EXPECT_TRUE(fs::is_regular_file(path)) << path;
  EXPECT_EQ(mManager.getCachePath(url + "&from=m3u8", cut), -1);
  EXPECT_STREQ(cut, "none");
  mManager.getCachePath(url, cut);
  EXPECT_EQ(cut, std::string(path, 4));

  EXPECT_EQ(mManager.cleanFile(url, 12345), -1);
  // A vid that would lead out of the stream's place in the cache is refused for lookups as well as
  // for cleaning.
  for (const char* outside : {"http://h/v/a.ts?vid=..", "http://h/v/a.ts?vid=../using"}) {
    EXPECT_EQ(mManager.cleanFile(outside, 0), -1);
    EXPECT_EQ(mManager.getCachePath(outside, cut), -1);
  }
  // The playlist's URL names no segment, so the whole stream is cleaned. The files may go after
  // the call has returned, hence the wait.
  EXPECT_EQ(mManager.cleanFile("http://h/a.m3u8?vid=ABCD==&streamtypecode=hd2", 0), 0);
  EXPECT_TRUE(support::waitUntil([&] { return !fs::exists(path); }));
}

TEST_F(Manager, WritesACachedFilmIntoOneFile) {
  // Stored just to wait for the first scan; after it the single tries below can succeed.
  storeSegment("stream", "first");
  const MVBlockRef block = mManager.getMemoryPool()->getBlock();
  const uint8_t bytes[] = {'a', 'b', 'c'};
  block->writePage(bytes, 0);
  // With a size of 3 the output must end after "abc" instead of running on through the block.
  ASSERT_TRUE(mManager.getStorage()->setFileSize("film", 3));
  ASSERT_TRUE(mManager.getStorage()->saveBlock("film", 0, *block, 1, 0));

  EXPECT_EQ(mManager.generateCacheFile(kFilm, mHome / "out", 12345), -1);
  // The parser's id decides how the URL becomes a file id. An unknown parser and one that doesn't
  // lead to "film" both give -1.
  EXPECT_EQ(mManager.generateCacheFile(kFilm, mHome / "out", FileIdUrlParser::kId), -1);
  EXPECT_EQ(mManager.generateCacheFile(kFilm, mHome / "out", CdnUrlParser::kId), 0);
  std::string written;
  std::ifstream(mHome / "out") >> written;
  EXPECT_EQ(written, "abc");
}
}  // namespace
