#pragma once

#include <atomic>
#include <memory>

#include "media/component/manager/component.h"

class TempoGraph;

// Makes it known to all engines of the process.
void RegisterAudioSpeedComponent();

// Changes the speed of sound and keeps its pitch. What it has worked on is 16-bit stereo at
// 44100 Hz; sound that is so already passes untouched until a speed is asked for.
class CAudioSpeedComponent : public CComponent {
 public:
  static int32_t Parser(const char* name, ZudGeneralConfig* owner);

  explicit CAudioSpeedComponent(ZudGeneralConfig* config);
  ~CAudioSpeedComponent() override;

  int32_t Construct();
  void Delete() override;

  int32_t Init() override;
  int32_t Configure(const ComponentConfigInfo* info) override;
  // With ME_FAILED the frame is unchanged, or empty while the filter gathers sound. A frame without
  // samples marks the end, and is filled with what the filter still holds.
  int32_t Process(CGBuffer& buffer) override;
  int32_t Enable(int32_t value) override;
  // From 0.5 to 2; it counts from the next frame.
  int32_t Trigger(int32_t kind, const double* speed) override;
  int32_t Release() override;

 private:
  void Drain(AVFrame* frame);
  bool SetPlaySpeed(double speed, const AVFrame& frame);

  std::atomic<double> mRequestedSpeed{1.0};

  CMutex mLock;  // guards the rest: two consumers overlap while the track is switched
  bool mbReconfigure = false;
  double mCurrentSpeed = 1.0;
  std::unique_ptr<TempoGraph> mpGraph;
};
