/*
 * Plays a made-up ladder through the controller and checks the gears that come out for given line
 * speeds and buffers. The fixture is itself the buffer query that the controller asks, so a test
 * steers the buffer by setting bufferSeconds. Settings go into the configuration before Describe,
 * which builds the controller from it. The last two tests need no controller and check the time
 * table and the ladder classes alone.
 */
#include "media/streams/bitrate/zeruvid_controller.h"

#include <gtest/gtest.h>

#include "media/rezav/config/config.h"
#include "media/streams/bitrate/test_ladder.h"

namespace {
struct Zeruvid : testing::Test, TestLadder {
  void Describe() {
    controller = CZeruvidController::create(this, config.get());
    const SourceDescription source = Source(0);
    ASSERT_EQ(controller->UpdateDescription(&source), ME_OK);
  }
  // The gears of so many segments on a line of this speed.
  std::string Play(double kbits, int32_t segments) {
    std::string gears;
    // The order within a round matters: the speed has to be known before the prediction, and the
    // result is judged against both. `segment` is a member, so a second Play goes on where the
    // first one stopped.
    while (segments-- > 0) {
      int32_t gear = controller->GetCurrentGearIndex();
      controller->SetSegmentSpeed(kbits);
      EXPECT_EQ(controller->GetPredictedGear(&gear, ++segment), ME_OK);
      controller->UpdateGearSwitchResult(gear, true);
      gears += std::to_string(gear);
    }
    return gears;
  }

  // The controller keeps a bare pointer to this object. Members are destroyed in reverse order, so
  // `config` has to stay declared above `controller`.
  const Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create({});
  IConfigEnvContext* const env = Query<IConfigEnvContext>(config.get());
  std::unique_ptr<CZeruvidController> controller;
  int32_t segment = 0;
};

TEST_F(Zeruvid, GoesUpOneGearAtATimeAndDownWithTheLine) {
  Describe();
  EXPECT_EQ(Play(8000, 3), "000") << "below the safe buffer";
  bufferSeconds = 90;
  // Two more segments stay at gear 0 and six at gear 1 before gear 2 is reached, though the line
  // is equally fast throughout.
  EXPECT_EQ(Play(8000, 10), "0011111122");
  EXPECT_EQ(Play(200, 3).back(), '0');
}

TEST_F(Zeruvid, ASeekChangesTheGearOnlyForASlowLine) {
  Describe();
  EXPECT_EQ(controller->GetSeekGearBySpeed(1), 1) << "no speed is known";
  bufferSeconds = 90;
  EXPECT_EQ(Play(8000, 50).back(), '2') << "to the film's end";
  EXPECT_EQ(controller->GetSeekGearBySpeed(2), 2);
  controller->SetSegmentSpeed(1700);
  EXPECT_EQ(controller->GetSeekGearBySpeed(2), 1);
}

TEST_F(Zeruvid, TakesTheLowestGearAfterATimeout) {
  env->SetZeruvidValue4({.startPlayGearIndex = QUALITY_HD2});
  Describe();
  for (const auto& [buffer, expected] : {std::pair{40, 30}, {150, 30}, {12, 10}, {30, 20}}) {
    bufferSeconds = buffer;
    int32_t timeout = 0;
    EXPECT_EQ(controller->GetPredictDownloadTimeout(&timeout, 1, 3), ME_OK);
    EXPECT_EQ(timeout, expected) << buffer;
  }
  // The start at HD2 lies above the lowest gear, so timeouts were given up to here. The reported
  // timeout then forces gear 0 even on a fast line, and at gear 0 no timeout is given any more.
  controller->UpdateDownloadTimeout(true, 1);
  EXPECT_EQ(Play(8000, 2), "00");
  int32_t timeout = 0;
  EXPECT_EQ(controller->GetPredictDownloadTimeout(&timeout, 1, 3), ME_FAILED);
}

TEST_F(Zeruvid, FollowsTheLineOnlyDownwardsOnceAFastStartFellShort) {
  env->SetZeruvidValue9({.fastStartPlaying = 1});
  Describe();
  std::string gears;
  for (const double kbits : {8000, 2000, 8000, 700}) gears += Play(kbits, 1);
  // The third segment is as fast as the first, yet the gear stays at 1 instead of going back to 2.
  EXPECT_EQ(gears, "2110");
}

TEST_F(Zeruvid, BeginsByThePlayInformation) {
  // Each row holds cost, UPS gear and expected gear. A cost of 1200 alone gives 0, but a UPS gear
  // of 7 beside it gives 2.
  const int32_t cases[][3] = {{-1, -1, 0}, {900, -1, 1}, {100, -1, 2}, {1200, -1, 0}, {1200, 7, 2}};
  for (const auto& [cost, upsGear, gear] : cases) {
    Describe();
    controller->UpdateUPSCost(cost);
    controller->UpdateUPSStartGear(upsGear);
    EXPECT_EQ(controller->GetStartGearIndex(), gear) << cost;
  }
}

TEST(ZeruvidTunables, CapTheQualityByTheTimeOfDay) {
  ZeruvidTunables tunables;
  // Minutes count from midnight: 21:15 lies in the first span, 23:30 is its end and already
  // outside, and 90 is 1:30. The entry "x" is passed over.
  for (const auto& [minute, type] : {std::pair{21 * 60 + 15, 2}, {23 * 60 + 30, -1}, {90, 1}}) {
    tunables.SetHighestGearBoundary("2,20:00,23:30;x;1,1:00,2:00", minute);
    EXPECT_EQ(tunables.highestType, type);
  }
}

// Order counts: {2, 1} and {1, 2} belong to different kinds.
TEST(QualityNames, ClassifyLadders) {
  const std::pair<std::vector<int32_t>, int32_t> cases[] = {
      {{0, 1, 2, 3}, 0}, {{1}, 1},    {{2, 1}, 2},    {{1, -1}, 3},
      {{2, 3, 4}, 4},    {{1, 2}, 5}, {{1, 2, 3}, 6}, {{1, 2, 3, 4, 5}, 7}};
  for (const auto& [types, kind] : cases) EXPECT_EQ(ClassifyLadder(types), kind);
}
}  // namespace
