#include "media/component/hal/hal_manager.h"

#include <gtest/gtest.h>

#include "media/platform/audio_queue.h"
#include "media/rezav/config/config.h"

namespace {

// Stands in for the file output. The first ones that are made don't open.
struct FakeOutput : CHAL, IAudioOutputHAL {
  static inline int broken = 0;

  using CHAL::CHAL;
  void* QueryInterface(const InterfaceId& id) override { return Answer<IAudioOutputHAL>(this, id); }
  int32_t OpenDevice(const AudioCodecInfo*) override { return opens ? ME_OK : ME_FAILED; }
  void SetVolume(float volume) override { level.volume = volume; }
  SoundLevel GetSoundLevel() override { return level; }

  const bool opens = broken-- <= 0;
  SoundLevel level;
};

class HalManager : public testing::Test {
 protected:
  CManagerHAL* Start(const char* audioKind, int brokenOutputs = 0) {
    FakeOutput::broken = brokenOutputs;
    RegisterFileOutHal([](ZudGeneralConfig* owner) -> Owned<IOutputHAL> {
      return CreateObject<FakeOutput>(owner);
    });
    config = ZudGeneralConfig::Create({.hal = CManagerHAL::Create});
    const auto settings = std::make_shared<AMessage>();
    settings->setString("video hal type", "osal");
    settings->setString("audio hal type", audioKind);
    settings->setFloat("set audio volume", 0.25);
    config->SetupContext(settings);
    return config->GetManager<CManagerHAL>();
  }

  const WithoutSoundCard withoutCard;
  const AudioCodecInfo sound{};
  const CObject first{}, second{};
  Owned<ZudGeneralConfig> config;
};

TEST_F(HalManager, GivesTheSoundToTheLatestConsumerOnly) {
  CManagerHAL* manager = Start("osal");
  EXPECT_EQ(manager->PauseModuleHal(&first), ME_NOT_EXIST);
  ASSERT_EQ(manager->RequestAudioOutHal(&first, &sound), ME_OK);
  EXPECT_EQ(manager->RequestAudioOutHal(&first, nullptr), ME_OK) << "it is not opened again";
  ASSERT_EQ(manager->RequestAudioOutHal(&second, &sound), ME_OK);
  EXPECT_EQ(manager->CheckModuleRequested(&first), ME_NOT_EXIST);
  EXPECT_EQ(manager->StopModuleHal(&first), ME_NOT_EXIST);
  EXPECT_EQ(manager->GetModuleHal(&second)->GetVolume(), 0.25);

  EXPECT_EQ(manager->StopModuleHal(&second), ME_OK);
  manager->ForgetModule(&second);
  ASSERT_EQ(manager->RequestAudioOutHal(&second, &sound), ME_OK);
  EXPECT_EQ(Query<IAudioOutputHAL>(manager)->GetVolume(), 0.25)
      << "open for the next at this address";
}

TEST_F(HalManager, ReplacesAnOutputThatDoesNotOpen) {
  CManagerHAL* manager = Start("file", 1);
  sp<IAudioOutputHAL> replaced = manager->GetAudioOutHal();
  EXPECT_EQ(manager->RequestAudioOutHal(&first, &sound), ME_REOPENED);
  EXPECT_EQ(config->GetInt32("set audio hal out"), 1);
  EXPECT_EQ(manager->GetAudioOutHal()->GetSoundLevel().volume, 0.25);
  EXPECT_EQ(replaced.use_count(), 1) << "it goes with its last user";

  manager = Start("file", 2);
  EXPECT_EQ(manager->RequestAudioOutHal(&first, &sound), ME_NO_RESOURCE);
  EXPECT_EQ(manager->GetModuleHal(&first), nullptr);
}

TEST_F(HalManager, DelaysTheQuickerOutput) {
  CManagerHAL* manager = Start("osal");
  manager->RequestVideoOutHal(&first, nullptr);
  manager->RequestAudioOutHal(&second, &sound);
  EXPECT_EQ(manager->AlignDeviceDelay(), ME_OK);
  EXPECT_EQ(manager->GetModuleHal(&first)->GetDeviceDelay(), 0);
  EXPECT_EQ(manager->GetModuleHal(&second)->GetDeviceDelay(), 270);

  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(manager->AvoidModuleDeviceDelay(&second), ME_OK);
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(3));
}

}  // namespace
