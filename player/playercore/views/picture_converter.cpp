#include "player/playercore/views/picture_converter.h"

extern "C" {
#include <libswscale/swscale.h>
}

// The scaler writes whole vectors: rows are padded to them, and a spare one follows.
QImage paddedImage(QSize size) {
  const qsizetype stride = (qsizetype{size.width()} * 4 + 63) / 64 * 64;
  auto* const pixels = static_cast<uint8_t*>(std::aligned_alloc(64, stride * (size.height() + 1)));
  if (!pixels) return {};
  return {pixels, size.width(), size.height(), stride, QImage::Format_RGB32, std::free, pixels};
}

void PictureConverter::FreeScaler::operator()(SwsContext* scaler) const { sws_freeContext(scaler); }

bool PictureConverter::prepare(QSize from, QSize to) {
  if (from == mFrom && to == mTo) return mScaler != nullptr;
  mFrom = from;
  mTo = to;
  mScaler.reset(sws_getContext(from.width(), from.height(), AV_PIX_FMT_YUV420P, to.width(),
                               to.height(), AV_PIX_FMT_RGB32, SWS_BILINEAR, nullptr, nullptr,
                               nullptr));
  if (!mScaler) return false;
  constexpr int kUnchanged = 1 << 16;  // contrast and saturation
  const int* const matrix =
      sws_getCoefficients(hasHdColours(from.height()) ? SWS_CS_ITU709 : SWS_CS_ITU601);
  sws_setColorspaceDetails(mScaler.get(), matrix, 0, matrix, 1, 0, kUnchanged, kUnchanged);
  return true;
}

bool PictureConverter::convert(const FrameDescriptor& picture, QSize size, QImage& image) {
  if (size.isEmpty() || !prepare({picture.width, picture.height}, size)) return false;
  if (image.size() != size) image = paddedImage(size);
  if (image.isNull()) return false;

  const uint8_t* const planes[4] = {picture.planes[0], picture.planes[1], picture.planes[2]};
  const int strides[4] = {picture.strides[0], picture.strides[1], picture.strides[2]};
  uint8_t* const targets[4] = {image.bits()};
  const int targetStrides[4] = {static_cast<int>(image.bytesPerLine())};
  return sws_scale(mScaler.get(), planes, strides, 0, picture.height, targets, targetStrides) > 0;
}
