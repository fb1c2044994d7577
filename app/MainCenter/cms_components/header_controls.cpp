/*
 * Creates the buttons of a header and sets the look of its tabs, leaving their placing to the
 * caller. Each button is a child of the given parent, which is also the context of the click
 * connection: when the parent is destroyed, the button and its callback go with it.
 */
#include "app/MainCenter/cms_components/header_controls.h"

#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/tabs/tab_views.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/kit/images.h"

namespace {

constexpr int kChangeButtonWidth = 55;
constexpr int kWidestChangeButton = 160;

}  // namespace

MVButton* makeChangeButton(QWidget* parent, const QString& title, std::function<void()> change) {
  auto* button = new MVButton(parent);
  button->setFont(look::fonts().fontPingfangMedium13());
  button->setNormalColor(look::colors().moduleTitleColor());
  button->setHoverColor(look::kAccent);
  button->setOverCursor(Qt::PointingHandCursor);
  button->setTitle(title);
  // Measured after font and title are set, since the hint depends on both. A hint of 40 gives 55,
  // one of 200 gives 160.
  button->setFixedWidth(
      std::clamp(button->sizeHint().width(), kChangeButtonWidth, kWidestChangeButton));
  QObject::connect(button, &QAbstractButton::clicked, parent, std::move(change));
  return button;
}

void setUpTabLook(TabBarView* tabs) {
  tabs->setBackgroundColor({});
  tabs->setChangeCursorWhenHover(true);
  tabs->buttonCornerRadius = 2;
  tabs->buttonBackgroundColor = tabs->buttonSelectedBackgroundColor = Qt::transparent;
  tabs->buttonTitleNormalColor = look::kGrey;
  tabs->buttonTitleSelectedColor = look::kAccent;
  tabs->normalFont = mv_systemFontOfSize(14);
  tabs->selectedFont = mv_systemFontOfSize(14, look::kHeavyWeight);
  tabs->hasUnderline = true;
}

FlatButton* makePictureButton(QWidget* parent, const QString& imageName, const QString& name,
                              std::function<void()> action) {
  auto* button = new FlatButton(parent);
  button->setImage(kit::image(imageName));
  button->setAccessibleName(name);
  // The size is in points, not pixels: a picture 48 pixels wide with a device pixel ratio of 2
  // gives a button 24 wide.
  button->setFixedSize(button->image().deviceIndependentSize().toSize());
  button->setCursor(Qt::PointingHandCursor);
  QObject::connect(button, &QAbstractButton::clicked, parent, std::move(action));
  return button;
}
