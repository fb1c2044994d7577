#pragma once

#include <QRegion>
#include <QWidget>

#include <array>

namespace kit {

// What is left of the box behind round corners, for a mask.
QRegion roundedRegion(const QRect& box, int radius);

// Sets a window without the desktop's frame off from what lies behind it: a thin line along its
// edge, and round corners where the desktop composes its windows. A maximised window has neither.
class WindowEdge : public QObject {
 public:
  // After the window's other children are made.
  explicit WindowEdge(QWidget* window);

 private:
  bool eventFilter(QObject* object, QEvent* event) override;
  void follow();

  QWidget* const mWindow;
  std::array<QWidget*, 4> mSides;
  bool mIsRound = false;
};

}  // namespace kit
