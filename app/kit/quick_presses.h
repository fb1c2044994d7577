#pragma once

#include <QPoint>

class QMouseEvent;

namespace kit {

// Presses at one place, each soon after the last. All are meant for what was there at the first,
// which may have gone or be covered by the next.
class QuickPresses {
 public:
  void begin(const QMouseEvent& press);
  // Whether that press is one more of them.
  bool goOnWith(const QMouseEvent& press);

 private:
  struct Press {
    QPoint place;              // on the screen
    quint64 milliseconds = 0;  // by the event's own time, as a busy machine may deliver it late
  };

  // Of all objects. A window that is made by a press begins with it.
  static Press sLatest;

  Press mLast = sLatest;
};

}  // namespace kit
