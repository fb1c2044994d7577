#include "app/ComponentCenter/containers/scroll_view.h"

#include <QKeyEvent>
#include <QScrollBar>
#include <QWheelEvent>

namespace {

constexpr int kScrollerWidth = 10;
constexpr int kLeftScrollerHeight = 11;  // at first; it grows with its view
constexpr int kEndPhaseMs = 300;
constexpr int kPagingMs = 300;

}  // namespace

MVScrollView::MVScrollView(QWidget* parent) : QScrollArea(parent) {
  setFrameShape(NoFrame);
  setFocusPolicy(Qt::ClickFocus);  // Tab goes through input fields; nothing would show it here
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  viewport()->setAutoFillBackground(false);
  setScroller();
  connect(verticalScrollBar(), &QScrollBar::rangeChanged, this,
          &MVScrollView::reflectScrolledClipView);

  mEndTimer.setSingleShot(true);
  connect(&mEndTimer, &QTimer::timeout, this, &MVScrollView::setEndPhase);

  mPaging.setDuration(kPagingMs);
  mPaging.setEasingCurve(QEasingCurve::InOutQuad);
  connect(&mPaging, &QVariantAnimation::valueChanged, this, [this](const QVariant& x) {
    // Setting its ends also reports values.
    if (mPaging.state() == QAbstractAnimation::Running) horizontalScrollBar()->setValue(x.toInt());
  });
  connect(&mPaging, &QVariantAnimation::finished, this, &MVScrollView::updateDocumentPositionInfo);
}

MVScrollView::~MVScrollView() {
  verticalScrollBar()->disconnect(this);
  delete mOuterScroller;
}

void MVScrollView::setScroller() {
  mOuterScroller = new MVScroller(this);
  mOuterScroller->scrollView = this;
  placeScrollerAtRightOf(this);
}

void MVScrollView::placeScrollerAtRightOf(QWidget* view) {
  const QRect frame(view->width() - kScrollerWidth, 0, kScrollerWidth, view->height());
  mOuterScroller->placeInView(view, frame, Qt::RightEdge);
}

void MVScrollView::setOuterScrollerWithPosition(ScrollerPosition position, QWidget* view) {
  if (!mOuterScroller) setScroller();
  mUsingOuterFrame = true;
  if (position == ScrollerPosition::Right) {
    placeScrollerAtRightOf(view);
  } else if (position == ScrollerPosition::Left) {
    const QRect frame(0, view->height() - kLeftScrollerHeight, kScrollerWidth, kLeftScrollerHeight);
    mOuterScroller->placeInView(view, frame, Qt::LeftEdge);
  } else {
    mOuterScroller->placeInView(view, mOuterScroller->geometry(), Qt::RightEdge);
  }
}

void MVScrollView::setShowVerticalScroller(bool show) {
  mShowVerticalScroller = show;
  if (!mOuterScroller) return;
  mOuterScroller->setVisible(show);
  if (show) reflectScrolledClipView();  // fades it in
}

void MVScrollView::setVisible(bool visible) {
  if (mOuterScroller) {
    mOuterScroller->invisible = !visible;
    mOuterScroller->hide();
  }
  QScrollArea::setVisible(visible);
}

void MVScrollView::setDocumentView(QWidget* document) {
  setWidget(document);
  document->setAutoFillBackground(false);
}

QRect MVScrollView::documentVisibleRect() const {
  return {QPoint(horizontalScrollBar()->value(), verticalScrollBar()->value()), viewport()->size()};
}

// Where the content stands, or is about to: a click during a turn goes on from its end, which shows
// whole posters.
int MVScrollView::pageLeft() const {
  return mPaging.state() == QAbstractAnimation::Running ? mPaging.endValue().toInt()
                                                        : horizontalScrollBar()->value();
}

void MVScrollView::scrollToNextPage() {
  const int left = pageLeft();
  const int step = qMin(horizontalScrollBar()->maximum() - left, viewport()->width());
  if (step > 0) scrollToPointWithAniamtion({left + step, 0});
}

void MVScrollView::scrollToPreviousPage() {
  const int left = pageLeft();
  if (left > 0) scrollToPointWithAniamtion({qMax(0, left - viewport()->width()), 0});
}

void MVScrollView::scrollToPointWithAniamtion(const QPoint& point) {
  mPaging.stop();
  mPaging.setStartValue(horizontalScrollBar()->value());
  mPaging.setEndValue(point.x());
  mPaging.start();
}

void MVScrollView::updateDocumentPositionInfo() {
  mIsBeginOfDocument = horizontalScrollBar()->value() == 0;
  mIsEndOfDocument = horizontalScrollBar()->value() == horizontalScrollBar()->maximum();
  if (!delegate) return;
  delegate->scrollViewDocumentPositionIsBeginning(this, mIsBeginOfDocument, mIsEndOfDocument);
}

void MVScrollView::resizeEvent(QResizeEvent* event) {
  QScrollArea::resizeEvent(event);
  if (scrollToStartWhenResizing && !documentVisibleRect().topLeft().isNull()) scrollToBegin();
  updateDocumentPositionInfo();
  reflectScrolledClipView();
}

// Qt leaves the way to either end to the bar, which never has the focus here.
void MVScrollView::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Home)
    return verticalScrollBar()->triggerAction(QAbstractSlider::SliderToMinimum);
  if (event->key() == Qt::Key_End)
    return verticalScrollBar()->triggerAction(QAbstractSlider::SliderToMaximum);
  QScrollArea::keyPressEvent(event);
}

void MVScrollView::scrollContentsBy(int dx, int dy) {
  QScrollArea::scrollContentsBy(dx, dy);
  reflectScrolledClipView();
  contentBoundsDidChange();
}

void MVScrollView::reflectScrolledClipView() {
  const QRect visible = documentVisibleRect();
  if (!mOuterScroller || visible.isEmpty()) return;
  const int travel = verticalScrollBar()->maximum();
  mOuterScroller->setKnobProportion(qreal(visible.height()) / (visible.height() + travel));
  // While the knob is dragged it leads and the content follows.
  if (travel == 0 || mOuterScroller->hitPart() == MVScroller::Part::Knob) return;
  mOuterScroller->setFloatValue(float(visible.y()) / float(travel));
}

void MVScrollView::contentBoundsDidChange() {
  mEndTimer.start(kEndPhaseMs);
  // The phase comes first, as the delegate may scroll in turn.
  mPhase = mPhase == Phase::Ended ? Phase::Started : Phase::Live;
  if (!delegate) return;
  if (mPhase == Phase::Started) {
    delegate->scrollViewDidStartScroll(this);
  } else {
    delegate->scrollViewDidLiveScroll(this);
  }
}

void MVScrollView::setEndPhase() {
  mPhase = Phase::Ended;
  if (delegate) delegate->scrollViewDidEndScroll(this);
}

void MVNoScrollView::wheelEvent(QWheelEvent* event) { event->ignore(); }

void MVNoScrollView::keyPressEvent(QKeyEvent* event) { event->ignore(); }
