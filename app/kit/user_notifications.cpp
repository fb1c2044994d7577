/*
 * Shows notifications through the desktop's D-Bus service and reports back to a delegate.
 * Scheduled ones wait in a list served by one timer, and when due they take the same path as
 * immediate ones. The id from the desktop's reply ties later clicks and removals to a notice, so a
 * notice counts as delivered only once that reply has come.
 */
#include "app/kit/user_notifications.h"

#include <QApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingReply>

#include <utility>

namespace kit {
namespace {

constexpr char kService[] = "org.freedesktop.Notifications";
constexpr char kPath[] = "/org/freedesktop/Notifications";
constexpr char kClickAction[] = "default";
constexpr char kButtonAction[] = "action";
constexpr char kOtherAction[] = "other";
constexpr int kIconSize = 64;
// Timers stand still while the machine sleeps, so the wall clock is asked again this often.
constexpr qint64 kLongestWaitMs = 60'000;

// The icon itself, as Mirvo may run without being installed.
QVariant iconForDesktop() {
  const QImage icon = QApplication::windowIcon().pixmap(kIconSize).toImage().convertToFormat(
      QImage::Format_RGBA8888);
  constexpr int kBitsPerSample = 8;
  constexpr int kChannels = 4;
  QDBusArgument picture;
  // The service expects these fields in exactly this order: size, bytes per row, alpha, sample
  // bits, channels, pixels.
  picture.beginStructure();
  picture << icon.width() << icon.height() << int(icon.bytesPerLine()) << icon.hasAlphaChannel()
          << kBitsPerSample << kChannels
          << QByteArray(reinterpret_cast<const char*>(icon.constBits()), icon.sizeInBytes());
  picture.endStructure();
  return QVariant::fromValue(picture);
}

QDBusPendingCall callDesktop(const char* method, const QVariantList& arguments) {
  QDBusMessage call = QDBusMessage::createMethodCall(kService, kPath, kService, method);
  call.setArguments(arguments);
  return QDBusConnection::sessionBus().asyncCall(call);
}

QVariantList argumentsOf(const UserNotification& notice) {
  // The list holds pairs of a key and its title.
  QStringList actions = {kClickAction, ""};
  if (!notice.actionButtonTitle.isEmpty()) actions << kButtonAction << notice.actionButtonTitle;
  if (!notice.otherButtonTitle.isEmpty()) actions << kOtherAction << notice.otherButtonTitle;
  QStringList body = {notice.title, notice.subtitle, notice.informativeText};
  // With the empty texts gone, the first one left becomes the headline: without a title, the
  // subtitle moves up.
  body.removeAll("");
  const QString headline = body.isEmpty() ? "" : body.takeFirst();
  // Desktops read the body as markup.
  return {"Mirvo",
          0u,
          "",
          headline,
          body.join('\n').toHtmlEscaped(),
          actions,
          QVariantMap{{"image-data", iconForDesktop()}},
          -1};
}

}  // namespace

UserNotificationCenter* UserNotificationCenter::defaultUserNotificationCenter() {
  static auto* center = new UserNotificationCenter;
  return center;
}

UserNotificationCenter::UserNotificationCenter() {
  mTimer.setSingleShot(true);
  mTimer.callOnTimeout(this, &UserNotificationCenter::deliverDue);
}

void UserNotificationCenter::listenToDesktop() {
  // Connecting twice would report each click twice.
  if (std::exchange(mListening, true)) return;
  QDBusConnection bus = QDBusConnection::sessionBus();
  bus.connect(kService, kPath, kService, "ActionInvoked", this, SLOT(actionInvoked(uint, QString)));
  bus.connect(kService, kPath, kService, "NotificationClosed", this,
              SLOT(notificationClosed(uint)));
}

void UserNotificationCenter::deliverNotification(const UserNotification& notice) {
  if (delegate && !delegate->userNotificationCenterShouldPresentNotification(notice)) return;
  if (!QDBusConnection::sessionBus().isConnected()) return;
  listenToDesktop();
  auto* call = new QDBusPendingCallWatcher(callDesktop("Notify", argumentsOf(notice)), this);
  // The notice is copied because the reply comes after this call has returned, and mutable because
  // it receives its id there.
  connect(call, &QDBusPendingCallWatcher::finished, this, [this, call, shown = notice]() mutable {
    call->deleteLater();
    const QDBusPendingReply<uint> reply = *call;
    if (reply.isError()) return;
    shown.id = reply.value();
    mDelivered[shown.id] = shown;
    if (delegate) delegate->userNotificationCenterDidDeliverNotification(shown);
  });
}

void UserNotificationCenter::scheduleNotification(const UserNotification& notice) {
  mScheduled.append(notice);
  // Even for a distant date the timer fires at once, as deliverDue() works out the real wait.
  // Delivery thus starts from the event loop, not inside this call.
  mTimer.start(0);
}

void UserNotificationCenter::removeScheduledNotifications(
    const std::function<bool(const UserNotification&)>& matches) {
  // The timer may still fire, and then finds fewer notices or none.
  mScheduled.removeIf(matches);
}

void UserNotificationCenter::removeDeliveredNotification(const UserNotification& notice) {
  if (mDelivered.remove(notice.id)) callDesktop("CloseNotification", {notice.id});
}

void UserNotificationCenter::deliverDue() {
  qint64 wait = kLongestWaitMs;
  // The list is taken out first, since the loop puts the waiting notices back into the member.
  for (const UserNotification& notice : std::exchange(mScheduled, {})) {
    const qint64 left = QDateTime::currentDateTime().msecsTo(notice.deliveryDate);
    // A date that has passed is delivered now, not dropped.
    if (left <= 0) {
      deliverNotification(notice);
    } else {
      mScheduled.append(notice);
      // A notice due in 90 s is looked at again after 60 s, then after the remaining 30.
      wait = std::min(wait, left);
    }
  }
  if (!mScheduled.isEmpty()) mTimer.start(static_cast<int>(wait));
}

void UserNotificationCenter::actionInvoked(uint id, const QString& action) {
  // The signal may carry an id that is not ours. A click on the notice and one on its main button
  // both count as activation; the other button does not.
  if (action == kOtherAction || !mDelivered.contains(id) || !delegate) return;
  delegate->userNotificationCenterDidActivateNotification(mDelivered.value(id));
}

}  // namespace kit
