#pragma once

#include "common/osal/osal.h"
#include "media/component/hal/output_hal.h"
#include "media/component/hal/vizudir_frame.h"

Owned<IVideoOutputHAL> VideoOutHalOSAL_Create(ZudGeneralConfig* creator);

// Draws nothing itself: every picture goes to the render callback of the settings. No lock is held
// meanwhile, so the callback may wait for a thread that calls this output.
class CSDLVideoOutHAL : public CHAL, public IVideoOutputHAL {
 public:
  explicit CSDLVideoOutHAL(ZudGeneralConfig* creator);
  ~CSDLVideoOutHAL() override;

  void* QueryInterface(const InterfaceId& id) override;
  const char* GetObjectName() const override { return "CSDLVideoOutHAL"; }

  // A callback or context that the settings leave null stays as it is.
  int32_t ApplyHalSettings(const HalSettings& settings) override;
  // ME_NOT_NOW when it is open already.
  int32_t OpenDevice(const VideoTrackInfo* description) override;
  // These five answer ME_FAILED while it is closed.
  int32_t OutputBuffer(CGBuffer& buffer) override;
  int32_t Stop() override;
  int32_t Pause() override { return RequireOpen(); }
  int32_t Resume() override { return RequireOpen(); }
  int32_t Flush() override { return RequireOpen(); }

  int64_t GetLatency() override;
  // The cost is in milliseconds.
  int32_t GetHalParam(HalParamKind kind, HalParam* param) override;
  int32_t AvoidDeviceDelay() override { return ME_OK; }
  int32_t ShowOverlay(int32_t layer, std::vector<uint8_t> pixels, float width,
                      float height) override;
  int32_t GetDisplaySize(int32_t* width, int32_t* height) override;
  DisplaySize GetFilmSize() override;
  double GetPixelAspect() override;
  double GetCoveredPart() override;
  // Saves the picture that was shown last, in the background, and reports the end as "info_code".
  // ME_FAILED without a picture, ME_NOT_NOW while the last one is being saved.
  int32_t PictureShot(const ScreenShotInfo& shot) override;

 private:
  class FramePacker;

  struct Renderer {
    RenderCallback callback = nullptr;
    void* context = nullptr;
    bool readsPlanes = false;
    double pixelAspect = 1;  // this and the next: of the pictures that it gets
    int32_t rotation = 0;
  };

  int32_t RequireOpen() const { return mbOpened ? ME_OK : ME_FAILED; }
  Renderer GetRenderer() const;
  DisplaySize GetOpenedSize() const;
  int32_t Show(const Renderer& renderer, CGBuffer& buffer);
  int32_t ShowSoftwareFrame(const Renderer& renderer, CGBuffer& buffer);
  static int32_t ShowHardwareFrame(const Renderer& renderer, CGBuffer& buffer);
  int32_t CheckMemoryPicture(const CGBuffer& buffer) const;
  void SavePicture(const CGBuffer& picture, const Renderer& renderer, const ScreenShotInfo& shot);

  mutable CMutex mLock;  // guards the rest
  Renderer mRenderer;
  DisplaySize mOpenedSize;
  int32_t mRenderedFrames = 0;
  int64_t mRenderUs = 0;
  CSharedMemoryBuffer mSharedMemory;
  vizudirFrame mFrame;
  std::unique_ptr<FramePacker> mpPacker;  // whoever shows a frame takes it out for that time
  CGBuffer mShown;                        // the last picture
  std::atomic<bool> mbSaving{false};
  std::unique_ptr<CThread> mpSaver;  // ends before the rest goes
};
