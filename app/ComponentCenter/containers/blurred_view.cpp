/*
 * Paints a saturated and blurred picture of what lies behind the widget, under a cover colour.
 * Each paint renders the backdrop anew from the parent and the siblings below, but runs the costly
 * filters only if that picture differs from the last one. The setters of the filters drop the kept
 * picture, which forces the next paint to filter again; a new cover colour needs just a repaint.
 */
#include "app/ComponentCenter/containers/blurred_view.h"

#include <QPainter>
#include <QTransform>

#include <algorithm>
#include <span>
#include <vector>

#include "app/ComponentCenter/controls/view_additions.h"

namespace {

constexpr auto kFormat = QImage::Format_ARGB32_Premultiplied;

// Three box blurs that reach two pixels to each side come close to a Gaussian blur of radius 2.5.
// For a wider one the image is shrunk first, which keeps the work small.
constexpr int kBoxPasses = 3;
constexpr int kBoxReach = 2;
// A box of five pixels has a variance of 2, so three passes give 6, whose root is about 2.45.
constexpr qreal kBoxRadius = 2.5;

std::span<QRgb> rowOf(QImage& image, int y) {
  return {reinterpret_cast<QRgb*>(image.scanLine(y)), size_t(image.width())};
}

void saturationFilter(QImage& image, qreal factor) {
  for (int y = 0; y < image.height(); ++y) {
    for (QRgb& pixel : rowOf(image, y)) {
      const int grey = qGray(pixel);
      const int alpha = qAlpha(pixel);
      // A factor of 1 changes nothing and 0 leaves grey. With a grey of 100 and a factor of 1.5,
      // 140 becomes 160. The upper bound is alpha, as a premultiplied colour may not exceed it.
      const auto spread = [&](int value) {
        return std::clamp(qRound(grey + (value - grey) * factor), 0, alpha);
      };
      pixel = qRgba(spread(qRed(pixel)), spread(qGreen(pixel)), spread(qBlue(pixel)), alpha);
    }
  }
}

// Beyond its ends the row repeats its outermost pixels.
void blurRow(std::span<QRgb> row, int reach) {
  // Averages must come from the old pixels, which the loop overwrites.
  const std::vector<QRgb> source(row.begin(), row.end());
  const int last = int(row.size()) - 1;
  const int count = 2 * reach + 1;
  for (int x = 0; x <= last; ++x) {
    int red = 0, green = 0, blue = 0, alpha = 0;
    for (int near = x - reach; near <= x + reach; ++near) {
      const QRgb pixel = source[std::clamp(near, 0, last)];
      red += qRed(pixel);
      green += qGreen(pixel);
      blue += qBlue(pixel);
      alpha += qAlpha(pixel);
    }
    row[x] = qRgba(red / count, green / count, blue / count, alpha / count);
  }
}

void blurFilter(QImage& image, int reach) {
  for (const int turn : {90, -90}) {  // the rows, then the columns
    for (int y = 0; y < image.height(); ++y) {
      for (int pass = 0; pass < kBoxPasses; ++pass) blurRow(rowOf(image, y), reach);
    }
    // The first turn makes rows of the columns, and the second sets the image upright again.
    image = image.transformed(QTransform().rotate(turn));
  }
}

QImage filtered(const QImage& backdrop, qreal saturation, qreal radius) {
  // A radius of 10 shrinks the image to a quarter of each side and blurs with reach 2; a radius of
  // 1 keeps the size and uses reach 1.
  const qreal shrink = qMax(1.0, radius / kBoxRadius);
  QImage image = backdrop.scaled((backdrop.size() / shrink).expandedTo({1, 1}),
                                 Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
  image.convertTo(kFormat);
  saturationFilter(image, saturation);
  blurFilter(image, std::clamp(qRound(radius / kBoxRadius * kBoxReach), 0, kBoxReach));
  return image;
}

}  // namespace

NUVBlurredView::NUVBlurredView(QWidget* parent) : QWidget(parent) {
  setAttribute(Qt::WA_TransparentForMouseEvents);
}

void NUVBlurredView::setBlurRadius(qreal radius) {
  mBlurRadius = radius;
  filtersChanged();
}

void NUVBlurredView::setSaturationFactor(qreal factor) {
  mSaturationFactor = factor;
  filtersChanged();
}

void NUVBlurredView::setCoverColor(const QColor& color) {
  if (color.isValid()) mCoverColor = color;
  update();
}

void NUVBlurredView::filtersChanged() {
  mBackdrop = {};
  update();
}

QImage NUVBlurredView::backdrop() const {
  QImage image(size(), kFormat);
  image.fill(Qt::transparent);
  if (isWindow()) return image;
  // Without flags the parent draws no children, and so not this view, which would call paintEvent
  // again.
  parentWidget()->render(&image, {}, geometry(), {});
  for (QWidget* sibling : view::subviews(parentWidget())) {
    if (sibling == this) break;
    if (sibling->isHidden() || !sibling->geometry().intersects(geometry())) continue;
    // The offset may be negative: a sibling at x 10 starts at -20 for a view at x 30.
    sibling->render(&image, sibling->pos() - pos(), {}, DrawChildren);
  }
  return image;
}

void NUVBlurredView::paintEvent(QPaintEvent*) {
  if (const QImage behind = backdrop(); behind != mBackdrop) {
    mBackdrop = behind;
    mFiltered = filtered(behind, mSaturationFactor, mBlurRadius);
  }
  QPainter painter(this);
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  // Stretches the shrunken image back to full size, hence the smooth transform.
  painter.drawImage(rect(), mFiltered);
  painter.fillRect(rect(), mCoverColor);
}
