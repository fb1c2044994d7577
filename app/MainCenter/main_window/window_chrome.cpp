/*
 * Replaces what the desktop's frame would offer: buttons for the window, a ground to drag it by
 * and strips to resize it. The buttons draw themselves from state kept in their container, which
 * repaints them together when the pointer or the focus moves. MVBackView tells clicks from drags,
 * reporting clicks to its delegate and handing drags to the desktop. ResizeEdges watches the
 * window to keep its strips in place and hands a press on one to the desktop as well.
 */
#include "app/MainCenter/main_window/window_chrome.h"

#include <QApplication>
#include <QBoxLayout>
#include <QMouseEvent>
#include <QPainter>
#include <QWindow>

#include "app/kit/desktop.h"
#include "app/kit/images.h"

namespace {

constexpr int kEdgeWidth = 4;
constexpr int kCornerSize = 10;

class WindowButton : public QAbstractButton {
 public:
  // With the pictures of the play window's buttons.
  WindowButton(const QString& name, const QString& image, NUVWindowButtonContainer* group)
      : QAbstractButton(group), mImage(image), mGroup(group) {
    setAccessibleName(name);
    setFocusPolicy(Qt::NoFocus);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
  }

 protected:
  // pictureName depends on whether the window is active, so the button has to be drawn again when
  // it becomes so.
  bool event(QEvent* event) override {
    if (event->type() == QEvent::WindowActivate) update();
    return QAbstractButton::event(event);
  }
  void paintEvent(QPaintEvent*) override {
    const QPixmap picture = kit::image(pictureName());
    // Measured in device independent pixels, so a picture with more pixels for a finer screen
    // still takes the same room.
    QRectF place({}, picture.deviceIndependentSize());
    place.moveCenter(QRectF(rect()).center());
    QPainter painter(this);
    painter.setOpacity(isDown() ? 0.7 : 1);
    painter.drawPixmap(place.topLeft(), picture);
  }

 private:
  QString pictureName() const {
    // The pointer counts before the activity: over the buttons of an inactive window the symbols
    // show too. The name is then, for example, window_close_high.
    if (mGroup->mouseInGroup()) return mImage + "_high";
    const bool isActive = window()->isActiveWindow() ||  // also under an open menu
                          kit::isPopoverOf(QGuiApplication::focusWindow(), this);
    return isActive ? mImage : "window_inactive";
  }

  const QString mImage;
  const NUVWindowButtonContainer* const mGroup;
};

// Where a grip begins along one axis, and its length.
std::pair<int, int> gripSpan(bool atStart, bool atEnd, int thickness, int length) {
  // For a length of 1000, an edge strip 4 thick gives {0, 4} or {996, 4}, a corner of 10 gives {0,
  // 10} or {990, 10}, and an axis along which the strip runs gives {10, 980}, so edges and corners
  // do not overlap.
  if (atStart) return {0, thickness};
  if (atEnd) return {length - thickness, thickness};
  return {kCornerSize, length - 2 * kCornerSize};
}

}  // namespace

NUVWindowButtonContainer::NUVWindowButtonContainer(QWidget* parent)
    : QWidget(parent),
      closeButtonView(new WindowButton("关闭", "window_close", this)),
      miniaturizeButtonView(new WindowButton("最小化", "window_minimise", this)),
      zoomButtonView(new WindowButton("最大化", "window_zoom", this)) {
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins({});
  row->setSpacing(0);
  for (QAbstractButton* button : {closeButtonView, miniaturizeButtonView, zoomButtonView})
    row->addWidget(button);
  // Needed besides WindowActivate: when the focus goes to another window or to a menu of this one,
  // the buttons must look again at which of their pictures applies.
  connect(qGuiApp, &QGuiApplication::focusWindowChanged, this,
          &NUVWindowButtonContainer::setNeedsDisplayForStandardWindowButtons);
}

void NUVWindowButtonContainer::setMouseInside(bool inside) {
  mMouseInside = inside;
  setNeedsDisplayForStandardWindowButtons();
}

void NUVWindowButtonContainer::setNeedsDisplayForStandardWindowButtons() {
  for (QAbstractButton* button : {closeButtonView, miniaturizeButtonView, zoomButtonView})
    button->update();
}

MVBackView::MVBackView(QWidget* parent) : QWidget(parent) {
  setFocusPolicy(Qt::ClickFocus);
  mSingleClick.setSingleShot(true);
  // Runs out only if no double click has stopped it. The delegate is a weak reference, so it is
  // checked at that moment rather than at the press.
  mSingleClick.callOnTimeout(this, [this] {
    if (delegate) delegate->backViewMouseDown(1);
  });
}

void MVBackView::paintEvent(QPaintEvent* event) {
  QPainter(this).fillRect(event->rect(), backGroundColor.isValid() ? backGroundColor : Qt::black);
}

void MVBackView::mousePressEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  mPressed = event->pos();
  mSingleClick.start(QApplication::doubleClickInterval());
}

// The desktop takes the pointer for a move, so beginning one at the press would lose double clicks.
void MVBackView::mouseMoveEvent(QMouseEvent* event) {
  // mPressed is not cleared at a release, so the button is checked as well: a move with only the
  // right button held must not drag the window from an old press.
  if (!mPressed || !event->buttons().testFlag(Qt::LeftButton)) return;
  // With a drag distance of 10, a move of 3 across and 2 down reaches the limit of 5 and begins
  // the drag.
  if ((event->pos() - *mPressed).manhattanLength() < QApplication::startDragDistance() / 2) return;
  // Cleared so that one press begins at most one move.
  mPressed.reset();
  window()->windowHandle()->startSystemMove();
}

void MVBackView::mouseDoubleClickEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  // Qt sends the second press here instead of to mousePressEvent. Forgetting the first keeps a
  // small movement during the double click from dragging the window, and stopping the timer keeps
  // a 1 from following the 2.
  mPressed.reset();
  mSingleClick.stop();
  if (delegate) delegate->backViewMouseDown(2);
}

ResizeEdges::ResizeEdges(QWidget* window) : QObject(window), mWindow(window) {
  const std::pair<Qt::Edges, Qt::CursorShape> grips[] = {
      {Qt::LeftEdge, Qt::SizeHorCursor},
      {Qt::RightEdge, Qt::SizeHorCursor},
      {Qt::TopEdge, Qt::SizeVerCursor},
      {Qt::BottomEdge, Qt::SizeVerCursor},
      {Qt::LeftEdge | Qt::TopEdge, Qt::SizeFDiagCursor},
      {Qt::RightEdge | Qt::BottomEdge, Qt::SizeFDiagCursor},
      {Qt::RightEdge | Qt::TopEdge, Qt::SizeBDiagCursor},
      {Qt::LeftEdge | Qt::BottomEdge, Qt::SizeBDiagCursor}};
  for (const auto& [edges, cursor] : grips) {
    // A plain child widget paints nothing, so the strip is invisible and only its cursor shows. It
    // gets its place at the window's first resize event.
    auto* grip = new QWidget(window);
    grip->setCursor(cursor);
    grip->installEventFilter(this);
    mGrips[grip] = edges;
  }
  window->installEventFilter(this);
}

bool ResizeEdges::eventFilter(QObject* object, QEvent* event) {
  // The window's events are only watched and go on to it. The other objects filtered are the
  // grips, which makes the cast below valid.
  if (object == mWindow) {
    if (event->type() == QEvent::Resize || event->type() == QEvent::WindowStateChange) place();
    return false;
  }
  return event->type() == QEvent::MouseButtonPress &&
         static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton &&
         mWindow->windowHandle()->startSystemResize(mGrips.value(static_cast<QWidget*>(object)));
}

void ResizeEdges::place() {
  for (const auto [grip, edges] : mGrips.asKeyValueRange()) {
    // A corner joins two edges and so has two bits set, a side only one.
    const bool isCorner = qPopulationCount(static_cast<quint32>(edges.toInt())) == 2;
    const int thickness = isCorner ? kCornerSize : kEdgeWidth;
    const auto [x, width] =
        gripSpan(edges & Qt::LeftEdge, edges & Qt::RightEdge, thickness, mWindow->width());
    const auto [y, height] =
        gripSpan(edges & Qt::TopEdge, edges & Qt::BottomEdge, thickness, mWindow->height());
    grip->setGeometry(x, y, width, height);
    // Nothing can be resized while the window fills the screen, and the strips would cover the
    // content at its rim. The state can change without a resize, hence the second event in
    // eventFilter.
    grip->setHidden(mWindow->isMaximized() || mWindow->isFullScreen());
  }
}
