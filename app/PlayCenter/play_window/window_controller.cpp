/*
 * Owns the play window and decides its size, place and level of visibility over a video's life. A
 * saved frame is restored before the window opens, the film's size then sets its minimum and,
 * without a border, its shape, and what the viewer changes is written back to the settings. Moves
 * are saved only after they have settled, and a size chosen in full screen waits until the window
 * has left it. Several steps build on the film's size, so startPlay() stores it first and closing
 * the window clears it.
 */
#include "app/PlayCenter/play_window/window_controller.h"

#include <QGuiApplication>
#include <QScreen>

#include "app/ComponentCenter/controls/screen_activity_tool.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/play_window/window_sizes.h"
#include "app/kit/desktop.h"
#include "app/kit/pin_layout.h"
#include "player/playercore/views/surface_kind.h"
#include "sdk/values/safe_value.h"

using namespace settings_keys;

namespace {

constexpr char kActivity[] = "mirvoPlayer";
// The title bar names these by index, so both lists need the same length and order. The first is
// also the smallest size before a film is known.
constexpr QSize kPresets[] = {{400, 240}, {780, 460}, {1105, 650}};
constexpr int kFromScreenEdge = 20;
constexpr int kFrontDelayMs = 500;
constexpr int kMoveSettleMs = 300;
// The window manager gives the old frame back a moment after it has told of the end of full screen.
constexpr int kFullScreenSettleMs = 200;

// The settings count y from the bottom of the main screen.
QRect flippedOnScreen(const QRect& frame) {
  // Used both for saving and for reading, so a frame that is saved and read back comes out
  // unchanged on the same screen.
  return kit::flipped(frame, QGuiApplication::primaryScreen()->geometry().height());
}

void save(const char* key, int value) {
  THDataManager* settings = THDataManager::sharedManager();
  // An unchanged value isn't written again.
  if (settings->exportWithObjectForKey(key) != QVariant(value))
    settings->importWithObject(value, key);
}

void saveOrigin(const QRect& window) {
  const QRect frame = flippedOnScreen(window);
  save(PlayWndX, frame.x());
  save(PlayWndY, frame.y());
}

// Gives nothing if one of the four numbers is missing or the size is empty, and the window then
// keeps the frame it has. The order of the keys is that of QRect's arguments.
std::optional<QRect> savedFrame() {
  constexpr int kFarthest = 32767;  // what X11 can express
  QList<int> numbers;
  for (const char* key : {PlayWndX, PlayWndY, PlayWndWidth, PlayWndHeight}) {
    const QVariant value = THDataManager::sharedManager()->exportWithObjectForKey(key);
    if (!isNumber(value)) return {};
    numbers << std::clamp(MVHD_asInt(value), -kFarthest, kFarthest);
  }
  const QRect frame(numbers[0], numbers[1], numbers[2], numbers[3]);
  return frame.isEmpty() ? std::optional<QRect>() : flippedOnScreen(frame);
}

}  // namespace

// The view is created with the window, so mWindow has to be declared before mRenderVC.
PlayerWindowController::PlayerWindowController()
    : mWindow(std::make_unique<PlayerWindow>()), mRenderVC(new RootLayerViewController(window())) {
  setUpOneShot(mWindowMoveTimer, kMoveSettleMs, [this] { windowMovedTimeout(); });
  setUpOneShot(mFrontTimer, kFrontDelayMs, [this] { makeKeyAndOrderFront(); });
  windowDidLoad();
}

void PlayerWindowController::windowDidLoad() {
  prepareWindowForVideo(window());
  mWindow->setContentView(mRenderVC);
  mWindow->setMinimumSize(kPresets[0]);
  mWindow->dragDelegate = mRenderVC;
  // Asked while the viewer drags an edge, so that a borderless window keeps the film's shape.
  mWindow->willResize = [this](QSize proposed, bool byHeight) {
    return windowWillResize(proposed, byHeight);
  };
  connect(window(), &PlayerWindow::willClose, this, &PlayerWindowController::windowWillClose);
  connect(window(), &PlayerWindow::didMove, this, &PlayerWindowController::windowMoved);
  // The size is saved once, at the end of the drag, and the size button then names the preset that
  // comes closest.
  connect(window(), &PlayerWindow::didEndLiveResize, this, [this] {
    saveWindowSize();
    showNearestPreset();
  });
  connect(window(), &PlayerWindow::fullScreenChanged, this,
          &PlayerWindowController::fullScreenChanged);
  connect(window(), &PlayerWindow::activeChanged, playerTitleViewController(),
          &TitleViewController::setWindowButtonsActive);
  qInfo("PlayerWindowController：%s", __func__);
}

void PlayerWindowController::resetWndSize(bool toFront) {
  // An open window is where the viewer has put it, also when that is not saved yet.
  if (!mWindow->isVisible()) restoreFrame();
  showWindow();
  // Gives the film a moment to start, so that the window can open in its final shape. startPlay()
  // cuts the wait short.
  if (toFront) mFrontTimer.start();
}

void PlayerWindowController::restoreFrame() {
  std::optional<QRect> frame = savedFrame();
  if (!frame) return;
  frame = kit::fittedOntoScreen(*frame);
  // A small screen may leave less than the minimum, and Qt would then make the window larger than
  // the fitted frame.
  mWindow->setMinimumSize(mWindow->minimumSize().boundedTo(frame->size()));
  mWindow->setGeometry(*frame);
  showNearestPreset();
}

// By the height, as a film's shape may have changed the width.
void PlayerWindowController::showNearestPreset() {
  // A height of 500 is 260, 40 and 150 away from the presets, so the second is named. At 350 the
  // first two are equally near, and the first wins.
  const auto* nearest = std::ranges::min_element(kPresets, {}, [this](const QSize& preset) {
    return std::abs(preset.height() - mWindow->height());
  });
  playerTitleViewController()->showPreset(int(nearest - kPresets));
}

// Opens nothing by itself: the window appears in makeKeyAndOrderFront().
void PlayerWindowController::showWindow() {
  ScreenActivityTool::sharedInstance()->startScreenActivity(kActivity);
}

void PlayerWindowController::makeKeyAndOrderFront() {
  // This may run before the delay is over, and must not run a second time.
  mFrontTimer.stop();
  // Clears only the minimised state, so that full screen survives.
  mWindow->setWindowState(mWindow->windowState() & ~Qt::WindowMinimized);
  mWindow->show();
  // After show(), since a window that was closed has lost its level.
  playerTitleViewController()->stickAgain();
  kit::bringToFront(window());
}

bool PlayerWindowController::startPlay(const QSizeF& videoSize) {
  // Before changeWindowType(), which works out the minimum and the shape from it.
  mVideoSize = videoSize;
  mRenderVC->startPlay();
  changeWindowType(savedWindowType());
  const QRect screen = mWindow->screen()->geometry();
  if (mWindowType == WindowType::Borderless && !mWindow->isFullScreen() &&
      mWindow->geometry().right() > screen.right()) {
    // On a screen 1920 wide that starts at 0, a window of 800 moves to 1920 - 800 - 20 = 1100.
    mWindow->move(screen.x() + screen.width() - mWindow->width() - kFromScreenEdge, mWindow->y());
  }
  if (mFrontTimer.isActive()) makeKeyAndOrderFront();
  return true;
}

void PlayerWindowController::changeWindowType(WindowType type) {
  mWindowType = type;
  save(PlayWindowStype, int(type));
  // The minimum comes first, as the resizing that follows has to respect it.
  resetWindowMinSize(type);
  if (type == WindowType::Borderless) resizeWindowNoBorder();
}

void PlayerWindowController::resetWindowMinSize(WindowType type) {
  if (mVideoSize.toSize().isEmpty())
    return qInfo("PlayerWindowController：%s no video size", __func__);
  mWindow->setMinimumSize(minimumWindowSize(type, mVideoSize));
}

void PlayerWindowController::resizeWindowNoBorder() {
  // A window that fills the screen keeps its size, and without a film there is no shape to follow.
  if (fillsScreen() || mVideoSize.isEmpty()) return;
  mWindow->resize(sizeFittingVideo(mVideoSize, mWindow->height(), mWindow->screen()->size()));
  qInfo("PlayerWindowController：%s {%d, %d}", __func__, mWindow->width(), mWindow->height());
  saveWindowSize();
}

// The side that the viewer drags is kept and the other follows. For a film of 1920 x 1080, a
// proposed 800 x 460 becomes 818 x 460 by height and 800 x 450 by width.
QSize PlayerWindowController::windowWillResize(const QSize& proposed, bool byHeight) const {
  if (mWindowType != WindowType::Borderless || mVideoSize.isEmpty()) return proposed;
  if (byHeight)
    return {qRound(mVideoSize.width() * proposed.height() / mVideoSize.height()),
            proposed.height()};
  return {proposed.width(), qRound(mVideoSize.height() * proposed.width() / mVideoSize.width())};
}

void PlayerWindowController::workTypeChange(int preset) {
  // The preset is used as an index into kPresets without another check.
  if (preset < 0 || preset >= std::ssize(kPresets)) return;
  if (!mWindow->isFullScreen()) return applyPreset(preset);
  // Kept until fullScreenChanged() tells that the window has left full screen, as a size set now
  // would be lost.
  mPreset = preset;
  toggleFullScreen();
}

// The lower left corner stays, as far as the screen allows.
void PlayerWindowController::applyPreset(int preset) {
  QRect frame({}, kPresets[preset]);
  frame.moveBottomLeft(mWindow->geometry().bottomLeft());
  const QRect room = mWindow->screen()->availableGeometry();
  mWindow->setGeometry(kit::fittedInto(frame, room));
  if (savedWindowType() == WindowType::Borderless) {
    // Fitting the film's shape keeps the height but may widen the window, which is why it is
    // fitted into the screen once more.
    resizeWindowNoBorder();
    mWindow->setGeometry(kit::fittedInto(mWindow->geometry(), room));  // A wide film needs more.
  }
  saveWindowSize();
}

void PlayerWindowController::toggleFullScreen() {
  // Flips this one state and leaves the others, such as maximised, as they are.
  mWindow->setWindowState(mWindow->windowState() ^ Qt::WindowFullScreen);
}

void PlayerWindowController::fullScreenChanged(bool fullScreen) {
  if (fullScreen) {
    playerTitleViewController()->windowEnterFullScreen();
    playerControllerBarController()->windowEnterFullScreen();
    return;
  }
  playerTitleViewController()->windowExitFullScreen();
  playerControllerBarController()->windowExitFullScreen();
  // Emptied as it is read, so that leaving full screen another time doesn't bring the old preset
  // back.
  if (const auto preset = std::exchange(mPreset, {}))
    QTimer::singleShot(kFullScreenSettleMs, this, [=, this] { applyPreset(*preset); });
}

void PlayerWindowController::resetWindowErrorPage(const QRect& frame) {
  // A small window in a corner would grow over the screen's edge, and its buttons with it.
  if (!mWindow->isFullScreen() && frame != mWindow->geometry())
    mWindow->setGeometry(kit::fittedInto(frame, mWindow->screen()->availableGeometry()));
  mWindow->setMinimumSize(kErrorPageSize);
}

bool PlayerWindowController::fillsScreen() const {
  return mWindow->isFullScreen() || mWindow->isMaximized();
}

// Window managers don't tell it, but a window beside another is as high or as wide as the screen.
bool PlayerWindowController::isTiled() const {
  const QSize room = mWindow->screen()->availableSize();
  return mWindow->width() >= room.width() || mWindow->height() >= room.height();
}

void PlayerWindowController::saveWindowSize() {
  // The size of a window that fills the screen isn't the viewer's choice, so the last normal one
  // stays saved.
  if (fillsScreen()) return;
  // The origin is saved right below, and a move still waiting would later overwrite it with an
  // older one.
  mMovedTo.reset();
  saveOrigin(mWindow->geometry());
  save(PlayWndWidth, mWindow->width());
  save(PlayWndHeight, mWindow->height());
}

// Filling the screen or half of it is a move too, and may follow the viewer's own at once. But
// later the window opens where the viewer had put it.
void PlayerWindowController::windowMoved() {
  if (!fillsScreen() && !isTiled()) mMovedTo = mWindow->geometry();
  // Starts anew with each move, so only the last place that was recorded gets saved, 300 ms after
  // things are quiet.
  mWindowMoveTimer.start();
}

void PlayerWindowController::windowMovedTimeout() {
  if (const auto frame = std::exchange(mMovedTo, {})) saveOrigin(*frame);
  qInfo("windowMovedTimeout");
}

void PlayerWindowController::windowWillClose() {
  // Else the delayed call would open the closed window again.
  mFrontTimer.stop();
  // A move that hasn't settled yet is saved now, before leaving full screen below can move the
  // window again.
  if (mWindowMoveTimer.isActive()) windowMovedTimeout();
  mRenderVC->stopPlay();
  // Until the next film is known, resizing follows no shape.
  mVideoSize = {};
  if (mWindow->isFullScreen()) toggleFullScreen();
  ScreenActivityTool::sharedInstance()->stopScreenActivity(kActivity);
}
