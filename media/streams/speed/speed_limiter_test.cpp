/*
 * Drives a SpeedLimiter with a clock moved by hand and a buffer of chosen length, so that speeds,
 * targets and URL limits can be compared with exact numbers. The fixture is itself the buffer
 * query that the limiter is given, and SpeedAt moves the clock before it asks. The functions at
 * the end play the speed model and answer the class that a test has set.
 */
#include "media/streams/speed/speed_limiter.h"

#include <gtest/gtest.h>

#include "media/streams/speed/speed_model.h"

namespace {
int32_t gModelClass = 5;

struct Limiter : testing::Test, IBufferQuery {
  int32_t GetBufferInfo(AMessage* query) override {
    query->setInt32("buffer duration", buffer * 1000);
    return 0;
  }
  void SetMode(int32_t mode) {
    AMessage tunables;
    tunables.setInt32("speed control adaptive mode", mode);
    tunables.setInt32("speed control target buffer size", 90);
    tunables.setInt32("speed control window size", 3);
    limiter.SetConfig(tunables);
  }
  // The result starts at 0, so a call that sets no speed shows up as 0.
  int32_t SpeedAt(int32_t seconds, int64_t laterMs = 1001) {
    now += laterMs;
    int32_t speed = 0;
    limiter.GetExpectSpeed(100000, seconds, 0, &speed, 1.0);
    return speed;
  }

  // The clock and the buffer stand before the limiter, so they are initialised before its
  // constructor receives them.
  int64_t now = 0;
  int32_t buffer = 0;
  SpeedLimiter limiter{nullptr, nullptr, this, [this] { return now; }};
};

TEST_F(Limiter, SlowsTheDownloadAsTheBufferFills) {
  const int32_t steps[][2] = {{20, 1024},   {20, 1024},   {20, 8388608}, {40, 614400},
                              {70, 136000}, {70, 136000}, {130, 68266},  {150, 1024}};
  for (const auto& [seconds, speed] : steps) EXPECT_NEAR(SpeedAt(seconds), speed, 1) << seconds;
  limiter.Pause();
  EXPECT_EQ(SpeedAt(150), 409600);
}

TEST_F(Limiter, RaisesItsTargetWithTheTimePlayed) {
  SetMode(SPEED_PERIODIC | SPEED_GROW_TARGET);
  EXPECT_EQ(SpeedAt(5), 8388608);
  SpeedAt(25);
  // The play timer has run for 101,001 ms by now, counted as 101 s: 30 + 101 * 10 / 100 = 40.1,
  // cut to 40.
  SpeedAt(25, 100000);
  EXPECT_EQ(limiter.GetTargetBuffer(), 40);
  limiter.Reset();
  EXPECT_EQ(limiter.GetTargetBuffer(), 30);
}

TEST_F(Limiter, TellsTheServerItsLimit) {
  SetMode(SPEED_IN_URL);
  const std::tuple<int32_t, std::string, std::string> cases[] = {{20, "http://h/a", ""},
                                                                 {50, "http://h/a", "?sp=301"},
                                                                 {160, "http://h/a?b", "&sp=21"},
                                                                 {50, "http://m.invalid/a", ""}};
  for (const auto& [seconds, plain, added] : cases) {
    buffer = seconds;
    std::string url = plain;
    EXPECT_EQ(limiter.ConfigSpeedWithUriParam(&url, 100000), 0);
    EXPECT_EQ(url, plain + added);
  }
}

TEST_F(Limiter, OverrulesItsModelAfterAShortfallAndFallsBackWithoutOne) {
  SetMode(SPEED_IN_URL | SPEED_SMART);
  buffer = 40;
  AMessage segments;
  segments.setDouble("last bit rate", 100000);
  segments.setDouble("last factual speed", 960);
  std::string limits;
  for (int i = 0; i < 8; ++i) {
    if (i == 6) {
      // Class 14 lies just past the 0 to 13 that a model may answer, and the last two URLs stay
      // bare.
      gModelClass = 14;
      segments.setDouble("last factual speed", 9600);
    }
    std::string url = "u";
    limiter.ConfigSpeedWithUriParam(&url, 100000, 0, 0, segments);
    limits += url;
  }
  EXPECT_EQ(limits, "u?sp=161u?sp=10001u?sp=10001u?sp=10001u?sp=10001u?sp=161uu");
}
}  // namespace

// These strong definitions take the place of the weak ones when the test is linked.
bool SMARTSPEED_isReady() { return true; }

int32_t SMARTSPEED_predict(int32_t, const float*, const float*, const float*, const float*,
                           const float*, const float*, const float*) {
  return gModelClass;
}
