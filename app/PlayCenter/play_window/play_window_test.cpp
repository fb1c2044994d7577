/*
 * Sends mouse, wheel and key input to a real player window and compares the calls that reach its
 * delegate with the expected ones. The fixture sets up a film of 600 seconds at second 100 with
 * volume 90, and the expected numbers follow from these. A listener notes each call as text, and
 * callsAfterWaitingFor() returns and clears the notes. Other tests follow the keyboard focus, the
 * popovers, the window's size and place across closing and opening, and its level above other
 * windows.
 */
#include <QAccessible>
#include <QApplication>
#include <QDialog>
#include <QScreen>
#include <QTest>
#include <QWheelEvent>

#include <gtest/gtest.h>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/window_controller.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/media_list/media_list.h"
#include "app/PlayCenter/play_window/window_controller.h"
#include "app/PlayCenter/play_window/window_sizes.h"

namespace {

// Only notes what it is told and never answers with a new state, so the film stays playing at
// second 100 from one input to the next. The bar reports a fraction, which is turned into seconds
// of the 600: 0.5 would read "bar 300".
class Listener : public QObject,
                 public RootLayerViewControllerDelegate,
                 public MVProgressViewDelegate {
 public:
  void rlStopPlay() override { calls << "stop"; }
  void rlResumePlay() override { calls << "resume"; }
  void rlPausePlay() override { calls << "pause"; }
  void rlSeek(int seconds) override { calls << QString("seek %1").arg(seconds); }
  void rlVolumeChange(int volume) override { calls << QString("volume %1").arg(volume); }
  void rlFullScreen() override { calls << "full screen"; }
  QVariantMap rlReportVideoParam() override { return {}; }
  QString rlShareVideoParam() override { return {}; }
  void rlUpdateViewSize() override {}
  void rlCoveredHeightChanged(int) override {}
  void rlProjCurrentVideo(const QVariantMap&) override {}
  void rlDidSelectedSubtitlePath(const QString&) override {}
  QString currentVid() override { return {}; }
  void progressSeekToDouble(double fraction) override {
    calls << QString("bar %1").arg(fraction * 600);
  }

  QStringList calls;
};

class PlayWindow : public testing::Test {
 protected:
  PlayWindow() {
    THDataManager::sharedManager()->importWithObject(90, settings_keys::kPlayerVolume);
    root->delegate = &listener;
    bar->progressView->delegate = &listener;
    bar->updateDuration(600);
    bar->updateTime(100);
    bar->updateState(PlayState::Playing);
    root->updateDuration(600);
    root->updateTime(100);
    controller.window()->setGeometry(0, 0, 800, 300);
    controller.resetWndSize();
    controller.startPlay({1920, 1080});
    // A constructor can't use the ASSERT macros, which return from the function.
    EXPECT_TRUE(QTest::qWaitForWindowExposed(controller.window()));
  }

  // Input goes to the native window and not to a widget, so Qt itself decides which widget lies
  // under the point or holds the focus.
  QWindow* window() const { return controller.window()->windowHandle(); }

  void click(const QPoint& point) { QTest::mouseClick(window(), Qt::LeftButton, {}, point); }

  void drag(const QPoint& from, const QPoint& to) {
    QTest::mousePress(window(), Qt::LeftButton, {}, from);
    QTest::mouseMove(window(), to);
    QTest::mouseRelease(window(), Qt::LeftButton, {}, to);
  }

  // In eighths of a point.
  void swipe(std::initializer_list<QPoint> steps) {
    for (const QPoint& step : steps) {
      // The event has no pixel distance, only the angle, in which 8 units make one point.
      QWheelEvent event({}, {}, {}, step, {}, {}, Qt::NoScrollPhase, false);
      QCoreApplication::sendEvent(root, &event);
    }
  }

  // Time enough for a wrong call, and any time for the right ones.
  std::string callsAfterWaitingFor(const QString& expected) {
    QTest::qWait(600);
    // Compares the length only. Wrong calls of at least that length end the wait too, and then
    // fail in the caller's comparison.
    EXPECT_TRUE(QTest::qWaitFor([&] { return listener.calls.join(", ").size() >= expected.size(); },
                                30'000));
    // Emptied here, so that the next input starts with no calls.
    return std::exchange(listener.calls, {}).join(", ").toStdString();
  }

  // Declared before the controller and thus destroyed after it, since the views hold a pointer to
  // it.
  Listener listener;
  PlayerWindowController controller;
  RootLayerViewController* const root = controller.playerRootLayerController();
  ControllerBarViewController* const bar = controller.playerControllerBarController();
};

TEST_F(PlayWindow, EachInputGivesItsCallsAndNoOthers) {
  const QPoint picture(100, 150);
  const auto press = [&](Qt::Key key) { QTest::keyClick(window(), key); };
  // The cases share one window and run in this order, so what one leaves open or hidden is there
  // for the next. That is why some show the controls first.
  const struct {
    const char* name;
    std::function<void()> input;
    const char* calls;
  } cases[] = {
      {"click", [&] { click(picture); }, "pause"},
      {"double click", [&] { QTest::mouseDClick(window(), Qt::LeftButton, {}, picture); },
       "full screen"},
      {"drag", [&] { drag(picture, picture + QPoint(40, 0)); }, ""},
      {"click while the next film loads",
       [&] {
         // Between these two calls no film is running, so a click has nothing to pause.
         root->showStartPlayView();
         click(picture);
         root->startPlay();
       },
       ""},
      {"double click on a button that is gone after the first",
       [&] {
         root->showControlViews();
         // The first click hides the bar, so the second one lands on what was behind it. It must
         // not count as a click on the picture.
         QObject::connect(bar->nextBtn, &QAbstractButton::clicked, bar, &QWidget::hide,
                          Qt::SingleShotConnection);
         const QPoint next = bar->nextBtn->mapTo(controller.window(), QPoint(10, 10));
         QTest::mouseDClick(window(), Qt::LeftButton, {}, next);
       },
       ""},
      {"click where another window had one just before",
       [&] {
         QWidget other;
         other.setGeometry(controller.window()->geometry());
         other.show();
         QTest::mouseClick(other.windowHandle(), Qt::LeftButton, {}, picture);
         constexpr int kMoreMs = 200;  // QTest puts 500 between any two clicks.
         // The same spot is clicked twice within a usual double-click time, but in two windows.
         // The second click must give neither a pause nor a full screen.
         QTest::mouseClick(window(), Qt::LeftButton, {}, picture, kMoreMs);
       },
       ""},
      {"click on the title",
       [&] {
         root->showControlViews();
         click({260, 20});
       },
       ""},
      {"click beside the list",
       [&] {
         // This click only closes the list, which is checked after the loop.
         root->showPlayeMediaList();
         click(picture);
       },
       ""},
      {"space", [&] { press(Qt::Key_Space); }, "pause"},
      {"up, down",
       [&] {
         press(Qt::Key_Up);
         press(Qt::Key_Down);
       },
       "volume 100, volume 70"},
      {"right twice",
       [&] {
         // Each press is worth 15 seconds, and the two are gathered into one seek: 100 + 15 + 15 =
         // 130.
         press(Qt::Key_Right);
         press(Qt::Key_Right);
       },
       "bar 130"},
      {"wheel",
       [&] {
         // A full 120 is one notch of an ordinary mouse wheel, which must change nothing. The
         // swipes below begin with a small step of 8 instead.
         swipe({{0, 120}, {0, 120}, {0, 120}});
       },
       ""},
      {"swipe sideways",
       [&] {
         // The first step settles the direction, so the 80 upwards at the end is ignored. The
         // whole swipe gives one seek, from 100 to 120.
         swipe({{-8, 0}, {-80, 0}, {-160, 80}});
       },
       "seek 120"},
      {"swipe down",
       [&] {
         // The same with the axes exchanged: the sideways 80 is ignored, and the volume falls
         // once, from 90 to 70.
         swipe({{0, -8}, {0, -80}, {80, -160}});
       },
       "volume 70"},
      {"sideways, then up",
       [&] {
         // The direction is already sideways, so the steps up must not reach the volume, and a
         // single point sideways is too little for a seek.
         swipe({{-8, 0}, {0, 80}, {0, 160}});
       },
       ""},
  };
  for (const auto& c : cases) {
    c.input();
    EXPECT_EQ(callsAfterWaitingFor(c.calls), c.calls) << c.name;
  }
  EXPECT_TRUE(controller.playerMediaListController()->isHidden());
}

TEST_F(PlayWindow, EscapeClosesAPopoverBeforeItLeavesFullScreen) {
  controller.window()->showFullScreen();
  ASSERT_TRUE(QTest::qWaitFor([&] { return controller.window()->isFullScreen(); }));
  bar->playSpeedBtnClick();
  ASSERT_TRUE(bar->holdsPointer());
  QTest::keyClick(window(), Qt::Key_Escape);
  EXPECT_FALSE(bar->holdsPointer());
  // The first Escape is used up by the popover and must not reach the window as well.
  EXPECT_EQ(callsAfterWaitingFor(""), "");
  QTest::keyClick(window(), Qt::Key_Escape);
  EXPECT_EQ(callsAfterWaitingFor("full screen"), "full screen");

  QTest::keyClick(window(), Qt::Key_Up);  // shows the volume for a moment
  // The volume shown by a key is no popover to be closed first, so one Escape is enough here.
  QTest::keyClick(window(), Qt::Key_Escape);
  EXPECT_EQ(callsAfterWaitingFor("volume 100, full screen"), "volume 100, full screen");
}

TEST_F(PlayWindow, TabLeadsToEachButtonAndReturnClicksIt) {
  QSet<QWidget*> clicked;
  int clicks = 0;
  const QSet<QWidget*> buttons{bar->playBtn, bar->volumeButton,
                               controller.playerTitleViewController()->moreMenuBtn};
  for (QWidget* button : buttons) {
    auto* const each = static_cast<QAbstractButton*>(button);
    // Takes the real actions off, so that Return neither stops the film nor opens a menu while the
    // focus goes round.
    each->disconnect(SIGNAL(clicked(bool)));
    QObject::connect(each, &QAbstractButton::clicked, bar, [&, each] {
      clicked << each;
      ++clicks;
    });
  }
  // Puts the pointer outside the window, where it can't keep the buttons shown by hovering.
  QCursor::setPos(controller.window()->frameGeometry().bottomRight() + QPoint(20, 20));
  // More presses than there are stops, so the focus goes round past the last one and back to the
  // first.
  constexpr int kMoreThanThereAre = 30;
  for (int press = 0; press < kMoreThanThereAre; ++press) {
    QTest::keyClick(window(), Qt::Key_Tab);
    const QAccessibleInterface* stop = QAccessible::queryAccessibleInterface(root->focusWidget());
    EXPECT_NE(stop->text(QAccessible::Name), "") << "at " << stop->rect().x();
    if (buttons.contains(root->focusWidget())) {
      QTest::keyClick(window(), Qt::Key_Return);
      // The last argument marks the event as a repeat, as from a key held down. It must not click
      // again, so the count stays at 1.
      QKeyEvent held(QEvent::KeyPress, Qt::Key_Return, {}, {}, true);
      QCoreApplication::sendEvent(window(), &held);
      EXPECT_EQ(std::exchange(clicks, 0), 1);
    }
    // Hides the buttons after every third Tab, from the first on. The next Tab must still find its
    // way although they were gone.
    if (press % 3 != 0) continue;
    QEvent leave(QEvent::Leave);  // hides the buttons
    QCoreApplication::sendEvent(root, &leave);
    EXPECT_FALSE(bar->playBtn->isVisible());
  }
  EXPECT_EQ(clicked, buttons);
}

TEST_F(PlayWindow, TabAndReturnChooseInAPopover) {
  bar->playSpeedButton->click();
  // The focus starts inside the popover that has just opened, so two steps and Return choose a
  // speed without the mouse.
  for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Tab, Qt::Key_Return})
    QTest::keyClick(window(), key);
  EXPECT_EQ(bar->playSpeedButton->text(), "1.5X");
}

TEST_F(PlayWindow, TabGoesOnInAPanelThatHasJustOpened) {
  root->showPlayeMediaList();
  QTest::keyClick(window(), Qt::Key_Tab);
  EXPECT_TRUE(root->playerMediaListController()->isAncestorOf(root->focusWidget()));
}

TEST_F(PlayWindow, ADragSeeksNoFurtherThanTheEndAndNeverInTheNextVideo) {
  const QPoint start = bar->progressView->mapTo(root, QPoint(5, 5));
  // The press near the left end gives 0. The release 2000 further on lies far beyond the bar and
  // is held at the film's end, 600.
  drag(start, start + QPoint(2000, 0));
  EXPECT_EQ(callsAfterWaitingFor("bar 0, bar 600"), "bar 0, bar 600");

  bar->seekToPoint(50);
  // The reset must drop the seek still waiting from the line before. The one after it comes before
  // the next film's duration is known and must not go out either.
  bar->resetController(PlayType::Online);
  bar->seekToPoint(60);
  EXPECT_EQ(callsAfterWaitingFor(""), "");
}

TEST_F(PlayWindow, AnArrowKeyLeadsOnFromWhereTheBarWasClicked) {
  // The bar becomes its own delegate again, so that the click really moves its time.
  bar->progressView->delegate = bar;
  root->showControlViews();
  const QPoint middle = bar->progressView->geometry().center();
  // Leaves a keyboard target near second 85. The click in the middle then moves to 300, and Right
  // must go on from there to 315. From the old target it would end far below 310.
  QTest::keyClick(window(), Qt::Key_Left);
  click(bar->progressView->parentWidget()->mapTo(root, middle));
  QTest::keyClick(window(), Qt::Key_Right);
  EXPECT_TRUE(QTest::qWaitFor([&] { return bar->currentTime() > 310; }));
}

TEST_F(PlayWindow, KeepsTheFilmsShapeWhenAnEdgeIsDragged) {
  // The height of 300 is kept and the width follows from the film: 300 * 1920 / 1080 = 533.
  EXPECT_EQ(controller.window()->size(), QSize(533, 300));
  EXPECT_EQ(controller.window()->minimumSize(), QSize(400, 225));
  // Starts 2 inside the right edge and moves it by 107: 533 + 107 = 640, and the height follows
  // with 640 * 9 / 16 = 360.
  drag({531, 150}, {638, 150});
  EXPECT_EQ(controller.window()->size(), QSize(640, 360));
  EXPECT_EQ(THDataManager::sharedManager()->exportWithObjectForKey(settings_keys::PlayWndWidth),
            640);

  // At a height of 300 an upright film would be only 168 wide. The width is raised to 240, and the
  // height grows with it to 426.
  EXPECT_EQ(sizeFittingVideo({1080, 1920}, 300, {1920, 1080}), QSize(240, 426));
  // At a height of 600 the film would be 2400 wide, more than the screen. The width is held at
  // 1850, and a quarter of that gives 462.
  EXPECT_EQ(sizeFittingVideo({4000, 1000}, 600, {1920, 1080}), QSize(1850, 462));
  // A film this flat would leave almost no height, yet the title and the control bar must both
  // fit.
  controller.startPlay({1600, 16});
  EXPECT_GT(controller.window()->height(), bar->height() + TitleViewController::kHeight);
}

TEST_F(PlayWindow, NoPanelStaysOpenOverTheNextFilm) {
  bar->playSpeedBtnClick();
  bar->showVolumeSlider();
  ASSERT_TRUE(bar->holdsPointer());
  bar->resetController(PlayType::LocalFile);
  // False means that there was nothing left to close, so the reset has closed both panels.
  EXPECT_FALSE(bar->closePopovers());

  TitleViewController* title = controller.playerTitleViewController();
  title->moreMenuBtnClick();
  ASSERT_TRUE(title->holdsPointer());
  title->resetController();
  EXPECT_FALSE(title->holdsPointer());
}

TEST_F(PlayWindow, TheSizesButtonLeadsOnFromTheSizeThatTheWindowHas) {
  const MVImageButton* button = controller.playerTitleViewController()->frameChangeButton;
  controller.workTypeChange(0);
  controller.window()->close();
  // Puts another size on the button while the window is closed. Opening must set it back to the
  // size that the window really has.
  controller.playerTitleViewController()->showPreset(1);
  controller.resetWndSize();
  EXPECT_EQ(button->text(), "0.5X");
}

TEST_F(PlayWindow, OpensWhereItWasBeforeItWasMaximisedOrTiled) {
  PlayerWindow* view = controller.window();
  const QRect own(QPoint(100, 200), view->size());
  const QSize room = view->screen()->availableSize();
  const std::function<void()> changes[] = {
      [&] { view->setGeometry(room.width() / 2, 0, room.width() / 2, room.height()); },
      [&] { view->showMaximized(); },
  };
  for (const auto& change : changes) {
    view->setWindowState(Qt::WindowNoState);
    view->setGeometry(own);
    QTest::qWait(500);  // until it is saved
    change();
    // Long enough for the changed geometry to be saved too, if that were wrongly done.
    QTest::qWait(500);
    view->close();
    // Takes the maximised state off the closed window, so that the geometry compared below is the
    // one resetWndSize() restores.
    view->setWindowState(Qt::WindowNoState);
    controller.resetWndSize();
    EXPECT_EQ(view->geometry(), own) << &change - changes;
    controller.makeKeyAndOrderFront();
  }
}

TEST_F(PlayWindow, OpensWhereItWasMovedJustBeforeItFilledTheScreenOrWasClosed) {
  PlayerWindow* view = controller.window();
  const std::function<void()> changes[] = {[&] { view->showMaximized(); },
                                           [&] { view->showFullScreen(); }, [] {}};
  int x = 100;
  for (const auto& change : changes) {
    view->setWindowState(Qt::WindowNoState);
    // No wait follows, so the usual delayed saving hasn't run when the window changes or closes.
    // Each round uses a new x, 150, 200 and 250, so a place left from the round before would be
    // noticed.
    view->move(x += 50, 200);
    change();
    view->close();
    view->setWindowState(Qt::WindowNoState);
    controller.resetWndSize();
    EXPECT_EQ(view->pos(), QPoint(x, 200)) << &change - changes;
    controller.makeKeyAndOrderFront();
  }
}

TEST_F(PlayWindow, IsStillOnTopWhenItIsOpenedAgain) {
  TitleViewController* title = controller.playerTitleViewController();
  title->stickBtnClick();
  controller.window()->close();
  // Closing must not lose the choice: the level is read from the window as it is opened again.
  controller.makeKeyAndOrderFront();
  EXPECT_EQ(windowLevel(title), kStatusWindowLevel);
}

TEST_F(PlayWindow, HidesNoDialogWhileItIsOnTop) {
  struct Dialog : WindowController {
    Dialog() : WindowController("", {200, 100}) {}
  } dialog;
  // The player now stands above ordinary windows, so a dialog at the normal level would open
  // behind it.
  controller.playerTitleViewController()->stickBtnClick();
  dialog.window()->show();
  EXPECT_EQ(windowLevel(dialog.window()), kStatusWindowLevel);

  QWidget other;
  other.show();
  // The alert belongs to an ordinary window, but it too must be raised to the player's level.
  QWidget* alert = showAlertWithMessageText("", &other);
  EXPECT_EQ(windowLevel(alert), kStatusWindowLevel);
  alert->close();
}

TEST_F(PlayWindow, GrowsForAnErrorWithinTheScreen) {
  const QRect screen = controller.window()->screen()->availableGeometry();
  // Asks for a place 400 and 240 short of the screen's corner with a size of 600 by 340. That
  // would reach about 200 beyond the right edge and 100 below the bottom.
  controller.resetWindowErrorPage({screen.bottomRight() - QPoint(400, 240), QSize(600, 340)});
  EXPECT_TRUE(screen.contains(controller.window()->geometry()));
}

TEST_F(PlayWindow, TheLargestSizeStaysWithinTheScreen) {
  const QRect screen = controller.window()->screen()->availableGeometry();
  controller.startPlay({2500, 1000});
  // Leaves only about 400 to the right of the window's edge, so growing in place would run off the
  // screen. The window has to move as well.
  controller.window()->move(screen.right() - 400, 0);
  controller.workTypeChange(2);
  EXPECT_TRUE(screen.contains(controller.window()->geometry()));
}

}  // namespace
