#pragma once

#include <QString>
#include <QStringList>

#include <atomic>
#include <mutex>
#include <source_location>

#include "sdk/kit/serial_queue.h"

inline constexpr char kCorePlayerBundle[] = "MirapelCorePlayer";
inline constexpr char kSoftwarePlayerBundle[] = "CorvaCoreSoftwarePlayer";
inline constexpr char kNativeCoreBundle[] = "CorvaPlayer";

// Where the lines of the player's layers go: to the console, and to the host's play log. Secrets
// are blanked on the way. Any thread may call it.
class MXLogManager {
 public:
  enum Level { kDebug = 1, kInfo = 2, kWarning = 4, kError = 8, kRaw = 16 };

  static MXLogManager* sharedInstance();

  // A null tag is none. `needZlog` asks for the play log.
  void logWithBundle(const QString& bundle, const QString& tag, int level, const QString& content,
                     bool needZlog) const;
  static QString logContentWitTag(const QString& tag, int level, const QString& content);
  static QString stringOfLevel(int level);

  // A closed bundle is kept off the console only. Case does not matter.
  bool isNeedWithBundleName(const QString& bundle) const;
  void closeLogByBundleName(const QString& bundle);

  // Appends to "mvplayer_debug.log", later.
  void writeFile(const QString& text);

  std::atomic<int> logLevel = 0;  // the levels that reach the console

 private:
  mutable std::mutex mLock;
  QStringList mClosedBundleList;
  kit::SerialQueue logQueue;
};

// The log of one source unit, whose lines begin with its name and their line number.
struct UnitLog {
  const char* bundle;
  const char* unit;

  void operator()(const QString& text, const QString& tag = {},
                  std::source_location where = std::source_location::current()) const;
};

// A remark for developers. QT_LOGGING_RULES="mirvo.player=true" shows them.
void consoleLog(const QString& text);

// Like "%f", whatever the locale.
QString fixedText(double value);
