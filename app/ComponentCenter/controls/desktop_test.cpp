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

// Answers on a thread of its own, as its caller blocks the main one.
class ScreenSaver : public QDBusVirtualObject {
 public:
  ScreenSaver() {
    moveToThread(&mThread);
    mThread.start();
    mBus.registerVirtualObject("/org/freedesktop/ScreenSaver", this);
    EXPECT_TRUE(mBus.registerService("org.freedesktop.ScreenSaver"));
  }
  ~ScreenSaver() override {
    mBus.unregisterObject("/org/freedesktop/ScreenSaver");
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
    if (call.member() == "Inhibit" && call.signature() == "ss") {
      return call.createReply(*mCookies.insert(++mLastCookie).first);
    }
    if (call.member() == "UnInhibit" && call.signature() == "u") {
      mCookies.erase(call.arguments().first().toUInt());
    }
    return call.createReply();
  }

  QThread mThread;
  QDBusConnection mBus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "saver");
  mutable std::mutex mLock;
  std::set<uint> mCookies;
  uint mLastCookie = 40;
};

QString scanned(const QPixmap& code) {
  QImage onWhite(code.size(), QImage::Format_RGB32);
  onWhite.fill(Qt::white);
  QPainter(&onWhite).drawPixmap(0, 0, code);
  const QTemporaryDir folder;
  EXPECT_TRUE(onWhite.save(folder.filePath("code.png")));
  QProcess scanner;
  scanner.start("zbarimg", {"--quiet", "--raw", "--oneshot", "--nodbus", "-Sbinary",
                            folder.filePath("code.png")});
  EXPECT_TRUE(scanner.waitForFinished());
  return QString::fromUtf8(scanner.readAllStandardOutput());
}

}  // namespace

TEST(ScreenActivityTool, KeepsTheDisplayAwakeUntilTheLastReasonIsGone) {
  const support::ChildProcess bus({"dbus-daemon", "--session", "--print-address"}, "/");
  ASSERT_TRUE(support::waitUntil([&] {
    for (const std::string& line : bus.lines()) {
      if (line.starts_with("unix:")) return qputenv("DBUS_SESSION_BUS_ADDRESS", line.c_str());
    }
    return false;
  }));
  ScreenSaver saver;
  const struct {
    bool start;
    const char* key;
    size_t inhibitions;
  } steps[] = {
      {true, "mirvoPlayer", 1},  {true, "livePlayer", 1}, {true, "livePlayer", 1},
      {false, "mirvoPlayer", 1}, {false, "unknown", 1},   {false, "livePlayer", 0},
      {false, "livePlayer", 0},  {true, "livePlayer", 1}, {false, "livePlayer", 0},
  };
  ScreenActivityTool tool;
  for (const auto& step : steps) {
    step.start ? tool.startScreenActivity(step.key) : tool.stopScreenActivity(step.key);
    EXPECT_EQ(saver.inhibitions(), step.inhibitions) << &step - steps;
  }
}

TEST(QRCodeGenerator, MakesCodesThatAScannerReads) {
  const std::pair<QString, int> cases[] = {
      {"https://example.org/Vip?from=PC", 200},
      {"https://example.org/会员?" + QString(300, 'x'), 1600},
  };
  for (const auto& [text, size] : cases) {
    const QPixmap code = QRCodeGenerator::qrImageForString(text, size + 0.5);
    EXPECT_EQ(code.size(), QSize(size, size));
    EXPECT_EQ(scanned(code).toStdString(), text.toStdString());
  }
}

TEST(QRCodeGenerator, LeavesThreeClearModulesAroundTheCode) {
  const QImage code = QRCodeGenerator::qrImageForString("a", 270).toImage();  // 21 modules of 10
  for (const int clear : {29, 240}) EXPECT_EQ(code.pixelColor(clear, 30).alpha(), 0);
  for (const int dark : {30, 239}) EXPECT_EQ(code.pixelColor(dark, 30), QColor(Qt::black));
}

TEST(QRCodeGenerator, GivesNothingForWhatNoCodeHolds) {
  EXPECT_TRUE(QRCodeGenerator::qrImageForString("", 200).isNull());
  EXPECT_TRUE(QRCodeGenerator::qrImageForString(QString(9000, 'x'), 200).isNull());
}
