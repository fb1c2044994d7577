#include "app/kit/window_edge.h"

#include <QEvent>
#include <QPainter>

#include <cmath>

#include "app/kit/desktop.h"

namespace kit {
namespace {

constexpr int kCornerRadius = 10;
constexpr QColor kLineColor(255, 255, 255, 31);

class Side : public QWidget {
 public:
  explicit Side(QWidget* window) : QWidget(window) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
  }

 protected:
  // With every picture of a film. Qt would wake its threads for more lines at once, which costs a
  // film a quarter more of the processor.
  void paintEvent(QPaintEvent*) override {
    constexpr int kMostLines = 32;
    QPainter painter(this);
    for (int y = 0; y < height(); y += kMostLines)
      painter.fillRect(0, y, width(), std::min(kMostLines, height() - y), kLineColor);
  }
};

}  // namespace

QRegion roundedRegion(const QRect& box, int radius) {
  QRegion region = box.adjusted(0, radius, 0, -radius);
  for (int row = 0; row < radius; ++row) {
    const qreal up = radius - row - 0.5;  // from the corner's centre
    const int inset = qRound(radius - std::sqrt(radius * radius - up * up));
    const QRect line(box.x() + inset, box.y() + row, box.width() - 2 * inset, 1);
    region += line;
    region += line.translated(0, box.height() - 1 - 2 * row);
  }
  return region;
}

WindowEdge::WindowEdge(QWidget* window) : QObject(window), mWindow(window) {
  for (QWidget*& side : mSides) side = new Side(window);
  window->installEventFilter(this);
}

bool WindowEdge::eventFilter(QObject*, QEvent* event) {
  // A compositor may have come or gone since the window was last shown.
  if (event->type() == QEvent::Show) mIsRound = windowsCanBeTranslucent();
  if (event->type() == QEvent::Show || event->type() == QEvent::Resize ||
      event->type() == QEvent::WindowStateChange)
    follow();
  return false;
}

void WindowEdge::follow() {
  const bool fillsScreen = mWindow->isMaximized() || mWindow->isFullScreen();
  for (QWidget* side : mSides) side->setHidden(fillsScreen);
  if (fillsScreen || !mIsRound) mWindow->clearMask();
  if (fillsScreen) return;

  const QRect box = mWindow->rect();
  const int radius = mIsRound ? kCornerRadius : 0;
  const QRegion shape = roundedRegion(box, radius);
  if (mIsRound) mWindow->setMask(shape);
  const QRegion line = shape - roundedRegion(box.adjusted(1, 1, -1, -1), std::max(radius - 1, 0));
  // The upper and the lower side have the corners.
  const int thickness = std::max(radius, 1);
  const int length = box.height() - 2 * thickness;
  const QRect places[] = {{0, 0, box.width(), thickness},
                          {0, box.height() - thickness, box.width(), thickness},
                          {0, thickness, 1, length},
                          {box.width() - 1, thickness, 1, length}};
  for (size_t i = 0; i < mSides.size(); ++i) {
    mSides[i]->setGeometry(places[i]);
    mSides[i]->setMask((line & places[i]).translated(-places[i].topLeft()));
  }
}

}  // namespace kit
