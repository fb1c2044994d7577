/*
 * Writes log records as lines of compact JSON and keeps each log to a current file and one
 * set-aside predecessor. A monitor event becomes a record, whose texts are shortened and blanked
 * before the line is appended. The size is checked after the write, so a file can pass its limit
 * by one text before it is moved away.
 */
#include "sdk/support/trace_file.h"

#include <QDateTime>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>

#include "common/osal/log_text.h"
#include "common/osal/product_folders.h"

namespace {

constexpr qint64 kMaxFileSize = 4 << 20;
// A server chooses some of the texts, and one line must neither fill the file nor take long.
constexpr qsizetype kMaxTextLength = 100'000;

QJsonObject blanked(QJsonObject object) {
  for (QJsonValueRef value : object) {
    // Nested objects are cleaned by recursion and written back through the reference, which
    // changes this function's own copy.
    if (value.isObject()) value = blanked(value.toObject());
    if (value.isString()) {
      // Cutting comes first, so the search for secrets has a bounded text to go through.
      const QString text = value.toString().left(kMaxTextLength);
      value = QString::fromStdString(BlankSecrets(text.toStdString()));
    }
  }
  return object;
}

}  // namespace

bool appendToLogFile(const char* fileName, const QByteArray& text, qint64 fullSize) {
  const std::filesystem::path path = FolderPath(ProductFolder::kLog) / fileName;
  QFile file(path);
  if (!file.open(QIODevice::Append | QIODevice::Unbuffered)) return false;
  const bool isWritten = file.write(text) == text.size();
  std::error_code ignored;
  // A failed rename is ignored: the text is already written, and the next append tries again.
  if (file.size() > fullSize)
    std::filesystem::rename(path, path.string() + kSetAsideSuffix, ignored);
  return isWritten;
}

bool appendLogRecord(const char* fileName, const QJsonObject& record) {
  return appendToLogFile(
      fileName, QJsonDocument(blanked(record)).toJson(QJsonDocument::Compact) + '\n', kMaxFileSize);
}

void TraceFileBridge::append(uint16_t type, uint64_t time, const QString& data,
                             const QString& desc) const {
  if (data.isNull() || desc.isNull()) return;
  appendLogRecord(
      "performance.trace",
      {{"type", type}, {"time", static_cast<qint64>(time)}, {"data", data}, {"desc", desc}});
}

CorvaHA* CorvaHA::shareInstance() {
  // Never deleted, so threads still running at exit can go on logging.
  static auto* monitor = new CorvaHA;
  return monitor;
}

void CorvaHAAdapter::initWithAppKey(const QString& appKey, const QString& appVersion,
                                    const QString& channel, const QStringList& plugins,
                                    const QString& nick) {
  // The separators make the joined text non-null even if a fact is null, so `append` does not drop
  // it.
  const QStringList facts = {appKey, appVersion, channel, plugins.join('+'), nick};
  CorvaHA::shareInstance()->logger.append(0, QDateTime::currentMSecsSinceEpoch(), facts.join(','),
                                          "start");
}
