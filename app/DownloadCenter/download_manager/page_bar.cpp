/*
 * Shows a movable group of page tabs with two arrows and tells the delegate which page was chosen.
 * Tabs and arrows both end in choose(), which checks the page, redraws the bar and then calls the
 * delegate. The tab buttons are made once; moving to another group just gives them new labels and
 * hides those past the last page. The selected page alone decides which group is shown.
 */
#include "app/DownloadCenter/download_manager/page_bar.h"

#include <QPainter>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/DownloadCenter/records/cards_info.h"
#include "app/kit/images.h"

namespace {

constexpr int kPageSize = MPCardsInfo::kPageSize;
constexpr int kTabsPerGroup = 6;
constexpr QRect kFirstTab(14, 5, 60, 22);
constexpr int kTabStep = 75;
constexpr int kTabTextSize = 12;
constexpr QSize kArrowSize(27, 22);
constexpr int kArrowTop = 5;
constexpr int kLeftArrowFromRight = 73;
constexpr int kRightArrowFromRight = 44;
constexpr QColor kOtherTabColor(0xac, 0xdb, 0xff);

}  // namespace

void DownloadNavView::initBar() {
  // Leaves the arrows null, so setSelectedTab() must not be called on a bar without episodes.
  if (totalEpisode == 0) return;
  for (int i = 0; i < qMin(countTabs, kTabsPerGroup); ++i) {
    auto* tab = new FlatButton(this);
    tab->setGeometry(kFirstTab.translated(kTabStep * i, 0));
    tab->setFont(mv_pingfangRegularFontWithSize(kTabTextSize));
    tab->setCornerRadius(kFirstTab.height() / 2);
    tab->setFocusPolicy(Qt::TabFocus);
    connect(tab, &FlatButton::clicked, this, [this, tab] { pageClick(tab); });
    tabs << tab;
  }
  leftButton = addArrow("download_list_left", kLeftArrowFromRight, &DownloadNavView::leftClick);
  rightButton = addArrow("download_list_right", kRightArrowFromRight, &DownloadNavView::rightClick);
  setSelectedTab();
}

MVImageButton* DownloadNavView::addArrow(const char* image, int fromRight,
                                         void (DownloadNavView::*action)()) {
  auto* arrow = new MVImageButton(this);
  // Measured from the right edge once, so the width must be final. The left arrow spans 73 to 46
  // from that edge and the right one 44 to 17.
  arrow->setGeometry({{width() - fromRight, kArrowTop}, kArrowSize});
  arrow->setFocusPolicy(Qt::TabFocus);
  arrow->setNormalImage(kit::image(image));
  arrow->setNormalHighImage(kit::image(image));
  connect(arrow, &MVImageButton::clicked, this, action);
  return arrow;
}

// The integer division finds the start of the group. Page 12 gives 11 / 6 * 6 = 6, so the tabs are
// 7 to 12; page 13 gives 12, so the first tab is 13.
int DownloadNavView::pageOfTab(qsizetype tab) const {
  return (selectedTabNumber - 1) / kTabsPerGroup * kTabsPerGroup + static_cast<int>(tab) + 1;
}

// Page 13 of 490 episodes that begin at 1: the first is 1 + 12 * 40 = 481, and the last is cut
// from 520 to 490.
QString DownloadNavView::labelOf(int page) const {
  const int first = beginEpisode + (page - 1) * kPageSize;
  const int last = beginEpisode + qMin(page * kPageSize, totalEpisode) - 1;
  return QString("%1-%2").arg(first).arg(last);
}

void DownloadNavView::setSelectedTab() {
  const QColor accent = MVColorManager::sharedManager()->channelSelectedTitleColor();
  for (qsizetype i = 0; i < tabs.size(); ++i) {
    const int page = pageOfTab(i);
    const bool isSelected = page == selectedTabNumber;
    tabs[i]->setTitle(page > countTabs ? "" : labelOf(page),
                      isSelected ? Qt::white : kOtherTabColor);
    tabs[i]->setBackgroundColor(isSelected ? accent : QColor());
    tabs[i]->setHidden(page > countTabs);
  }
  enableLeftOrRightBtn();
}

void DownloadNavView::enableLeftOrRightBtn() {
  leftButton->setEnabled(selectedTabNumber != 1);
  // On page 1 the right arrow stays enabled even if there is no second page; choose() ignores that
  // click.
  rightButton->setEnabled(selectedTabNumber == 1 || selectedTabNumber != countTabs);
}

void DownloadNavView::pageClick(FlatButton* tab) { choose(pageOfTab(tabs.indexOf(tab))); }

// Choosing the selected page again still reaches the delegate.
void DownloadNavView::choose(int page) {
  if (page < 1 || page > countTabs) return;
  selectedTabNumber = page;
  setSelectedTab();
  if (delegate) delegate->DownloadNavSelected(page);
}

void DownloadNavView::paintEvent(QPaintEvent*) {
  QPainter(this).fillRect(rect(), MVColorManager::sharedManager()->searchBackgroundColor());
}
