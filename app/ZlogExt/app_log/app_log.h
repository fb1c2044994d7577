#pragma once

#include <QDateTime>
#include <QFile>
#include <QStringList>

#include <chrono>
#include <memory>
#include <mutex>

// Where the lines of qInfo and its kin go. Each line has its secrets blanked first. A context is a
// logging category. Any thread may log and add loggers.
class Logger {
 public:
  virtual ~Logger() = default;
  // Must not log itself.
  virtual void write(const char* context, const QByteArray& line) = 0;
};

struct AppLog {
  // Of lines that name no category.
  static constexpr char kMainContext[] = "default";

  // For the rest of the run. The first one takes over from Qt's own output.
  static void addLogger(std::shared_ptr<Logger> logger);
  // Logs "Class：selector", the mark of a launch step or an application event.
  static void step(const char* className, const char* selector);
};

class ConsoleLogger : public Logger {
 public:
  void write(const char* context, const QByteArray& line) override;
};

class SystemLogger : public Logger {
 public:
  void write(const char* context, const QByteArray& line) override;
};

// Keeps the lines of one context in a few files, and goes on with the newest after a restart.
class RollingFileLogger : public Logger {
 public:
  struct Options {
    QString folder;  // may hold other files
    QByteArray context = AppLog::kMainContext;
    std::chrono::seconds rollingFrequency = std::chrono::hours(24);
    qint64 maximumFileSize = 1 << 20;
    int maximumNumberOfLogFiles = 7;
    bool stampsLines = true;
  };

  explicit RollingFileLogger(Options options) : mOptions(std::move(options)) {}

  void write(const char* context, const QByteArray& line) override;
  // The newest first.
  QStringList sortedLogFilePaths() const;

 private:
  bool isDue(const QFile& file) const;
  void roll();

  const Options mOptions;
  std::mutex mLock;  // guards the file
  QFile mFile;
};
