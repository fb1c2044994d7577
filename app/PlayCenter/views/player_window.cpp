#include "app/PlayCenter/views/player_window.h"

#include <QDropEvent>
#include <QFileInfo>
#include <QGuiApplication>
#include <QMimeData>
#include <QScreen>
#include <QWindow>

#include "app/PlayCenter/video_tools/video_files.h"
#include "app/kit/desktop.h"
#include "app/kit/pin_layout.h"
#include "app/kit/window_edge.h"
#include "sdk/kit/file_text.h"

namespace {

constexpr QSize kFirstSize(960, 540);
constexpr int kEdgeWidth = 4;
constexpr int kCornerWidth = 10;

QString firstPath(const QDropEvent& event) {
  return kit::pathOfUrl(event.mimeData()->urls().value(0));
}

Qt::CursorShape cursorFor(Qt::Edges edges) {
  const bool horizontal = edges & (Qt::LeftEdge | Qt::RightEdge);
  const bool vertical = edges & (Qt::TopEdge | Qt::BottomEdge);
  if (!vertical) return Qt::SizeHorCursor;
  if (!horizontal) return Qt::SizeVerCursor;
  return edges.testFlag(Qt::LeftEdge) == edges.testFlag(Qt::TopEdge) ? Qt::SizeFDiagCursor
                                                                     : Qt::SizeBDiagCursor;
}

}  // namespace

// The window manager's own resizing could neither hold the film's shape nor tell when it ends.
class PlayerWindow::EdgeHandle : public QWidget {
 public:
  EdgeHandle(PlayerWindow* window, Qt::Edges edges)
      : QWidget(window), mWindow(window), mEdges(edges) {
    setCursor(cursorFor(edges));
  }

 protected:
  void mousePressEvent(QMouseEvent* event) override {
    mStart = mWindow->geometry();
    mGrip = event->globalPosition().toPoint();
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    mWindow->resizeByEdges(mEdges, mStart, event->globalPosition().toPoint() - mGrip);
  }
  void mouseReleaseEvent(QMouseEvent*) override { emit mWindow->didEndLiveResize(); }

 private:
  PlayerWindow* const mWindow;
  const Qt::Edges mEdges;
  QRect mStart;
  QPoint mGrip;
};

PlayerWindow::PlayerWindow() : QWidget(nullptr, Qt::Window | Qt::FramelessWindowHint) {
  QPalette black = palette();
  black.setColor(QPalette::Window, Qt::black);
  setPalette(black);
  setAcceptDrops(true);
  QRect frame({}, kFirstSize);
  frame.moveCenter(screen()->availableGeometry().center());
  setGeometry(kit::fittedOntoScreen(frame));
  addEdgeHandles();
  new kit::WindowEdge(this);
  connect(qGuiApp, &QGuiApplication::focusWindowChanged, this, [this](const QWindow* focused) {
    emit activeChanged(isActiveWindow() || kit::isPopoverOf(focused, this));
  });
}

bool PlayerWindow::canSuppportSubtitleType(const QString& extension) {
  return subtitleExtensions().contains(extension, Qt::CaseInsensitive);
}

bool PlayerWindow::canSupportVideoType(const QString& extension) {
  return videoExtensions().contains(extension, Qt::CaseInsensitive);
}

void PlayerWindow::setContentView(QWidget* view) {
  static_cast<kit::PinLayout*>(layout())->pin(view).fill();
  view->lower();
}

void PlayerWindow::addEdgeHandles() {
  constexpr Qt::Edges kHandles[] = {Qt::LeftEdge,
                                    Qt::RightEdge,
                                    Qt::TopEdge,
                                    Qt::BottomEdge,
                                    Qt::LeftEdge | Qt::TopEdge,
                                    Qt::RightEdge | Qt::TopEdge,
                                    Qt::LeftEdge | Qt::BottomEdge,
                                    Qt::RightEdge | Qt::BottomEdge};
  auto* pins = new kit::PinLayout(this);
  for (const Qt::Edges edges : kHandles) {
    const bool sideways = edges & (Qt::LeftEdge | Qt::RightEdge);
    const bool upright = edges & (Qt::TopEdge | Qt::BottomEdge);
    const int thickness = sideways && upright ? kCornerWidth : kEdgeWidth;
    mHandles << new EdgeHandle(this, edges);
    auto& pin = pins->pin(mHandles.last());
    if (!(edges & Qt::RightEdge)) pin.left();
    if (!(edges & Qt::LeftEdge)) pin.right();
    if (!(edges & Qt::BottomEdge)) pin.top();
    if (!(edges & Qt::TopEdge)) pin.bottom();
    if (sideways) pin.width(thickness);
    if (upright) pin.height(thickness);
  }
}

void PlayerWindow::resizeByEdges(Qt::Edges edges, const QRect& start, const QPoint& travel) {
  const int across = edges.testFlag(Qt::RightEdge) - edges.testFlag(Qt::LeftEdge);
  const int down = edges.testFlag(Qt::BottomEdge) - edges.testFlag(Qt::TopEdge);
  QSize size =
      (start.size() + QSize(across * travel.x(), down * travel.y())).expandedTo(minimumSize());
  if (willResize) size = willResize(size, across == 0).expandedTo(minimumSize());
  QRect frame(start.topLeft(), size);
  if (across < 0) frame.moveRight(start.right());
  if (down < 0) frame.moveBottom(start.bottom());
  setGeometry(frame);
}

void PlayerWindow::dragEnterEvent(QDragEnterEvent* event) {
  const QString extension = QFileInfo(firstPath(*event)).suffix();
  if (!canSuppportSubtitleType(extension) && !canSupportVideoType(extension)) return;
  event->setDropAction(Qt::CopyAction);
  event->accept();
}

void PlayerWindow::dropEvent(QDropEvent* event) {
  event->setDropAction(Qt::CopyAction);
  event->accept();
  if (!dragDelegate) return;
  const QString path = firstPath(*event);
  const QString extension = QFileInfo(path).suffix();
  if (canSuppportSubtitleType(extension)) {
    dragDelegate->playerWindowDidDragFileWithPath(this, path);
  } else if (canSupportVideoType(extension)) {
    dragDelegate->playerWindowDidDragVideoWithPath(this, path);
  }
}

void PlayerWindow::showEvent(QShowEvent*) { kit::growInBlack(*windowHandle()); }

void PlayerWindow::changeEvent(QEvent* event) {
  if (event->type() != QEvent::WindowStateChange || isFullScreen() == mWasFullScreen) return;
  mWasFullScreen = isFullScreen();
  for (QWidget* handle : mHandles) handle->setHidden(mWasFullScreen);
  emit fullScreenChanged(mWasFullScreen);
}

int windowLevel(const QWidget* view) {
  const QWindow* handle = view->window()->windowHandle();
  return handle && handle->flags().testFlag(Qt::WindowStaysOnTopHint) ? kStatusWindowLevel
                                                                      : kNormalWindowLevel;
}

void setWindowLevel(QWidget* view, int level) {
  // The widget's own setWindowFlag would build the window anew, and the video surface with it.
  QWindow* handle = view->window()->windowHandle();
  if (handle && windowLevel(view) != level)
    handle->setFlag(Qt::WindowStaysOnTopHint, level == kStatusWindowLevel);
}
