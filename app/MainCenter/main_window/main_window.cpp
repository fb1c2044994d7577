/*
 * Builds and runs the frameless main window: its content, its own window buttons, the strips for
 * resizing, and its place on the screen. MainWindowManager makes the controller on first use and
 * gives it a first frame from the settings; showing it then fits that frame onto a screen.
 * Closing, by the button or by the desktop, ends in closeThisWindow, which saves the frame and
 * hides the window. Frames are saved with their origin at the lower left, so saveMainWindowSize
 * and firstFrame must flip them alike. Moves and resizes restart one timer, and keepSize runs once
 * they have stopped.
 */
#include "app/MainCenter/main_window/main_window.h"

#include <QApplication>
#include <QScreen>

#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/MainCenter/main_window/main_view.h"
#include "app/MainCenter/main_window/top_bar.h"
#include "app/MainCenter/top_cover/top_cover_manage.h"
#include "app/ZlogExt/app_log/app_log.h"
#include "app/kit/desktop.h"
#include "app/kit/pin_layout.h"
#include "app/kit/window_edge.h"
#include "sdk/values/safe_value.h"

using namespace settings_keys;

namespace {

constexpr QSize kMinimumSize(1072, 670);
constexpr QSize kSmallSize(1160, 685);
constexpr QSize kLargeSize(1256, 785);  // on a screen larger than the next
constexpr QSize kSmallScreen(1280, 800);
constexpr std::chrono::milliseconds kSettles(250);
constexpr int kPanelHeight = 22;
// Three buttons share this without gaps, 21 pixels each. They end at x 73, before the logo at 92,
// and their middle, y 31, is half of TopBar::kHeight.
constexpr QRect kButtonsFrame(10, 22, 63, 18);

// Nothing unless both are numbers.
std::optional<QPoint> savedPair(const char* firstKey, const char* secondKey) {
  const QVariant first = THDataManager::sharedManager()->exportWithObjectForKey(firstKey);
  const QVariant second = THDataManager::sharedManager()->exportWithObjectForKey(secondKey);
  if (!isNumber(first) || !isNumber(second)) return std::nullopt;
  return QPoint(MVHD_asInt(first), MVHD_asInt(second));
}

}  // namespace

// The other two are built on window(), so mWindow has to be declared, and thus initialised, before
// them.
MainWndController::MainWndController()
    : mWindow(std::make_unique<QWidget>(nullptr, Qt::FramelessWindowHint)),
      mMainVC(new MainViewController(window())),
      mButtonContainer(new NUVWindowButtonContainer(window())) {
  windowDidLoad();
}

// mSettled is declared after mWindow and so destroyed before it. Without this, an event sent while
// the window is being destroyed could reach eventFilter and start a timer that is gone.
MainWndController::~MainWndController() { mWindow->removeEventFilter(this); }

void MainWndController::windowDidLoad() {
  mWindow->setWindowTitle("Mirvo");  // for the desktop's list of windows
  mWindow->installEventFilter(this);
  mSettled.setSingleShot(true);
  mSettled.setInterval(kSettles);
  connect(&mSettled, &QTimer::timeout, this, &MainWndController::keepSize);
  mMainVC->setBackgroundColor(MVColorManager::sharedManager()->mainBackgroundColor());
  mMainVC->topContentView->backView->delegate = this;
  (new kit::PinLayout(window()))->pin(mMainVC).fill();
  repositionWindowButton();
  // Made after the buttons and the content, since later children lie above earlier ones and the
  // strips must get the mouse first. The window owns it.
  new ResizeEdges(window());
  new kit::WindowEdge(window());
  TopCoverManage::shareInstance()->RequestService(window());
  AppLog::step("MainWndController", "windowDidLoad");
}

void MainWndController::repositionWindowButton() {
  mButtonContainer->setGeometry(kButtonsFrame);
  connect(mButtonContainer->closeButtonView, &QAbstractButton::clicked, this,
          &MainWndController::closeThisWindow);
  connect(mButtonContainer->miniaturizeButtonView, &QAbstractButton::clicked, window(),
          &QWidget::showMinimized);
  // showNormal leaves the full screen as well as the maximised state, so this button also undoes a
  // double click on the bar.
  connect(mButtonContainer->zoomButtonView, &QAbstractButton::clicked, this,
          [this] { fillsScreen() ? mWindow->showNormal() : mWindow->showMaximized(); });
}

bool MainWndController::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::Move || event->type() == QEvent::Resize) mSettled.start();
  if (event->type() != QEvent::Close) return false;
  // Refused and swallowed, so that Qt does not close the window by itself and its content is still
  // there at the next showing.
  event->ignore();
  closeThisWindow();
  return true;
}

QString MainWndController::currenPage() const { return mMainVC->currentPage(); }

bool MainWndController::fillsScreen() const {
  return mWindow->isMaximized() || mWindow->isFullScreen();
}

// The screen may have gone since the window was last shown, or have become smaller than the window
// should ever be.
void MainWndController::fitOntoScreen(const QRect& frame) {
  const QRect fitted = kit::fittedOntoScreen(frame);
  // The minimum comes first, as Qt would enlarge a smaller geometry to it. The sides are bounded
  // separately: a fitted size of 1024 by 768 gives a minimum of 1024 by 670, and a roomier one
  // brings back 1072 by 670.
  mWindow->setMinimumSize(kMinimumSize.boundedTo(fitted.size()));
  mWindow->setGeometry(fitted);
}

void MainWndController::showMainPageWindow() {
  // A visible window stays where it is. Qt counts a minimised one as visible too, so that one only
  // loses its minimised state below.
  if (!mWindow->isVisible() && !fillsScreen()) fitOntoScreen(mWindow->geometry());
  mWindow->setWindowState(mWindow->windowState() & ~Qt::WindowMinimized);
  mWindow->show();
  kit::bringToFront(window());
  AppLog::step("MainWndController", "showMainPageWindow");
}

// X11 keeps a window's pixels, which on a screen with another scale may be too few for a page, or
// more than the screen has. The window's middle stays on that screen, or the next size would lead
// it back; and so that a drag is over, this waits for a rest.
void MainWndController::keepSize() {
  // Returns before mPixelRatio is touched, so a change of scale while the window fills the screen
  // is still noticed once it is back at its normal size.
  if (fillsScreen()) return;
  const qreal ratio = mWindow->devicePixelRatioF();
  // mPixelRatio starts at 0, which no scale equals, and mSize empty, so the first call just
  // records the size. Going from scale 1 to 2 later applies mSize anew; a resize from that starts
  // the timer again, and the next call, now at the same scale, records the size the window got.
  const bool isSameScale = std::exchange(mPixelRatio, ratio) == ratio;
  if (isSameScale || mSize.isEmpty()) {
    mSize = mWindow->size();
    return;
  }
  QRect frame({}, mSize.expandedTo(kMinimumSize));
  frame.moveCenter(mWindow->geometry().center());
  fitOntoScreen(frame);
}

void MainWndController::closeThisWindow() {
  saveMainWindowSize();
  mWindow->hide();
  AppLog::step("MainWndController", "closeThisWindow");
}

void MainWndController::closeAndRelaseWindowController() {
  saveMainWindowSize();
  mMainVC->closeAndRelaseViewController();
  mWindow->hide();
}

void MainWndController::saveMainWindowSize() const {
  const QScreen* screen = QApplication::primaryScreen();
  // A window that covers exactly the available area counts as filling it, so the size saved before
  // is kept.
  if (fillsScreen() || mWindow->size() == screen->availableSize()) return;
  const QRectF frame = kit::flipped(mWindow->geometry(), screen->size().height());
  THDataManager* settings = THDataManager::sharedManager();
  settings->importWithObject(frame.width(), MainWndWidth);
  settings->importWithObject(frame.height(), MainWndHeight);
  settings->importWithObject(frame.x(), MainWndX);
  settings->importWithObject(frame.y(), MainWndY);
}

void MainWndController::backViewMouseDown(int clickCount) {
  // Only the full screen bit flips, so a window that was maximised before is maximised again
  // afterwards.
  if (clickCount == 2) mWindow->setWindowState(mWindow->windowState() ^ Qt::WindowFullScreen);
}

// The manager's other calls come through here, so even destructor() makes the window if there is
// none. mMainWC is set before initWindow, which uses it.
MainWndController* MainWindowManager::mainWC() {
  if (!mMainWC) {
    mMainWC = std::make_unique<MainWndController>();
    initWindow();
  }
  return mMainWC.get();
}

void MainWindowManager::initWindow() {
  const QScreen* screen = QApplication::primaryScreen();
  mMainWC->window()->setMinimumSize(kMinimumSize);
  mMainWC->window()->setGeometry(firstFrame(screen->size(), screen->availableSize()));
}

// With a screen of 1920 by 1080, 1920 by 1050 of it visible and nothing saved, the size is 1256 by
// 785 and the origin (332, 8 + 132.5), rounded to (332, 141).
QRect MainWindowManager::firstFrame(const QSize& screen, const QSize& visible) {
  // Both sides must be larger: 1280 by 1024 still gets kSmallSize.
  const bool isLarge =
      screen.width() > kSmallScreen.width() && screen.height() > kSmallScreen.height();
  QSize size = isLarge ? kLargeSize : kSmallSize;
  if (const auto saved = savedPair(MainWndWidth, MainWndHeight)) size = {saved->x(), saved->y()};

  // From the screen's lower left corner.
  QPointF origin(
      (visible.width() - size.width()) / 2.0,
      screen.height() - visible.height() - kPanelHeight + (visible.height() - size.height()) / 2.0);
  const QPoint saved = savedPair(MainWndX, MainWndY).value_or(QPoint());
  // A zero on either axis counts as nothing saved and leaves the window in the middle. So does a
  // corner beyond the screen's width or height, as after a change to a smaller screen.
  if (saved.x() != 0 && saved.y() != 0 && saved.x() <= screen.width() &&
      saved.y() <= screen.height())
    origin = saved;
  return kit::flipped(QRectF(origin.toPoint(), size), screen.height());
}
