/*
 * Draws a button from stacked child labels, one for each picture, a title and a badge that is made
 * on first need, and turns pointer events into which of them show. Entering runs enterAction and
 * shows the cover; a left press highlights the button and runs the action at once, without waiting
 * for the release. Actions go through perform and need a target set with addTaget. Since an action
 * may open a menu or dialog, hide the window or delete the button, the press handler checks the
 * state again after it returns.
 */
#include "app/ComponentCenter/controls/custom_button.h"

#include <QApplication>
#include <QMouseEvent>
#include <QWindow>

#include <utility>

#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/kit/images.h"

namespace {

constexpr int kTitleFontSize = 14;
constexpr int kTitleHeight = 20;
constexpr int kTitleOverhang = 10;
constexpr int kLeftTitleX = 15;

constexpr int kBadgeSize = 17;
constexpr int kBadgeFontSize = 11;
constexpr int kBadgeNumberWidth = 27;
constexpr int kLargestBadgeNumber = 99;

MVTextField* centredLabel(int fontSize, QWidget* parent) {
  auto* label = new MVTextField(parent);
  label->setAlignment(Qt::AlignCenter);
  label->setFont(mv_systemFontOfSize(fontSize));
  label->setAttribute(Qt::WA_TransparentForMouseEvents);
  return label;
}

// A window that closes under a press loses its release. Qt would take the button as still held, and
// tell no view of the pointer's coming and going until the next click.
void endPress(const QWidget& button, const QMouseEvent& press) {
  QWindow* const window = button.window()->windowHandle();
  // A window that has no native counterpart can receive no release.
  if (!window) return;
  const QPointF place = press.globalPosition();
  // Posted, not sent, so it arrives after the press has been handled; the event queue owns and
  // deletes it. The empty set of buttons says that none is held any more.
  QCoreApplication::postEvent(
      window, new QMouseEvent(QEvent::MouseButtonRelease, window->mapFromGlobal(place), place,
                              press.button(), {}, press.modifiers()));
}

}  // namespace

// Members are initialised in the order of their declaration, whatever the order here, and a later
// child lies over an earlier one. Reordering them in the class changes what covers what.
MyCustomButton::MyCustomButton(QWidget* parent)
    : QWidget(parent),
      NormalImageView(addImageView()),
      coverImageView(addImageView()),
      HighLightedImageView(addImageView()),
      DisableImageView(addImageView()),
      titleText(centredLabel(kTitleFontSize, this)) {
  // The cover stretches over the whole button, while the other pictures keep their size in the
  // middle.
  coverImageView->setScaledContents(true);
  setCoverImage(kit::image("mainCover"));
}

QLabel* MyCustomButton::addImageView() {
  auto* view = new QLabel(this);
  view->setAlignment(Qt::AlignCenter);
  view->setAttribute(Qt::WA_TransparentForMouseEvents);
  view->hide();
  return view;
}

void MyCustomButton::addTaget(QObject* target, Action selector) {
  aController = target;
  aSelector = std::move(selector);
}

void MyCustomButton::setTextTitle(const QString& title) {
  // An empty title clears the text; a null one leaves it.
  if (!title.isNull()) titleText->setText(title);
}

void MyCustomButton::setTitleTextAlignmentLeft() {
  // placeSubviews keeps the x of the title, so the indent survives a resize.
  titleText->move(kLeftTitleX, titleText->y());
  titleText->setAlignment(Qt::AlignLeft | Qt::AlignVCenter);
}

void MyCustomButton::setNormalImage(const QPixmap& image) {
  NormalImageView->setPixmap(image);
  NormalImageView->show();
}

void MyCustomButton::setDisableImage(const QPixmap& image) {
  DisableImageView->setPixmap(image);
  DisableImageView->show();
}

void MyCustomButton::setSelected() {
  if (!disable) highlight();
}

void MyCustomButton::highlight() {
  // Does not look at disable, because a disabled button that can be clicked is highlighted too. A
  // release hides the picture but leaves the title white until removeHighLightedImage.
  HighLightedImageView->show();
  titleText->setTextColor(Qt::white);
}

void MyCustomButton::removeHighLightedImage() {
  HighLightedImageView->hide();
  titleText->setTextColor(Qt::black);
}

// Swaps the pictures only. Whether a press counts depends on disable and disableAndCanClick.
void MyCustomButton::updateEnable(int enable) {
  NormalImageView->setVisible(enable != 0);
  DisableImageView->setVisible(enable == 0);
}

void MyCustomButton::notifNum(int number) {
  const bool shown = number >= 1;
  // 5 shows "5" and 100 shows "...". A number below 1 hides an existing badge and never creates
  // one.
  if (shown && !notificationView) addBadge();
  if (!notificationView) return;
  notificationNumView->setText(number > kLargestBadgeNumber ? "..."
                                                            : QString::number(qMax(0, number)));
  notificationNumView->setVisible(shown);
  notificationView->setVisible(shown);
}

void MyCustomButton::addBadge() {
  notificationView = addImageView();
  notificationView->setPixmap(kit::image("key_red"));
  notificationNumView = centredLabel(kBadgeFontSize, notificationView);
  notificationNumView->setTextColor(Qt::white);
  // The label is wider than the badge and starts at (17 - 27) / 2 = -5, which keeps the number
  // centred.
  notificationNumView->setGeometry((kBadgeSize - kBadgeNumberWidth) / 2, 0, kBadgeNumberWidth,
                                   kBadgeSize);
  // The button may already have its final size, and then no resize would come to place the badge.
  placeSubviews();
}

QSize MyCustomButton::sizeHint() const {
  return NormalImageView->sizeHint().expandedTo(titleText->sizeHint());
}

void MyCustomButton::resizeEvent(QResizeEvent*) { placeSubviews(); }

void MyCustomButton::placeSubviews() {
  for (QLabel* view : {NormalImageView, coverImageView, HighLightedImageView, DisableImageView}) {
    view->setGeometry(rect());
  }
  // At 100 by 30 the title gets y = 5 and a width of 110, and the badge below gets x = 83.
  titleText->setGeometry(titleText->x(), (height() - kTitleHeight) / 2, width() + kTitleOverhang,
                         kTitleHeight);
  if (!notificationView) return;
  notificationView->setGeometry(width() - kBadgeSize, 0, kBadgeSize, kBadgeSize);
}

// By value: the action may replace itself.
void MyCustomButton::perform(Action action) {
  if (aController && action) action(this);
}

void MyCustomButton::showCover(bool show) {
  if (disable) return;
  isCover = show;
  coverImageView->setVisible(show);
}

void MyCustomButton::enterEvent(QEnterEvent*) {
  // Runs for a disabled button too, while showCover then does nothing.
  perform(enterAction);
  showCover(true);
}

void MyCustomButton::leaveEvent(QEvent*) { showCover(false); }

void MyCustomButton::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return QWidget::mousePressEvent(event);
  // Returning without ignoring the event leaves it accepted, so the parent does not get a press
  // that the button refuses.
  if ((disable && !disableAndCanClick) || !rect().contains(event->position().toPoint())) return;
  highlight();
  // The action may delete the button; nothing of it may be touched afterwards without this check.
  const QPointer alive(this);
  // A press sent by code may come with no button held. Comparing before and after keeps that from
  // passing for a release during the action.
  const bool isHeld = QGuiApplication::mouseButtons() & Qt::LeftButton;
  perform(aSelector);
  // A menu or a dialog that the action shows takes the release. With a menu, Qt may never tell that
  // the pointer has left.
  const bool hasMenu = QApplication::activePopupWidget();
  const bool isLetGo = isHeld && !(QGuiApplication::mouseButtons() & Qt::LeftButton);
  if (alive && (isLetGo || hasMenu)) HighLightedImageView->hide();
  if (alive && hasMenu) showCover(false);
  // Only a press from the window system leaves Qt waiting for a release, and only a button that is
  // no longer visible will miss it.
  if (alive && event->spontaneous() && !isVisible()) endPress(*this, *event);
}

void MyCustomButton::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return QWidget::mouseReleaseEvent(event);
  // Without a normal picture the highlight stays on after the release.
  if (!disable && !NormalImageView->pixmap().isNull()) HighLightedImageView->hide();
}
