#include "app/ComponentCenter/controls/screen_activity_tool.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>

namespace {

constexpr char kService[] = "org.freedesktop.ScreenSaver";
constexpr char kPath[] = "/org/freedesktop/ScreenSaver";
constexpr char kAssertionName[] = "Describe Activity Type";
constexpr int kTimeoutMs = 2000;  // The main thread waits.

QDBusMessage askScreenSaver(const char* method, const QVariantList& arguments) {
  QDBusMessage call = QDBusMessage::createMethodCall(kService, kPath, kService, method);
  call.setArguments(arguments);
  call.setAutoStartService(false);  // One that does not run blanks no screen.
  return QDBusConnection::sessionBus().call(call, QDBus::Block, kTimeoutMs);
}

bool succeeded(const QDBusMessage& reply) { return reply.type() == QDBusMessage::ReplyMessage; }

}  // namespace

ScreenActivityTool* ScreenActivityTool::sharedInstance() {
  static auto* tool = new ScreenActivityTool;
  return tool;
}

void ScreenActivityTool::startScreenActivity(const QString& key) {
  if (keyArray.isEmpty()) {
    enablePowerSave(true);
    qInfo("%s ", qUtf8Printable(key));
  }
  keyArray.append(key);
}

void ScreenActivityTool::stopScreenActivity(const QString& key) {
  keyArray.removeAll(key);
  if (!keyArray.isEmpty()) return;
  enablePowerSave(false);
  qInfo("%s ", qUtf8Printable(key));
}

void ScreenActivityTool::enablePowerSave(bool keepAwake) {
  if (!keepAwake) {
    if (!succeeded(askScreenSaver("UnInhibit", {mAssertionId}))) qInfo("Can't enable powersave");
    return;
  }
  const QDBusMessage reply =
      askScreenSaver("Inhibit", {QCoreApplication::applicationName(), kAssertionName});
  if (succeeded(reply)) {
    mAssertionId = reply.arguments().value(0).toUInt();
  } else {
    qInfo("Can't disable powersave");
  }
}
