#pragma once

#include <mutex>
#include <vector>

#include "media/component/hal/hal_manager.h"
#include "media/component/manager/managers.h"
#include "media/platform/audio_queue.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/registry.h"

// Real managers, clock, pipes and outputs around the consumers of a test, which feeds them in a
// decoder's place. It is their filter and their engine too, and notes what they report and show.
// The test's thread drives it.
class OutputStage : public CActiveFilter, public IEngineMsgSink {
 public:
  static constexpr int32_t kWidth = 64;
  static constexpr int32_t kHeight = 36;

  struct Picture {
    int64_t timeMs;
    int64_t clockMs;  // when it was shown
  };

  // Both outputs are the platform's, unless the settings say otherwise.
  static Owned<ZudGeneralConfig> Configure(AMessage settings = AMessage());
  // The configuration outlives the stage.
  explicit OutputStage(ZudGeneralConfig* config);
  ~OutputStage() override;

  void* QueryInterface(const InterfaceId& id) override;
  int32_t PostMsg(SMsg msg, int64_t = 0) override { return MsgProc(msg); }
  int32_t SendMsg(SMsg msg) override { return MsgProc(msg); }
  int32_t MsgProc(SMsg& msg) override;

  // Makes a consumer, joins it to the clock and runs it. Sound leads.
  sp<IModule> Add(const SModuleRegEntry& entry, MediaType type, ZudRational frameRate = {25, 1});
  void Feed(CGBuffer buffer);
  // To every consumer.
  void Send(const SCmd& cmd);
  void Stop();

  // In the order they came.
  std::vector<SMsg> Messages() const;
  std::vector<SMsg> Messages(int32_t code) const;
  std::vector<Picture> Pictures() const;
  // What lies over the picture now.
  OverlayPicture Overlay(int32_t layer) const;

  // How much of the picture's height is covered from below.
  std::atomic<double> covered{0};

  CManagerClock* const clock;
  const sp<CClockObserver> observer;

 private:
  static void Render(void* stage, int event, void* record);

  std::map<MediaType, sp<IPipe>> mPipes;
  std::map<MediaType, sp<IModule>> mDecoders;
  std::vector<sp<IModule>> mConsumers;

  mutable std::mutex mLock;  // guards the rest
  std::vector<SMsg> mMessages;
  std::vector<Picture> mPictures;
  std::map<int32_t, OverlayPicture> mOverlays;
};
