/*
 * Holds planar 8-bit 4:2:0 pictures in one block of memory and fills them from decoded frames.
 * Fill checks the size, notes which colours apply, and then copies the planes or converts them.
 * Convert sends PQ and HLG frames through HdrTones, by way of a 10-bit frame where the format
 * needs it, and the rest straight to the scaler. The filler keeps the scaler, that frame and the
 * tone tables from one picture to the next, so two threads must not use one filler at once.
 */
#include "media/platform/pixel_buffer.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/imgutils.h>
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

#include <cstring>
#include <utility>

#include "media/rezav/base/records.h"

namespace {

// Keeps the rows of U and V aligned for vector instructions too, which may overrun the last one.
constexpr int32_t kRowAlignment = 64;
constexpr size_t kOverrun = 64;

int32_t RoundUp(int32_t value, int32_t step) { return (value + step - 1) / step * step; }

// Some decoders tell it by the format instead, which the scaler knows by itself.
bool IsMarkedFullRange(const AVFrame& frame) { return frame.color_range == AVCOL_RANGE_JPEG; }

SwsContext* CreateScaler(int format, int width, int height, bool fullRange, int target) {
  SwsContext* scaler = sws_alloc_context();
  if (!scaler) return nullptr;
  // Source and target have the same size, so only the format and the range change. The options
  // have to be set before sws_init_context, which builds the scaler from them.
  const std::pair<const char*, int> options[] = {
      {"srcw", width},          {"srch", height},          {"dstw", width},
      {"dsth", height},         {"src_format", format},    {"dst_format", target},
      {"src_range", fullRange}, {"sws_flags", SWS_BICUBIC}};
  for (const auto& [name, value] : options) av_opt_set_int(scaler, name, value, 0);
  if (sws_init_context(scaler, nullptr, nullptr) >= 0) return scaler;
  sws_freeContext(scaler);
  return nullptr;
}

}  // namespace

std::shared_ptr<PixelBuffer> PixelBuffer::Create(int32_t width, int32_t height) {
  // Turns down sizes that are not positive or too large, before the constructor multiplies them.
  if (av_image_check_size(width, height, 0, nullptr) < 0) return nullptr;
  std::shared_ptr<PixelBuffer> buffer(new PixelBuffer(width, height));
  return buffer->mPixels ? buffer : nullptr;
}

// The height is made even so that each chroma row has two of luma: 3 becomes 4. The size of
// mPixels is computed from the other members, so they must be declared before it.
PixelBuffer::PixelBuffer(int32_t width, int32_t height)
    : mWidth(width),
      mHeight(RoundUp(height, 2)),
      mLumaStride(RoundUp(width, kRowAlignment)),
      mPixels(static_cast<uint8_t*>(
          av_malloc(static_cast<size_t>(GetBytesPerRow()) * mHeight + kOverrun))) {}

PixelBuffer::~PixelBuffer() { av_free(mPixels); }

uint8_t* PixelBuffer::GetBaseAddressOfPlane(int plane) const {
  uint8_t* address = mPixels;
  for (int before = 0; before < plane; ++before)
    address += static_cast<size_t>(GetBytesPerRowOfPlane(before)) * GetHeightOfPlane(before);
  return address;
}

bool IsPlanar420(const AVFrame& frame) {
  return frame.format == AV_PIX_FMT_YUV420P || frame.format == AV_PIX_FMT_YUVJ420P;
}

bool NeedsNoConversion(const AVFrame& frame) {
  // YUVJ420P doesn't pass here, because that format itself means the full range and has to go
  // through the scaler.
  return frame.format == AV_PIX_FMT_YUV420P && !IsMarkedFullRange(frame) && !HdrTones::Has(frame);
}

bool HasOnlyMoreBits(const AVFrame& frame) {
  return frame.format == AV_PIX_FMT_YUV420P10 && !IsMarkedFullRange(frame) && !HdrTones::Has(frame);
}

bool HasHdColours(const AVFrame& frame) {
  // HdrTones writes BT.709, whatever colour space the frame names.
  if (HdrTones::Has(frame)) return true;
  constexpr uint64_t kColoursAreRgb = AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_PAL;
  const auto* const format = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame.format));
  if (format && (format->flags & kColoursAreRgb)) return false;  // the scaler gives them BT.601's
  switch (frame.colorspace) {
    case AVCOL_SPC_BT709:
      return true;
    case AVCOL_SPC_FCC:
    case AVCOL_SPC_BT470BG:
    case AVCOL_SPC_SMPTE170M:
      return false;
    default:  // Most files don't tell. A wide film of 720 lines has fewer of them.
      // So 1280 by 536 counts as HD, and 720 by 576 doesn't.
      return frame.width >= 1280 || frame.height > 576;
  }
}

void PixelBufferFiller::FreeScaler::operator()(SwsContext* scaler) const {
  sws_freeContext(scaler);
}

bool PixelBufferFiller::Fill(PixelBuffer& buffer, const AVFrame& frame) {
  if (!frame.data[0] || frame.width != buffer.GetWidth() ||
      RoundUp(frame.height, 2) != buffer.GetHeight())
    return false;

  buffer.mbHdColours = HasHdColours(frame);
  if (NeedsNoConversion(frame)) {
    // The frame has only frame.height rows of luma to copy. Its chroma rows are already rounded
    // up: a height of 3 has 2 of them, as many as a buffer of height 4.
    for (int plane = 0; plane < PixelBuffer::kPlanes; ++plane)
      av_image_copy_plane(buffer.GetBaseAddressOfPlane(plane), buffer.GetBytesPerRowOfPlane(plane),
                          frame.data[plane], frame.linesize[plane], buffer.GetWidthOfPlane(plane),
                          plane == 0 ? frame.height : buffer.GetHeightOfPlane(plane));
  } else if (!Convert(buffer, frame)) {
    return false;
  }

  if (frame.height < buffer.GetHeight()) {  // the added row repeats the last
    const size_t stride = buffer.GetBytesPerRowOfPlane(0);
    uint8_t* const added = buffer.GetBaseAddress() + stride * frame.height;
    memcpy(added, added - stride, frame.width);
  }
  return true;
}

bool PixelBufferFiller::Convert(PixelBuffer& buffer, const AVFrame& frame) {
  if (HdrTones::Has(frame)) return ConvertTones(buffer, frame);
  uint8_t* planes[4] = {};
  int strides[4] = {};
  for (int plane = 0; plane < PixelBuffer::kPlanes; ++plane) {
    planes[plane] = buffer.GetBaseAddressOfPlane(plane);
    strides[plane] = buffer.GetBytesPerRowOfPlane(plane);
  }
  return Scale(frame, AV_PIX_FMT_YUV420P, planes, strides);
}

bool PixelBufferFiller::ConvertTones(PixelBuffer& buffer, const AVFrame& frame) {
  const AVFrame* source = &frame;
  if (!HdrTones::Takes(frame)) {
    // The frame is kept while the size stays the same. After a failed allocation it is null, so
    // the next picture tries again.
    if (!mDeep || mDeep->width != frame.width || mDeep->height != frame.height) {
      mDeep = NewFrame();
      mDeep->format = AV_PIX_FMT_YUV420P10;
      mDeep->width = frame.width;
      mDeep->height = frame.height;
      if (av_frame_get_buffer(mDeep.get(), 0) < 0) mDeep = nullptr;
    }
    if (!mDeep || !Scale(frame, mDeep->format, mDeep->data, mDeep->linesize)) return false;
    // HdrTones picks its tables by this, and it may change while the size doesn't.
    mDeep->color_trc = frame.color_trc;
    source = mDeep.get();
  }
  mHdrTones.Fill(buffer, *source);
  return true;
}

bool PixelBufferFiller::Scale(const AVFrame& frame, int format, uint8_t* const* planes,
                              const int* strides) {
  if (!sws_isSupportedInput(static_cast<AVPixelFormat>(frame.format))) return false;
  // sws_getCachedContext would make the tables anew for each picture of the full range.
  const bool fullRange = IsMarkedFullRange(frame);
  const std::array<int, 5> conversion = {frame.format, frame.width, frame.height, fullRange,
                                         format};
  // The new key is stored even if no scaler can be made; the check of mScaler then makes the next
  // call try again. The target format is part of the key because one filler may scale to 8 bits
  // and to 10.
  if (std::exchange(mConversion, conversion) != conversion || !mScaler)
    mScaler.reset(CreateScaler(frame.format, frame.width, frame.height, fullRange, format));
  // sws_scale returns the number of rows it put out, so 0 or less counts as a failure.
  return mScaler &&
         sws_scale(mScaler.get(), frame.data, frame.linesize, 0, frame.height, planes, strides) > 0;
}
