#pragma once

#include <QPointer>
#include <QTimer>
#include <QVariantAnimation>
#include <QWidget>

class MVScrollView;

// A thin vertical scroller that fades in when its value is set and out two seconds later.
class MVScroller : public QWidget {
 public:
  enum class Part { None, Knob, KnobSlot };

  explicit MVScroller(QWidget* parent = nullptr);

  void setKnobColor(const QColor& color);
  QColor knobColor() const { return mKnobColor; }
  // The visible share of the document. From 1 on there is no knob.
  void setKnobProportion(qreal proportion);
  qreal knobProportion() const { return mKnobProportion; }
  // From 0 at the top to 1 at the bottom. What is no number is ignored.
  void setFloatValue(float value);
  float floatValue() const { return mFloatValue; }

  // Moves into `view`, where it keeps its distances from the top, the bottom and one side.
  void placeInView(QWidget* view, const QRect& frame, Qt::Edge side);

  QRectF rectForPart(Part part) const;
  // A point on neither knob nor slot also sets the value by its height.
  Part testPart(const QPointF& point);
  // What the pressed mouse button holds.
  Part hitPart() const { return mHitPart; }
  // The click that activates the window does not scroll.
  static constexpr bool acceptsFirstMouse() { return false; }
  // Counts the values set since it last hid itself.
  unsigned flag() const { return mFlag; }

  QPointer<MVScrollView> scrollView;
  bool invisible = false;  // keeps it from showing itself

 protected:
  bool eventFilter(QObject* parent, QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;

 private:
  void drawKnob();
  void showForAWhile();
  void fadeTo(qreal opacity);
  void dragKnobTo(qreal y);

  QColor mKnobColor{128, 128, 128, 204};
  qreal mKnobProportion = 1;
  float mFloatValue = 0;
  unsigned mFlag = 0;
  Part mHitPart = Part::None;
  qreal mGrip = 0;  // from the knob's top to the pointer that drags it

  QMargins mDistances;  // from the edges of the parent
  Qt::Edge mSide = Qt::RightEdge;

  qreal mOpacity = 0;
  QVariantAnimation mFade;
  QTimer mHideTimer;
};
