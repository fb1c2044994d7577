#pragma once

#include <QRegion>
#include <QWidget>

namespace kit {

// What is left of the box behind round corners, for a mask.
QRegion roundedRegion(const QRect& box, int radius);

// Sets a window without the desktop's frame off from what lies behind it: a thin line along its
// edge, and round corners where the desktop composes its windows. A maximised window has neither.
class WindowEdge : public QWidget {
 public:
  // After the window's other children are made.
  explicit WindowEdge(QWidget* window);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  bool eventFilter(QObject* object, QEvent* event) override;
  void follow();

  bool mIsRound = false;
};

}  // namespace kit
