#pragma once

// How picture and sound leave the pipeline. Any thread may call an output.

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "media/component/hal/render_events.h"
#include "media/rezav/base/config_manager.h"
#include "media/rezav/base/records.h"
#include "media/rezav/config/hal_settings.h"

class ZudGeneralConfig;

// Where a screenshot or a recording goes, and the logo on it.
struct ScreenShotInfo {
  static constexpr size_t kMaxPathLength = 511;

  std::string outputPath{};
  std::string logoPath{};
  int32_t outputWidth = 0;
  int32_t outputHeight = 0;
  int32_t outputFormat = 0;
  int32_t logoWidth = 0;
  int32_t logoHeight = 0;
  int32_t logoLeft = 0;
  int32_t logoTop = 0;
};

// The "info_code" of the reports that follow.
enum SnapshotInfo : int32_t {
  INFO_CLIP_SAVED = 15402,
  INFO_SNAPSHOT_FAILED = 15403,  // "snapshot error"
  INFO_CLIP_PROGRESS = 15404,    // "snapshot video progress", in percent
  INFO_PICTURE_SAVED = 15405,
  INFO_PICTURE_NAME = 15406,  // "snapshot image name list"
};

struct WaterMarkInfo {
  int32_t mode = 0;
  std::string path{};
  void* data = nullptr;
  int32_t width = 0;
  int32_t height = 0;
  float left = 0;
  float top = 0;
  float scale = 0;
  int32_t shownWidth = 0;
  int32_t shownHeight = 0;
};

enum HalParamKind : int32_t { HAL_PARAM_VIDEO_RENDER = 2, HAL_PARAM_AUDIO_RENDER = 3 };

// What an output has put out. Each kind of question fills its own fields.
struct HalParam {
  int32_t renderedFrames = 0;
  float averageRenderCost = 0;
  int64_t renderedSamples = 0;
};

// What all outputs answer. A setting that an output has no use for is accepted without effect.
class IOutputHAL : public virtual IObject {
 public:
  static constexpr InterfaceId kId{{0x7cf55c11, 0x806a00e5, 0x303ecdaa, 0x339f6421}};

  virtual int32_t OutputBuffer(CGBuffer&) { return ME_OK; }
  // Closes the device.
  virtual int32_t Stop() { return ME_OK; }
  virtual int32_t Pause() { return ME_OK; }
  virtual int32_t Resume() { return ME_OK; }
  virtual int32_t Flush() { return ME_OK; }
  // Milliseconds.
  virtual int64_t GetLatency() { return 0; }
  // Milliseconds until all that it was given has been heard or seen.
  virtual int64_t GetTimeToEnd() { return GetLatency(); }
  // The time stamp of what is heard now, when sound plays at that speed and `next` is the time
  // stamp of what comes next. Nothing from an output that can't tell.
  virtual std::optional<int64_t> GetHeardTime(double /*speed*/, int64_t /*next*/) {
    return std::nullopt;
  }
  // Has the components work on the sound, which OutputBuffer does otherwise. A film's first buffer
  // takes them long.
  virtual void ProcessOnce(CGBuffer&) {}
  virtual int32_t GetHalParam(HalParamKind, HalParam*) { return ME_OK; }

  virtual int32_t SetDeviceDelay(int64_t ticks) = 0;
  virtual int64_t GetDeviceDelay() const = 0;
  // Waits the device delay, so that the quicker output starts with the slower one.
  virtual int32_t AvoidDeviceDelay() { return ME_OK; }
  virtual int32_t PostAppMsg(SMsg& message) = 0;

  virtual int32_t SetMuted(bool) { return ME_OK; }
  // From 0 to 1.
  virtual void SetVolume(float) {}
  virtual float GetVolume() { return 0; }
  virtual int32_t SetBlueToothMode(int32_t) { return ME_OK; }

  virtual int32_t RefreshSurface(void* /*window*/) { return ME_OK; }
  virtual int32_t SetRenderMode(int32_t /*mode*/, int32_t /*vrType*/) { return ME_OK; }
  virtual int32_t SetSurfaceSize(int32_t /*width*/, int32_t /*height*/) { return ME_OK; }
  virtual int32_t SetVideoRendCutMode(int32_t /*mode*/, float, float) { return ME_OK; }
  virtual int32_t SetVideoVisionIndex(int32_t) { return ME_OK; }
  virtual int32_t SetNightMode(int32_t /*level*/) { return ME_OK; }
  virtual int32_t SetHdrVersion(int32_t) { return ME_OK; }
  virtual int32_t SetRenderHalf(int32_t) { return ME_OK; }
  virtual int32_t SetColorBlindType(int32_t /*type*/, int32_t /*level*/) { return ME_OK; }
  virtual int32_t SetTcConfigParam(int32_t /*lux*/) { return ME_OK; }
  virtual int32_t SetDetectImage(int32_t /*on*/, int32_t /*interval*/) { return ME_OK; }
  virtual int32_t SetWaterMarkInfo(const WaterMarkInfo&) { return ME_OK; }
  virtual int32_t PictureShot(const ScreenShotInfo&) { return ME_OK; }
  // Lays drawn subtitles over the picture; see OverlayPicture.
  virtual int32_t ShowOverlay(int32_t /*layer*/, std::vector<uint8_t> /*pixels*/, float /*width*/,
                              float /*height*/) {
    return ME_OK;
  }

  virtual int32_t SetGyroscopeMatrix(int32_t /*length*/, const float* /*matrix*/,
                                     int32_t /*type*/) {
    return ME_OK;
  }
  virtual int32_t SetGyroscopeParam(float /*x*/, float /*y*/, float /*z*/, float /*w*/) {
    return ME_OK;
  }
  virtual int32_t SetGyroscopActive(bool) { return ME_OK; }
  virtual int32_t SetOrientation(int32_t) { return ME_OK; }
  virtual int32_t SetBinocularMode(bool) { return ME_OK; }
};

class IVideoOutputHAL : public virtual IOutputHAL {
 public:
  static constexpr InterfaceId kId{{0x7cf56c11, 0x906a00e5, 0x303ecdaa, 0x339f6421}};

  virtual int32_t ApplyHalSettings(const HalSettings&) { return ME_OK; }
  virtual int32_t OpenDevice(const VideoTrackInfo* description) = 0;
  // The text may be null.
  virtual int32_t SetTcConfigPath(const char*) { return ME_OK; }
  // The size that overlays are drawn in. On failure both stay as they are.
  virtual int32_t GetDisplaySize(int32_t* /*width*/, int32_t* /*height*/) { return ME_FAILED; }
  // The film's own, upright. Zeros before it is opened.
  virtual DisplaySize GetFilmSize() { return {}; }
  // How much wider than high each of those pixels is seen.
  virtual double GetPixelAspect() { return 1; }
  // How much of the picture's height the application's controls cover, from below.
  virtual double GetCoveredPart() { return 0; }
};

// What the listener has set.
struct SoundLevel {
  float volume = 0;
  bool muted = false;
};

class IAudioOutputHAL : public virtual IOutputHAL {
 public:
  static constexpr InterfaceId kId{{0x7cf57c11, 0xb06a00e5, 0x303ecdaa, 0x339f6421}};

  // Gets HalSettings::audioOutput.
  virtual int32_t ApplyAudioSettings(void* /*audioOutput*/) { return ME_OK; }
  virtual int32_t OpenDevice(const AudioCodecInfo* description) = 0;
  // Also while the device is closed, for the output that takes this one's place.
  virtual SoundLevel GetSoundLevel() { return {}; }
};

// The component manager as the audio output sees it: every buffer passes through it once.
class IAudioProcessor : public virtual IObject {
 public:
  static constexpr ManagerKind kManager = MANAGER_COMPONENT;

  // Sound may be held back; the buffer's time stamp is that of the sound it has afterwards.
  virtual int32_t ProcessAudio(CGBuffer& buffer) = 0;
};

// The base of all outputs.
class CHAL : public virtual CObject, public virtual IOutputHAL {
 public:
  static constexpr InterfaceId kId{{0x7cf51c11, 0x706a00e5, 0x303ecdaa, 0x339f6421}};

  explicit CHAL(ZudGeneralConfig* creator) : mpCreator(creator) {}

  int32_t Construct() { return ME_OK; }
  void* QueryInterface(const InterfaceId& id) override;
  const char* GetObjectName() const override { return "CHAL"; }

  // ME_NOT_NOW while the device is closed.
  int32_t CheckDevice() const { return mbOpened ? ME_OK : ME_NOT_NOW; }
  int32_t SetDeviceDelay(int64_t ticks) override;
  int64_t GetDeviceDelay() const override { return mDeviceDelay; }
  int32_t AvoidDeviceDelay() override;
  int32_t PostAppMsg(SMsg& message) override;

 protected:
  ZudGeneralConfig* const mpCreator;
  std::atomic<bool> mbOpened{false};

 private:
  std::atomic<int64_t> mDeviceDelay{0};
};
