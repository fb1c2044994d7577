/*
 * Takes over Qt's message output and passes each line to a shared list of loggers. A message has
 * its secrets blanked once, then goes to every logger with its category; the file logger keeps
 * only its own context. That logger picks a new file by the age in the current file's name and by
 * its size, under a lock of its own.
 */
#include "app/ZlogExt/app_log/app_log.h"

#include <syslog.h>

#include <QDir>

#include "common/osal/log_text.h"

namespace {

// A file is named after the time of its first line, so names sort by age.
constexpr char kFileNameFormat[] = "'mirvo 'yyyy-MM-dd HH-mm-ss-zzz'.log'";
constexpr char kFileNamePattern[] = "mirvo *.log";

struct Loggers {
  std::mutex lock;
  QList<std::shared_ptr<Logger>> all;
};

Loggers& loggers() {
  // Never deleted, so that a message logged during static destruction still finds the lock and the
  // list.
  static auto* list = new Loggers;  // Threads may log until the very end.
  return *list;
}

void handleMessage(QtMsgType, const QMessageLogContext& source, const QString& message) {
  // One trailing newline is dropped, as the console and file loggers add their own.
  const std::string text = (message.endsWith('\n') ? message.chopped(1) : message).toStdString();
  const QByteArray line = QByteArray::fromStdString(LogText(text));
  std::unique_lock lock(loggers().lock);
  // The copy lets the writers run without the lock, so a slow one does not hold up other threads,
  // and the shared pointers keep the loggers alive.
  const auto all = loggers().all;
  lock.unlock();
  for (const auto& logger : all) {
    logger->write(source.category ? source.category : AppLog::kMainContext, line);
  }
}

}  // namespace

void AppLog::addLogger(std::shared_ptr<Logger> logger) {
  const std::lock_guard lock(loggers().lock);
  loggers().all.append(std::move(logger));
  qInstallMessageHandler(handleMessage);
}

void AppLog::step(const char* className, const char* selector) {
  qInfo("%s：%s", className, selector);
}

void ConsoleLogger::write(const char*, const QByteArray& line) {
  fprintf(stderr, "%s\n", line.data());
}

void SystemLogger::write(const char*, const QByteArray& line) {
  syslog(LOG_INFO, "%s", line.data());
}

void RollingFileLogger::write(const char* context, const QByteArray& line) {
  if (mOptions.context != context) return;
  QByteArray stamp;
  if (mOptions.stampsLines) {
    stamp = QDateTime::currentDateTime().toString("yyyy/MM/dd HH:mm:ss:zzz  ").toUtf8();
  }
  const std::lock_guard lock(mLock);
  // This also runs before the first line, when no file is open yet.
  if (!mFile.isOpen() || isDue(mFile)) roll();
  if (mFile.isOpen()) mFile.write(stamp + line + '\n');
}

QStringList RollingFileLogger::sortedLogFilePaths() const {
  const QDir folder(mOptions.folder);
  QStringList paths =
      folder.entryList({kFileNamePattern}, QDir::Files, QDir::Name | QDir::Reversed);
  for (QString& path : paths) path = folder.filePath(path);
  return paths;
}

bool RollingFileLogger::isDue(const QFile& file) const {
  QDateTime begun = QDateTime::fromString(QFileInfo(file).fileName(), kFileNameFormat);
  // Names are written in UTC but parsed as local time. This keeps the clock digits and only
  // changes the zone.
  begun.setTimeSpec(Qt::UTC);
  return !begun.isValid() || file.size() >= mOptions.maximumFileSize ||
         begun.secsTo(QDateTime::currentDateTimeUtc()) >= mOptions.rollingFrequency.count();
}

void RollingFileLogger::roll() {
  mFile.close();
  const QDir folder(mOptions.folder);
  folder.mkpath(".");
  const QStringList paths = sortedLogFilePaths();
  if (paths.isEmpty() || isDue(QFile(paths.first()))) {
    mFile.setFileName(folder.filePath(QDateTime::currentDateTimeUtc().toString(kFileNameFormat)));
    // The new file is not in the list yet: with a maximum of 7 the 6 newest stay, and with 1 all
    // old ones go.
    for (const QString& old : paths.mid(mOptions.maximumNumberOfLogFiles - 1)) QFile::remove(old);
  } else {
    mFile.setFileName(paths.first());
  }
  mFile.open(QIODevice::Append | QIODevice::Unbuffered);
}
