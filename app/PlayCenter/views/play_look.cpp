#include "app/PlayCenter/views/play_look.h"

#include <QTimer>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/kit/images.h"

namespace play_look {
namespace {

constexpr int kOutlineRadius = 10;
constexpr int kOutlinedFontSize = 12;
constexpr QSize kFilledSize(132, 34);
constexpr int kFilledFontSize = 14;
constexpr QColor kTextOnGold(0x2b, 0x21, 0x10);

MVImageButton* makeButton(QWidget* parent, std::function<void()> action) {
  auto* button = new MVImageButton(parent);
  button->setCursor(Qt::PointingHandCursor);
  button->setMouseTracking(true);
  QObject::connect(button, &QAbstractButton::clicked, button, std::move(action));
  return button;
}

}  // namespace

QColor withAlpha(QColor color, qreal alpha) {
  color.setAlphaF(float(alpha));
  return color;
}

MVTextField* makeLabel(QWidget* parent, const QString& text, int fontSize, const QColor& color) {
  auto* label = new MVTextField(text, parent);
  label->setFont(mv_pingfangRegularFontWithSize(fontSize));
  label->setTextColor(color);
  label->setMouseTracking(true);
  return label;
}

void setImages(MVImageButton* button, const QString& name) {
  const QPixmap high = kit::image(name + "_high");
  button->setNormalImage(kit::image(name));
  button->setNormalHighImage(high);
  if (button->isMouseIn() && !high.isNull()) button->setImage(high);
}

MVImageButton* makeImageButton(QWidget* parent, const QString& image, const QString& toolTip,
                               std::function<void()> action) {
  MVImageButton* button = makeButton(parent, std::move(action));
  setImages(button, image);
  button->setToolTip(toolTip);
  return button;
}

MVImageButton* makeOutlinedButton(QWidget* parent, const QString& title,
                                  std::function<void()> action) {
  MVImageButton* button = makeButton(parent, std::move(action));
  button->setFont(mv_pingfangRegularFontWithSize(kOutlinedFontSize));
  button->setNormalTitleColor(white(0.7));
  button->setHighTitleColor(kHighlightBlue);
  button->setBorderWidth(1);
  button->setBorderColor(white(0.7));
  button->setBorderHighlightColor(kHighlightBlue);
  button->setCornerRadius(kOutlineRadius);
  button->setTitle(title);
  return button;
}

MVImageButton* makeFilledButton(QWidget* parent, const QString& title, const QColor& color,
                                std::function<void()> action) {
  MVImageButton* button = makeButton(parent, std::move(action));
  button->setFixedSize(kFilledSize);
  button->setFont(mv_pingfangRegularFontWithSize(kFilledFontSize));
  button->setBackgroundColor(color);
  button->setCornerRadius(kFilledSize.height() / 2.0);
  button->setBorderWidth(1);
  button->setBorderColor(Qt::transparent);
  button->setBorderHighlightColor(white(0.6));
  button->setNormalTitleColor(color == kMembershipGold ? kTextOnGold : QColor(Qt::white));
  button->setTitle(title);
  return button;
}

}  // namespace play_look

void setUpOneShot(QTimer& timer, int milliseconds, std::function<void()> action) {
  timer.setSingleShot(true);
  timer.setInterval(milliseconds);
  timer.callOnTimeout(&timer, std::move(action));
}
