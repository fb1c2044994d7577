/*
 * Builds bars of text buttons, of which one is selected, with a line that marks it. The common
 * base makes the buttons, clears the old selection and moves the underline; MVTabView lays them
 * out by title or in equal shares and reports clicks and hovers, while NUVSpinTabView puts a
 * wrapping carousel in place of the row from three titles on. A click, or selectAtIndex when asked
 * to, leads to buttonClicked, which selects first and tells the delegate last. Fonts and colours
 * are copied when the buttons are made, so they have to be set before the titles.
 */
#include "app/ComponentCenter/tabs/tab_views.h"

#include <utility>

#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/theme.h"

namespace {

constexpr int kFirstTag = 1000;
constexpr int kTitleFontSize = 14;
constexpr int kButtonPadding = 30;
constexpr int kButtonHeight = 30;
constexpr int kBarHeight = 50;
constexpr QSize kUnderlineSize(20, 2);
constexpr int kUnderlineLift = 2;
constexpr int kSlideMs = 250;

constexpr int kCarouselTitles = 3;
constexpr qreal kCarouselSpacing = 0.8;

// Undoes the tag of makeButton: 1002 gives 2. Holds for up to 1000 buttons.
int indexOf(const CMSChannelButton* button) { return button->tag % kFirstTag; }

}  // namespace

TabBarView::TabBarView(QWidget* parent)
    : MVView(parent), buttonTitleFont(mv_systemFontOfSize(kTitleFontSize)) {
  mSlide.setPropertyName("pos");
  mSlide.setDuration(kSlideMs);
  mSlide.setEasingCurve(QEasingCurve::InOutQuad);
}

MVView* TabBarView::underLineView() {
  if (mUnderLineView) return mUnderLineView;
  mUnderLineView = new MVView(this);
  mUnderLineView->resize(kUnderlineSize);
  mUnderLineView->setBackgroundColor(buttonTitleSelectedColor);
  mUnderLineView->setAttribute(Qt::WA_TransparentForMouseEvents);
  mUnderLineView->setVisible(hasUnderline);
  mSlide.setTargetObject(mUnderLineView);
  return mUnderLineView;
}

void TabBarView::setChangeCursorWhenHover(bool change) {
  change ? setCursor(Qt::PointingHandCursor) : unsetCursor();
}

void TabBarView::replaceButtons(const QStringList& titles) {
  for (CMSChannelButton* button : std::exchange(mButtons, {})) {
    button->hide();
    button->deleteLater();  // Its click may have led here.
  }
  // With no titles nothing is selected below, and these would go on pointing at deleted buttons.
  mSelectedButton = mUnderlinedButton = nullptr;
  for (int index = 0; index < titles.size(); ++index)
    mButtons.append(makeButton(titles[index], index));
  if (!mButtons.isEmpty()) select(mButtons.first());
}

CMSChannelButton* TabBarView::makeButton(const QString& title, int index) {
  auto* button = new CMSChannelButton(this);
  button->setTitle(title);
  setPlainToolTip(button, title);
  button->tag = kFirstTag + index;
  // Must come before the size, since sizeHint measures in the widget's own font.
  button->setFont(buttonTitleFont);
  button->cornerRadius = buttonCornerRadius;
  button->setFocusPolicy(Qt::TabFocus);
  button->resize(button->sizeHint().width() + kButtonPadding, kButtonHeight);
  button->normalTextColor = buttonTitleNormalColor;
  button->selectedTextColor = buttonTitleSelectedColor;
  button->normalBackgroundColor = buttonBackgroundColor;
  button->selectedBackgroundColor = buttonSelectedBackgroundColor;
  button->normalFont = normalFont;
  button->selectedFont = selectedFont;
  connect(button, &QAbstractButton::clicked, this, [this, button] { buttonClicked(button); });
  button->show();
  return button;
}

void TabBarView::select(CMSChannelButton* button) {
  // The old one goes off first, so that selecting the same button again leaves it on.
  if (mSelectedButton) mSelectedButton->setSelected(false);
  mSelectedButton = button;
  button->setSelected(true);
}

int TabBarView::placeInRow(qreal spacing) {
  qreal left = 0;
  for (CMSChannelButton* button : std::as_const(mButtons)) {
    button->move(qRound(left), height() - kButtonHeight);
    // Adds the gap after the last button too: widths of 60 and 70 with a spacing of 10 return 150.
    left += button->width() + spacing;
  }
  return qRound(left);
}

void TabBarView::updateUnderLineViewPosition(CMSChannelButton* button, bool animated) {
  if (!hasUnderline || !button) return;
  // Kept apart from the selection, so a new layout can put the line back under the same button.
  mUnderlinedButton = button;
  const QPoint place(button->x() + (button->width() - kUnderlineSize.width()) / 2,
                     height() - kUnderlineLift - kUnderlineSize.height());
  // Also makes the line and gives the slide its target on the first call, so it has to come before
  // mSlide starts.
  underLineView()->raise();
  mSlide.stop();
  if (!animated) return mUnderLineView->move(place);
  mSlide.setStartValue(mUnderLineView->pos());
  mSlide.setEndValue(place);
  mSlide.start();
}

void TabBarView::updateButtonWithTitleArray(const QStringList& titles) {
  for (CMSChannelButton* button : std::as_const(mButtons)) {
    // A title missing at the end reads as empty and hides its button; the others keep their size
    // and selection.
    const QString title = titles.value(indexOf(button));
    button->setVisible(!title.isEmpty());
    if (title.isEmpty()) continue;
    button->setTitle(title);
    setPlainToolTip(button, title);
  }
}

void TabBarView::selectAtIndex(int index, bool shouldPerformDelegate) {
  CMSChannelButton* button = mButtons.value(index);
  if (!button) return;
  shouldPerformDelegate ? buttonClicked(button) : select(button);
}

qreal MVTabView::setButtonWithTitleArray(const QStringList& titles, unsigned buttonType) {
  replaceButtons(buttonType == 0 ? titles : QStringList());
  for (CMSChannelButton* button : buttons()) {
    button->enableHoverAction = actionType != kClick;
    button->hoverAction = [this](CMSChannelButton* sender) { buttonHover(sender); };
  }
  mRowWidth = distribution == kByTitle ? placeInRow(buttonSpacing) : 0;
  // Needs mRowWidth, which sizeHint returns. The new height moves the row's bottom, so
  // placeButtons sets the buttons once more.
  if (distribution == kByTitle) resize(sizeHint());
  updateGeometry();
  placeButtons();
  underLineView()->setVisible(hasUnderline && selectedButton());
  updateUnderLineViewPosition(selectedButton(), false);
  return mRowWidth;
}

QSize MVTabView::sizeHint() const { return {mRowWidth, kBarHeight}; }

void MVTabView::placeButtons() {
  if (distribution == kByTitle) {
    placeInRow(buttonSpacing);
  } else {
    const auto edge = [this](int index) {
      // Neighbours share an edge, so rounding leaves no gap: a width of 100 for three gives 33, 33
      // and 34.
      return static_cast<int>(width() * index / buttons().size());
    };
    for (CMSChannelButton* button : buttons()) {
      const int index = indexOf(button);
      button->setGeometry(edge(index), 0, edge(index + 1) - edge(index), height());
    }
  }
  updateUnderLineViewPosition(underlinedButton(), false);
}

void MVTabView::buttonClicked(CMSChannelButton* button) {
  select(button);
  updateUnderLineViewPosition(button, true);
  if (delegate) delegate->tabViewDidClickButtonAtIndex(this, indexOf(button), button);
}

void MVTabView::buttonHover(CMSChannelButton* button) {
  select(button);
  updateUnderLineViewPosition(button, true);
  if (delegate) delegate->tabViewDidHoverAtIndex(this, indexOf(button), button);
}

qreal NUVSpinTabView::setButtonWithTitleArray(const QStringList& titles) {
  buttonTitles = titles;
  selectedIndex = 0;
  if (CarouselView* old = std::exchange(carouselView, nullptr)) {
    // The old carousel lives until the event loop runs, and must not ask for buttons that are
    // going away.
    old->dataSource = nullptr;
    old->hide();
    old->deleteLater();
  }
  replaceButtons(titles);
  qreal total = 0;
  for (const CMSChannelButton* button : buttons()) {
    // Starts from the width it had, so the items don't narrow for shorter titles.
    buttonWidth = std::max<qreal>(buttonWidth, button->width());
    total += button->width();
  }
  numberOfShowingTitle = std::min(kCarouselTitles, static_cast<int>(titles.size()));
  if (titles.size() >= kCarouselTitles) addCarousel();
  placeButtons();
  underLineView()->setVisible(hasUnderline && titles.size() > 1);
  // Widths of 60, 70 and 80 at first give 3 * 80 = 240 in the carousel, where each item is as wide
  // as the widest.
  return carouselView ? buttonWidth * numberOfShowingTitle : total;
}

void NUVSpinTabView::addCarousel() {
  for (CMSChannelButton* button : buttons()) button->hide();
  carouselView = new CarouselView(this);
  carouselView->dataSource = this;
  carouselView->delegate = this;
  // The viewer can't drag it, but a click on a title at the side still turns it.
  carouselView->scrollEnabled = false;
  carouselView->setGeometry(rect());
  carouselView->reloadData();
  carouselView->show();
}

void NUVSpinTabView::placeButtons() {
  if (!carouselView) {
    placeInRow(0);
    return updateUnderLineViewPosition(selectedButton(), false);
  }
  carouselView->setGeometry(rect());
  // The line stays in the middle, and the titles turn beneath it.
  underLineView()->move((width() - kUnderlineSize.width()) / 2, height() - kUnderlineSize.height());
  underLineView()->raise();
}

void NUVSpinTabView::selectAtIndex(int index, bool shouldPerformDelegate) {
  // The button is checked first because a wrapping carousel would take any index.
  if (carouselView && buttons().value(index)) {
    selectedIndex = index;
    carouselView->scrollToItemAtIndex(index, isVisible());
  }
  TabBarView::selectAtIndex(index, shouldPerformDelegate);
}

void NUVSpinTabView::buttonClicked(CMSChannelButton* button) {
  // A repeated click ends here, unlike in MVTabView, which reports it again.
  if (button == selectedButton()) return;
  select(button);
  if (!carouselView) updateUnderLineViewPosition(button, false);
  if (delegate) delegate->tabViewDidClickButtonAtIndex(this, indexOf(button), button);
}

QSizeF NUVSpinTabView::sizeOfItemsInCarousel(CarouselView*) { return {buttonWidth, kButtonHeight}; }

qreal NUVSpinTabView::carouselValueForOption(CarouselView*, CarouselOption option,
                                             qreal byDefault) {
  switch (option) {
    case CarouselOption::Wrap:
      return 1;
    case CarouselOption::VisibleItems:
      return kCarouselTitles;
    case CarouselOption::Spacing:
      return kCarouselSpacing;
  }
  return byDefault;
}

void NUVSpinTabView::carouselDidSelectItemAtIndex(CarouselView*, int index) {
  if (index != selectedIndex) selectAtIndex(index, true);
}
