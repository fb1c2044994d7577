#pragma once

#include <optional>

#include "media/component/hal/hal_manager.h"
#include "media/pipeline/engine/active_engine.h"

// Which part of the film is recorded, and how.
struct ShotSpan {
  int32_t mode = -1;
  int64_t startTime = -1;
  int64_t endTime = -1;
};

// What becomes of a recording.
struct ShotEnding {
  int32_t outputFormat = -1;
  int32_t endType = -1;
  int32_t cropLeft = -1;
  int32_t cropTop = -1;
  int32_t cropWidth = -1;
  int32_t cropHeight = -1;
};

// The engine's settings that go straight to outputs, components and modules, on the caller's
// thread. Without the output that they are for they answer ME_NOT_NOW.
class CEngineControls : public CActiveEngine, public IPlaybackEngine {
 public:
  using CActiveEngine::CActiveEngine;

  int32_t SetRenderMode(int32_t mode, int32_t vrType);
  int32_t SetSurfaceSize(int32_t width, int32_t height);
  int32_t SetVideoRendCutMode(int32_t mode, float xOffset, float yOffset) override;
  int32_t SetVideoVisionIndex(int32_t index) override;
  int32_t SetNightMode(int32_t level);
  int32_t SetHdrVersion(int32_t version);
  int32_t SetRenderHalf(int32_t value);
  int32_t SetColorBlindType(int32_t type, int32_t level) override;
  int32_t SetTcConfigParam(int32_t lux);
  int32_t SetDetectImage(int32_t on, int32_t interval);
  int32_t SetWaterMarkInfo(const WaterMarkInfo& mark);
  int32_t SetGyroscopeParam(float x, float y, float z, float w);
  int32_t SetGyroscopeMatrix(int32_t length, const float* matrix, int32_t type);
  int32_t SetGyroscopActive(bool active);
  int32_t SetOrientation(int32_t orientation);
  int32_t SetBinocularMode(bool on);

  int32_t SetAudioMute(int32_t mute);
  int32_t SetVolume(float volume);
  int32_t GetVolume(float* volume);
  int32_t SetBlueToothMode(int32_t mode);
  // ME_FAILED without components.
  int32_t SetAudioSurround(int32_t on);
  int32_t SetAudioSpeed(double speed);

  // Without the module these do nothing.
  int32_t SetDolbyDAP(int32_t on);
  int32_t SetDolbyEndPoint(int32_t endpoint);
  int32_t SetDolbyDialogEnhancer(int32_t level);
  int32_t SetDownloadEndPosition(int32_t position);
  // Waits for the video decoders.
  int32_t ResetDecoder(void* window) override;

  int32_t PictureShot(ScreenShotInfo shot);
  // These wait for the consumers, which find a const ScreenShotInfo* as "ScreenShot info". Of the
  // record, the start takes the output's path and size, the end the logo. The end's second argument
  // is the sp<ClipFile> that they write together.
  int32_t VideoShotStart(const ShotSpan& span, const ScreenShotInfo& output);
  int32_t VideoShotEnd(const ShotSpan& span, const ShotEnding& ending, const ScreenShotInfo& logo);
  int32_t VideoImageShotAgain();

 protected:
  int32_t HandleRefreshVideoHAL(SCmd& cmd);

  // Applies the items for picture and sound, but for the speed.
  void ApplyOutputParams(const AMessage& params);
  // The result of the screenshot or watermark that the items ask for, if they do.
  std::optional<int32_t> ApplyPictureRequest(const AMessage& params);
  void ApplyDolbyParams(const AMessage& params);

  // The configuration's; both are null before SetConfig.
  CManagerHAL* mpManagerHAL = nullptr;
  CManagerComponent* mpManagerComponent = nullptr;  // and where no component is registered

 private:
  // Both log what is missing.
  sp<IVideoOutputHAL> VideoHal() const;
  sp<IAudioOutputHAL> AudioHal() const;
  template <class... Parameters, class... Arguments>
  int32_t CallVideoHal(const char* name, int32_t (IOutputHAL::*operation)(Parameters...),
                       Arguments... arguments);
  int32_t CommandAudioModule(const char* name, ModuleKind kind, CommandCode code, const char* item,
                             int32_t value);
  int32_t SendSnapshot(const SCmd& cmd, std::initializer_list<MediaType> media);

  void ApplyVideoParams(const AMessage& params);
  void ApplyPanoramaParams(const AMessage& params);
  std::optional<int32_t> ApplyShotRequest(const AMessage& params);
};
