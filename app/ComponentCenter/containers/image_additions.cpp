/*
 * Scales, draws and loads pictures. drawImage() fits the picture to the bounds of an outline,
 * enlarges it about the middle and then takes one of two ways: a rectangle is clipped and drawn
 * directly, another shape is filled with a prepared pixmap. obx_setResizedImageWithURL() ties its
 * load to a named child of the label, so that a new call or the label's end cancels it.
 */
#include "app/ComponentCenter/containers/image_additions.h"

#include <QGuiApplication>
#include <QLabel>
#include <QPainter>
#include <QPainterPath>
#include <QScreen>

namespace {

constexpr char kLoadName[] = "image load";

// For an image of 200 by 100 points in a room of 100 by 100, ResizeAspect gives 100 by 50,
// ResizeAspectFill 200 by 100, Resize the room and Center the image's own size.
QSizeF fittedSize(const QPixmap& image, const QSizeF& room, ContentGravity gravity) {
  const QSizeF own = image.deviceIndependentSize();
  if (gravity == ContentGravity::Center) return own;
  if (gravity == ContentGravity::Resize) return room;
  const bool fill = gravity == ContentGravity::ResizeAspectFill;
  return own.scaled(room, fill ? Qt::KeepAspectRatioByExpanding : Qt::KeepAspectRatio);
}

// The service was asked for pixels; a label would show each of them as a point.
QPixmap inScreenPixels(const QImage& image) {
  QPixmap pixmap = QPixmap::fromImage(image);
  // Without a screen the factor is 0, which is no usable ratio, hence the 1. At a factor of 2, 400
  // pixels become 200 points.
  pixmap.setDevicePixelRatio(qMax(1.0, maxBackingScaleFactor()));
  return pixmap;
}

bool isRectangle(const QPainterPath& path) {
  QPainterPath rectangle;
  rectangle.addRect(path.boundingRect());
  return path == rectangle;
}

}  // namespace

qreal maxBackingScaleFactor() {
  qreal largest = 0;
  for (const QScreen* screen : QGuiApplication::screens()) {
    largest = qMax(largest, screen->devicePixelRatio());
  }
  return largest;
}

QPixmap resizedImage(const QPixmap& image, const QSizeF& pixels) {
  if (image.isNull()) return {};
  QPixmap resized = image.scaled(int(pixels.width()), int(pixels.height()), Qt::IgnoreAspectRatio,
                                 Qt::SmoothTransformation);
  resized.setDevicePixelRatio(1);
  return resized;
}

// Round corners take the image as a brush, since a clip path would make them jagged.
void drawImage(QPainter& painter, const QPixmap& image, const QPainterPath& outline,
               ContentGravity gravity, qreal magnification) {
  if (image.isNull()) return;
  const QRectF room = outline.boundingRect();
  QRectF target({}, fittedSize(image, room.size(), gravity) * magnification);
  target.moveCenter(room.center());

  if (isRectangle(outline)) {
    painter.save();
    painter.setClipRect(room, Qt::IntersectClip);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawPixmap(target, image, image.rect());
    return painter.restore();
  }

  // A brush repeats, so that smoothing at the target's edges would mix in the opposite ones.
  QPixmap fitted((room.size() * painter.device()->devicePixelRatioF()).toSize());
  // An empty room gives a null pixmap, which cannot be painted on.
  if (fitted.isNull()) return;
  fitted.setDevicePixelRatio(painter.device()->devicePixelRatioF());
  fitted.fill(Qt::transparent);
  QPainter aside(&fitted);
  aside.setRenderHint(QPainter::SmoothPixmapTransform);
  // Shifts the room's corner to the pixmap's origin; the brush origin below shifts it back, so the
  // two must agree.
  aside.drawPixmap(target.translated(-room.topLeft()), image, image.rect());
  aside.end();

  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setBrushOrigin(room.topLeft());
  painter.fillPath(outline, fitted);
  painter.restore();
}

void obx_setResizedImageWithURL(QLabel* view, const QUrl& url, const QPixmap& placeholder,
                                const MVOBXImageResizeConfig& config,
                                const ImageLoadOptions& options) {
  // The answer goes to a child of the view, and nowhere once that is deleted.
  delete view->findChild<QObject*>(kLoadName, Qt::FindDirectChildrenOnly);
  auto* load = new QObject(view);
  load->setObjectName(kLoadName);

  if (!options.placeholderOnFailure) view->setPixmap(placeholder);
  // Copies what it needs, since the answer can come after the caller's arguments are gone.
  const auto done = [=, completed = options.completed](const QImage& image,
                                                       const QByteArray& file) {
    view->setPixmap(image.isNull() ? placeholder : inScreenPixels(image));
    if (completed) completed(image, file);
  };
  const QUrl resized = config.resizedURL(url);
  // A recent picture is shown at once but does not replace the load, so the completed handler can
  // run twice, the first time with an empty file.
  if (const QImage recent = kit::recentImage(resized); !recent.isNull()) done(recent, {});
  kit::loadImage(resized, load, done, options.progress);
}
