/*
 * Draws one subtitle track onto a video overlay from a thread of its own. AddEvent and ShowDrawn
 * store a subtitle and post a tick; the thread handles it in OnTick, renders, waits, and posts the
 * next one, so that a single chain of ticks drives the display. Text goes through libass, drawn
 * subtitles come as finished pixels. mLock guards the libass objects and the state shared between
 * the callers and the thread. Pause, Resume and Stop are messages that the thread answers.
 */
#include "media/modules/subtitle/native_renderer.h"

extern "C" {
#include <ass/ass.h>
}

#include <algorithm>
#include <utility>

#include "common/osal/subtitle_fonts.h"
#include "common/osal/zud_log.h"
#include "media/component/hal/hal_manager.h"
#include "media/modules/subtitle/ass_compositor.h"
#include "media/modules/subtitle/decoded_subtitle.h"
#include "media/rezav/config/config.h"

namespace {
constexpr const char* kTag = kSubtitleConsumerTag;

enum RenderCode : int32_t {
  RENDER_PAUSE = 152,
  RENDER_RESUME = 153,
  RENDER_TICK = 701,
  RENDER_EXIT = 702,
};

// The time from one tick to the next, rendering included.
constexpr int64_t kTickMs = 55;
constexpr const char* kDefaultFont = "Helvetica Neue";
constexpr int kCachedGlyphs = 10;
constexpr int kCachedBitmapsMb = 10;
constexpr int kBottomMargin = 100;
constexpr double kHighestLift = 0.5;
constexpr int kLastSevereLevel = 2;
// The size follows the film's shape, which a damaged one can make absurd.
constexpr int32_t kMaxSide = 8192;
constexpr SubtitleCanvas kUsualCanvas{720, 576};  // where a file tells none

void LogAssMessage(int level, const char* format, va_list arguments, void*) {
  // In libass lower levels are graver. Severe messages are logged at any log level, the others are
  // not even formatted below LOG_INFO.
  const bool severe = level <= kLastSevereLevel;
  if (!severe && ZudLogLevel() < LOG_INFO) return;
  char text[1024];
  vsnprintf(text, sizeof(text), format, arguments);
  ZudLogPrint(severe ? LOG_ALWAYS : LOG_INFO, kTag,
              severe ? "subtitle inner msg (%s)" : "libass:%s", text);
}
}  // namespace

std::unique_ptr<NativeRenderer> NativeRenderer::Create(ZudGeneralConfig* config, int32_t trackIndex,
                                                       Clock clock) {
  std::unique_ptr<NativeRenderer> made(new NativeRenderer(config, trackIndex, std::move(clock)));
  if (made->InitAssRenderer() != ME_OK) return nullptr;
  const AString name = AString::format("%s-%d", "NativeRenderSubtitle", trackIndex);
  // Before the thread, whose loop reads from the queue at once.
  made->mpRenderQueue = CQueue<RenderCmd>::Create(nullptr, nullptr, name.c_str());
  if (!made->mpRenderQueue) return nullptr;
  made->mpRenderThread =
      CThread::Create("Subtitle Render", [self = made.get()] { self->RenderLoop(); });
  return made->mpRenderThread ? std::move(made) : nullptr;
}

NativeRenderer::NativeRenderer(ZudGeneralConfig* config, int32_t trackIndex, Clock clock)
    : mpConfig(config),
      mTrackIndex(trackIndex),
      mClock(std::move(clock)),
      mpLibrary(nullptr, ass_library_done),
      mpRenderer(nullptr, ass_renderer_done),
      mpTrack(nullptr, ass_free_track) {}

NativeRenderer::~NativeRenderer() {
  // Without a thread nobody would answer the exit message, as when Create gave up early.
  if (mpRenderThread) Stop();
}

int32_t NativeRenderer::InitAssRenderer() {
  mpLibrary.reset(ass_library_init());
  if (!mpLibrary) {
    ZudLogPrint(LOG_ERROR, kTag, "ass library init failed");
    return ME_FAILED;
  }
  ASS_Library* const library = mpLibrary.get();
  ass_set_message_cb(library, LogAssMessage, nullptr);
  mpTrack.reset(ass_new_track(library));
  // Lets libass use fonts that are embedded in the script itself.
  ass_set_extract_fonts(library, 1);
  ass_set_fonts_dir(library, SubtitleFontFolder().c_str());
  ass_set_style_overrides(library, nullptr);

  mpRenderer.reset(ass_renderer_init(library));
  // The track was created above, but its failure is handled here together with the renderer's.
  if (!mpRenderer || !mpTrack) {
    ZudLogPrint(LOG_ERROR, kTag, "ass render init failed");
    return ME_FAILED;
  }
  ASS_Renderer* const renderer = mpRenderer.get();
  ass_set_cache_limits(renderer, kCachedGlyphs, kCachedBitmapsMb);
  ass_set_use_margins(renderer, 0);
  ass_set_font_scale(renderer, 1.0);
  ass_set_line_spacing(renderer, 0.0);
  ass_set_margins(renderer, 0, 0, 0, 0);
  ass_set_fonts(renderer, nullptr, kDefaultFont, ASS_FONTPROVIDER_AUTODETECT, nullptr, 0);
  ass_set_hinting(renderer, ASS_HINTING_NONE);
  return ME_OK;
}

void NativeRenderer::AddFont(std::string_view file) {
  const std::scoped_lock lock(mLock);
  ass_add_font(mpLibrary.get(), "attached", file.data(), static_cast<int>(file.size()));
}

// Brings the styles and the event format. It has to come before the first AddEvent, because libass
// drops events while it doesn't know their format.
void NativeRenderer::LoadHeader(std::string_view header) {
  std::string text(header);
  const std::scoped_lock lock(mLock);
  ZudLogPrint(LOG_INFO, kTag, "subtitle set extra data enableSubtitle:%d", mbVisible);
  ass_process_codec_private(mpTrack.get(), text.data(), static_cast<int>(text.size()));
}

void NativeRenderer::AddEvent(std::string_view dialogueLine, int64_t startMs, int64_t durationMs) {
  const std::scoped_lock lock(mLock);
  // libass ignores a chunk whose read order it has already seen, so each event gets a new number.
  std::string chunk = std::to_string(mReadOrder++) + ",0,";
  // Removes "Dialogue: Layer", start and end. The times are passed on as numbers, and the layer is
  // always 0.
  chunk += SkipFields(dialogueLine, 3);
  if (chunk.ends_with('\n')) chunk.pop_back();
  GetSurfaceSize();
  ass_process_chunk(mpTrack.get(), chunk.data(), static_cast<int>(chunk.size()), startMs,
                    durationMs);
  // The offset ties the clock to the subtitle's time. With a start of 5000 and the clock at 90000
  // ms it is 85000; when the clock shows 90055, OnTick gets 5055.
  PostTick({.start = startMs,
            .duration = durationMs,
            .offset = mClock() / kTicksPerMs - startMs,
            .current = startMs});
}

void NativeRenderer::ShowDrawn(const AVSubtitle& subtitle, SubtitleCanvas canvas, int64_t startMs,
                               int64_t durationMs) {
  if (canvas.width < 1 || canvas.height < 1) canvas = kUsualCanvas;
  // Leaves before any pixels are allocated, and what was shown before stays.
  if (std::max(canvas.width, canvas.height) > kMaxSide) return;
  std::vector<uint8_t> pixels = PixelsOf(subtitle, canvas);
  const std::scoped_lock lock(mLock);
  mDrawn = {std::move(pixels), canvas, startMs + durationMs};
  // Shows a copy, since mDrawn keeps the pixels for when subtitles are hidden and made visible
  // again. A subtitle without pixels takes the old one away.
  if (mbVisible && !mbStopped) ShowSubtitleBitmap(mDrawn.pixels, canvas);
  PostTick({.start = startMs,
            .duration = durationMs,
            .offset = mClock() / kTicksPerMs - startMs,
            .current = startMs});
}

void NativeRenderer::DropEvents() {
  const std::scoped_lock lock(mLock);
  // The overlay itself is not touched; it changes with the next RenderFrame.
  mDrawn = {};
  ass_flush_events(mpTrack.get());
}

void NativeRenderer::SetVisible(bool visible) {
  const std::scoped_lock lock(mLock);
  mbVisible = visible;
  if (!visible) return ShowSubtitleBitmap({});
  GetSurfaceSize();
  ZudLogPrint(LOG_INFO, kTag, "Get surface width:%d height:%d", mFrameWidth, mFrameHeight);
  // Draws at once for the last time used, as there may be no tick while paused.
  RenderFrame(mLastRenderTime);
}

void NativeRenderer::SetSubtitleStyle(int32_t reset, const std::optional<SubtitleStyle>& style) {
  const std::scoped_lock lock(mLock);
  if (mbStopped) return;
  if (reset != 0 && style) {
    OverrideStyle(*style);
  } else {
    // Back to the styles of the script.
    ass_set_selective_style_override_enabled(mpRenderer.get(), ASS_OVERRIDE_DEFAULT);
  }
  // While playing, the next tick shows the new style. A paused picture has to be redrawn here.
  if (mbPaused && GetSurfaceSize()) RenderFrame(mLastRenderTime);
}

void NativeRenderer::OverrideStyle(const SubtitleStyle& wish) {
  const auto log = [](const char* field, uint32_t value) {
    ZudLogPrint(LOG_INFO, kTag, "CModuleSubtitleConsumer SetSubtitleStyle %s :%u", field, value);
  };
  // style.FontName points into this string, so it has to live until the style is handed over at
  // the end.
  std::string font = wish.fontName.empty() ? kDefaultFont : wish.fontName;
  // libass replaces all colours or none: those that are to stay are the default style's.
  const ASS_Style& own = mpTrack->styles[mpTrack->default_style];
  ASS_Style style{};
  style.FontName = font.data();
  style.PrimaryColour = wish.textColor != 0 ? wish.textColor : own.PrimaryColour;
  style.OutlineColour = wish.bgColor != 0 ? wish.bgColor : own.OutlineColour;
  style.FontSize = wish.fontSize;
  // The font size bit applies the scales too, and at 0 the text would vanish.
  style.ScaleX = style.ScaleY = 1.0;

  int bits = wish.fontName.empty() ? 0 : ASS_OVERRIDE_BIT_FONT_NAME;
  const struct {
    const char* field;
    uint32_t value;
    int bit;
  } wishes[] = {{"fontSize", wish.fontSize, ASS_OVERRIDE_BIT_FONT_SIZE_FIELDS},
                {"textColor", wish.textColor, ASS_OVERRIDE_BIT_COLORS},
                {"bgColor", wish.bgColor, ASS_OVERRIDE_BIT_COLORS}};
  for (const auto& [field, value, bit] : wishes) {
    // 0 means no wish. Both colours share one bit, so with only textColor set the outline is
    // replaced too, by the script's own colour from above.
    if (value == 0) continue;
    log(field, value);
    bits |= bit;
  }
  ass_set_selective_style_override_enabled(mpRenderer.get(), bits);
  ass_set_selective_style_override(mpRenderer.get(), &style);
}

// Waits for the thread's answer, so the caller must not hold mLock, which SetPaused takes.
void NativeRenderer::Pause() { mpRenderQueue->SendMsg({RENDER_PAUSE}); }

void NativeRenderer::Resume() { mpRenderQueue->SendMsg({RENDER_RESUME}); }

void NativeRenderer::Stop() {
  const CThread::NoExit cleanUp;
  {
    const std::scoped_lock lock(mLock);
    // Set under the lock, so that OnTick can't miss it between testing the flag and starting to
    // wait.
    mbStopped = true;
  }
  // Without the lock, which a tick needs to finish.
  mStopping.SignalAll();
  mpRenderQueue->SendMsg({RENDER_EXIT});
}

void NativeRenderer::RenderLoop() {
  for (RenderCmd cmd; mpRenderQueue->GetMsg(cmd) == ME_OK && cmd.code != RENDER_EXIT;) {
    if (cmd.code == RENDER_TICK) {
      OnTick(cmd.tick);
    } else {
      SetPaused(cmd.code == RENDER_PAUSE);
      // Only pause and resume have a sender waiting. Ticks are posted and get no answer.
      mpRenderQueue->Reply(ME_OK);
    }
  }
  ZudLogPrint(LOG_INFO, kTag, "exit RenderLoop\n");
  {
    const std::scoped_lock lock(mLock);
    // Before the queue closes, so the overlay is already gone when Stop returns.
    ShowSubtitleBitmap({});
  }
  mpRenderQueue->Close(ME_OK);  // answers this sender and all later ones
}

void NativeRenderer::SetPaused(bool paused) {
  const std::scoped_lock lock(mLock);
  mbPaused = paused;
  // The chain of ticks ends when nothing is shown during a pause, so resuming starts it again. If
  // it still runs, the new count makes its old tick void.
  if (!paused && mLastTick) PostTick(*mLastTick);
}

// The caller holds mLock. Each new tick replaces the chain before it: if tick 7 is still queued
// when 8 is posted, OnTick ignores 7.
void NativeRenderer::PostTick(Tick tick) {
  tick.count = ++mRenderCount;
  mLastTick = tick;
  mpRenderQueue->PostMsg({RENDER_TICK, tick});
}

void NativeRenderer::OnTick(const Tick& tick) {
  CCondition::Lock lock(mLock);
  // No next tick is posted here, which ends the chain.
  if (mbStopped || (mbPaused && !mbShown)) return;
  const int64_t begin = mClock();
  ZudLogPrint(LOG_VERBOSE, kTag, "update %ld %ld %ld %ld %ld render cnt:%ld idx:%d\n", tick.start,
              tick.duration, tick.offset, tick.current, begin / kTicksPerMs, mRenderCount,
              mTrackIndex);
  if (tick.count != mRenderCount) {
    ZudLogPrint(LOG_VERBOSE, kTag, "ignore this event curRef:(%ld) renderCnt:(%ld)\n", tick.count,
                mRenderCount);
    return;
  }
  // Also while paused the controls come and go.
  if (!mbPaused) {
    RenderFrame(tick.current);
  } else if (LiftDialogue()) {
    RenderFrame(mLastRenderTime);
  }

  // The clock may have been set back meanwhile.
  const int64_t spentMs = std::max<int64_t>(mClock() - begin, 0) / kTicksPerMs;
  if (spentMs > kTickMs) {
    ZudLogPrint(LOG_INFO, kTag, "ass render too slow diff is %ld\n", spentMs);
  } else {
    ZudLogPrint(LOG_VERBOSE, kTag, "ass render sleep %lu....\n", (kTickMs - spentMs) * 1000);
  }
  // After 20 ms of rendering it waits 35, after 70 ms just 1. It never skips the wait, which gives
  // other threads a chance at the lock.
  const std::chrono::milliseconds rest(std::max<int64_t>(kTickMs - spentMs, 1));
  if (mStopping.WaitRelative(lock, rest, [this] { return mbStopped; }) != ME_TIMEOUT) {
    ZudLogPrint(LOG_INFO, kTag, "Get signal quit");
    return;
  }
  // The wait releases the lock, so a new subtitle may have started its own chain meanwhile.
  if (tick.count != mRenderCount) return;
  Tick next = tick;
  // During a pause the time stands still, and the tick only keeps watching the controls.
  if (!mbPaused) next.current = mClock() / kTicksPerMs - tick.offset;
  PostTick(next);
}

void NativeRenderer::RenderFrame(int64_t timeMs) {
  // Noted even when nothing can be drawn, so that SetVisible and SetSubtitleStyle know which
  // moment to render.
  mLastRenderTime = timeMs;
  if (!mbVisible || mbStopped || (mFrameWidth == 0 && !GetSurfaceSize())) return;
  // A drawn subtitle goes before text: until its end libass is not asked.
  if (!mDrawn.pixels.empty()) {
    if (timeMs >= mDrawn.end) mDrawn = {};
    // Hides it when its time is over, or brings it back if the overlay was taken away. Otherwise
    // it is already on the screen.
    if (mDrawn.pixels.empty() || !mbShown) ShowSubtitleBitmap(mDrawn.pixels, mDrawn.canvas);
    return;
  }
  LiftDialogue();
  int change = 0;
  const ASS_Image* images = ass_render_frame(mpRenderer.get(), mpTrack.get(), timeMs, &change);
  if (!images) {
    ZudLogPrint(LOG_VERBOSE, kTag, "ass render one at %ld Got NULL img \n", timeMs);
    ShowSubtitleBitmap({});
  } else if (change != 0 || !mbShown) {
    // Unchanged masks are composited again only if the overlay was hidden since.
    ShowSubtitleBitmap(CompositeAssImages(*images, mFrameWidth, mFrameHeight, mTrackIndex),
                       {mFrameWidth, mFrameHeight});
  }
}

bool NativeRenderer::LiftDialogue() {
  const auto output = FindVideoOutput();
  // The height is a divisor below.
  if (!output || mFrameHeight == 0) return false;
  const double margin = static_cast<double>(kBottomMargin) / mFrameHeight;
  // As a part of the height: at 1080 rows the margin is 100 / 1080, about 0.09. Controls that
  // cover 0.2 raise the text to 0.2, and no more than half the picture is used.
  const double lift = std::min(std::max(margin, output->GetCoveredPart()), kHighestLift);
  // Reports only a real change, so that a paused picture isn't rendered at each tick.
  if (std::exchange(mLift, lift) == lift) return false;
  ass_set_line_position(mpRenderer.get(), 100 * lift);
  return true;
}

sp<IVideoOutputHAL> NativeRenderer::FindVideoOutput() {
  // Looked up until it is found once, then kept.
  const auto* outputs = mpVideoOutput ? nullptr : mpConfig->GetManager<CManagerHAL>();
  if (outputs) mpVideoOutput = outputs->GetVideoOutHal();
  if (!mpVideoOutput)
    ZudLogPrint(LOG_ERROR, kTag, "[REZURE]:subtitle consumer get Video Hal failed!");
  return mpVideoOutput;
}

bool NativeRenderer::GetSurfaceSize() {
  // Starts from the last known size, which stays in use when there is no output to ask.
  int32_t width = mFrameWidth;
  int32_t height = mFrameHeight;
  DisplaySize film;
  if (const auto output = FindVideoOutput()) {
    output->GetDisplaySize(&width, &height);
    film = output->GetFilmSize();
  }
  // An unusable size leaves the old one in force, both here and in libass.
  if (std::min(width, height) < 1 || std::max(width, height) > kMaxSide) return false;
  mFrameWidth = width;
  mFrameHeight = height;
  ass_set_frame_size(mpRenderer.get(), width, height);
  // Signs that lean into the picture, and blurred edges, are measured in its own pixels.
  ass_set_storage_size(mpRenderer.get(), film.width, film.height);
  return true;
}

void NativeRenderer::ShowSubtitleBitmap(std::vector<uint8_t> pixels, SubtitleCanvas size) {
  const bool show = !pixels.empty();
  // Hiding what is already hidden costs no call to the output.
  if (!std::exchange(mbShown, show) && !show) return;
  if (const auto output = FindVideoOutput())
    output->ShowOverlay(mTrackIndex + 1, std::move(pixels), size.width, size.height);
}
