/*
 * Takes pictures and subtitles from any thread and keeps the latest of them under mLock until the
 * main thread paints. Each new one is swapped in and asks for a repaint through updateSoon. A
 * picture replaced before that paint is never seen.
 */
#include "app/plain_player/film_view.h"

#include <QPainter>

FilmView::FilmView(QWidget* parent) : QWidget(parent) { setAttribute(Qt::WA_OpaquePaintEvent); }

void FilmView::setShape(QSize shape) {
  const std::scoped_lock lock(mLock);
  mShape = shape;
}

// Scaled here, so that the main thread only copies.
void FilmView::showPicture(const FrameDescriptor& picture) {
  std::unique_lock lock(mLock);
  const QSize shape = mShape.isEmpty() ? QSize(picture.width, picture.height) : mShape;
  const QSize size = shape.scaled(mRoom, Qt::KeepAspectRatio);
  // A paint need not wait for the conversion. mConverter therefore works without the lock, and two
  // calls at once would share it.
  lock.unlock();
  QImage converted;
  if (!mConverter.convert(picture, size, converted)) return;
  lock.lock();
  mPicture.swap(converted);
  updateSoon();
}

void FilmView::showOverlay(const OverlayPicture& overlay) {
  QImage image;
  if (!overlay.pixels.empty()) {
    // The inner QImage only borrows the overlay's pixels; the conversion makes the copy that
    // outlives the call.
    image = QImage(overlay.pixels.data(), overlay.width, overlay.height, QImage::Format_RGBA8888)
                .convertToFormat(QImage::Format_ARGB32_Premultiplied);
  }
  const std::scoped_lock lock(mLock);
  mOverlays[overlay.layer].swap(image);
  updateSoon();
}

void FilmView::updateSoon() {
  // Widgets may be touched on the main thread only.
  QMetaObject::invokeMethod(this, qOverload<>(&QWidget::update), Qt::QueuedConnection);
}

void FilmView::resizeEvent(QResizeEvent*) {
  const std::scoped_lock lock(mLock);
  mRoom = size() * devicePixelRatio();
}

void FilmView::paintEvent(QPaintEvent*) {
  std::unique_lock lock(mLock);
  // Copies of a QImage share their pixels, so the lock is held only briefly.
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
