/*
 * Checks the order and the cleaning of queued operations, the reach of a context once destruction
 * begins, and the parameters that settings yield for a source. The first two tests deal with other
 * threads: semaphores fix the order of events in one, and the other waits for a unit to expire.
 */
#include <gmock/gmock.h>

#include <semaphore>

#include "player/playercore/unit/unit_pool.h"
#include "tests/support/wait_until.h"

namespace {

using testing::Contains;
using testing::IsSupersetOf;
using testing::Key;
using testing::Not;
using Pairs = MirvoPlayerNS::ParamMap;

// A runs and blocks while B waits behind it; then the queue is cleaned and C is added. A still
// ends with its completion, B and its completion vanish, and C runs, which gives "AaCc".
TEST(UnitQueue, CleaningDropsWhatWaitsAndKeepsTheOrder) {
  MXCoreSoftwarePlayerUnitOperationQueue queue;
  std::binary_semaphore began(0), mayEnd(0), done(0);
  std::string ran;
  const auto add = [&](std::function<void()> block, char completed) {
    const auto operation = std::make_shared<MXCoreSoftwarePlayerUnitOperation>(block);
    operation->asynchronous = true;
    queue.addUnitOperation(operation, [&, completed](bool) {
      ran += completed;
      // Released after the last letter is added, so the test reads the string only once it is
      // complete.
      if (completed == 'c') done.release();
    });
  };
  add([&] { began.release(), mayEnd.acquire(), ran += 'A'; }, 'a');
  add([&] { ran += 'B'; }, 'b');
  // Once A has begun, it is past its check of the cleanings. Without this wait, clean() could drop
  // A as well.
  began.acquire();
  queue.clean();
  add([&] { ran += 'C'; }, 'c');
  mayEnd.release();
  done.acquire();
  EXPECT_EQ(ran, "AaCc");
}

TEST(UnitPool, AUnitIsOutOfReachAsSoonAsItsDestructionBegins) {
  auto& pool = MXCoreSoftwarePlayerUnitPool::unitPool();
  const UnitContext doomed = pool.preCreateUnit();
  const UnitContext other = pool.preCreateUnit();
  // Weak, so that the test itself does not keep the unit alive.
  const std::weak_ptr<MXCoreSoftwarePlayerUnit> unit = pool.unitWithUnitContext(doomed);
  pool.controlUnitForDestory(doomed);
  // The second call must be harmless: the context no longer finds a unit.
  pool.controlUnitForDestory(doomed);
  EXPECT_FALSE(pool.fetchUnitForHasSession(doomed));
  // Shows that a living unit answers true, so the false above comes from the destruction.
  EXPECT_TRUE(pool.fetchUnitForHasSession(other));
  EXPECT_TRUE(support::waitUntil([&] { return unit.expired(); }));
}

TEST(SourceParameters, FollowTheUserInformation) {
  const QVariantMap info{{"isLivePlaying", true},
                         {"playingBufferTime", 9},
                         {"beforePlayBufferTime", 2},
                         {"seiInterval", 0},
                         {"subtitles", QStringList{"a.srt"}},
                         {"extraData", QVariantMap{{"app_hdr_mode", "2"}}}};
  UnitSettings settings;
  settings.apply(info);
  const Pairs source = settings.forDataSource(info);
  // Numbers and flags come out as text. Further pairs are allowed, so a new parameter does not
  // break the test.
  EXPECT_THAT(source, IsSupersetOf(Pairs{{"zplayer_buffer_live_delay_max", "9"},
                                         {"zplayer_buffertime_playing", "2"},
                                         {"zplayer_is_local_source", "0"},
                                         {"zplayer_subtitle_path", "a.srt"},
                                         {"zplayer_hdr_version", "2"},
                                         {"zplayer_ups_net_cost", "-1"},
                                         {"isLiveSource", "1"}}));
  // An interval of 0 leaves out both keys for it, and a single subtitle yields no second path.
  for (const char* key : {"zplayer_get_sei_interval_ms", "zplayer_subtitle_path2",
                          "zplayer_enable_get_sei_info", "AAChardwareDecode"}) {
    EXPECT_THAT(source, Not(Contains(Key(key))));
  }
  settings = {};
  EXPECT_THAT(settings.forDataSource({}), Not(Contains(Key("zplayer_buffertime_before_play"))))
      << "the session asks the service";
  // With no user information, only local play sets this buffer time itself.
  settings.isLocalPlay = true;
  EXPECT_EQ(settings.forDataSource({}).at("zplayer_buffertime_before_play"), "2");
  EXPECT_EQ(settings.forBranch(1234567).at("SwitchTargetPosition"), "1234567");
  EXPECT_EQ(hitAdaptiveSpeedWithZtdid("ABCDEFG", {"3"}), "1");
  EXPECT_EQ(hitAdaptiveSpeedWithZtdid("ABC=EFG", {"3", "9"}), "0");
}

}  // namespace
