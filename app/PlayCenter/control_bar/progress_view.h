#pragma once

#include <QTimer>

#include "app/PlayCenter/popovers/progress_backing_view.h"

class QLabel;

class MVProgressViewDelegate {
 public:
  // A fraction of the video, from 0 to 1.
  virtual void progressSeekToDouble(double /*fraction*/) {}

 protected:
  ~MVProgressViewDelegate() = default;
};

// The progress bar with its knob and the mark where a trial ends. A click seeks at once, a drag
// when it has come to rest.
class MVProgressView : public QWidget, public MVProgressBackingViewDelegate {
 public:
  explicit MVProgressView(QWidget* parent = nullptr);

  void initData();
  // Also hides the trial mark and cancels a pending seek.
  void resetProgress();
  void setPlayDoubleValue(double fraction);
  void setCacheDoubleValue(double fraction) { backingView->setCacheDoubleValue(fraction); }
  void showTestSeeSign(double fraction, double trialSeconds);
  void enlargeHeight() { backingView->enlargeHeight(); }
  void normalHeight() { backingView->normalHeight(); }
  double progressValue(const QPointF& pointer) const { return backingView->progressValue(pointer); }

  // Shows the position at once, and seeks there unless another call follows soon.
  void startSeekTimeOut(double fraction);
  bool isSeeking() const { return mSeekTimer.isActive(); }
  // Such a seek, without the wait for another call.
  void seekAtOnce();

  void progressBackingViewPlayPointDidChange(MVProgressBackingView* sender,
                                             double fraction) override;

  kit::Weak<MVProgressViewDelegate> delegate;
  MVProgressBackingView* const backingView;

 protected:
  void mouseMoveEvent(QMouseEvent* event) override;
  void resizeEvent(QResizeEvent*) override { placeSubviews(); }

 private:
  void initUI();
  void placeSubviews();
  void seekTimeOut();

  QLabel* const mSliderIcon;
  QLabel* const mSignSliderIcon;
  QTimer mSeekTimer;
  double mSeekFraction = 0;
  double mTrialFraction = 0;
};
