/*
 * Tests that drive the episode pager and the turning tab bar through clicks, with Owner as the
 * delegate of both. Owner records each reported number in `chosen`, so a test can check the order
 * of the reports and also that a click reported nothing.
 */
#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/tabs/nav_view.h"
#include "app/ComponentCenter/tabs/tab_views.h"
#include "tests/qt_main/test_window.h"

namespace {

struct Owner : QObject, NavViewControllerDelegate, NUVSpinTabViewDelegate {
  int navBeginNumber() override { return 1; }
  int numberOfTabPage() override { return 60; }
  int numuerOfTotalPage() override { return 400; }
  void navSelected(int tab) override { chosen.append(tab); }
  void tabViewDidClickButtonAtIndex(NUVSpinTabView*, int index, CMSChannelButton*) override {
    chosen.append(index);
  }

  QList<int> chosen;
};

// With 60 to a tab, 400 make seven tabs, the last 361-400. Tab 5 lies in the group of 4 to 6,
// hence 181-240 on the first button. The second rightClick finds no eighth tab and adds nothing to
// `chosen`.
TEST(EpisodePager, ShowsTheGroupOfTheSelectedTabAndStopsAtTheLast) {
  Owner owner;
  NavViewController pager;
  pager.delegate = &owner;
  pager.reloadData();
  pager.checkTabNum(5);
  EXPECT_EQ(pager.pageBtnArray()[0]->text(), "181-240");
  pager.pageBtnArray()[2]->click();
  pager.rightClick();
  pager.rightClick();
  EXPECT_EQ(pager.pageBtnArray()[0]->text(), "361-400");
  EXPECT_TRUE(pager.pageBtnArray()[1]->isHidden());
  EXPECT_EQ(owner.chosen, (QList{5, 6, 7}));
}

TEST(SpinTabView, TurnsAClickedTitleToTheMiddleAcrossItsEnd) {
  support::TestWindow window;
  Owner owner;
  auto* bar = window.add<NUVSpinTabView>({0, 0, 300, 40});
  bar->delegate = &owner;
  bar->setButtonWithTitleArray({"one", "two", "three", "four", "five"});
  const QWidget* last = bar->buttons().last();
  window.click(last->geometry().center());
  ASSERT_TRUE(support::runUntil([&] { return !bar->carouselView->isScrolling(); }));
  EXPECT_NEAR(last->geometry().center().x(), 150, 2);
  // The bar is 300 wide, so x = 150 hits the title that has just turned to the middle. Both clicks
  // together leave a single 4.
  window.click({150, 20});
  EXPECT_EQ(owner.chosen, QList{4});
}

}  // namespace
