/*
 * Drives the player from its public calls down to real playback of generated films: local, served
 * over HTTP, or packed inside a larger file. Playback runs on threads of its own, so the cases
 * mostly issue a call, wait for a recorded event or a position, and only then check results and
 * event order. Set and Prepare make a source active and give its id, which the later calls and
 * event queries need. One case listens to an engine instance directly, and the last one rebuilds
 * the player round after round to look for hangs and leftovers.
 */
#include <fcntl.h>
#include <gmock/gmock.h>

#include <fstream>
#include <random>
#include <thread>

#include "common/osal/whole_file.h"
#include "media/player_types/parcel.h"
#include "media/player_types/player_notify.h"
#include "player/corvaplayer/facade/test_player.h"
#include "player/corvaplayer/instance/corva_player_interface.h"
#include "tests/fake_modules/fake_film.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"

using namespace std::chrono_literals;
using support::mediaFile;
using support::waitUntil;
using testing::ElementsAre;

namespace {
class CorvaPlayerTest : public PlayerTest {
 protected:
  // setDataSource answers a result and not the id, so the id has to be asked for afterwards. The
  // check is an EXPECT because gtest's ASSERT macros need a function that returns void.
  int32_t Set(const std::string& url) {
    const SourceOptions options{{"source enable accurate seek", "1"}};
    EXPECT_EQ(mPlayer->setDataSource(url.c_str(), &options), PLAYER_OK);
    return mPlayer->getActiveId();
  }

  // Returns while preparation may still be running; callers wait with Starts or Hears before they
  // rely on playback.
  int32_t Prepare(const std::string& url) {
    const int32_t id = Set(url);
    EXPECT_EQ(mPlayer->prepareAsync(id), PLAYER_OK);
    return id;
  }

  // Forty seconds leave room to seek to 30000 ms and still watch playback move on.
  static std::string LongFilm(const char* container = "mp4") {
    return mediaFile(
        {.seconds = 40, .width = 160, .height = 90, .container = container, .time = true});
  }
};

// The directory iterator holds a descriptor itself while it counts, so the number includes that
// one. It does so at each call, hence two counts can be compared although neither is exact.
ptrdiff_t OpenDescriptors() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

TEST_F(CorvaPlayerTest, ALocalFilmIsPreparedOnceAndPlaysToItsEnd) {
  const int32_t id = Prepare(mediaFile());
  ASSERT_TRUE(Starts(id));
  int64_t duration = 0;
  mPlayer->getDuration(&duration);
  EXPECT_NEAR(duration, 3000, 50);
  EXPECT_EQ(mPlayer->getVideoWidth(), 320);
  EXPECT_TRUE(PlaysWithin(500, 3100));
  ASSERT_TRUE(Hears(id, MEDIA_EVENT_PLAYBACK_COMPLETE));
  // ElementsAre fixes the count as well as the order, so a second kOnPrepared would fail here too.
  EXPECT_THAT(Codes(id, {kOnPrepared, 1, 340, 306, 2}), ElementsAre(kOnPrepared, 1, 340, 306, 2));
  // Trace messages belong to no source and are recorded under id -1.
  EXPECT_TRUE(Hears(-1, TYPE_MSG_TRACE));
}

TEST_F(CorvaPlayerTest, AFilmFromAServerIsPreparedWhenItsBufferingEnds) {
  support::HttpServer server;
  server.serve("/film.mp4", {.file = mediaFile()});
  const int32_t id = Prepare(server.url("/film.mp4"));
  ASSERT_TRUE(Hears(id, MEDIA_INFO_BUFFERING_END));
  // For the local film above, kOnPrepared comes before 1; from a server it comes after 1 and just
  // ahead of 702.
  EXPECT_THAT(Codes(id, {kOnPrepared, 1, 702}), ElementsAre(1, kOnPrepared, 702));
}

TEST_F(CorvaPlayerTest, ThirtySeeksEndAtTheLastTarget) {
  const int32_t id = Set(LongFilm("ts"));
  ASSERT_EQ(mPlayer->prepare(id), PLAYER_OK);
  ASSERT_EQ(mPlayer->start(id), PLAYER_OK);
  // The fixed seed gives the same targets and pauses on each run.
  std::mt19937 random(5);
  // Counts 1 to 29, and the seek after the loop is the thirtieth. Seeks 6, 12, 18 and 24 are
  // followed by 600 ms, the others by less than 120 ms, so some seeks interrupt one another and
  // some have time to settle.
  for (int seek = 1; seek < 30; ++seek) {
    ASSERT_EQ(mPlayer->seekTo(random() % 25000), PLAYER_OK);
    std::this_thread::sleep_for(1ms * (seek % 6 == 0 ? 600 : random() % 120));
  }
  // The random targets stay below 25000, so landing on one of them shows up clearly against this
  // one.
  ASSERT_EQ(mPlayer->seekTo(30000), PLAYER_OK);
  ASSERT_TRUE(waitUntil([&] { return !mPlayer->isSeeking(); }));
  // The target is answered until playback begins, which may be a few pictures early.
  int64_t furthest = 29000;
  EXPECT_TRUE(waitUntil([&] {
    const int64_t now = Position();
    EXPECT_GT(now, furthest - 200);
    // A reading of exactly 30000 may be the target being echoed, so it must not raise the mark: a
    // first picture at 29500 would then miss the limit of 29800. Real positions do raise it. After
    // 29600, a reading of 29400 or less counts as jumping back.
    if (now != 30000) furthest = std::max(furthest, now);
    return now > 31000 || HasFailure();
  }));
}

// The film's timestamps are shifted by 100 seconds. A landing position that kept the shift would
// read about 120000 for the target 20000 and miss the tolerance of 500.
TEST_F(CorvaPlayerTest, ASeekTellsThePositionAtWhichItLanded) {
  const int32_t id = Prepare(mediaFile({.seconds = 40,
                                        .width = 160,
                                        .height = 90,
                                        .container = "ts",
                                        .more = "-g 25 -output_ts_offset 100"}));
  ASSERT_TRUE(Starts(id) && PlaysWithin(300, 40000));
  size_t seeks = 0;
  for (const int32_t target : {20000, 5000}) {  // within the buffer, and out of it
    ASSERT_EQ(mPlayer->seekTo(target), PLAYER_OK);
    // Asking for the nth such event keeps the first seek's report from satisfying the second wait.
    ASSERT_TRUE(Hears(id, TYPE_MSG_FIRST_PTS_AFTER_SEEK, ++seeks)) << target;
    EXPECT_NEAR(mLandedMs, target, 500);
    ASSERT_TRUE(PlaysWithin(target + 100, target + 10000));
  }
}

// The player tells it only of the first picture of all.
struct FirstPictureListener : IPlayerNotify {
  void notify(int32_t, int32_t event, int32_t what, int32_t, Parcel* parcel) override {
    if (event == MEDIA_EVENT_PREPARED) prepared = true;
    if (event != MEDIA_EVENT_INFO_EXTEND || what != TYPE_MSG_FIRST_FRAME_TIME) return;
    // The parcel is read in sequence, so twelve 64-bit values must be consumed before the flag can
    // be reached.
    for (int time = 0; time < 12; ++time) parcel->readInt64();
    wasSlow = parcel->readInt32();
    // Counted last: whoever sees the count reach 2 also reads the flag of the second picture.
    ++pictures;
  }
  std::atomic<bool> prepared = false;
  std::atomic<int> pictures = 0;
  std::atomic<int> wasSlow = -1;
};

TEST_F(CorvaPlayerTest, TheFirstPictureAfterASeekIsTimedFromTheSeek) {
  // Declared before the instance, so it is destroyed after the instance that calls it.
  FirstPictureListener heard;
  const auto instance = CorvaPlayerInterface::create();
  instance->setListener(&heard, 1);
  const SourceOptionMap options{{"long_time_4_first_frame", "3000"}};
  ASSERT_EQ(instance->SetDataSource(LongFilm().c_str(), &options), PLAYER_OK);
  ASSERT_EQ(instance->prepareAsync(), PLAYER_OK);
  ASSERT_TRUE(waitUntil([&] { return heard.prepared.load(); }));
  ASSERT_EQ(instance->start(), PLAYER_OK);
  // Playing past 3100 ms first takes the time since the start over the limit of 3000. If the
  // picture after the seek were still timed from the start, it would be reported as slow.
  ASSERT_TRUE(waitUntil([&] {
    int64_t position = 0;
    instance->getCurrentPosition(&position);
    return position > 3100;
  }));
  ASSERT_EQ(instance->seekTo(20000), PLAYER_OK);
  ASSERT_TRUE(waitUntil([&] { return heard.pictures == 2; }));
  EXPECT_EQ(heard.wasSlow, 0);
}

TEST_F(CorvaPlayerTest, APreloadedSourceIsUnheardUntilItIsPrepared) {
  ASSERT_TRUE(Starts(Prepare(LongFilm())));
  const int32_t next = mPlayer->addDataSource(LongFilm().c_str(), nullptr);
  EXPECT_EQ(mPlayer->getNextDataSourceId(), next);
  ASSERT_EQ(mPlayer->PreloadDataSource(next, nullptr, 30000), PLAYER_OK);
  // Lets the active film run on, so that events of the preloaded source would have had time to
  // arrive before none are expected.
  ASSERT_TRUE(PlaysWithin(700, 40000));
  EXPECT_THAT(Codes(next, {kOnPrepared, 1, 5, 702}), ElementsAre());

  ASSERT_EQ(mPlayer->prepareAsync(next), PLAYER_OK);
  ASSERT_TRUE(Starts(next));
  EXPECT_THAT(Codes(next, {kOnPrepared, 1, 5}), ElementsAre(5, kOnPrepared, 1));
  // The position shows that the start time given to the preload survived prepareAsync; a fresh
  // start would begin near 0.
  EXPECT_TRUE(waitUntil([&] { return Position(next) > 30000; }, 20s));
  // Preparing a source that is already playing must be answered with another kOnPrepared, so a
  // caller that waits for one is not left waiting.
  ASSERT_EQ(mPlayer->prepareAsync(next), PLAYER_OK);
  EXPECT_TRUE(Hears(next, kOnPrepared, 2));
  // Preparing and starting a source does not make it the active one.
  EXPECT_NE(mPlayer->getActiveId(), next);
}

TEST_F(CorvaPlayerTest, ASourceThatWasSwitchedToIsHeard) {
  Set(LongFilm());
  const int32_t next = mPlayer->addDataSource(LongFilm().c_str(), nullptr);
  // No prepare or start is called here; switchDataSource does both and also lets the events
  // through.
  ASSERT_EQ(mPlayer->switchDataSource(next), PLAYER_OK);
  EXPECT_TRUE(Hears(next, TYPE_MSG_BEGIN_PLAYBACK));
}

TEST_F(CorvaPlayerTest, AStoppedSourcePlaysAgainAtTheSpeedSetBeforeItsPrepare) {
  const int32_t id = Prepare(LongFilm());
  ASSERT_TRUE(Starts(id));
  ASSERT_EQ(mPlayer->stop(id), PLAYER_OK);
  Param speed;
  speed.addDouble(0.5);
  ASSERT_EQ(mPlayer->setParameter(KEY_PARAMETER_AUDIO_SPEED, speed, id), PLAYER_OK);
  ASSERT_EQ(mPlayer->prepareAsync(id), PLAYER_OK);
  ASSERT_TRUE(Starts(id, 2));
  const auto begin = std::chrono::steady_clock::now();
  ASSERT_EQ(mPlayer->seekTo(20000), PLAYER_OK);
  ASSERT_TRUE(Hears(id, MEDIA_EVENT_SEEK_COMPLETE) && PlaysWithin(21500, 40000));
  // From 20000 to 21500 is 1500 ms of film: about 3000 ms at half speed, but 1500 ms if the speed
  // had been lost. The limit of 2400 lies between the two.
  EXPECT_GT(std::chrono::steady_clock::now() - begin, 2400ms);

  ASSERT_EQ(mPlayer->reset(id), PLAYER_OK);
  EXPECT_EQ(mPlayer->prepareAsync(id), PLAYER_INVALID_OPERATION);
}

TEST_F(CorvaPlayerTest, AServerThatNeverAnswersDoesNotHoldUpDestroy) {
  support::HttpServer server;
  server.serve("/film.mp4", {.delay = 1h});
  const int32_t threads = CThread::GetThreadCount();
  const int32_t id = Prepare(server.url("/film.mp4"));
  // The request must have reached the server, so that destroy meets a read that is really pending.
  ASSERT_TRUE(waitUntil([&] { return !server.requests().empty(); }));
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(mPlayer->destroy(id), PLAYER_OK);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s);  // a stop is forced only later
  EXPECT_EQ(CThread::GetThreadCount(), threads);
}

TEST_F(CorvaPlayerTest, AFilmInsideALargerFilePlaysByItsDescriptor) {
  const std::string film = ReadWholeFile(mediaFile()).value();
  // Filler on both sides means that neither the start nor the end of the film coincides with that
  // of the file.
  std::ofstream(mHome / "pack") << std::string(5000, 'x') << film << std::string(5000, 'y');
  const int fd = open((mHome / "pack").c_str(), O_RDONLY);
  const ptrdiff_t before = OpenDescriptors();
  ASSERT_EQ(mPlayer->setDataSource(fd, 5000, std::ssize(film)), PLAYER_OK);
  const int32_t id = mPlayer->getActiveId();
  ASSERT_EQ(mPlayer->prepareAsync(id), PLAYER_OK);
  EXPECT_TRUE(Starts(id));
  mPlayer->release();
  // The caller's descriptor is open at both counts, so equality means the player gave back what it
  // opened and left that one alone.
  EXPECT_EQ(OpenDescriptors(), before);
  close(fd);
  EXPECT_EQ(CorvaPlayer::isSourceFormatRight(mediaFile().c_str()), 0);
  EXPECT_EQ(CorvaPlayer::isSourceFormatRight((mHome / "none").c_str()), 1);
}

TEST_F(CorvaPlayerTest, CallsInTheWrongStateAreRefused) {
  EXPECT_EQ(mPlayer->destroy(-1), -78);
  EXPECT_EQ(mPlayer->getVideoWidth(), -78);
  EXPECT_EQ(mPlayer->prepareAsync(12345), -78);
  EXPECT_EQ(mPlayer->setDataSource(nullptr, nullptr), -22);
  EXPECT_EQ(mPlayer->release(), 0);
  const int32_t id = Set(mediaFile());
  // All five take a single int32_t, which is why seekTo can be in the list; for it the id merely
  // serves as a position. The source is set but not prepared, and delDataSource is refused because
  // the source is active.
  for (const auto command : {&CorvaPlayer::start, &CorvaPlayer::pause, &CorvaPlayer::stop,
                             &CorvaPlayer::seekTo, &CorvaPlayer::delDataSource})
    EXPECT_EQ((*mPlayer.*command)(id), -78);
}

TEST_F(CorvaPlayerTest, KeysReachTheEngineAndComeBackWithTheirTypes) {
  const int32_t id = Prepare(LongFilm());
  ASSERT_TRUE(Starts(id) && PlaysWithin(300, 40000));  // the device is open
  Param volume, accurate;
  volume.addFloat(0.25f);
  accurate.addInt32(0);
  // The answer is -78, yet the first case below reads the same 0.25 back.
  EXPECT_EQ(mPlayer->setParameter(KEY_PARAMETER_AUDIO_VOLUME, volume, id), -78);
  EXPECT_EQ(mPlayer->setParameter(KEY_PARAMETER_ACCURATE_SEEK, accurate, id), 0);
  const struct {
    // Comparing type and raw bits catches a value that comes back equal but converted, such as a
    // float returned as a double.
    int32_t key, count, firstType;
    uint64_t firstBits;
  } cases[] = {{DKeyGetAudioVolume, 1, Param::kFloat, std::bit_cast<uint32_t>(0.25f)},
               {KEY_PARAMETER_ACCURATE_SEEK, 1, Param::kInt32, 0},
               {DKeyVideoFrameRate, 1, Param::kDouble, std::bit_cast<uint64_t>(25.0)},
               {1200, 1, Param::kInt32, 2}};
  for (const auto& c : cases) {
    // The reply starts with an item in it, so a count of 1 proves that the list was replaced;
    // appending would give 2.
    Param reply = volume;
    EXPECT_EQ(mPlayer->getParameter(c.key, &reply), 0) << c.key;
    EXPECT_EQ(reply.getCount(), c.count) << c.key;
    EXPECT_EQ(reply.getType(0), c.firstType) << c.key;
    EXPECT_EQ(reply.getRawValue(0), c.firstBits) << c.key;
  }
}

TEST_F(CorvaPlayerTest, NoKeyWithAnEmptyListHarmsAnInstanceInAnyState) {
  const int32_t id = Set(LongFilm());
  // Results are ignored on purpose: many keys are refused, and surviving the calls is what counts.
  // It runs on a source that is set, started, stopped and reset.
  const auto tryAll = [&] {
    for (int32_t key = 1200; key <= 3800; ++key) {
      Param list;
      mPlayer->setParameter(key, list, id);
      mPlayer->getParameter(key, &list);
    }
    Param dump, reply;
    dump.addInt32(INVOKE_ID_PRINT_DUMP_INFO);
    mPlayer->invoke(dump, &reply);
    mPlayer->getVideoWidth();
  };
  tryAll();
  ASSERT_EQ(mPlayer->prepareAsync(id), PLAYER_OK);
  ASSERT_TRUE(Starts(id));
  tryAll();
  ASSERT_EQ(mPlayer->stop(id), PLAYER_OK);
  tryAll();
  ASSERT_EQ(mPlayer->reset(id), PLAYER_OK);
  tryAll();
}

TEST_F(CorvaPlayerTest, NoOrderOfCallsFromTwoThreadsAndListenersHangsOrLeaks) {
  const FakeFilm film({.units = 5});
  // Destroying the player joins its listener thread, so the handler below can be replaced with
  // nobody reading it.
  mPlayer = nullptr;
  // Runs on the listener thread, which adds a third caller beside the two random ones.
  mOnEvent = [](CorvaPlayer& player, int32_t id, int32_t event) {
    if (event == MEDIA_EVENT_PREPARED) player.start(id);
    if (event == MEDIA_EVENT_PLAYBACK_COMPLETE) player.destroy(id);
  };
  const auto callAtRandom = [&](unsigned seed) {
    std::mt19937 random(seed);
    for (int call = 0; call < 12; ++call) {
      const int32_t id = mPlayer->getActiveId();
      // Draws 12 to 15 reach the default and sleep for up to 3 ms, while seeking and starting have
      // two draws each.
      switch (random() % 16) {
        case 0:
          mPlayer->stop(id);
          break;
        case 1:
          mPlayer->prepare(id);
          break;
        case 2:
          mPlayer->prepareAsync(id);
          break;
        case 3:
          mPlayer->pause(id);
          break;
        case 4:
          mPlayer->setLooping(true);
          break;
        case 5:
          // The seed picks one teardown call per thread and round. As 1000 leaves 1 when divided
          // by 3, the two threads always differ: in round 0 this one resets and the other
          // releases.
          seed % 3 == 0   ? mPlayer->reset(id)
          : seed % 3 == 1 ? mPlayer->release()
                          : mPlayer->destroy(id);
          break;
        case 6:
        case 7:
          mPlayer->seekTo(random() % 200);
          break;
        case 8:
        case 9:
          mPlayer->start(id);
          break;
        case 10:
          Position();
          break;
        default:
          std::this_thread::sleep_for(1ms * (random() % 4));
      }
    }
  };
  for (unsigned round = 0; round < 150; ++round) {
    Create();
    Prepare(film.Url());
    // The jthread joins when the round's scope ends, before the next Create replaces the player it
    // uses.
    const std::jthread other(callAtRandom, 1000 + round);
    callAtRandom(round);
  }
  // The counts below hold only once the last player is gone and its threads are joined.
  mPlayer = nullptr;
  EXPECT_EQ(CThread::GetThreadCount(), 0);
  EXPECT_EQ(film.liveModules, 0);
}
}  // namespace
