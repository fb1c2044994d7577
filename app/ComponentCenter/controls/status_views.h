#pragma once

#include <QTimer>
#include <QVariantAnimation>

#include <functional>

#include "app/ComponentCenter/controls/views.h"

class QLabel;

// Views that tell of progress, waiting and failure.

// A bar that fills from the left.
class MVProgressIndicator : public QWidget {
 public:
  using QWidget::QWidget;

  // Repaints at once. The other members show with the next painting.
  void setCurrentValue(double value);
  double currentValue() const { return mCurrentValue; }

  double minValue = 0;
  double maxValue = 100;
  QColor indicatorColor = Qt::blue;
  QColor indicatorBackColor{170, 170, 170, 128};

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  double mCurrentValue = 0;
};

// A percentage as a bar in the theme's accent.
class CustomProgressView : public QWidget {
 public:
  using QWidget::QWidget;

  void setFloatValue(float percent);
  float floatValue() const { return mFloatValue; }

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  float mFloatValue = 0;
};

// A turning ring. It appears half a second after the start, so that a short wait shows nothing.
class LoadingView : public QWidget {
 public:
  explicit LoadingView(QWidget* parent = nullptr);

  void startAnimating();
  void stopAnimating();
  // Also during the first half second.
  bool animating() const { return mAnimating; }

 private:
  void buildAnimation();

  QLabel* const mContainView;
  QVariantAnimation mAnimation;
  QTimer mDelay;
  bool mAnimating = false;
};

// Fills the middle of a page that has nothing to show: a picture of app/images over what is
// missing, and the way to get it.
void fillEmptyPage(QWidget* page, const QString& picture, const QString& text, const QString& hint);

// Stands in for a page that could not be loaded. Clicks beside its button go nowhere.
class NUVNetworkErrorView : public MVView {
 public:
  explicit NUVNetworkErrorView(QWidget* parent = nullptr);

  // Asks the application, from the event loop, to load the current page again.
  virtual void refresh();

  // Runs every few seconds while the view is shown. Only a success may be noticed.
  std::function<void()> tryQuietly;

 protected:
  void showEvent(QShowEvent*) override;
  void hideEvent(QHideEvent*) override { mNextTry.stop(); }
  void mousePressEvent(QMouseEvent*) override {}
  void mouseReleaseEvent(QMouseEvent*) override {}

 private:
  QTimer mNextTry;
};
