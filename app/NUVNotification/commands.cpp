/*
 * Passes commands on to kit::Notifications, to be delivered at once or from the queue.
 */
#include "app/NUVNotification/commands.h"

void NUVNotification::syncPostNotify(const QString& name, const QVariant& param) {
  kit::Notifications::post(name, param);
}

void NUVNotification::asyncPostNotify(const QString& name, const QVariant& param) {
  kit::Notifications::postQueued(name, param);
}
