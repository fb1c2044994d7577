/*
 * Paints what a sprite shows and keeps the result. A text is drawn with its shadow into a
 * transparent picture at construction; the first paint event centres that picture in the widget,
 * cuts the corners, adds the border and stores the look. Later paint events only copy it, so a
 * change of size, corner or border after the first has no effect.
 */
#include "app/PlayCenter/barrage_engine/sprite_view.h"

#include <QFontDatabase>
#include <QGuiApplication>
#include <QPainter>
#include <QPainterPath>

#include "app/ComponentCenter/controls/theme.h"

namespace {

constexpr int kSidePadding = 4;
constexpr qreal kBoldWeight = 0.4;
constexpr qreal kBlurOpacity = 0.4;
constexpr QPointF kBlurSteps[] = {{-1, 0},      {1, 0},      {0, -1},     {0, 1},
                                  {-0.7, -0.7}, {0.7, -0.7}, {-0.7, 0.7}, {0.7, 0.7}};

// The comment face comes from the theme. Another family is used only if it is installed, else the
// system font stays, and the bolder weight applies only when no family is named.
QFont fontOf(const BarrageTextProtocol& attributes, bool boldByDefault) {
  const QString& family = attributes.fontFamily;
  if (family == kBarrageFontFamily) return mv_pingfangRegularFontWithSize(attributes.fontSize);
  QFont font =
      mv_systemFontOfSize(attributes.fontSize, family.isEmpty() && boldByDefault ? kBoldWeight : 0);
  if (!family.isEmpty() && QFontDatabase::hasFamily(family)) font.setFamilies({family});
  return font;
}

// The size is in logical units: 100 by 30 at a ratio of 2 makes 200 by 60 pixels. Filling is
// needed because a new pixmap's content is undefined.
QPixmap clearPicture(const QSizeF& size) {
  QPixmap picture((size * qApp->devicePixelRatio()).toSize());
  picture.setDevicePixelRatio(qApp->devicePixelRatio());
  picture.fill(Qt::transparent);
  return picture;
}

QPixmap pictureOf(const AttributedString& text, const BarrageTextProtocol& shadow) {
  const QSizeF natural = sizeWithFont(text.string, text.font);
  const QRectF frame(0, 0, qCeil(natural.width()) + 2 * kSidePadding, qCeil(natural.height()));
  QPixmap picture = clearPicture(frame.size());

  QPainter painter(&picture);
  painter.setFont(text.font);
  const auto write = [&](const QPointF& shift) {
    painter.drawText(frame.translated(shift), Qt::AlignCenter | Qt::TextSingleLine, text.string);
  };
  // The shadow goes first so that the text lies over it: one full copy, then eight faint ones
  // around it that imitate a blur. The offset's y is negated because the painter's y grows
  // downwards.
  if (shadow.shadowColor.isValid()) {
    const QPointF offset(shadow.shadowOffset.width(), -shadow.shadowOffset.height());
    painter.setPen(shadow.shadowColor);
    write(offset);
    painter.setOpacity(kBlurOpacity);
    if (shadow.shadowBlurRadius > 0)
      for (const QPointF& step : kBlurSteps) write(offset + step * shadow.shadowBlurRadius);
    painter.setOpacity(1);
  }
  painter.setPen(text.textColor);
  write({});
  return picture;
}

}  // namespace

BarrageSpriteView::BarrageSpriteView(const QPixmap& picture) : mPicture(picture) {}

// An attributed text brings its own font and colour, but the shadow still comes from the
// attributes. The picture is made from mText, which must therefore stay declared before it.
BarrageSpriteView::BarrageSpriteView(const BarrageTextProtocol& attributes, bool boldByDefault)
    : mText(attributes.attributedText.value_or(AttributedString{
          attributes.text, fontOf(attributes, boldByDefault), attributes.textColor})),
      mPicture(pictureOf(mText, attributes)) {}

void BarrageSpriteView::paintEvent(QPaintEvent*) {
  if (mLook.isNull()) mLook = drawLook();
  QPainter(this).drawPixmap(0, 0, mLook);
}

QPixmap BarrageSpriteView::drawLook() const {
  QPixmap look = clearPicture(size());
  QPainter painter(&look);
  painter.setRenderHint(QPainter::Antialiasing);
  QPainterPath outline;
  outline.addRoundedRect(rect(), cornerRadius, cornerRadius);
  painter.setClipPath(outline);
  // In a view narrower than the picture the offset is negative, and both sides are cut alike: (60
  // - 80) / 2 = -10.
  painter.drawPixmap((width() - sizeHint().width()) / 2, (height() - sizeHint().height()) / 2,
                     mPicture);
  // The clip leaves the inner half of the line.
  if (borderColor.isValid()) painter.strokePath(outline, QPen(borderColor, 2));
  return look;
}
