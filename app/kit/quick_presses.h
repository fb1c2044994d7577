#pragma once

#include <QDeadlineTimer>
#include <QPoint>

namespace kit {

// Presses at one place, each soon after the last. All are meant for what was there at the first,
// which may have gone or be covered by the next.
class QuickPresses {
 public:
  void begin(const QPoint& onScreen);
  // Whether that press is one more of them.
  bool goOnWith(const QPoint& onScreen);

 private:
  QPoint mPlace;
  QDeadlineTimer mEnd;
};

}  // namespace kit
