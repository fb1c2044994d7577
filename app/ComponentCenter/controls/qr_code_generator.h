#pragma once

#include <qrencode.h>

#include <QImage>
#include <QPixmap>

// Black modules on a clear ground, with three clear modules all around: show them on white.
class QRCodeGenerator {
 public:
  // `size` pixels square. Null when the text is empty or too long for a code.
  static QPixmap qrImageForString(const QString& text, qreal size);
  static void drawQRCode(const QRcode& code, QPainter& context, qreal size);
  static QPixmap imageFromCGImageRef(const QImage& bitmap) { return QPixmap::fromImage(bitmap); }
};
