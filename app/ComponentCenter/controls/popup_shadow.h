#pragma once

#include <QPixmap>
#include <QWidget>

// The shadow that a popup throws on the window below. It is drawn in that window, as not every
// desktop shows the clear parts of a popup's own; there it also rounds that. It comes, follows and
// goes with the popup.
class PopupShadow : public QWidget {
 public:
  // Where a point of a view lies on the screen. Qt's own answer is wrong for a new window that the
  // window manager has yet to place.
  using OnScreen = QPoint (*)(const QWidget* view, const QPoint& point);

  PopupShadow(QWidget* popup, QWidget* window, OnScreen onScreen = &toScreen);

 protected:
  bool eventFilter(QObject* popup, QEvent* event) override;
  void paintEvent(QPaintEvent*) override;

 private:
  static QPoint toScreen(const QWidget* view, const QPoint& point) {
    return view->mapToGlobal(point);
  }
  void follow();

  QWidget* const mPopup;
  const OnScreen mOnScreen;
  QPixmap mLook;
};
