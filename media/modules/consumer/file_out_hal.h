#pragma once

#include "media/component/hal/output_hal.h"
#include "media/rezav/utils/dump_file.h"

// Stands in for the screen or the sound card, and appends all it is given to a raw file that the
// configuration names.
class CFileOutHAL : public CHAL, public IVideoOutputHAL, public IAudioOutputHAL {
 public:
  static Owned<IOutputHAL> Create(ZudGeneralConfig* owner) {
    return CreateObject<CFileOutHAL>(owner);
  }
  using CHAL::CHAL;

  void* QueryInterface(const InterfaceId& id) override;
  const char* GetObjectName() const override { return "CFileOutHAL"; }

  int32_t ApplyHalSettings(const HalSettings&) override { return SetupDevice(); }
  int32_t ApplyAudioSettings(void*) override { return SetupDevice(); }
  // Both empty the file. ME_NOT_CONSTRUCTED when it can't be created.
  int32_t OpenDevice(const VideoTrackInfo* description) override;
  int32_t OpenDevice(const AudioCodecInfo* description) override;
  int32_t OutputBuffer(CGBuffer& buffer) override;
  int64_t GetLatency() override;
  int32_t GetHalParam(HalParamKind, HalParam*) override { return ME_FAILED; }

 private:
  int32_t SetupDevice();
  int32_t OpenFile(MediaType type);

  const Owned<CFileWriter> mpWriter = CFileWriter::Create();
  std::atomic<int32_t> mPictureRows{0};
  std::atomic<int32_t> mPictureRowBytes{0};
};
