#pragma once

#include <QPixmap>
#include <QWidget>

// The shadow that a popup throws on the window below. It is drawn in that window, as not every
// desktop shows the clear parts of a popup's own; there it also rounds that. It comes, follows and
// goes with the popup.
class PopupShadow : public QWidget {
 public:
  PopupShadow(QWidget* popup, QWidget* window);

 protected:
  bool eventFilter(QObject* popup, QEvent* event) override;
  void paintEvent(QPaintEvent*) override;

 private:
  void follow();

  QWidget* const mPopup;
  QPixmap mLook;
};
