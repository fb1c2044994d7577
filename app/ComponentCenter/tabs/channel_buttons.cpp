/*
 * Draws a text button in layers, from the background through the picture to the title, out of
 * public members that are read anew at each painting. Selection comes from a click, from the
 * pointer or from the owner; a button never clears its neighbours, so that falls to the bar that
 * holds it. The second class is a picture button that carries an address and keys for its owner.
 */
#include "app/ComponentCenter/tabs/channel_buttons.h"

#include <QEnterEvent>
#include <QPainter>
#include <QPainterPath>

#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/controls/view_additions.h"
#include "app/kit/layer.h"
#include "common/osal/service_settings.h"

namespace {

constexpr int kCornerImageSize = 21;
constexpr int kTitleRoom = 10;  // what a title leaves free of the button's width
constexpr int kLeftTitleX = 15;
constexpr int kEnabledTitleLift = 2;
constexpr int kTitleLineHeight = 20;

}  // namespace

CMSChannelButton::CMSChannelButton(QWidget* parent) : QAbstractButton(parent) {
  setFocusPolicy(Qt::NoFocus);
  // Slots run in the order of connection, so this one, made in the constructor, comes before the
  // owner's.
  connect(this, &QAbstractButton::clicked, this, [this] { setSelected(true); });
}

void CMSChannelButton::setSelected(bool selected) {
  mSelected = selected;
  update();
}

void CMSChannelButton::setChangeCursorWhenHover(bool change) {
  change ? setCursor(Qt::PointingHandCursor) : unsetCursor();
}

QSize CMSChannelButton::sizeHint() const { return fontMetrics().size(Qt::TextSingleLine, text()); }

void CMSChannelButton::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
  // The background goes first because it also sets the clip that keeps the later layers inside the
  // rounded corners.
  drawBackground(painter);
  if (!looksSelected()) drawNorImage(painter);
  painter.drawPixmap(QRect(0, 0, kCornerImageSize, kCornerImageSize), cornerImage);
  drawTitle(painter);
}

void CMSChannelButton::drawBackground(QPainter& painter) const {
  const QPainterPath outline = kit::Layer{.cornerRadius = cornerRadius}.outline(rect());
  QColor fill = image.isNull() ? normalBackgroundColor : backgroundColor;
  if (looksSelected() && selectedImage.isNull()) fill = selectedBackgroundColor;

  if (backgroundColor.isValid()) painter.fillRect(rect(), backgroundColor);
  if (fill.isValid()) painter.fillPath(outline, fill);
  if (cornerRadius > 0) painter.setClipPath(outline);
  if (looksSelected()) painter.drawPixmap(rect(), selectedImage);
}

void CMSChannelButton::drawNorImage(QPainter& painter) const {
  const QSizeF spare = QSizeF(size()) - image.deviceIndependentSize();
  // An image 20 wide in a button 100 wide leaves 80: it starts at 40 in the middle, at 0 on the
  // left and at 80 on the right, before the offset. On the right a positive offset moves it
  // inwards.
  qreal left = spare.width() / 2 + imagePositionXOffset;
  if (imagePosition == ImagePosition::Left) left = imagePositionXOffset;
  if (imagePosition == ImagePosition::Right) left = spare.width() - imagePositionXOffset;
  painter.drawPixmap(QPointF(left, spare.height() / 2 + imagePositionYOffset), norImage);
}

void CMSChannelButton::drawTitle(QPainter& painter) const {
  const std::optional<QFont>& chosen = mSelected && selectedFont ? selectedFont : normalFont;
  painter.setFont(chosen.value_or(NUVFontManeger::sharedInstance()->fontPingfangRegular14()));
  painter.setPen(titleColor());

  QRectF line = rect().translated(0, isEnabled() ? -kEnabledTitleLift : 0);
  if (!midTextAlignment) line.setLeft(titlePositionOffsetX + kLeftTitleX);
  // A centred title in a button 100 wide gets 90; one on the left without an offset gets 85, as
  // its line starts at 15.
  const int room = std::min(width() - kTitleRoom, static_cast<int>(line.width()));
  const QString title = text().remove('\n').remove('\r');
  painter.drawText(line, Qt::AlignVCenter | (midTextAlignment ? Qt::AlignHCenter : Qt::AlignLeft),
                   painter.fontMetrics().elidedText(title, Qt::ElideRight, room));
}

QColor CMSChannelButton::titleColor() const {
  // Comes before the selection, so a disabled button shows the disabled colour even while
  // selected.
  if (!isEnabled()) return palette().color(QPalette::Disabled, QPalette::ButtonText);
  if (mSelected) return selectedTextColor;
  return mMouseInSelf && hoverColor.isValid() ? hoverColor : normalTextColor;
}

void CMSChannelButton::enterEvent(QEnterEvent* event) {
  if (!view::isTopViewWithEvent(this, *event)) return;
  mMouseInSelf = true;
  update();
  if (!enableHoverAction || !hoverAction) return;
  // Selected before the call, so the action finds the button in its new state; the neighbours are
  // still as they were.
  setSelected(true);
  hoverAction(this);
}

void CMSChannelButton::leaveEvent(QEvent*) {
  mMouseInSelf = false;
  update();
}

ChannelButton::ChannelButton(QWidget* parent)
    : MyCustomButton(parent),
      bindUrl(QString::fromStdString(AddressOf(services::kMainSite).base) +
              "/nuv/home?screen=nuv") {
  titleText->setBackgroundColor(Qt::transparent);
}

void ChannelButton::changeTextShowPosition(int position) {
  // Worked out from the present size, so the call belongs after the button has been sized.
  const QRect line(0, (height() - kTitleLineHeight) / 2, width(), kTitleLineHeight);
  titleText->setGeometry(position == 1 || position == 2 ? line : rect());
}

void ChannelButton::setChannelBtnAttribute(const QString& url, const QString& id,
                                           const QString& key) {
  bindUrl = url;
  bindId = id;
  bindkey = key;
}
