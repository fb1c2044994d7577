#include "media/streams/bitrate_model/ai_bitrate_controller.h"

#include <gtest/gtest.h>

#include "media/rezav/config/config.h"
#include "media/streams/bitrate/test_ladder.h"
#include "media/streams/bitrate_model/bitrate_model.h"

namespace {
// Stays true once set; the time-out test does not ask the model, so it does not depend on this.
bool gReady = false;
std::vector<float> gAsked;

struct ModelController : testing::Test, TestLadder {
  std::unique_ptr<IBitrateController> Make(const AIBitRateConfig& tunables) {
    // Has to come before create, which reads the tunables once.
    Query<IConfigEnvContext>(config.get())->SetAIBitRateConfig(tunables);
    auto controller = CAIBitRateController::create(this, config.get());
    const MasterDescription master{Source(0), {Source(0), Source(1), Source(2)}};
    EXPECT_EQ(controller->UpdateMasterDescription(&master, 1), ME_OK);
    return controller;
  }

  const Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create({});
};

TEST_F(ModelController, FollowsItsModelExceptAtTheStartAndAfterATimeout) {
  const auto controller = Make({.timeoutEffectScheme = 1});
  const auto decide = [&] {
    int32_t gear = 1;
    return controller->GetPredictedGear(&gear, 10) == ME_OK ? gear : -1;
  };
  EXPECT_EQ(decide(), -1);
  gReady = true;
  // The model says 2, but the first successful decision takes the start gear.
  EXPECT_EQ(decide(), 0);
  controller->SetSegmentSpeed(8000);
  EXPECT_EQ(decide(), 2);
  // A 20 second buffer is divided by 10, 8000 kbit/s is 1 MB/s, and 600 ms become 0.6 s.
  EXPECT_EQ(gAsked, (std::vector{2.0f, 1.0f, 0.6f, 0.8f, 0.225f, 1500.0f}));
  controller->UpdateDownloadTimeout(true, 10);
  EXPECT_EQ(decide(), 0);
}

TEST_F(ModelController, GivesTimeoutsByItsScheme) {
  // The segment lasts 6 seconds: 6 times 3 gives 18, and measuring the buffer brings that down to
  // 10.
  const std::pair<AIBitRateConfig, int32_t> cases[] = {{{.timeoutScheme = 0}, 30},
                                                       {{.timeoutScheme = 1}, 10},
                                                       {{}, 18},
                                                       {{.assignedTimeout = 25}, 25},
                                                       {{.hasNoTimeoutCase = 1}, 10}};
  for (const auto& [tunables, expected] : cases) {
    int32_t timeout = 0;
    Make(tunables)->GetPredictDownloadTimeout(&timeout, 1, 3);
    EXPECT_EQ(timeout, expected);
  }
}
}  // namespace

bool ABRM_isReady() { return gReady; }

int32_t ABRM_predict(int32_t, const int32_t*, const float* buffers, const float* speeds,
                     const float* delays, const float* remains, const float* sizes,
                     const float* bitrates) {
  gAsked = {buffers[7], speeds[7], delays[7], remains[7], sizes[0], bitrates[2]};
  return 2;
}
