/*
 * Builds the gallery's samples of buttons, icons, labels, input fields and progress displays.
 * Small helpers make one control each, and the functions outside the unnamed namespace arrange
 * them with captions in rows and columns. A widget can sit in only one place, so each sample calls
 * its helper anew and then puts a state such as hover or disabled on the fresh control.
 */
#include <QPainter>

#include "app/ComponentCenter/controls/custom_button.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/kit/images.h"
#include "tools/gallery/pieces.h"

using kit::Icon;

namespace gallery {
namespace {

constexpr QSize kBadgeButtonSize(60, 32);

// Starts from textButton with an empty title and keeps its border. A radius of 20 on a 40 pixel
// square makes a circle. The four images pair volume or muted with white or accent, so being
// selected changes the symbol and hovering its colour.
MVImageButton* iconButton() {
  auto* button = textButton({});
  button->setFixedSize(40, 40);
  button->setCornerRadius(20);
  button->setNormalImage(kit::icon(Icon::Volume, Qt::white, 22));
  button->setNormalHighImage(kit::icon(Icon::Volume, accent(), 22));
  button->setSelectedImage(kit::icon(Icon::Muted, Qt::white, 22));
  button->setSelectedHighImage(kit::icon(Icon::Muted, accent(), 22));
  return button;
}

// Takes the button type, because a plain widget has no setSelected, but returns a plain widget. It
// therefore has to be the innermost wrapper: hovered(selected(button)) compiles, and the other way
// round does not.
QWidget* selected(MVImageButton* button) {
  button->setSelected(true);
  return button;
}

// Sets the title colours for both states, so the same helper serves the enabled and the disabled
// sample.
QWidget* stateButton() {
  auto* button = new NUVButton;
  button->setFixedSize(60, 30);
  button->setBackgroundColor(kRaised);
  button->setCornerRadius(6);
  button->setTitleColor(Qt::white, InternalButtonCell::Normal);
  button->setTitleColor(kLine.lighter(), InternalButtonCell::Disabled);
  button->setTitle("+0.5秒");
  return button;
}

QWidget* linkButton() {
  auto* button = new MVButton;
  button->setNormalColor(Qt::white);
  button->setHoverColor(accent());
  button->setOverCursor(Qt::PointingHandCursor);
  button->setTitle("换一换");
  return button;
}

QWidget* filledButton() {
  auto* button = new TextAndBackgroundColorButton;
  button->setFixedSize(68, 30);
  button->setTextAndBackgroundColor(Qt::white, accent());
  button->setTitle("下载");
  return button;
}

// A plain rectangle of the button's own size, so it fills the button as its image.
QPixmap plate(const QColor& color) {
  QPixmap pixmap(kBadgeButtonSize);
  pixmap.fill(color);
  return pixmap;
}

// Returns the concrete type, because badgeButtons() goes on to call members that a plain widget
// does not have.
MyCustomButton* badgeButton(int number = 0) {
  auto* button = new MyCustomButton;
  button->setFixedSize(kBadgeButtonSize);
  button->setTextTitle("缓存");
  button->setTitleTextAlignmentLeft();
  button->setNormalImage(plate(kRaised));
  button->setHighLightedImage(plate(accent()));
  button->notifNum(number);
  return button;
}

QWidget* link() {
  auto* link = new MVTextField("查看全部");
  link->setEnableLink(true);
  link->hoverColor = accent();
  return link;
}

QWidget* bar(double value) {
  auto* bar = new MVProgressIndicator;
  bar->setFixedSize(72, 4);
  bar->indicatorColor = accent();
  bar->setCurrentValue(value);
  return bar;
}

// The type cannot be deduced from the arguments, so callers name it, as in
// field<MVInputField>(30). All fields share the width, and only the height varies.
template <class Field>
Field* field(int height) {
  auto* field = new Field;
  field->setFixedSize(124, height);
  return field;
}

}  // namespace

QWidget* icons() {
  // Listed by hand, so a new icon appears in the gallery only once it is added here.
  const std::pair<Icon, const char*> all[] = {
      {Icon::Play, "play"},
      {Icon::Pause, "pause"},
      {Icon::Stop, "stop"},
      {Icon::Previous, "previous"},
      {Icon::Next, "next"},
      {Icon::Volume, "volume"},
      {Icon::Muted, "muted"},
      {Icon::FullScreen, "full screen"},
      {Icon::LeaveFullScreen, "leave"},
      {Icon::Search, "search"},
      {Icon::Settings, "settings"},
      {Icon::Download, "download"},
      {Icon::CloudOff, "offline"},
      {Icon::Close, "close"},
  };
  QList<Sample> samples;
  for (const auto& [icon, name] : all) {
    auto* picture = new QLabel;
    picture->setPixmap(kit::icon(icon, Qt::white, 24));
    samples.append({name, picture});
  }
  return row(samples);
}

QWidget* imageButtons() {
  // Makes a new button at each call, because every sample changes the state of its own.
  const auto title = [] { return textButton("1080P"); };
  // The upper row has no captions. Its samples follow the same order as those below, so the
  // captions of the lower row serve both.
  return column({row({{"", iconButton()},
                      {"", hovered(iconButton())},
                      {"", selected(iconButton())},
                      {"", hovered(selected(iconButton()))},
                      {"", disabled(iconButton())}}),
                 row({{"normal", title()},
                      {"hover", hovered(title())},
                      {"selected", selected(title())},
                      {"both", hovered(selected(title()))},
                      {"disabled", disabled(title())}})});
}

QWidget* textButtons() {
  return row({{"enabled", stateButton()},
              {"disabled", disabled(stateButton())},
              {"normal", linkButton()},
              {"hover", hovered(linkButton())},
              {"filled", filledButton()}});
}

QWidget* badgeButtons() {
  MyCustomButton* chosen = badgeButton();
  chosen->setSelected();
  // Disabled through the button's own members and not through disabled(); the dimmer title colour
  // is set by hand as well.
  MyCustomButton* off = badgeButton();
  // A factor of 115 divides the brightness by 1.15, so the plate is slightly darker than that of
  // an enabled button.
  off->setDisableImage(plate(kRaised.darker(115)));
  off->updateEnable(0);
  off->disable = true;
  off->titleText->setTextColor(kLine.lighter());
  return row({{"5 new", badgeButton(5)},
              {"100 new", badgeButton(100)},
              {"hover", hovered(badgeButton())},
              {"selected", chosen},
              {"disabled", off}});
}

QWidget* labels() {
  auto* shortened = new MVTextField("A title that is too long for its room");
  // Narrower than the title, to show how the field deals with text that does not fit.
  shortened->setFixedWidth(84);
  auto* rounded = new NUVRoundedTextCell("独播");
  rounded->setFixedSize(48, 22);
  rounded->setAlignment(Qt::AlignCenter);
  rounded->setBackgroundColor(accent());
  // Half of the height of 22, which makes the ends round.
  rounded->cornerRadius = 11;
  return row({{"too long", shortened},
              {"link", link()},
              {"hover", hovered(link())},
              {"rounded", rounded},
              {"of an item", new customTextField("45:10")}});
}

QWidget* inputs() {
  auto* search = field<MVInputField>(30);
  search->setTextMargins(4, 0, 4, 0);
  search->setPlaceholderText("搜索");
  auto* centred = field<MyCustomTextFieldCell>(30);
  centred->setTextMargins(4, 0, 4, 0);
  centred->setText("Night Train");
  // A static call made without any field, so the text belongs to the class and not just to the
  // field created next.
  TextViewWithPlaceHolder::setPlaceholderString("请描述您的问题");
  auto* text = field<TextViewWithPlaceHolder>(44);
  return row({{"empty", search}, {"centred text", centred}, {"placeholder", text}});
}

QWidget* progress() {
  auto* percent = new CustomProgressView;
  percent->setFixedSize(72, 4);
  percent->setFloatValue(60);
  auto* loading = new LoadingView;
  // The view is started here, because nothing else in this function would set it going.
  loading->startAnimating();
  return row({{"0", bar(0)},
              {"25", bar(25)},
              {"100", bar(100)},
              {"download", percent},
              {"loading", loading}});
}

QWidget* networkError() { return new NUVNetworkErrorView; }

}  // namespace gallery
