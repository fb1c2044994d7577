/*
 * Describes decoded pictures as planar 4:2:0 and hands them to the renderer's callback on the
 * calling thread. OpenDevice has to come before OutputBuffer, which copies the renderer's settings
 * under the lock, picks a path by the buffer's data type and then keeps the buffer for
 * PictureShot. Software frames pass through a FramePacker, while hardware frames lend their
 * PixelBuffer. What a callback uses is copied or moved out of the shared state first, so Stop may
 * run meanwhile.
 */
#include "media/component/hal/video_out_hal.h"

extern "C" {
#include <libavutil/frame.h>
}

#include <algorithm>
#include <optional>

#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"
#include "media/component/hal/picture_file.h"
#include "media/component/hal/picture_planes.h"
#include "media/platform/pixel_buffer.h"

namespace {

constexpr int64_t kLatencyMs = 270;
constexpr int32_t kMinOverlayWidth = 1920;

// Gives the frame its time in milliseconds. Null when the buffer holds none.
AVFrame* TimedFrame(CGBuffer& buffer) {
  AVFrame* frame = buffer.GetContent<AVFrame>();
  // The time comes from the buffer, not from the frame, so a second call for the same buffer gives
  // the same result instead of dividing twice.
  if (frame) frame->pts = buffer.pts / kTicksPerMs;
  return frame;
}

FrameDescriptor Describe(const AVFrame& frame) {
  return {.strides = {frame.linesize[0], frame.linesize[1], frame.linesize[2]},
          .width = frame.width,
          .height = frame.height,
          .planes = {frame.data[0], frame.data[1], frame.data[2]},
          .timeMs = frame.pts,
          .hdColours = HasHdColours(frame)};
}

size_t PackedBytes(const FrameDescriptor& picture, int plane) {
  return static_cast<size_t>(picture.strides[plane]) * picture.height / (plane == 0 ? 1 : 2);
}

}  // namespace

// Brings software frames into the form that the renderer reads, copying only where it must.
class CSDLVideoOutHAL::FramePacker {
 public:
  // It points into the frame or into this, until the next call.
  std::optional<FrameDescriptor> Pack(const AVFrame& frame, bool backToBack) {
    FrameDescriptor picture = Describe(frame);
    if (!frame.data[0] || frame.width < 1 || frame.height < 1) return std::nullopt;
    // Samples of 10 bits stay only for a renderer that reads planes; the joined block always has
    // 8.
    picture.deep = !backToBack && HasOnlyMoreBits(frame);
    // A stride of zero or less, as in a picture stored from the bottom up, forces a conversion
    // too, since PackedBytes would turn it into a wrong size.
    const bool usable =
        (picture.deep || NeedsNoConversion(frame)) && std::ranges::min(picture.strides) > 0;
    if (!usable && !Convert(frame, &picture)) return std::nullopt;
    // Whoever keeps this owner raises the use count that Convert looks at. A picture that needed
    // no conversion leaves without an owner and gets one in ShowSoftwareFrame.
    if (!usable) picture.owner = mConverted;
    if (backToBack) picture.data = Join(picture);
    return picture;
  }

 private:
  bool Convert(const AVFrame& frame, FrameDescriptor* picture) {
    // A count above one means that a receiver still holds the last converted picture, which must
    // not be overwritten. The spare then takes its turn, so a receiver that keeps one picture at a
    // time causes no new buffer for each frame. One is made only when the spare is missing or held
    // too, or when the filler refuses the frame.
    if (mConverted && mConverted.use_count() > 1) std::swap(mConverted, mSpare);
    if (!mConverted || mConverted.use_count() > 1 || !mFiller.Fill(*mConverted, frame)) {
      mConverted = PixelBuffer::Create(frame.width, frame.height);
      if (!mConverted || !mFiller.Fill(*mConverted, frame)) return false;
    }
    PointAt(*mConverted, picture);
    picture->deep = false;
    return true;
  }

  uint8_t* Join(const FrameDescriptor& picture) {
    // Planes that follow each other without a gap are used where they lie. With strides of 64, 32
    // and 32 and a height of 36, U must start 2304 bytes after Y, and V 576 bytes after U.
    const auto& [y, u, v] = picture.planes;
    if (u == y + PackedBytes(picture, 0) && v == u + PackedBytes(picture, 1))
      return const_cast<uint8_t*>(y);
    // Clearing keeps the capacity, so frames of one size need memory once. The next call
    // overwrites the copy, which the picture's owner doesn't keep.
    mCopy.clear();
    mCopy.reserve(PackedBytes(picture, 0) + PackedBytes(picture, 1) + PackedBytes(picture, 2));
    for (int plane = 0; plane < PixelBuffer::kPlanes; ++plane)
      mCopy.insert(mCopy.end(), picture.planes[plane],
                   picture.planes[plane] + PackedBytes(picture, plane));
    return mCopy.data();
  }

  PixelBufferFiller mFiller;
  sp<PixelBuffer> mConverted;
  sp<PixelBuffer> mSpare;
  std::vector<uint8_t> mCopy;
};

Owned<IVideoOutputHAL> VideoOutHalOSAL_Create(ZudGeneralConfig* creator) {
  ZudLogPrint(LOG_VERBOSE, kNoTag, "VideoOutHalOSAL::Create");
  return CreateObject<CSDLVideoOutHAL>(creator);
}

CSDLVideoOutHAL::CSDLVideoOutHAL(ZudGeneralConfig* creator) : CHAL(creator) {}
CSDLVideoOutHAL::~CSDLVideoOutHAL() = default;

void* CSDLVideoOutHAL::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<IVideoOutputHAL>(this, id);
  return answer ? answer : CHAL::QueryInterface(id);
}

int32_t CSDLVideoOutHAL::ApplyHalSettings(const HalSettings& settings) {
  const std::scoped_lock lock(mLock);
  // How the renderer reads belongs to its callback, so the flag is ignored when no callback comes
  // with it.
  if (settings.renderCallback) {
    mRenderer.callback = settings.renderCallback;
    mRenderer.readsPlanes = settings.renderReadsPlanes;
  }
  if (settings.renderSurface) mRenderer.context = settings.renderSurface;
  return ME_OK;
}

int32_t CSDLVideoOutHAL::OpenDevice(const VideoTrackInfo* description) {
  const std::scoped_lock lock(mLock);
  if (mbOpened) return ME_NOT_NOW;
  if (!description) return ME_FAILED;
  mOpenedSize = {description->codec.width, description->codec.height};
  // A ratio with a zero in it is unknown and counts as square pixels.
  const auto [wide, high] = description->codec.sampleAspectRatio;
  mRenderer.pixelAspect = wide > 0 && high > 0 ? static_cast<double>(wide) / high : 1;
  mRenderer.rotation = description->codec.rotation;
  // Shared memory can serve only once it has a name; without one the frame falls back on its own
  // buffer.
  IMemoryBuffer* const memory = mSharedMemory.GetName().empty() ? nullptr : &mSharedMemory;
  mbOpened = mFrame.OnDestinationInitialize(mOpenedSize.width, mOpenedSize.height, AV_PIX_FMT_BGRA,
                                            memory);
  return RequireOpen();
}

int32_t CSDLVideoOutHAL::OutputBuffer(CGBuffer& buffer) {
  const Renderer renderer = GetRenderer();
  if (!mbOpened || !renderer.callback) return ME_FAILED;
  const int64_t startUs = SteadyUs();
  // A picture that fails is neither counted nor kept, so PictureShot still finds the one before
  // it.
  if (const int32_t error = Show(renderer, buffer)) return error;
  const std::scoped_lock lock(mLock);
  // Stop may have run during the callback and emptied mShown; filling it again would keep a
  // picture in a closed output.
  if (mbOpened) mShown = buffer;
  ++mRenderedFrames;
  mRenderUs += SteadyUs() - startUs;
  return ME_OK;
}

int32_t CSDLVideoOutHAL::GetHalParam(HalParamKind kind, HalParam* param) {
  if (kind != HAL_PARAM_VIDEO_RENDER) return ME_FAILED;
  const std::scoped_lock lock(mLock);
  param->renderedFrames = mRenderedFrames;
  // The sum is in microseconds: 3000 for 2 frames gives 1.5. Before the first frame the divisor is
  // 1 and the answer 0.
  param->averageRenderCost = static_cast<float>(mRenderUs) / 1000 / std::max(mRenderedFrames, 1);
  return ME_OK;
}

int32_t CSDLVideoOutHAL::Show(const Renderer& renderer, CGBuffer& buffer) {
  switch (buffer.GetDataType()) {
    case ETYPE_BUFFER_DATA_FFMPEGFRM:
      return ShowSoftwareFrame(renderer, buffer);
    case ETYPE_BUFFER_DATA_HARDWARE:
      return ShowHardwareFrame(renderer, buffer);
    case ETYPE_BUFFER_DATA_MEMORY:
      return CheckMemoryPicture(buffer);
    default:
      ZudLogPrint(LOG_WARNING, kNoTag, "todo for buffer data type");
      return ME_NO_MODULE;
  }
}

int32_t CSDLVideoOutHAL::ShowSoftwareFrame(const Renderer& renderer, CGBuffer& buffer) {
  ZudLogReport(LOG_ALWAYS, kNoTag, "decode: ffmpeg");
  const AVFrame* frame = TimedFrame(buffer);
  if (!frame) return ME_FAILED;

  // Moving the packer out lets the lock go during the callback, while Stop still can't free the
  // buffers that the picture points into. A second caller meanwhile finds none and makes its own.
  // Afterwards it is put back only if the output is still open, else it ends with this call.
  std::unique_lock lock(mLock);
  auto packer = mpPacker ? std::move(mpPacker) : std::make_unique<FramePacker>();
  lock.unlock();
  std::optional<FrameDescriptor> picture = packer->Pack(*frame, !renderer.readsPlanes);
  if (picture) {
    picture->pixelAspect = renderer.pixelAspect;
    picture->rotation = renderer.rotation;
    if (!picture->owner) picture->owner = std::make_shared<CGBuffer>(buffer);
    renderer.callback(renderer.context, RENDER_EVENT_FRAME, &*picture);
  }
  lock.lock();
  if (mbOpened) mpPacker = std::move(packer);
  return picture ? ME_OK : ME_FAILED;
}

int32_t CSDLVideoOutHAL::ShowHardwareFrame(const Renderer& renderer, CGBuffer& buffer) {
  const AVFrame* frame = TimedFrame(buffer);
  if (!frame || !frame->opaque) return ME_FAILED;
  ZudLogReport(LOG_ALWAYS, kNoTag, "decode: hardware");
  FrameDescriptor picture = Describe(*frame);
  picture.kind = FRAME_KIND_PIXEL_BUFFER;
  picture.data = frame->opaque;
  picture.pixelAspect = renderer.pixelAspect;
  picture.rotation = renderer.rotation;
  picture.owner = std::make_shared<CGBuffer>(buffer);
  // The PixelBuffer knows its planes and colour matrix, so both replace what Describe took from
  // the frame; only size and time remain from there.
  const auto& pixels = *static_cast<const PixelBuffer*>(frame->opaque);
  PointAt(pixels, &picture);
  picture.hdColours = pixels.HasHdColours();
  renderer.callback(renderer.context, RENDER_EVENT_FRAME, &picture);
  return ME_OK;
}

// Such a picture is accepted, but no renderer shows it.
int32_t CSDLVideoOutHAL::CheckMemoryPicture(const CGBuffer& buffer) const {
  ZudLogReport(LOG_ALWAYS, kNoTag, "decode: other");
  if (!buffer.PureDataPtr()) return ME_FAILED;
  const DisplaySize crop = GetOpenedSize();
  // Planar 4:2:0 takes one and a half bytes a pixel: 64 by 36 makes 3456. The product is formed in
  // 64 bits so that it can't overflow.
  ZudAssert(buffer.PureDataSize() == int64_t{crop.height} * crop.width * 3 / 2,
            "size == mCropHeight*mCropWidth * 3 /2");
  return ME_OK;
}

int32_t CSDLVideoOutHAL::PictureShot(const ScreenShotInfo& shot) {
  const std::scoped_lock lock(mLock);
  if (!mShown.GetContent<AVFrame>()) return ME_FAILED;
  // Testing and raising the flag is one step, so two callers can't both start a saver. The thread
  // lowers it as its last act, and works on copies that later frames or Stop don't touch.
  if (mbSaving.exchange(true)) return ME_NOT_NOW;
  const std::unique_ptr<CThread> ended = std::move(mpSaver);
  mpSaver = CThread::Create("picture saver", [this, shot, picture = mShown, renderer = mRenderer] {
    SavePicture(picture, renderer, shot);
    mbSaving = false;
  });
  if (mpSaver) return ME_OK;
  // No thread will lower the flag now; left up, it would turn down every later shot.
  mbSaving = false;
  return ME_FAILED;
}

void CSDLVideoOutHAL::SavePicture(const CGBuffer& picture, const Renderer& renderer,
                                  const ScreenShotInfo& shot) {
  const CThread::NoExit whole;
  const bool saved = WritePictureFile(picture, {renderer.pixelAspect, renderer.rotation}, shot);
  SMsg end(MSG_DATASOURCE_INFO);
  end.param.setInt32("info_code", saved ? INFO_PICTURE_SAVED : INFO_SNAPSHOT_FAILED);
  if (!saved) end.param.setInt32("snapshot error", ME_FAILED);
  PostAppMsg(end);
  if (!saved) return;
  SMsg name(MSG_DATASOURCE_INFO);
  name.param.setInt32("info_code", INFO_PICTURE_NAME);
  name.param.setString("snapshot image name list", AString(shot.outputPath));
  PostAppMsg(name);
}

int32_t CSDLVideoOutHAL::Stop() {
  const std::scoped_lock lock(mLock);
  // There is no packer here while a software frame is being shown; ShowSoftwareFrame then drops it
  // itself. Packer and picture go even if the output was closed already.
  mpPacker.reset();
  mShown.Reset();
  return mbOpened.exchange(false) ? ME_OK : ME_FAILED;
}

int64_t CSDLVideoOutHAL::GetLatency() { return kLatencyMs; }

int32_t CSDLVideoOutHAL::ShowOverlay(int32_t layer, std::vector<uint8_t> pixels, float width,
                                     float height) {
  const Renderer renderer = GetRenderer();
  OverlayPicture picture{std::move(pixels), static_cast<int32_t>(width),
                         static_cast<int32_t>(height), layer};
  if (renderer.callback) renderer.callback(renderer.context, RENDER_EVENT_OVERLAY, &picture);
  return ME_OK;
}

int32_t CSDLVideoOutHAL::GetDisplaySize(int32_t* width, int32_t* height) {
  const Renderer renderer = GetRenderer();
  if (!renderer.callback) return ME_FAILED;
  DisplaySize unused;
  renderer.callback(renderer.context, RENDER_EVENT_DISPLAY_SIZE, &unused);

  const DisplaySize film = GetFilmSize();
  // This also keeps zero out of the division below. A film of 640 by 480 is widened to 1920, and
  // its height becomes 1920 × 480 / 640 = 1440.
  if (film.width < 1 || film.height < 1) return ME_FAILED;
  *width = std::max(film.width, kMinOverlayWidth);
  *height = static_cast<int32_t>(int64_t{*width} * film.height / film.width);
  return ME_OK;
}

DisplaySize CSDLVideoOutHAL::GetFilmSize() {
  const std::scoped_lock lock(mLock);
  const auto [width, height, covered] = mOpenedSize;
  // A quarter turn swaps the sides: 64 by 32 at 90 degrees is 32 by 64. GetPixelAspect inverts its
  // ratio for the same reason, 2 becoming 0.5.
  return mRenderer.rotation % 180 == 0 ? DisplaySize{width, height} : DisplaySize{height, width};
}

double CSDLVideoOutHAL::GetPixelAspect() {
  const Renderer renderer = GetRenderer();
  return renderer.rotation % 180 == 0 ? renderer.pixelAspect : 1 / renderer.pixelAspect;
}

double CSDLVideoOutHAL::GetCoveredPart() {
  const Renderer renderer = GetRenderer();
  DisplaySize display;
  // Without a callback, or if it leaves the field alone, nothing counts as covered.
  if (renderer.callback) renderer.callback(renderer.context, RENDER_EVENT_DISPLAY_SIZE, &display);
  return display.covered;
}

CSDLVideoOutHAL::Renderer CSDLVideoOutHAL::GetRenderer() const {
  const std::scoped_lock lock(mLock);
  return mRenderer;
}

DisplaySize CSDLVideoOutHAL::GetOpenedSize() const {
  const std::scoped_lock lock(mLock);
  return mOpenedSize;
}
