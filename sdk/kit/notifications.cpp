/*
 * Passes named notifications to observers through one signal, which every handler filters by name.
 * post() emits at once, while postQueued() goes through the application's event queue. There, a
 * notification without an object waits only once per name: mWaiting, guarded by mMutex, remembers
 * which names are under way.
 */
#include "sdk/kit/notifications.h"

#include <QCoreApplication>
#include <QSet>

#include <mutex>
#include <utility>

namespace kit {
namespace {

class Center : public QObject {
  Q_OBJECT

 public:
  std::mutex mMutex;
  QSet<QString> mWaiting;

 signals:
  void posted(const QString& name, const QVariant& object);
};

Center& center() {
  static auto* center = new Center;  // Other threads may post until the very end.
  return *center;
}

}  // namespace

QMetaObject::Connection Notifications::observe(const QString& name, QObject* context,
                                               Handler handler) {
  // Qt drops the connection with its context and calls the handler in the context's thread.
  return QObject::connect(
      &center(), &Center::posted, context,
      [name, handler = std::move(handler)](const QString& posted, const QVariant& object) {
        if (posted == name) handler(object);
      });
}

void Notifications::post(const QString& name, const QVariant& object) {
  emit center().posted(name, object);
}

void Notifications::postQueued(const QString& name, const QVariant& object) {
  if (!object.isValid()) {
    const std::lock_guard lock(center().mMutex);
    if (center().mWaiting.contains(name)) return;
    center().mWaiting.insert(name);
  }
  const auto deliver = [name, object] {
    // The name goes before the handlers run, so one that queues it again gets a new delivery. The
    // lock is released by then too, or that call would deadlock.
    if (!object.isValid()) {
      const std::lock_guard lock(center().mMutex);
      center().mWaiting.remove(name);
    }
    post(name, object);
  };
  QMetaObject::invokeMethod(qApp, deliver, Qt::QueuedConnection);
}

}  // namespace kit

#include "notifications.moc"
