/*
 * Builds and runs small dialogs of a fixed size for the controllers derived from it. The
 * constructor creates the dialog, titles it and fits it to the primary screen; runModal centres it
 * and then blocks until it closes. The dialog's class takes over Tab and Return and hands both to
 * a keyboard walk. Buttons made here are children of the dialog, while their actions are tied to
 * the controller.
 */
#include "app/ComponentCenter/controls/window_controller.h"

#include <QApplication>
#include <QDialog>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QScreen>
#include <QWindow>

#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/controls/keyboard_walk.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/kit/desktop.h"

namespace {

constexpr QSize kDesktopsFrame(10, 40);  // at most, around a window
constexpr int kButtonHeight = 32;
constexpr int kButtonPadding = 36;
constexpr int kButtonRadius = 6;
constexpr QColor kPlainButtonColor(128, 128, 128, 50);

// Tab and Return work in it as in the main window.
class Dialog : public QDialog {
 protected:
  void showEvent(QShowEvent* event) override {
    // A window that stays on top would hide it, and as its parent would take the focus after it.
    const bool staysOnTop = windowFlags().testFlag(Qt::WindowStaysOnTopHint);
    // Qt has created the native window before it sends the show event. Changing the widget's own
    // flags instead would hide the dialog again.
    windowHandle()->setFlag(Qt::WindowStaysOnTopHint, staysOnTop || kit::hasWindowOnTop());
    QDialog::showEvent(event);
  }
  bool focusNextPrevChild(bool next) override {
    mKeyboard.step(next);
    return true;
  }
  void keyPressEvent(QKeyEvent* event) override {
    const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // Repeats of a held Return are swallowed, so one long press clicks once. When click() returns
    // false, QDialog gets the key.
    if (isReturn && (event->isAutoRepeat() || mKeyboard.click())) return;
    QDialog::keyPressEvent(event);
  }

 private:
  KeyboardWalk mKeyboard{this};
};

}  // namespace

WindowController::WindowController(const QString& title, const QSize& size)
    : mWindow(std::make_unique<Dialog>()) {
  mWindow->setWindowTitle(title);
  setSize(size);
}

WindowController::~WindowController() = default;

void WindowController::setSize(const QSize& size) {
  const QScreen* screen = QApplication::primaryScreen();
  // With 1024 by 700 available, a size of 1100 by 680 becomes 1014 by 660.
  mWindow->setFixedSize(screen ? size.boundedTo(screen->availableSize() - kDesktopsFrame) : size);
}

void WindowController::center() {
  const QScreen* screen = QApplication::primaryScreen();
  if (screen) mWindow->move(screen->geometry().center() - mWindow->rect().center());
}

void WindowController::runModal() {
  center();
  mWindow->exec();
}

void WindowController::setMovableByWindowBackground() { mWindow->installEventFilter(this); }

bool WindowController::eventFilter(QObject*, QEvent* event) {
  // When the system starts no move, false lets the press go on to the dialog.
  return event->type() == QEvent::MouseButtonPress &&
         static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton &&
         mWindow->windowHandle()->startSystemMove();
}

FlatButton* WindowController::makeButton(const QString& title, bool primary,
                                         std::function<void()> action) {
  const MVColorManager* colors = MVColorManager::sharedManager();
  auto* button = new FlatButton(window());
  button->setTitle(title, primary ? QColor(Qt::white) : colors->moduleTitleColor());
  button->setBackgroundColor(primary ? colors->channelSelectedTitleColor() : kPlainButtonColor);
  button->setCornerRadius(kButtonRadius);
  button->setCursor(Qt::PointingHandCursor);
  button->setFixedHeight(kButtonHeight);
  button->setMinimumWidth(button->fontMetrics().horizontalAdvance(title) + kButtonPadding);
  // An empty action is not connected, since calling it would throw.
  if (action) connect(button, &QAbstractButton::clicked, this, std::move(action));
  return button;
}
