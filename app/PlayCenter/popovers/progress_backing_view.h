#pragma once

#include <QWidget>

#include "sdk/kit/weak.h"

class MVProgressBackingView;

class MVProgressBackingViewDelegate {
 public:
  virtual void progressBackingViewPlayPointDidChange(MVProgressBackingView* sender,
                                                     double fraction) = 0;

 protected:
  ~MVProgressBackingViewDelegate() = default;
};

// The track of the progress bar with its cached and its played part. Values are fractions of its
// width. It reports a press; moves and drags go on to its parent.
class MVProgressBackingView : public QWidget {
 public:
  explicit MVProgressBackingView(QWidget* parent = nullptr);

  void setPlayDoubleValue(double fraction);
  double playDoubleValue() const { return mPlayDoubleValue; }
  void setCacheDoubleValue(double fraction);
  void enlargeHeight() { setLayerHeight(kThickHeight); }
  void normalHeight() { setLayerHeight(kThinHeight); }
  // Under this point of the screen: 0 or more.
  double progressValue(const QPointF& pointer) const;
  // The x where the played part ends.
  double currentPlayPoint() const;

  kit::Weak<MVProgressBackingViewDelegate> delegate;

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent*) override {}

 private:
  static constexpr int kThinHeight = 4;
  static constexpr int kThickHeight = 8;

  void setLayerHeight(int height);

  double mPlayDoubleValue = 0;
  double mCacheDoubleValue = 0;
  int mLayerHeight = kThinHeight;
};
