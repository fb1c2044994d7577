/*
 * Turns planar YUV frames into RGB32 images with libswscale, in up to two steps: one context
 * scales and brings ten bits down to eight, the other converts the colours. Both are kept until
 * the sizes, the depth or the colour matrix change. A rotated frame is first converted as it lies
 * into mLying and then painted upright into the caller's image.
 */
#include "player/playercore/views/picture_converter.h"

extern "C" {
#include <libswscale/swscale.h>
}

#include <QPainter>

#include "media/platform/pixel_buffer.h"

// The scaler writes whole vectors: rows are padded to them, and spare ones follow.
QImage paddedImage(QSize size) {
  // A width of 641 needs 2564 bytes, rounded up to 2624. As a multiple of 64 it also gives
  // aligned_alloc a size that fits its alignment.
  const qsizetype stride = (qsizetype{size.width()} * 4 + 63) / 64 * 64;
  auto* const pixels = static_cast<uint8_t*>(std::aligned_alloc(64, stride * (size.height() + 2)));
  if (!pixels) return {};
  return {pixels, size.width(), size.height(), stride, QImage::Format_RGB32, std::free, pixels};
}

void PictureConverter::FreeScaler::operator()(SwsContext* scaler) const { sws_freeContext(scaler); }

// Scaling first and colouring then is nearly twice as fast as both at once, and odd sizes take five
// times as long: an odd image gets a row or column too many, which falls into its padding.
bool PictureConverter::prepare(const FrameDescriptor& picture, QSize to) {
  const QSize from(picture.width, picture.height);
  // A failed set-up is remembered as well: the same request fails again without another attempt.
  if (from == mFrom && to == mTo && picture.deep == mDeep && picture.hdColours == mHdColours)
    return mColourer != nullptr;
  mFrom = from;
  mTo = to;
  mDeep = picture.deep;
  mHdColours = picture.hdColours;
  // 641x361 becomes 642x362, while 640x360 stays.
  const QSize even((to.width() + 1) & ~1, (to.height() + 1) & ~1);
  const auto contextFor = [even](QSize source, AVPixelFormat given, AVPixelFormat wanted) {
    return sws_getContext(source.width(), source.height(), given, even.width(), even.height(),
                          wanted, SWS_BILINEAR, nullptr, nullptr, nullptr);
  };
  const bool scales = from != even || mDeep;
  const AVPixelFormat given = mDeep ? AV_PIX_FMT_YUV420P10 : AV_PIX_FMT_YUV420P;
  mScaler.reset(scales ? contextFor(from, given, AV_PIX_FMT_YUV420P) : nullptr);
  mScaled = scales ? PixelBuffer::Create(even.width(), even.height()) : nullptr;
  // Left null if the scaling step could not be set up, so this pointer alone tells whether the
  // converter is ready.
  mColourer.reset(!scales || (mScaler && mScaled)
                      ? contextFor(even, AV_PIX_FMT_YUV420P, AV_PIX_FMT_RGB32)
                      : nullptr);
  if (!mColourer) return false;

  constexpr int kUnchanged = 1 << 16;  // contrast and saturation
  const int* const matrix = sws_getCoefficients(mHdColours ? SWS_CS_ITU709 : SWS_CS_ITU601);
  // The 0 marks the source as limited range, the 1 the target as full range: luma 16 becomes black
  // and 235 white.
  sws_setColorspaceDetails(mColourer.get(), matrix, 0, matrix, 1, 0, kUnchanged, kUnchanged);
  return true;
}

bool PictureConverter::convert(const FrameDescriptor& picture, QSize size, QImage& image) {
  if (picture.rotation == 0) return convertAsItLies(picture, size, image);
  // For a target of 271x481 a frame turned by 90 degrees is first made as 481x271.
  if (!convertAsItLies(picture, isTurnedOver(picture) ? size.transposed() : size, mLying)) {
    return false;
  }
  if (image.size() != size) image = paddedImage(size);
  if (image.isNull()) return false;
  QPainter(&image).drawImage(0, 0, mLying.transformed(QTransform().rotate(picture.rotation)));
  return true;
}

bool PictureConverter::convertAsItLies(const FrameDescriptor& picture, QSize size, QImage& image) {
  if (size.isEmpty()) return false;
  if (!prepare(picture, size)) return false;
  if (image.size() != size) image = paddedImage(size);
  if (image.isNull()) return false;

  const uint8_t* planes[4] = {picture.planes[0], picture.planes[1], picture.planes[2]};
  int strides[4] = {picture.strides[0], picture.strides[1], picture.strides[2]};
  int rows = picture.height;
  if (mScaler) {
    uint8_t* scaled[4] = {};
    int scaledStrides[4] = {};
    for (int plane = 0; plane < PixelBuffer::kPlanes; ++plane) {
      scaled[plane] = mScaled->GetBaseAddressOfPlane(plane);
      scaledStrides[plane] = mScaled->GetBytesPerRowOfPlane(plane);
    }
    // From here on the rows are those that the scaler wrote, and the colourer reads its planes
    // instead of the frame's.
    rows = sws_scale(mScaler.get(), planes, strides, 0, rows, scaled, scaledStrides);
    std::ranges::copy(scaled, planes);
    std::ranges::copy(scaledStrides, strides);
  }
  // For an image of 641x361 the colourer writes 642 pixels a row, 2568 of the 2624 bytes, and a
  // 362nd row into the spare ones.
  uint8_t* const targets[4] = {image.bits()};
  const int targetStrides[4] = {static_cast<int>(image.bytesPerLine())};
  return sws_scale(mColourer.get(), planes, strides, 0, rows, targets, targetStrides) > 0;
}
