#pragma once

#include <QTimer>
#include <QVariantAnimation>

class CMSLoadTipView;
class LoadingView;
class QWidget;

// The turning ring in the middle of the page area, and the tip that slides in at its top.
class LoadIndicator : public QObject {
 public:
  explicit LoadIndicator(QWidget* area);

  void startLoading();
  void endLoading();
  // Tells of it only where the tip is shown already.
  void errorLoading();
  // At once, and without a word.
  void remove();

  CMSLoadTipView* const cmsLoadTipView;
  LoadingView* const loadingView;

 private:
  bool eventFilter(QObject* area, QEvent* event) override;
  void showLoadingTip();
  void loadingViewDisapperAnimation();
  void slideTipTo(int top);
  void place();

  QWidget* const mArea;
  QVariantAnimation mSlide;
  QTimer mExitDelay;
};
