#pragma once

#include <QStringList>

#include <cstdint>

class QJsonObject;

inline constexpr char kSetAsideSuffix[] = ".old";

// Appends to a file in the log folder, in one write, which keeps the threads' texts apart. A file
// that is fuller than that is set aside in place of the one before it. Any thread may call it.
bool appendToLogFile(const char* fileName, const QByteArray& text, qint64 fullSize);

// Adds one line to such a file, of a few megabytes. The secrets in the record's texts are blanked,
// but not in its lists.
bool appendLogRecord(const char* fileName, const QJsonObject& record);

// Writes "performance.trace" in the log folder, one JSON object a line. Any thread may append.
class TraceFileBridge {
 public:
  // `time` is in milliseconds since 1970. Does nothing when one of the texts is null.
  void append(uint16_t type, uint64_t time, const QString& data, const QString& desc) const;
};

// The performance monitor.
struct CorvaHA {
  static CorvaHA* shareInstance();

  TraceFileBridge logger;
};

struct CorvaHAAdapter {
  // Starts the monitor, which marks the start of the run in its trace.
  static void initWithAppKey(const QString& appKey, const QString& appVersion,
                             const QString& channel, const QStringList& plugins,
                             const QString& nick);
};
