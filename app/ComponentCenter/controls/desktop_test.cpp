#include <gtest/gtest.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <QPainter>
#include <QProcess>
#include <QTemporaryDir>
#include <QThread>

#include <mutex>
#include <set>

#include "app/ComponentCenter/controls/qr_code_generator.h"
#include "app/ComponentCenter/controls/screen_activity_tool.h"
#include "tests/support/child_process.h"
#include "tests/support/wait_until.h"

namespace {

struct Service {
  const char* name;
  const char* path;
  const char* arguments;  // of "Inhibit", by their types
  const char* release;
};

// Answers on a thread of its own, as its caller blocks the main one.
class ScreenSaver : public QDBusVirtualObject {
 public:
  // The object moves to its thread before it is registered, so that calls are handled there. On
  // the main thread they would wait for an event loop that the tool's blocking call holds up.
  explicit ScreenSaver(const Service& service) : mService(service) {
    moveToThread(&mThread);
    mThread.start();
    mBus.registerVirtualObject(service.path, this);
    EXPECT_TRUE(mBus.registerService(service.name));
  }
  // Qt hands out the same connection for the name "saver" again, so the second service must not
  // find the first one's registrations on it. The thread has to end before its QThread is
  // destroyed.
  ~ScreenSaver() override {
    mBus.unregisterService(mService.name);
    mBus.unregisterObject(mService.path);
    mThread.quit();
    mThread.wait();
  }

  size_t inhibitions() const {
    const std::lock_guard lock(mLock);
    return mCookies.size();
  }

  QString introspect(const QString&) const override { return {}; }
  bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
    return bus.send(answer(call));
  }

 private:
  QDBusMessage answer(const QDBusMessage& call) {
    const std::lock_guard lock(mLock);
    // An "Inhibit" with other argument types falls through to the empty reply and leaves no
    // cookie, so a wrong signature shows in the count. The first cookie given is 41.
    if (call.member() == "Inhibit" && call.signature() == mService.arguments)
      return call.createReply(*mCookies.insert(++mLastCookie).first);
    if (call.member() == mService.release && call.signature() == "u")
      mCookies.erase(call.arguments().first().toUInt());
    return call.createReply();
  }

  const Service mService;
  QThread mThread;
  QDBusConnection mBus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "saver");
  mutable std::mutex mLock;
  std::set<uint> mCookies;
  uint mLastCookie = 40;
};

QString scanned(const QPixmap& code) {
  QImage onWhite(code.size(), QImage::Format_RGB32);
  onWhite.fill(Qt::white);
  // The painter is a temporary and ends with this statement, before the picture is saved.
  QPainter(&onWhite).drawPixmap(0, 0, code);
  const QTemporaryDir folder;
  EXPECT_TRUE(onWhite.save(folder.filePath("code.png")));
  QProcess scanner;
  // The output is compared with the text exactly, so it has to be the bare bytes of one code.
  scanner.start("zbarimg", {"--quiet", "--raw", "--oneshot", "--nodbus", "-Sbinary",
                            folder.filePath("code.png")});
  EXPECT_TRUE(scanner.waitForFinished());
  return QString::fromUtf8(scanner.readAllStandardOutput());
}

}  // namespace

TEST(ScreenActivityTool, KeepsTheDisplayAwakeUntilTheLastReasonIsGone) {
  const support::ChildProcess bus({"dbus-daemon", "--session", "--print-address"}, "/");
  // The address must be in the environment before anything here connects to the session bus, as Qt
  // keeps that connection for the rest of the process.
  ASSERT_TRUE(support::waitUntil([&] {
    for (const std::string& line : bus.lines()) {
      if (line.starts_with("unix:")) return qputenv("DBUS_SESSION_BUS_ADDRESS", line.c_str());
    }
    return false;
  }));
  const Service services[] = {
      {"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", "ss", "UnInhibit"},
      {"org.gnome.SessionManager", "/org/gnome/SessionManager", "susu", "Uninhibit"},
  };
  // One inhibition serves all keys. "livePlayer" is started twice, yet its first stop ends both
  // starts and brings the count to 0; an unknown key changes nothing.
  const struct {
    bool start;
    const char* key;
    size_t inhibitions;
  } steps[] = {
      {true, "mirvoPlayer", 1},  {true, "livePlayer", 1}, {true, "livePlayer", 1},
      {false, "mirvoPlayer", 1}, {false, "unknown", 1},   {false, "livePlayer", 0},
      {false, "livePlayer", 0},  {true, "livePlayer", 1}, {false, "livePlayer", 0},
  };
  for (const Service& service : services) {  // The other one doesn't run.
    const ScreenSaver saver(service);
    ScreenActivityTool tool;
    for (const auto& step : steps) {
      step.start ? tool.startScreenActivity(step.key) : tool.stopScreenActivity(step.key);
      EXPECT_EQ(saver.inhibitions(), step.inhibitions) << service.name << &step - steps;
    }
  }
}

TEST(QRCodeGenerator, MakesCodesThatAScannerReads) {
  const std::pair<QString, int> cases[] = {
      {"https://example.org/Vip?from=PC", 200},
      {"https://example.org/会员?" + QString(300, 'x'), 1600},
  };
  for (const auto& [text, size] : cases) {
    // The extra half pixel is cut off the picture's size but still counts in the size of the
    // modules.
    const QPixmap code = QRCodeGenerator::qrImageForString(text, size + 0.5);
    EXPECT_EQ(code.size(), QSize(size, size));
    EXPECT_EQ(scanned(code).toStdString(), text.toStdString());
  }
}

TEST(QRCodeGenerator, LeavesThreeClearModulesAroundTheCode) {
  const QImage code = QRCodeGenerator::qrImageForString("a", 270).toImage();  // 21 modules of 10
  // The code covers the pixels 30 to 239, and row 30 runs through the dark upper edge of both top
  // corner patterns.
  for (const int clear : {29, 240}) EXPECT_EQ(code.pixelColor(clear, 30).alpha(), 0);
  for (const int dark : {30, 239}) EXPECT_EQ(code.pixelColor(dark, 30), QColor(Qt::black));
}

TEST(QRCodeGenerator, GivesNothingForWhatNoCodeHolds) {
  EXPECT_TRUE(QRCodeGenerator::qrImageForString("", 200).isNull());
  // Even the largest QR code holds fewer than 3000 bytes.
  EXPECT_TRUE(QRCodeGenerator::qrImageForString(QString(9000, 'x'), 200).isNull());
}
