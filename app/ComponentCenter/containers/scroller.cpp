#include "app/ComponentCenter/containers/scroller.h"

#include <QCoreApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>

#include <cmath>

#include "app/ComponentCenter/containers/scroll_view.h"
#include "app/ComponentCenter/controls/view_additions.h"

namespace {

constexpr qreal kKnobWidth = 6;
constexpr qreal kKnobRadius = 3;
constexpr qreal kShortestKnob = 20;
constexpr int kFadeMs = 150;
constexpr int kShownMs = 2000;

}  // namespace

MVScroller::MVScroller(QWidget* parent) : QWidget(parent) {
  mFade.setDuration(kFadeMs);
  connect(&mFade, &QVariantAnimation::valueChanged, this, [this](const QVariant& opacity) {
    if (mFade.state() != QAbstractAnimation::Running) return;
    mOpacity = opacity.toReal();
    update();
  });
  connect(&mFade, &QVariantAnimation::finished, this, [this] {
    if (mFade.endValue().toReal() > 0) return;
    hide();
    mFlag = 0;
  });
  mHideTimer.setSingleShot(true);
  connect(&mHideTimer, &QTimer::timeout, this, [this] {
    // Hiding would take the knob out of the user's hand. Letting go starts the time anew.
    if (mHitPart == Part::None) fadeTo(0);
  });
}

void MVScroller::setKnobColor(const QColor& color) {
  mKnobColor = color;
  update();
}

void MVScroller::setKnobProportion(qreal proportion) {
  mKnobProportion = qBound(0.0, proportion, 1.0);
  update();
}

void MVScroller::setFloatValue(float value) {
  if (std::isnan(value)) return;
  showForAWhile();
  mFloatValue = qBound(0.0f, value, 1.0f);
  update();
}

void MVScroller::showForAWhile() {
  if (invisible || (scrollView && !scrollView->showVerticalScroller())) return;
  if (parentWidget()) show();
  if (!mHideTimer.isActive()) fadeTo(1);
  ++mFlag;
  mHideTimer.start(kShownMs);
}

void MVScroller::fadeTo(qreal opacity) {
  mFade.stop();
  mFade.setStartValue(mOpacity);
  mFade.setEndValue(opacity);
  mFade.start();
}

void MVScroller::placeInView(QWidget* view, const QRect& frame, Qt::Edge side) {
  if (parentWidget()) parentWidget()->removeEventFilter(this);
  view::xui_bringSubviewToFront(view, this);
  view->installEventFilter(this);
  setGeometry(frame);
  mSide = side;
  mDistances = {frame.left(), frame.top(), view->rect().right() - frame.right(),
                view->rect().bottom() - frame.bottom()};
}

bool MVScroller::eventFilter(QObject* parent, QEvent* event) {
  if (parent != parentWidget() || event->type() != QEvent::Resize) return false;
  const QRect room = parentWidget()->rect() - mDistances;
  const int x = mSide == Qt::RightEdge ? room.right() + 1 - width() : room.left();
  setGeometry(x, room.top(), width(), qMax(0, room.height()));
  return false;
}

QRectF MVScroller::rectForPart(Part part) const {
  if (part == Part::KnobSlot) return rect();
  if (part == Part::None || mKnobProportion >= 1) return {};
  const qreal length = qMin<qreal>(height(), qMax(kShortestKnob, mKnobProportion * height()));
  return {0, mFloatValue * (height() - length), qreal(width()), length};
}

MVScroller::Part MVScroller::testPart(const QPointF& point) {
  for (const Part part : {Part::Knob, Part::KnobSlot}) {
    if (rectForPart(part).contains(point)) return part;
  }
  if (height() > 0) setFloatValue(float(point.y() / height()));
  return Part::None;
}

void MVScroller::paintEvent(QPaintEvent*) { drawKnob(); }

void MVScroller::drawKnob() {
  const QRectF knob = rectForPart(Part::Knob);
  if (knob.isEmpty() || !mKnobColor.isValid()) return;
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setOpacity(mOpacity);
  painter.setPen(Qt::NoPen);
  painter.setBrush(mKnobColor);
  painter.drawRoundedRect(QRectF((width() - kKnobWidth) / 2, knob.y(), kKnobWidth, knob.height()),
                          kKnobRadius, kKnobRadius);
}

// A press beside the knob brings the knob's middle to the pointer.
void MVScroller::mousePressEvent(QMouseEvent* event) {
  const QRectF knob = rectForPart(Part::Knob);
  if (event->button() != Qt::LeftButton || knob.isEmpty()) return QWidget::mousePressEvent(event);
  if (!isActiveWindow() && !acceptsFirstMouse()) return;
  const qreal y = event->position().y();
  mGrip = testPart(event->position()) == Part::Knob ? y - knob.top() : knob.height() / 2;
  mHitPart = Part::Knob;
  dragKnobTo(y);
}

void MVScroller::mouseMoveEvent(QMouseEvent* event) {
  if (mHitPart == Part::Knob) dragKnobTo(event->position().y());
}

void MVScroller::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton || mHitPart == Part::None) return;
  mHitPart = Part::None;
  showForAWhile();
}

// In another view it lies over the content without being inside the scroll view.
void MVScroller::wheelEvent(QWheelEvent* event) {
  if (!scrollView) return QWidget::wheelEvent(event);
  QCoreApplication::sendEvent(scrollView->verticalScrollBar(), event);
}

void MVScroller::dragKnobTo(qreal y) {
  const qreal travel = height() - rectForPart(Part::Knob).height();
  if (travel <= 0) return;
  setFloatValue(float((y - mGrip) / travel));
  if (!scrollView) return;
  QScrollBar* position = scrollView->verticalScrollBar();
  scrollView->horizontalScrollBar()->setValue(0);
  position->setValue(qRound(mFloatValue * position->maximum()));
}
