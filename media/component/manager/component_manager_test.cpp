#include "media/component/manager/component_manager.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {
// Needs a sample rate, and writes its speed into each buffer.
class Speed : public CComponent {
 public:
  using CComponent::CComponent;

  int32_t Configure(const ComponentConfigInfo* info) override {
    return IsEnabled() && info->audio.sampleRate > 0 ? ME_OK : ME_FAILED;
  }
  int32_t Trigger(int32_t, const double* speed) override {
    if (*speed > 2) return ME_FAILED;
    mPercent = static_cast<int32_t>(*speed * 100);
    return ME_OK;
  }
  int32_t Process(CGBuffer& buffer) override {
    buffer.parameter = mPercent;
    return ME_OK;
  }

 private:
  int32_t mPercent = 100;
};

const SComponentRegEntry kSpeed{
    "Audio Speed Component",
    [](ZudGeneralConfig* owner) -> Owned<IComponent> { return CreateObject<Speed>(owner); },
    [](const char* name, ZudGeneralConfig*) { return strcasestr(kSpeed.name, name) ? 90 : -10; }};

TEST(ComponentManager, IsNotMadeWithoutAComponent) {
  UnregisterComponent(&kSpeed);
  EXPECT_EQ(CManagerComponent::Create(nullptr), nullptr);
}

TEST(ComponentManager, OnlyAConfiguredComponentProcesses) {
  RegisterComponent(&kSpeed);
  const auto manager = CManagerComponent::Create(nullptr);
  EXPECT_EQ(manager->CreateComponent("video"), nullptr);
  EXPECT_EQ(manager->SetAudioSpeed(1, 1.5), ME_OK);
  EXPECT_EQ(manager->SetAudioSpeed(1, 3.0), ME_FAILED);
  EXPECT_EQ(manager->SetAudioSurround(true), ME_OK);

  CGBuffer buffer;
  EXPECT_EQ(manager->ProcessAudio(buffer), ME_FAILED);
  buffer.SetContent(NewFrame());
  for (const auto& [sampleRate, percent] : {std::pair{0, 0}, {48000, 150}}) {
    const AudioTrackInfo audio{.codec = {.sampleRate = sampleRate}};
    manager->SetAudioCodecInfo(&audio);
    manager->InitAudioComponents();
    manager->ProcessAudio(buffer);
    EXPECT_EQ(buffer.parameter, 0);
    manager->ConfigureAudioComponents();
    EXPECT_EQ(manager->ProcessAudio(buffer), ME_OK);
    EXPECT_EQ(buffer.parameter, percent);
  }
}
}  // namespace
