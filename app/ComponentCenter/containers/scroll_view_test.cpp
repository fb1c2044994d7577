#include "app/ComponentCenter/containers/scroll_view.h"

#include <QLineEdit>
#include <QScrollBar>

#include "tests/qt_main/test_window.h"

using support::runUntil;

namespace {

struct Delegate : QObject, MVScrollViewDelegate {
  void scrollViewDidStartScroll(MVScrollView*) override { phases += "start "; }
  void scrollViewDidLiveScroll(MVScrollView*) override { phases += "live "; }
  void scrollViewDidEndScroll(MVScrollView*) override { phases += "end "; }
  void scrollViewDocumentPositionIsBeginning(MVScrollView*, bool beginning, bool end) override {
    position = {beginning, end};
  }
  std::string phases;
  std::optional<std::pair<bool, bool>> position;
};

class ScrollView : public testing::Test {
 protected:
  ScrollView() {
    mView->setDocumentView(new QWidget);
    mView->delegate = &mDelegate;
  }

  support::TestWindow mWindow;
  MVScrollView* mView = mWindow.add<MVScrollView>({0, 0, 100, 100});
  MVScroller* mScroller = mView->outerScroller();
  Delegate mDelegate;
};

}  // namespace

TEST_F(ScrollView, IsPassedByWhenTabLeadsFromFieldToField) {
  auto* first = mWindow.add<QLineEdit>({0, 100, 100, 30});
  mWindow.add<MVScrollView>({0, 130, 100, 30});
  auto* next = mWindow.add<QLineEdit>({0, 160, 100, 30});
  first->setFocus();
  QTest::keyClick(first, Qt::Key_Tab);
  EXPECT_TRUE(next->hasFocus());
}

TEST_F(ScrollView, TurnsPagesUpToTheEnds) {
  mView->widget()->resize(250, 100);
  const struct {
    std::function<void(MVScrollView*)> turn;
    int x;
  } steps[] = {
      {&MVScrollView::scrollToNextPage, 100},
      {&MVScrollView::scrollToNextPage, 150},
      {&MVScrollView::scrollToPreviousPage, 50},
      {&MVScrollView::scrollToPreviousPage, 0},
  };
  for (const auto& step : steps) {
    mDelegate.position.reset();
    step.turn(mView);
    ASSERT_TRUE(runUntil([&] { return mDelegate.position.has_value(); }));
    EXPECT_EQ(mView->documentVisibleRect().x(), step.x);
    EXPECT_EQ(mDelegate.position, std::pair(step.x == 0, step.x == 150));
  }
}

TEST_F(ScrollView, QuickTurnsAddUpToWholePages) {
  mView->widget()->resize(1000, 100);
  mView->scrollToNextPage();
  ASSERT_TRUE(runUntil([&] { return mView->documentVisibleRect().x() > 0; }));
  for (int turn = 0; turn < 3; ++turn) mView->scrollToNextPage();
  mView->scrollToPreviousPage();
  mDelegate.position.reset();
  ASSERT_TRUE(runUntil([&] { return mDelegate.position.has_value(); }));
  EXPECT_EQ(mView->documentVisibleRect().x(), 300);
}

TEST_F(ScrollView, AFittingDocumentIsAtBothEndsAndHasNoScroller) {
  mView->widget()->resize(50, 0);
  mView->resize(120, 100);
  EXPECT_EQ(mDelegate.position, std::pair(true, true));
  EXPECT_TRUE(mScroller->isHidden());
}

TEST_F(ScrollView, GoesBackToTheStartWhenResizedIfAsked) {
  mView->widget()->resize(500, 100);
  mView->horizontalScrollBar()->setValue(200);
  mView->scrollToStartWhenResizing = true;
  mView->resize(120, 100);
  EXPECT_TRUE(runUntil([&] { return mView->isBeginOfDocument(); }));
}

TEST_F(ScrollView, ReportsABurstAndShowsItsScrollerForAWhile) {
  mView->widget()->resize(100, 500);
  for (const int y : {50, 100, 200}) mView->verticalScrollBar()->setValue(y);
  EXPECT_TRUE(mScroller->isVisible());
  EXPECT_EQ(mScroller->rectForPart(MVScroller::Part::Knob), QRectF(0, 40, 10, 20));
  ASSERT_TRUE(runUntil([&] { return mScroller->isHidden(); }));
  EXPECT_EQ(mDelegate.phases, "start live live end ");
  EXPECT_EQ(mScroller->flag(), 0u);

  mView->setShowVerticalScroller(false);
  mView->verticalScrollBar()->setValue(0);
  EXPECT_TRUE(mScroller->isHidden());
}

TEST_F(ScrollView, FollowsTheDraggedKnobToTheEndOfALongDocument) {
  mView->widget()->resize(100, 10'100);
  mWindow.press({95, 5});
  mWindow.moveTo({95, 45});
  EXPECT_EQ(mView->documentVisibleRect().y(), 5000);
  mWindow.moveTo({95, 250});
  mWindow.release({95, 250});
  EXPECT_EQ(mView->documentVisibleRect().y(), 10'000);
}

TEST_F(ScrollView, AnOuterScrollerFollowsItsHostAndDiesWithEither) {
  auto* host = mWindow.add<QWidget>({0, 100, 200, 100});
  mView->setOuterScrollerWithPosition(MVScrollView::ScrollerPosition::Right, host);
  host->resize(300, 150);
  mView->resize(50, 50);
  EXPECT_EQ(mScroller->geometry(), QRect(290, 0, 10, 150));
  delete host;
  mView->widget()->resize(100, 500);

  mView->setOuterScrollerWithPosition(MVScrollView::ScrollerPosition::Right, &mWindow);
  const QPointer<MVScroller> scroller = mView->outerScroller();
  delete mView;
  EXPECT_FALSE(scroller);
}

TEST_F(ScrollView, ANoScrollViewLeavesTheWheelToTheOuterOne) {
  mView->widget()->resize(100, 500);
  auto* inner = mWindow.add<MVNoScrollView>({0, 0, 80, 80}, mView->widget());
  inner->setDocumentView(new QWidget);
  inner->widget()->resize(80, 500);
  mWindow.wheel({20, 20});
  EXPECT_EQ(inner->documentVisibleRect().y(), 0);
  EXPECT_GT(mView->documentVisibleRect().y(), 0);
}
