// What the pointer, the keys and the touchpad do in the play window.

#include <QAbstractButton>
#include <QApplication>
#include <QLineEdit>
#include <QMouseEvent>
#include <QWindow>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/error_page/error_page.h"
#include "app/PlayCenter/media_list/media_list.h"
#include "app/PlayCenter/play_window/root_view.h"
#include "app/PlayCenter/popovers/report_view.h"
#include "app/PlayCenter/views/small_views.h"
#include "app/kit/desktop.h"
#include "app/kit/event_monitor.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/time_texts.h"

namespace {

constexpr int kAutoHideMs = 2000;
constexpr int kTimeLabelMs = 2000;
constexpr int kVolumeSliderMs = 1500;
constexpr int kSeekStep = 15;
constexpr int kVolumeStep = 20;
constexpr int kFullVolume = 100;

// A single event has to travel further than this to set a gesture off, since the travel of earlier
// events isn't added up.
constexpr double kGestureThreshold = 5;
constexpr int kGestureSilenceMs = 150;
// Qt gives wheel angles in eighths of a degree, so a notch of 120 comes out as 15 points.
constexpr double kAnglePerPoint = 8;

int savedVolume() {
  return MVHD_asInt(
      THDataManager::sharedManager()->exportWithObjectForKey(settings_keys::kPlayerVolume));
}

// A null angle passes as well, so an event that has pixels alone can't begin a gesture without
// phases.
bool isWholeNotches(const QPoint& angle) {
  return angle.x() % QWheelEvent::DefaultDeltasPerStep == 0 &&
         angle.y() % QWheelEvent::DefaultDeltasPerStep == 0;
}

// In points, whichever way the desktop scrolls: x grows to the right, y upwards.
QPointF fingerTravel(const QWheelEvent& event) {
  const QPointF delta = event.angleDelta().isNull() ? QPointF(event.pixelDelta())
                                                    : QPointF(event.angleDelta()) / kAnglePerPoint;
  // Inverted scrolling flips both axes back: an angle of (0, 120) gives 15 upwards, and the same
  // angle from an inverted event gives 15 downwards.
  return QPointF(-delta.x(), delta.y()) * (event.inverted() ? -1 : 1);
}

}  // namespace

void RootLayerViewController::setUpInput() {
  // Else Qt sends a view its moves only while a button is held.
  setMouseTracking(true);
  setUpOneShot(mAutoHideTimer, kAutoHideMs, [this] { tryToHide(); });
  // A single click waits until no second one can follow, or a double click would pause the film on
  // its way to full screen. With mClickCounts false the timer still runs for the double click, but
  // its end does nothing.
  setUpOneShot(mClickTimer, QApplication::doubleClickInterval(), [this] {
    if (mClickCounts) mouseClick(1);
  });
  setUpOneShot(mGestureEndTimer, kGestureSilenceMs, [this] { gestureEnded(); });
  setUpOneShot(mHideTimeLabelTimer, kTimeLabelMs, [this] { hideTimeLabel(); });
  // tryToHide() puts itself off while this timer runs. So the bars get another try here, unless
  // the auto-hide timer is about to give them one.
  setUpOneShot(mHideVolumeTimer, kVolumeSliderMs, [this] {
    mControllerBarVC->closeVolumeSlider();
    if (!mAutoHideTimer.isActive()) tryToHide();
  });
  mEventMonitor = std::make_unique<kit::EventMonitor>(
      QList{QEvent::MouseButtonPress, QEvent::MouseButtonDblClick, QEvent::MouseButtonRelease,
            QEvent::MouseMove, QEvent::KeyPress, QEvent::KeyRelease},
      [this](QWindow* target, QEvent* event) {
        if (target == window()->windowHandle()) return monitor(*event);
        // Kept so that monitor() can tell a double click that began in another window from one
        // that began here.
        if (event->type() == QEvent::MouseButtonPress)
          mPressesElsewhere.begin(static_cast<const QMouseEvent&>(*event));
        // A popover takes the keyboard, also one that opened under a passing pointer.
        return kit::isPopoverOf(target, this) && !event->isPointerEvent() && monitor(*event);
      });
}

// Sees the window's events before its views, which keep theirs. True swallows the event.
bool RootLayerViewController::monitor(QEvent& event) {
  if (event.type() == QEvent::KeyPress) return keyDown(static_cast<const QKeyEvent&>(event));
  if (event.type() == QEvent::KeyRelease) {
    // showTimeLabel() stops this timer, so the label stays while an arrow key is held and goes two
    // seconds after the last release.
    mHideTimeLabelTimer.start();
    return false;
  }
  // The monitor is set up for key and mouse events only, and both key types have returned by now,
  // so the cast holds.
  const auto& mouse = static_cast<const QMouseEvent&>(event);
  const bool isDoubleClick = mouse.type() == QEvent::MouseButtonDblClick;
  if (isDoubleClick || mouse.type() == QEvent::MouseButtonPress) {
    // The second click on a poster comes when this window may have opened over it.
    if (mPressesElsewhere.goOnWith(mouse)) {
      mGrip.reset();  // of an earlier press
      return true;
    }
    // A double click goes on to the views, where mouseDoubleClickEvent() counts it. Only a left
    // press is looked at here, and it is swallowed when leftMouseDown() has used it up.
    return !isDoubleClick && mouse.button() == Qt::LeftButton && leftMouseDown(mouse.pos());
  }
  if (mouse.type() == QEvent::MouseButtonRelease) {
    // After the button has had its click.
    if (std::exchange(mClosesListOnRelease, false))
      QMetaObject::invokeMethod(mPlayerMediaListVC, &QWidget::hide, Qt::QueuedConnection);
    return false;
  }
  mouseMoved(mouse.pos());
  dragWindow(mouse);
  return false;
}

// The popovers pass their moves on to here.
void RootLayerViewController::mouseMoveEvent(QMouseEvent* event) { mouseMoved(event->pos()); }

void RootLayerViewController::mouseMoved(const QPoint& position) {
  // In this view's coordinates, as tryToHide() compares it with the geometry of the bars.
  mLastMouseMovedPoint = position;
  // tryToHide() has blanked the pointer, and any move brings it back.
  if (testAttribute(Qt::WA_SetCursor)) unsetCursor();
  showControlViews();
}

void RootLayerViewController::leaveEvent(QEvent*) {
  if (rect().contains(mapFromGlobal(QCursor::pos()))) return;  // onto a popover or an edge handle
  // With no position, neither bar can count as being under the pointer in tryToHide().
  mLastMouseMovedPoint.reset();
  hideControlViews();
}

void RootLayerViewController::showControlViews() {
  // The buttons are lit only when the bar comes back, so a move across a visible bar leaves them
  // dimmed in an inactive window.
  if (mTitleVC->isHidden()) {
    mTitleVC->show();
    mTitleVC->enableButtons();
  }
  mControllerBarVC->show();
  mTitleShade->show();
  mControlShade->show();
  tellCoveredHeight();
  refreshAutoHideTimer();
}

void RootLayerViewController::tryToHide() {
  // While casting the bars stay for good, so no new try is needed either.
  if (mWirelessMode) return;
  // In the middle of a swipe, or with the volume slider up by key, the bars wait for another
  // round.
  if (mGesture.scrollDirection != Gesture::kNone || mHideVolumeTimer.isActive())
    return refreshAutoHideTimer();
  const auto holds = [this](const QWidget* view) {
    return mLastMouseMovedPoint && !view->isHidden() &&
           view->geometry().contains(*mLastMouseMovedPoint);
  };
  // A bar under the resting pointer keeps both bars up. The pointer itself goes blank either way,
  // until it moves.
  if (!holds(mTitleVC) && !holds(mControllerBarVC)) hideControlViews();
  setCursor(Qt::BlankCursor);
}

void RootLayerViewController::hideControlViews() {
  if (mWirelessMode || mTitleVC->holdsPointer() || mControllerBarVC->holdsPointer()) return;
  // Return must click no button that has gone, but Tab goes on from there.
  QWidget* const stop = focusWidget();
  // With no focus at all, stop is null and isAncestorOf() answers false.
  if (mTitleVC->isAncestorOf(stop) || mControllerBarVC->isAncestorOf(stop)) {
    // walkByKey() gives the focus back to it on the next Tab.
    mHiddenStop = stop;
    setFocus();
  }
  mTitleVC->hide();
  mControllerBarVC->hideControllerBar();
  mTitleShade->hide();
  mControlShade->hide();
  tellCoveredHeight();
}

// Decides what a left press means before any view sees it. With the media list open there are
// three cases: a press inside the list goes through, one on the picture or the list's button
// closes the list and is swallowed, and one on another control goes through and closes the list on
// release.
bool RootLayerViewController::leftMouseDown(const QPoint& position) {
  // Each press starts afresh, so nothing of an earlier one can turn into a drag or a click.
  mGrip.reset();
  mClickCount = 0;
  mLastSeekPoint = -1;  // it may be a seek to another place
  if (!mPlayerMediaListVC->isHidden() && !mPlayerMediaListVC->geometry().contains(position)) {
    const QWidget* hit = window()->childAt(position);
    // The picture takes no notice of this click, and the list's own button would open it again.
    if (isBackground(position) || hit == mControllerBarVC->listButton) {
      mPlayerMediaListVC->hide();
      // The timer then ends without pausing the film. As the press is swallowed, the click count
      // stays 0 and a release can't start a click of its own.
      mClickCounts = false;
      mClickTimer.start();  // a second click still makes it a double click
      return true;
    }
    mClosesListOnRelease = true;  // closing it moves the buttons
  }
  // The grip is where a drag of the window may begin. Without it dragWindow() does nothing, so
  // buttons, fields and a full screen window can't be dragged.
  if (isBackground(position) && !window()->isFullScreen()) mGrip = position;
  return false;
}

// The same position goes to window()->childAt() and is compared with the geometry of this view's
// children, so this view has to fill its window from the top left corner.
bool RootLayerViewController::isBackground(const QPoint& position) const {
  const QWidget* hit = window()->childAt(position);
  // Asked first, since the title bar and the error page count as background below, but the buttons
  // and fields in them must not.
  if (qobject_cast<const QAbstractButton*>(hit) || qobject_cast<const QLineEdit*>(hit))
    return false;
  return hit == this || hit == mPlayStartVC || mTitleVC->isAncestorOf(hit) ||
         mPlayErrorVC->isAncestorOf(hit) || (mPlayView && mPlayView->isAncestorOf(hit));
}

void RootLayerViewController::dragWindow(const QMouseEvent& event) {
  if (!mGrip || !event.buttons().testFlag(Qt::LeftButton)) return;
  // The window manager keeps the release, so a click must not get this far.
  if ((event.pos() - *mGrip).manhattanLength() < QApplication::startDragDistance()) return;
  // One press starts at most one system move, however many moves follow.
  mGrip.reset();
  mClickCount = 0;
  window()->windowHandle()->startSystemMove();
}

// Gets only presses that monitor() let through and no child view took, so a count of 1 means a
// click on the background.
void RootLayerViewController::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) mClickCount = 1;
}

void RootLayerViewController::mouseDoubleClickEvent(QMouseEvent* event) {
  // The first click may have gone to a button that is covered since.
  if (event->button() != Qt::LeftButton || !mClickTimer.isActive()) return;
  // Takes back the pending single click, so that a double click doesn't also pause.
  mClickTimer.stop();
  mClickCount = 2;
}

// A double click runs as press (1), release (timer starts), double click (timer stops, 2) and
// release (full screen). A count of 0 means that the press was swallowed or became a drag.
void RootLayerViewController::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  const int count = std::exchange(mClickCount, 0);
  if (count == 2) return mouseClick(count);
  if (count != 1) return;
  // On the start page a click has nothing to pause, but the film may begin before it counts.
  mClickCounts = mPlayStartVC->isHidden();
  mClickTimer.start();
}

void RootLayerViewController::mouseClick(int count) {
  // A cast isn't paused by a click on the picture, but a double click still switches full screen.
  if (count == 1 && !mWirelessMode) togglePlay();
  if (count != 1 && delegate) delegate->rlFullScreen();
}

// In a state other than playing or paused, such as before the film starts, this does nothing.
void RootLayerViewController::togglePlay() {
  if (!delegate) return;
  if (controlBarPlayState() == PlayState::Playing) return delegate->rlPausePlay();
  if (controlBarPlayState() == PlayState::Paused) delegate->rlResumePlay();
}

// True swallows the key, false leaves it to the view with the focus. The order matters: Escape and
// the walk through the buttons work even while the viewer types, but the arrows and Space then
// belong to the text.
bool RootLayerViewController::keyDown(const QKeyEvent& event) {
  if (event.key() == Qt::Key_Escape) return escape();
  if (walkByKey(event)) return true;
  if (isBSendViewShow()) return false;
  const auto* field = qobject_cast<const QLineEdit*>(window()->focusWidget());
  if (field && field->isVisible()) return false;  // The viewer is typing.

  switch (event.key()) {
    case Qt::Key_Left:
    case Qt::Key_Right:
      seekByKey(event.key() == Qt::Key_Left ? -kSeekStep : kSeekStep);
      return true;
    case Qt::Key_Down:
    case Qt::Key_Up:
      changeVolumeByKey(event.key() == Qt::Key_Down ? -kVolumeStep : kVolumeStep);
      return true;
    case Qt::Key_Return:
    case Qt::Key_Enter:
      // Return comes this far only when no popover and no button took it. It then retries a failed
      // video, and otherwise goes on to the views.
      if (mPlayErrorVC->isHidden()) return false;
      [[fallthrough]];
    case Qt::Key_Space:
      // A held key is swallowed but acts once, or playing would flicker on and off.
      if (!event.isAutoRepeat()) mPlayErrorVC->isHidden() ? togglePlay() : playAgain();
      return true;
    default:
      return false;
  }
}

// Tab leads through the buttons, and Return clicks the one that it led to.
bool RootLayerViewController::walkByKey(const QKeyEvent& event) {
  switch (event.key()) {
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
      // The bars come first, because Qt gives the focus only to a view that is visible.
      showControlViews();
      // The remembered button is used up here, but gets the focus only if nothing else has taken
      // it since the bars went.
      if (QWidget* stop = std::exchange(mHiddenStop, nullptr); stop && hasFocus()) stop->setFocus();
      // An open popover has the first claim on Tab, and the walk moves on only when it declines.
      if (!handlePopoverKey(event.key())) mKeyboard.step(event.key() == Qt::Key_Tab);
      return true;
    case Qt::Key_Return:
    case Qt::Key_Enter:
      // Repeats count as handled, so a held Return clicks once.
      return event.isAutoRepeat() || handlePopoverKey(event.key()) || mKeyboard.click();
    default:
      return false;
  }
}

bool RootLayerViewController::handlePopoverKey(int key) {
  return mControllerBarVC->handlePopoverKey(key) || mTitleVC->handleMenuKey(key);
}

// Closes one layer with each press: the sending view, then the popovers, then the device list with
// the media list and the report, and full screen last. False means that there was nothing to
// leave.
bool RootLayerViewController::escape() {
  if (isBSendViewShow()) {
    BSHide(true);
    return true;
  }
  // It goes by itself, so the viewer doesn't mean it.
  if (mHideVolumeTimer.isActive()) mControllerBarVC->closeVolumeSlider();
  if (mControllerBarVC->closePopovers() || mTitleVC->closeMoreMenu()) return true;
  // Asked before dropDeviceList(), which makes the answer false.
  bool closed = titleViewTvViewShow();
  dropDeviceList();
  for (QWidget* overlay : std::initializer_list<QWidget*>{mPlayerMediaListVC, mReportVideoVC}) {
    closed |= !overlay->isHidden();
    overlay->hide();
  }
  if (closed || !window()->isFullScreen() || !delegate) return closed;
  delegate->rlFullScreen();
  return true;
}

void RootLayerViewController::seekByKey(int step) {
  // Repeated presses add up from the last target, as the bar's time may lag behind: from 100, two
  // steps forward lead to 115 and 130. A negative value means that there is no such target.
  const double from = mLastSeekPoint < 0 ? mControllerBarVC->currentTime() : mLastSeekPoint;
  // Near the ends the step is cut: 10 back by 15 gives 0, and 100 on by 15 in a film of 110 gives
  // 110. An unknown duration of 0 gives 0.
  mLastSeekPoint = MVHD_asInt(std::max(0.0, std::min(from + step, mDuration)));
  showTimeLabel(mLastSeekPoint, mDuration);
  mControllerBarVC->seekToPoint(mLastSeekPoint);
}

// The saved volume is clamped before the step is added, so the sum stays within 0 to 100. Up from
// 90, the limit of 80 gives 80 + 20 = 100; down from 10, the limit of 20 gives 20 - 20 = 0.
void RootLayerViewController::changeVolumeByKey(int step) {
  mControllerBarVC->showVolumeSlider();
  if (delegate)
    delegate->rlVolumeChange(
        std::clamp(savedVolume(), std::max(0, -step), std::min(kFullVolume, kFullVolume - step)) +
        step);
  mHideVolumeTimer.start();
}

void RootLayerViewController::wheelEvent(QWheelEvent* event) {
  if (!mPlayErrorVC->isHidden()) return;
  const QPointF delta = fingerTravel(*event);
  // The glide after the fingers have lifted must not seek any further.
  if (event->phase() == Qt::ScrollMomentum) return;
  if (event->phase() == Qt::ScrollEnd) return gestureEnded();
  // A wheel's step of 120 begins nothing here, while a step of 30 does. Once the timer runs, a 120
  // belongs to the gesture too, and each event puts the end off by another 150 ms.
  if (event->phase() == Qt::NoScrollPhase) {
    // X11 tells no phases: a gesture is a run of steps that are finer than a wheel's.
    if (!mGestureEndTimer.isActive() && isWholeNotches(event->angleDelta())) return;
    mGestureEndTimer.start();
  }
  // The first event with any travel only settles the direction, and its own travel isn't used.
  if (mGesture.scrollDirection == Gesture::kNone) return gestureBegan(delta);
  gestureChanged(delta);
}

void RootLayerViewController::gestureBegan(const QPointF& delta) {
  // Any sideways travel makes it a seek. The direction then holds until gestureEnded(), so a
  // slanting swipe can't change from time to volume.
  if (delta.x() != 0) {
    mGesture.scrollDirection = Gesture::kHorizontal;
  } else if (delta.y() != 0) {
    mGesture.scrollDirection = Gesture::kVertical;
  }
}

void RootLayerViewController::gestureChanged(const QPointF& delta) {
  const bool seeks = mGesture.scrollDirection == Gesture::kHorizontal;
  const double travel = seeks ? delta.x() : delta.y();
  if (!mGesture.trackPadShouldEnabled) {
    // The event that passes the threshold only takes the starting values. With travels of 3, 6 and
    // 10, the 3 is ignored, the 6 arms the gesture and the 10 moves the value.
    if (std::abs(travel) > kGestureThreshold) applyGesture();
  } else if (seeks) {
    // Only the label follows the fingers. The seek itself is sent once, by gestureEnded().
    mGesture.tempPlayTime = std::max(0.0, std::min(mGesture.tempPlayTime + travel, mDuration));
    showTimeLabel(mGesture.tempPlayTime, mDuration);
  } else if (travel != 0) {
    qDebug("self temp volumn: %d", mGesture.tempVolume);
    qDebug("event daltaY: %f", travel);
    mGesture.tempVolume = std::clamp(int(mGesture.tempVolume + travel), 0, kFullVolume);
    qDebug("tem volume change: %d", mGesture.tempVolume);
    // The bar shows the volume at once, but the delegate hears of it when the gesture ends.
    mControllerBarVC->updateVolume(mGesture.tempVolume);
  }
}

void RootLayerViewController::applyGesture() {
  mGesture.trackPadShouldEnabled = true;
  mGesture.tempPlayTime = mCurrentPlayTime;
  mGesture.tempVolume = savedVolume();
  if (mGesture.scrollDirection == Gesture::kHorizontal)
    return showTimeLabel(mCurrentPlayTime, mDuration);
  mControllerBarVC->showVolumeSlider();
}

void RootLayerViewController::gestureEnded() {
  // Emptied first, so a gesture that never passed the threshold is forgotten too, and a second
  // call, by phase or by timer, finds nothing to do.
  const Gesture gesture = std::exchange(mGesture, {});
  if (!gesture.trackPadShouldEnabled || !delegate) return;
  if (gesture.scrollDirection == Gesture::kHorizontal) {
    mHideTimeLabelTimer.start();
    // The arrow keys go on from here for as long as the label is shown.
    mLastSeekPoint = MVHD_asInt(gesture.tempPlayTime);
    delegate->rlSeek(mLastSeekPoint);
  } else {
    delegate->rlVolumeChange(gesture.tempVolume);
    mControllerBarVC->closeVolumeSlider();
  }
}

void RootLayerViewController::showTimeLabel(double time, double totalDuration) {
  // The label now stays until someone starts the timer again, which a key release and the end of a
  // gesture do.
  mHideTimeLabelTimer.stop();
  setTimeLabelText(time, totalDuration);
  mTimeLabel->show();
}

void RootLayerViewController::setTimeLabelText(double time, double totalDuration) {
  mTimeLabel->setText(MVPlayTimeString(MVHD_asInt(time)) + '/' +
                      MVPlayTimeString(MVHD_asInt(totalDuration)));
}

void RootLayerViewController::hideTimeLabel() {
  mLastSeekPoint = -1;
  mTimeLabel->hide();
}
