#pragma once

#include <QAbstractButton>
#include <QTimer>

#include <optional>

#include "sdk/kit/weak.h"

// What a window without the desktop's frame has in its place.

// The buttons that close, minimise and zoom. All show their symbols while the pointer is over any.
class NUVWindowButtonContainer : public QWidget {
 public:
  explicit NUVWindowButtonContainer(QWidget* parent = nullptr);

  bool mouseInGroup() const { return mMouseInside; }

  QAbstractButton* const closeButtonView;
  QAbstractButton* const miniaturizeButtonView;
  QAbstractButton* const zoomButtonView;

 protected:
  void enterEvent(QEnterEvent*) override { setMouseInside(true); }
  void leaveEvent(QEvent*) override { setMouseInside(false); }
  void hideEvent(QHideEvent*) override { setMouseInside(false); }

 private:
  void setMouseInside(bool inside);
  void setNeedsDisplayForStandardWindowButtons();

  bool mMouseInside = false;
};

class MVBackViewDelegate {
 public:
  // 2 at once for a double click; 1 when no second click has followed.
  virtual void backViewMouseDown(int clickCount) = 0;

 protected:
  ~MVBackViewDelegate() = default;
};

// The ground of the top bar. A drag on it moves the window.
class MVBackView : public QWidget {
 public:
  explicit MVBackView(QWidget* parent = nullptr);

  kit::Weak<MVBackViewDelegate> delegate;
  QColor backGroundColor;  // black when invalid

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;

 private:
  QTimer mSingleClick;
  std::optional<QPoint> mPressed;
};

// Lays clear strips along the window's edges, by which it is resized.
class ResizeEdges : public QObject {
 public:
  // After the window's other children are made.
  explicit ResizeEdges(QWidget* window);

 private:
  bool eventFilter(QObject* object, QEvent* event) override;
  void place();

  QWidget* const mWindow;
  QHash<QWidget*, Qt::Edges> mGrips;
};
