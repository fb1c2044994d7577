#include "app/ComponentCenter/containers/round_avatar.h"

#include <QGuiApplication>
#include <QPainter>
#include <QPainterPath>

#include "app/ComponentCenter/containers/image_additions.h"

QPixmap roundAvatar(const QImage& picture, int size) {
  const qreal ratio = qGuiApp->devicePixelRatio();
  const int side = std::min(picture.width(), picture.height());
  const QRect middle((picture.width() - side) / 2, (picture.height() - side) / 2, side, side);
  // A painter looks at four pixels for each, too few for a picture that shrinks a lot.
  const QImage small = picture.copy(middle).scaled(QSize(size, size) * ratio, Qt::IgnoreAspectRatio,
                                                   Qt::SmoothTransformation);
  QPixmap avatar(small.size());
  avatar.setDevicePixelRatio(ratio);
  avatar.fill(Qt::transparent);
  QPainterPath circle;
  circle.addEllipse(0, 0, size, size);
  QPainter painter(&avatar);
  drawImage(painter, QPixmap::fromImage(small), circle, ContentGravity::ResizeAspectFill);
  return avatar;
}
