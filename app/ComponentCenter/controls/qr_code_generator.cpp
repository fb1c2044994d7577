/*
 * Turns a text into a QR code with libqrencode and paints its dark modules on a transparent
 * picture. The size of a module follows from the wanted size and the width of the code, clear
 * border included.
 */
#include "app/ComponentCenter/controls/qr_code_generator.h"

#include <QPainter>

#include <memory>

namespace {

constexpr int kQuietModules = 3;
constexpr int kSmallestVersion = 0;

}  // namespace

QPixmap QRCodeGenerator::qrImageForString(const QString& text, qreal size) {
  if (text.isEmpty()) return {};
  const std::unique_ptr<QRcode, decltype(&QRcode_free)> code(
      QRcode_encodeString(text.toUtf8().constData(), kSmallestVersion, QR_ECLEVEL_L, QR_MODE_8,
                          /*casesensitive=*/1),
      QRcode_free);
  // A size below 1 becomes 0 and makes a null image, which ends in a null pixmap below.
  const int pixels = int(size);
  QImage bitmap(pixels, pixels, QImage::Format_ARGB32_Premultiplied);
  if (!code || bitmap.isNull()) return {};
  bitmap.fill(Qt::transparent);
  QPainter context(&bitmap);
  drawQRCode(*code, context, size);
  // The painter has to let go of the image before it is converted.
  context.end();
  return imageFromCGImageRef(bitmap);
}

// Without antialiasing, which would leave seams between modules that end inside a pixel.
void QRCodeGenerator::drawQRCode(const QRcode& code, QPainter& context, qreal size) {
  const float module = float(size) / float(code.width + 2 * kQuietModules);
  // Neighbours compute their common edge from the same index, so no gap opens when a module is no
  // whole number of pixels: at size 200, 21 modules and the border make 200 / 27, about 7.4 each.
  const auto edge = [module](int index) { return (index + kQuietModules) * module; };
  for (int row = 0; row < code.width; ++row) {
    for (int column = 0; column < code.width; ++column) {
      // Only the lowest bit tells dark from light; libqrencode keeps other facts about the module
      // in the rest.
      if (!(code.data[row * code.width + column] & 1)) continue;
      context.fillRect(
          QRectF(QPointF(edge(column), edge(row)), QPointF(edge(column + 1), edge(row + 1))),
          Qt::black);
    }
  }
}
