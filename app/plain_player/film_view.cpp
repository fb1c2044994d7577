#include "app/plain_player/film_view.h"

extern "C" {
#include <libswscale/swscale.h>
}

#include <QPainter>

namespace {
// Pictures don't tell their colour matrix. Higher ones than this all but always have HD's.
constexpr int kHighestStandardPicture = 576;
constexpr int kUnchanged = 1 << 16;  // contrast and saturation
}  // namespace

FilmView::FilmView(QWidget* parent) : QWidget(parent), mScaler(nullptr, sws_freeContext) {
  setAttribute(Qt::WA_OpaquePaintEvent);
}

void FilmView::setShape(QSize shape) {
  const std::scoped_lock lock(mLock);
  mShape = shape;
}

// Scaled here, so that the main thread only copies.
void FilmView::showPicture(const FrameDescriptor& picture) {
  std::unique_lock lock(mLock);
  const QSize shape = mShape.isEmpty() ? QSize(picture.width, picture.height) : mShape;
  const QSize size = shape.scaled(mRoom, Qt::KeepAspectRatio);
  lock.unlock();
  QImage converted = convert(picture, size);
  lock.lock();
  mPicture.swap(converted);
  updateSoon();
}

QImage FilmView::convert(const FrameDescriptor& picture, QSize size) {
  if (size.isEmpty()) return {};
  mScaler.reset(sws_getCachedContext(mScaler.release(), picture.width, picture.height,
                                     AV_PIX_FMT_YUV420P, size.width(), size.height(),
                                     AV_PIX_FMT_RGB32, SWS_BILINEAR, nullptr, nullptr, nullptr));
  // The scaler writes whole vectors: rows are padded to them, and a spare one follows.
  const int stride = (size.width() * 4 + 63) / 64 * 64;
  auto* const pixels = static_cast<uint8_t*>(av_malloc(size_t(stride) * (size.height() + 1)));
  QImage image(pixels, size.width(), size.height(), stride, QImage::Format_RGB32, av_free, pixels);
  if (!mScaler || !pixels) return {};

  const int* const matrix =
      sws_getCoefficients(picture.height > kHighestStandardPicture ? SWS_CS_ITU709 : SWS_CS_ITU601);
  sws_setColorspaceDetails(mScaler.get(), matrix, 0, matrix, 1, 0, kUnchanged, kUnchanged);
  const uint8_t* const planes[4] = {picture.planes[0], picture.planes[1], picture.planes[2]};
  const int strides[4] = {picture.strides[0], picture.strides[1], picture.strides[2]};
  uint8_t* const targets[4] = {pixels};
  const int targetStrides[4] = {stride};
  sws_scale(mScaler.get(), planes, strides, 0, picture.height, targets, targetStrides);
  return image;
}

void FilmView::showOverlay(const OverlayPicture& overlay) {
  QImage image;
  if (!overlay.pixels.empty()) {
    image = QImage(overlay.pixels.data(), overlay.width, overlay.height, QImage::Format_RGBA8888)
                .convertToFormat(QImage::Format_ARGB32_Premultiplied);
  }
  const std::scoped_lock lock(mLock);
  mOverlays[overlay.layer].swap(image);
  updateSoon();
}

void FilmView::updateSoon() {
  QMetaObject::invokeMethod(this, qOverload<>(&QWidget::update), Qt::QueuedConnection);
}

void FilmView::resizeEvent(QResizeEvent*) {
  const std::scoped_lock lock(mLock);
  mRoom = size() * devicePixelRatio();
}

void FilmView::paintEvent(QPaintEvent*) {
  std::unique_lock lock(mLock);
  const QImage picture = mPicture;
  const std::map<int32_t, QImage> overlays = mOverlays;
  lock.unlock();

  QPainter painter(this);
  painter.fillRect(rect(), Qt::black);
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  QRect place({}, picture.size().scaled(size(), Qt::KeepAspectRatio));
  place.moveCenter(rect().center());
  painter.drawImage(place, picture);
  for (const auto& [layer, overlay] : overlays) painter.drawImage(place, overlay);
}
