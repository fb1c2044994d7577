/*
 * Splits a list of episodes into tabs and shows them in groups of three, on buttons that are
 * relabelled from group to group. reloadData counts the tabs and builds the buttons anew; after
 * that the page buttons and the arrows all go through checkTabNum, which moves the selection and
 * then tells the delegate. The number of tabs is worked out only in reloadData, so it has to be
 * called when the delegate's numbers change.
 */
#include "app/ComponentCenter/tabs/nav_view.h"

#include <utility>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/kit/images.h"

namespace {

constexpr int kArrowRoom = 40;
constexpr int kArrowSize = 24;
constexpr int kTabHeight = 13;
constexpr int kTabBottom = 9;
constexpr int kTabFontSize = 11;
constexpr int kTabPitch = NavViewController::tabWidth + NavViewController::tabSpace;

MVImageButton* makeArrow(const char* image, const char* name, QWidget* parent) {
  auto* arrow = new MVImageButton(parent);
  arrow->setAccessibleName(name);
  arrow->setNormalImage(kit::image(image));
  arrow->setNormalHighImage(kit::image(image));
  arrow->resize(kArrowSize, kArrowSize);
  return arrow;
}

}  // namespace

NavViewController::NavViewController(QWidget* parent)
    : QWidget(parent),
      leftButton(makeArrow("download_list_left", "上一页", this)),
      rightButton(makeArrow("download_list_right", "下一页", this)) {
  connect(leftButton, &QAbstractButton::clicked, this, &NavViewController::leftClick);
  connect(rightButton, &QAbstractButton::clicked, this, &NavViewController::rightClick);
  resize(NavViewController::sizeHint());
}

QSize NavViewController::sizeHint() const {
  return {2 * kArrowRoom + tabCountShowByWidth * kTabPitch, kTabHeight + 2 * kTabBottom};
}

bool NavViewController::hasEpisodes() const {
  return delegate && delegate->navBeginNumber() > 0 && delegate->numberOfTabPage() > 0 &&
         delegate->numuerOfTotalPage() > 0;
}

void NavViewController::reloadData() {
  // The check also keeps the division below from a zero. When it fails, the tabs shown before stay
  // as they are.
  if (!hasEpisodes()) return;
  // Rounds up: 121 episodes at 60 a tab give 3 tabs, 120 give 2.
  mTabCountNumber = (delegate->numuerOfTotalPage() - 1) / delegate->numberOfTabPage() + 1;
  initData();
  initBar();
}

void NavViewController::initData() {
  mSelectedTabNumber = 1;
  for (FlatButton* button : std::exchange(mPageBtnArray, {})) {
    // Deletion waits for the event loop, as a reload may come out of a button's own click; until
    // then the button must not be seen.
    button->hide();
    button->deleteLater();
  }
}

void NavViewController::initBar() {
  while (mPageBtnArray.size() < std::min(mTabCountNumber, tabCountShowByWidth)) {
    auto* button = new FlatButton(this);
    button->setFont(mv_systemFontOfSize(kTabFontSize));
    connect(button, &QAbstractButton::clicked, this, [this, button] { pageClick(button); });
    mPageBtnArray.append(button);
  }
  placeButtons();
  setSelectedTab();
}

void NavViewController::placeButtons() {
  const int top = height() - kTabBottom - kTabHeight;
  for (int i = 0; i < mPageBtnArray.size(); ++i) {
    mPageBtnArray[i]->setGeometry(kArrowRoom + i * kTabPitch, top, tabWidth, kTabHeight);
  }
  const int arrowInset = (kArrowRoom - kArrowSize) / 2;
  const int arrowTop = top + (kTabHeight - kArrowSize) / 2;
  leftButton->move(arrowInset, arrowTop);
  rightButton->move(width() - arrowInset - kArrowSize, arrowTop);
}

void NavViewController::checkTabNum(int tab) {
  if (!hasEpisodes() || tab < 1 || tab > mTabCountNumber) return;
  mSelectedTabNumber = tab;
  setSelectedTab();
  // Comes last, so the delegate finds the new selection in place and may call reloadData from
  // here.
  delegate->navSelected(tab);
}

void NavViewController::pageClick(FlatButton* sender) {
  checkTabNum(firstShownTab() + static_cast<int>(mPageBtnArray.indexOf(sender)));
}

void NavViewController::setSelectedTab() {
  int tab = firstShownTab();
  for (FlatButton* button : std::as_const(mPageBtnArray)) {
    // Of five tabs the second group has only 4 and 5; the third button gets an empty title and is
    // hidden.
    const QString title = tab <= mTabCountNumber ? titleOf(tab) : "";
    button->setTitle(title, tab == mSelectedTabNumber ? QColor(Qt::white) : QColor(Qt::gray));
    button->setToolTip(title);
    button->setVisible(!title.isEmpty());
    ++tab;
  }
  enableLeftOrRightBtn();
}

void NavViewController::enableLeftOrRightBtn() {
  leftButton->setEnabled(mSelectedTabNumber != 1);
  rightButton->setEnabled(mSelectedTabNumber == 1 || mSelectedTabNumber != mTabCountNumber);
}

int NavViewController::firstShownTab() const {
  // Integer division finds the group: tabs 1 to 3 give 1, tabs 4 to 6 give 4.
  return (mSelectedTabNumber - 1) / tabCountShowByWidth * tabCountShowByWidth + 1;
}

QString NavViewController::titleOf(int tab) const {
  const qint64 before = delegate->navBeginNumber() - 1;
  const qint64 perTab = delegate->numberOfTabPage();
  // The last tab may be short: 130 episodes from number 1, at 60 a tab, make tab 3 "121-130".
  const qint64 last = std::min<qint64>(perTab * tab, delegate->numuerOfTotalPage());
  return QString("%1-%2").arg(before + perTab * (tab - 1) + 1).arg(before + last);
}
