/*
 * An event filter restarts a single-shot timer at each resize, so one notification follows the
 * last.
 */
#include "app/kit/live_resize.h"

#include <QEvent>
#include <QTimer>
#include <QWidget>

#include "sdk/kit/notifications.h"

namespace kit {
namespace {

constexpr int kRestMs = 150;

class RestTimer : public QTimer {
 public:
  explicit RestTimer(QWidget* window) : QTimer(window) {
    // The name is how watchLiveResize() finds an earlier timer.
    setObjectName(kDidEndLiveResize);
    setSingleShot(true);
    callOnTimeout([] { Notifications::post(kDidEndLiveResize); });
    window->installEventFilter(this);
  }

  bool eventFilter(QObject*, QEvent* event) override {
    // Resizes at 0, 100 and 200 ms post once, at about 350.
    if (event->type() == QEvent::Resize) start(kRestMs);
    return false;
  }
};

}  // namespace

void watchLiveResize(QWidget* window) {
  if (!window->findChild<QTimer*>(kDidEndLiveResize, Qt::FindDirectChildrenOnly))
    new RestTimer(window);
}

}  // namespace kit
