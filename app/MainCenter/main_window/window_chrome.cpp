#include "app/MainCenter/main_window/window_chrome.h"

#include <QApplication>
#include <QBoxLayout>
#include <QFileInfo>
#include <QMimeData>
#include <QMouseEvent>
#include <QPainter>
#include <QWindow>

#include "app/PlayCenter/video_tools/video_files.h"
#include "sdk/kit/file_text.h"

namespace {

constexpr qreal kDotRadius = 6;
constexpr qreal kSymbolReach = 3;
constexpr qreal kSlantedReach = 2.4;
constexpr int kEdgeWidth = 4;
constexpr int kCornerSize = 10;

class WindowButton : public QAbstractButton {
 public:
  // The symbol's strokes are measured from the button's middle.
  WindowButton(const QString& name, QColor color, QList<QLineF> symbol,
               NUVWindowButtonContainer* group)
      : QAbstractButton(group), mColor(color), mSymbol(std::move(symbol)), mGroup(group) {
    setAccessibleName(name);
    setFocusPolicy(Qt::NoFocus);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
  }

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(QRectF(rect()).center());
    painter.setPen(Qt::NoPen);
    painter.setBrush(isDown() ? mColor.darker(130) : mColor);
    painter.drawEllipse(QPointF(), kDotRadius, kDotRadius);
    if (!mGroup->mouseInGroup()) return;
    painter.setPen(QPen(mColor.darker(300), 1.3, Qt::SolidLine, Qt::RoundCap));
    painter.drawLines(mSymbol);
  }

 private:
  const QColor mColor;
  const QList<QLineF> mSymbol;
  const NUVWindowButtonContainer* const mGroup;
};

constexpr QLineF kAcross(-kSymbolReach, 0, kSymbolReach, 0);
constexpr QLineF kUpright(0, -kSymbolReach, 0, kSymbolReach);
constexpr QLineF kFalling(-kSlantedReach, -kSlantedReach, kSlantedReach, kSlantedReach);
constexpr QLineF kRising(-kSlantedReach, kSlantedReach, kSlantedReach, -kSlantedReach);

QString firstFileOf(const QDropEvent& event) {
  return kit::pathOfUrl(event.mimeData()->urls().value(0));
}

// Where a grip begins along one axis, and its length.
std::pair<int, int> gripSpan(bool atStart, bool atEnd, int thickness, int length) {
  if (atStart) return {0, thickness};
  if (atEnd) return {length - thickness, thickness};
  return {kCornerSize, length - 2 * kCornerSize};
}

}  // namespace

NUVWindowButtonContainer::NUVWindowButtonContainer(QWidget* parent)
    : QWidget(parent),
      closeButtonView(new WindowButton("关闭", {240, 96, 88}, {kFalling, kRising}, this)),
      miniaturizeButtonView(new WindowButton("最小化", {240, 184, 58}, {kAcross}, this)),
      zoomButtonView(new WindowButton("最大化", {72, 192, 88}, {kAcross, kUpright}, this)) {
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins({});
  row->setSpacing(0);
  for (QAbstractButton* button : {closeButtonView, miniaturizeButtonView, zoomButtonView})
    row->addWidget(button);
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
  setAcceptDrops(true);
  setFocusPolicy(Qt::ClickFocus);
  mSingleClick.setSingleShot(true);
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
  if (!mPressed || !event->buttons().testFlag(Qt::LeftButton)) return;
  if ((event->pos() - *mPressed).manhattanLength() < QApplication::startDragDistance() / 2) return;
  mPressed.reset();
  window()->windowHandle()->startSystemMove();
}

void MVBackView::mouseDoubleClickEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  mPressed.reset();
  mSingleClick.stop();
  if (delegate) delegate->backViewMouseDown(2);
}

void MVBackView::dragEnterEvent(QDragEnterEvent* event) {
  event->setDropAction(Qt::CopyAction);
  event->setAccepted(!firstFileOf(*event).isEmpty());
}

void MVBackView::dropEvent(QDropEvent* event) {
  event->setDropAction(Qt::CopyAction);
  event->setAccepted(videoExtensions().contains(QFileInfo(firstFileOf(*event)).suffix()));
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
    auto* grip = new QWidget(window);
    grip->setCursor(cursor);
    grip->installEventFilter(this);
    mGrips[grip] = edges;
  }
  window->installEventFilter(this);
}

bool ResizeEdges::eventFilter(QObject* object, QEvent* event) {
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
    const bool isCorner = qPopulationCount(static_cast<quint32>(edges.toInt())) == 2;
    const int thickness = isCorner ? kCornerSize : kEdgeWidth;
    const auto [x, width] =
        gripSpan(edges & Qt::LeftEdge, edges & Qt::RightEdge, thickness, mWindow->width());
    const auto [y, height] =
        gripSpan(edges & Qt::TopEdge, edges & Qt::BottomEdge, thickness, mWindow->height());
    grip->setGeometry(x, y, width, height);
    grip->setHidden(mWindow->isMaximized() || mWindow->isFullScreen());
  }
}
