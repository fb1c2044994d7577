#include "app/ComponentCenter/controls/buttons.h"

#include <QEvent>
#include <QPainter>

#include "app/ComponentCenter/controls/theme.h"

namespace {

constexpr qreal kPressedOpacity = 0.7;
constexpr qreal kDisabledOpacity = 0.35;
constexpr QColor kLightGrey(170, 170, 170);

constexpr int kFilledTitleSize = 13;

}  // namespace

FlatButton::FlatButton(QWidget* parent) : QAbstractButton(parent) {
  // Space and the arrow keys belong to the page, also after a click.
  setFocusPolicy(Qt::TabFocus);
}

bool FlatButton::event(QEvent* event) {
  if (event->type() == QEvent::ToolTipChange && text().isEmpty()) setAccessibleName(toolTip());
  return QAbstractButton::event(event);
}

void FlatButton::setTitle(const QString& title, const QColor& color) {
  if (title.isNull() || !color.isValid()) return;
  setText(title);
  setTitleColor(color);
}

void FlatButton::setAttributedTitle(const AttributedString& title) {
  setText(title.string);
  setFont(title.font);
  setTitleColor(title.textColor);
}

void FlatButton::setTitleColor(const QColor& color) {
  mTitleColor = color;
  update();
}

void FlatButton::setAlignment(Qt::Alignment alignment) {
  mAlignment = alignment & Qt::AlignHorizontal_Mask;
  update();
}

void FlatButton::setImage(const QPixmap& image) {
  mImage = image;
  updateGeometry();
  update();
}

void FlatButton::setBackgroundColor(const QColor& color) {
  mLayer.background = color;
  update();
}

void FlatButton::setBorderColor(const QColor& color) {
  mLayer.borderColor = color;
  update();
}

void FlatButton::setBorderWidth(qreal width) {
  mLayer.borderWidth = width;
  update();
}

void FlatButton::setCornerRadius(qreal radius) {
  mLayer.cornerRadius = radius;
  update();
}

QSize FlatButton::sizeHint() const {
  const QSizeF title = sizeWithFont(text(), font());
  const QSizeF size = title.expandedTo(mImage.deviceIndependentSize());
  return QRectF({}, size).toAlignedRect().size();
}

qreal FlatButton::opacity() const {
  if (!isEnabled()) return kDisabledOpacity;
  return isDown() ? kPressedOpacity : 1;
}

void FlatButton::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setOpacity(opacity());
  mLayer.paint(painter, rect());
  QRectF target({}, mImage.deviceIndependentSize());
  target.moveCenter(QRectF(rect()).center());
  painter.drawPixmap(target.topLeft(), mImage);
  drawTitle(painter);
}

void FlatButton::drawTitle(QPainter& painter) {
  const QColor color = titleColor();
  painter.setPen(color.isValid() ? color : palette().color(QPalette::ButtonText));
  const QRect room = contentsRect();
  painter.drawText(room, int(mAlignment | Qt::AlignVCenter),
                   fontMetrics().elidedText(text(), Qt::ElideRight, room.width()));
}

void InternalButtonCell::setTitleColor(const QColor& color, int state) {
  if (state == Normal) normalTextColor = color;
  if (state == Disabled) disableTextColor = color;
}

QColor InternalButtonCell::titleColor(bool enabled) const {
  if (enabled) return normalTextColor.isValid() ? normalTextColor : Qt::black;
  return disableTextColor.isValid() ? disableTextColor : kLightGrey;
}

void NUVButton::setTitleColor(const QColor& color, int state) {
  mButtonCell.setTitleColor(color, state);
  update();
}

void NUVButton::setButtonType(ButtonType type) {
  mButtonType = type;
  setCheckable(type >= ButtonType::PushOnPushOff && type <= ButtonType::Switch);
}

void MVButton::setTitle(const QString& title) {
  if (mNormalColor.isValid()) recolorTitle(mNormalColor);
  FlatButton::setTitle(title);
}

void MVButton::setNormalColor(const QColor& color) {
  mNormalColor = color;
  update();
}

void MVButton::setHoverColor(const QColor& color) {
  mHoverColor = color;
  update();
}

void MVButton::setOverCursor(const std::optional<QCursor>& cursor) {
  if (cursor) {
    setCursor(*cursor);
  } else {
    unsetCursor();
  }
}

void MVButton::enterEvent(QEnterEvent*) {
  if (mHoverColor.isValid()) recolorTitle(mHoverColor);
}

void MVButton::leaveEvent(QEvent*) {
  if (mHoverColor.isValid() && mNormalColor.isValid()) recolorTitle(mNormalColor);
}

void MVButton::recolorTitle(const QColor& color) {
  setAttributedTitle(attributedTitle().attributedStringByChangeTextColor(color));
}

void TextAndBackgroundColorButton::setTextAndBackgroundColor(const QColor& text,
                                                             const QColor& background) {
  if (text.isValid()) textColor = text;
  if (background.isValid()) bkColor = background;
  update();
}

void TextAndBackgroundColorButton::drawTitle(QPainter& painter) {
  if (!textColor.isValid()) FlatButton::drawTitle(painter);
  if (bkColor.isValid()) painter.fillRect(rect(), bkColor);
  if (!textColor.isValid()) return;
  painter.setFont(mv_yaheiRegularFontWithSize(kFilledTitleSize));
  painter.setPen(textColor);
  painter.drawText(rect(), Qt::AlignCenter, text());
}
