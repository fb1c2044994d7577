#pragma once

#include <QStringList>

#include <cstdint>

class QJsonObject;

// Adds one line to a file in the log folder, which never grows beyond a few megabytes. The secrets
// in the record's texts are blanked, but not in its lists. Any thread may call it.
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
