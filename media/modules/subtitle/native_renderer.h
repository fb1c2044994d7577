#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "media/component/hal/output_hal.h"
#include "media/component/manager/subtitle_manager.h"
#include "media/modules/subtitle/decoded_subtitle.h"

struct ass_library;
struct ass_renderer;
struct ass_track;

constexpr const char* kSubtitleConsumerTag = "module_subtitle_consumer";

// Draws one consumer's subtitles with libass, about 18 times a second on a thread of its own, and
// lays each changed picture over the video. Any thread may call.
//
// Pictures are handed over with the lock held, so that they arrive in order: the render callback
// must not wait for a subtitle operation.
class NativeRenderer {
 public:
  // The playback time in ticks. Asked on any thread, until Stop has returned.
  using Clock = std::function<int64_t()>;

  // Null on failure.
  static std::unique_ptr<NativeRenderer> Create(ZudGeneralConfig* config, int32_t trackIndex,
                                                Clock clock);
  ~NativeRenderer();

  void AddFont(std::string_view file);
  void LoadHeader(std::string_view header);
  // It is drawn from now on, as if the clock stood at its start.
  void AddEvent(std::string_view dialogueLine, int64_t startMs, int64_t durationMs);
  // A drawn subtitle, in place of the one before. Without rectangles it only ends that one.
  void ShowDrawn(const AVSubtitle& subtitle, SubtitleCanvas canvas, int64_t startMs,
                 int64_t durationMs);
  void DropEvents();
  void SetVisible(bool visible);
  // Without `reset` or without a style, the subtitles' own styles count again.
  void SetSubtitleStyle(int32_t reset, const std::optional<SubtitleStyle>& style);

  // These three wait for the render thread. A paused picture stays; Stop hides it for good.
  void Pause();
  void Resume();
  void Stop();

 private:
  // Milliseconds. Each event starts a chain of ticks, and ends the chain before it.
  struct Tick {
    int64_t start = 0;
    int64_t duration = 0;
    int64_t offset = 0;   // the clock's time less the time that is drawn
    int64_t current = 0;  // the time to draw
    int64_t count = 0;    // it runs only while this is mRenderCount
  };
  struct RenderCmd {
    int32_t code = 0;
    Tick tick{};
  };
  template <class T>
  using AssPtr = std::unique_ptr<T, void (*)(T*)>;

  NativeRenderer(ZudGeneralConfig* config, int32_t trackIndex, Clock clock);
  int32_t InitAssRenderer();
  void RenderLoop();
  void OnTick(const Tick& tick);
  void SetPaused(bool paused);

  // The rest are called with the lock held.
  void PostTick(Tick tick);
  void OverrideStyle(const SubtitleStyle& style);
  sp<IVideoOutputHAL> FindVideoOutput();
  // Lines without a place of their own stand above the margin, and above whatever covers it. True
  // when they have moved.
  bool LiftDialogue();
  // Fits libass to the output. False while no size is known.
  bool GetSurfaceSize();
  void RenderFrame(int64_t timeMs);
  // No pixels hide the subtitles.
  void ShowSubtitleBitmap(std::vector<uint8_t> pixels, SubtitleCanvas size = {});

  ZudGeneralConfig* const mpConfig;
  const int32_t mTrackIndex;
  const Clock mClock;

  CMutex mLock;  // guards all down to the queue
  CCondition mStopping;
  AssPtr<ass_library> mpLibrary;
  AssPtr<ass_renderer> mpRenderer;
  AssPtr<ass_track> mpTrack;
  sp<IVideoOutputHAL> mpVideoOutput;
  struct Drawn {
    std::vector<uint8_t> pixels;  // none: the subtitles are text
    SubtitleCanvas canvas;
    int64_t end = 0;
  };
  Drawn mDrawn;
  int32_t mFrameWidth = 0;
  int32_t mFrameHeight = 0;
  bool mbPlainText = false;
  double mLift = 0;  // of the dialogue, in parts of the height
  uint64_t mReadOrder = 0;
  int64_t mRenderCount = -1;
  std::optional<Tick> mLastTick;
  int64_t mLastRenderTime = 0;
  bool mbVisible = true;
  bool mbShown = false;  // the output has a picture of ours
  bool mbPaused = false;
  bool mbStopped = false;

  std::unique_ptr<CQueue<RenderCmd>> mpRenderQueue;
  std::unique_ptr<CThread> mpRenderThread;
};
