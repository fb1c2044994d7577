/*
 * Keeps a list of keys and asks the desktop to stay awake while it isn't empty. The first key
 * leads to `holdAwake`, which calls each D-Bus service and the X server and notes who agreed; when
 * the last key goes, `letSleep` takes back just those requests. The calls block, so a start may
 * wait up to two seconds for each service.
 */
#include "app/ComponentCenter/controls/screen_activity_tool.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>

#include "app/kit/desktop.h"

namespace {

constexpr char kAssertionName[] = "Describe Activity Type";
constexpr int kTimeoutMs = 2000;  // The main thread waits.
// Unsigned like the window below, because D-Bus takes the argument types from the variants and the
// session manager's method expects "susu".
constexpr uint kBeingIdle = 8;    // what the session manager is to prevent, as a flag

struct Service {
  const char* name;  // also of its interface
  const char* path;
  const char* release;
  bool asksForWindowAndFlags;
};

// Many desktops have only one of them, and bare window managers none.
constexpr Service kServices[] = {
    {"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", "UnInhibit", false},
    {"org.gnome.SessionManager", "/org/gnome/SessionManager", "Uninhibit", true},
};

QDBusMessage ask(const Service& service, const char* method, const QVariantList& arguments) {
  QDBusMessage call =
      QDBusMessage::createMethodCall(service.name, service.path, service.name, method);
  call.setArguments(arguments);
  call.setAutoStartService(false);  // One that does not run blanks no screen.
  return QDBusConnection::sessionBus().call(call, QDBus::Block, kTimeoutMs);
}

bool succeeded(const QDBusMessage& reply) { return reply.type() == QDBusMessage::ReplyMessage; }

QDBusMessage inhibit(const Service& service) {
  const QString program = QCoreApplication::applicationName();
  constexpr uint kNoWindow = 0;
  if (service.asksForWindowAndFlags)
    return ask(service, "Inhibit", {program, kNoWindow, kAssertionName, kBeingIdle});
  return ask(service, "Inhibit", {program, kAssertionName});
}

}  // namespace

ScreenActivityTool* ScreenActivityTool::sharedInstance() {
  static auto* tool = new ScreenActivityTool;
  return tool;
}

void ScreenActivityTool::startScreenActivity(const QString& key) {
  // Further keys, the same one again included, just join the list without another request.
  if (keyArray.isEmpty()) {
    enablePowerSave(true);
    qInfo("%s ", qUtf8Printable(key));
  }
  keyArray.append(key);
}

void ScreenActivityTool::stopScreenActivity(const QString& key) {
  // A key that was started twice goes at once, and an unknown one changes nothing while others
  // remain.
  keyArray.removeAll(key);
  if (!keyArray.isEmpty()) return;
  enablePowerSave(false);
  qInfo("%s ", qUtf8Printable(key));
}

void ScreenActivityTool::enablePowerSave(bool keepAwake) {
  if (!(keepAwake ? holdAwake() : letSleep()))
    qInfo(keepAwake ? "Can't disable powersave" : "Can't enable powersave");
}

bool ScreenActivityTool::holdAwake() {
  for (const Service& service : kServices) {
    const QDBusMessage reply = inhibit(service);
    // The reply carries the number with which the request is later taken back. Services that
    // failed get no entry, so `letSleep` passes them by.
    if (succeeded(reply)) mAssertionIds[service.name] = reply.arguments().value(0).toUInt();
  }
  mXServerWaits = kit::suspendXScreenSaver(true);
  return mXServerWaits || !mAssertionIds.isEmpty();
}

bool ScreenActivityTool::letSleep() {
  // With nothing held the result is false from the start.
  bool done = mXServerWaits || !mAssertionIds.isEmpty();
  for (const Service& service : kServices) {
    if (!mAssertionIds.contains(service.name)) continue;
    // The entry is removed whatever the service answers, so a failed release is reported but not
    // tried again.
    done &= succeeded(ask(service, service.release, {mAssertionIds.take(service.name)}));
  }
  // The flag is cleared along with the check, so the X server is released once for each successful
  // suspension.
  if (std::exchange(mXServerWaits, false)) done &= kit::suspendXScreenSaver(false);
  return done;
}
