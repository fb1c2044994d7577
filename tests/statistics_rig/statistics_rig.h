#pragma once

#include <QJsonObject>
#include <QStringList>

// For tests of the engine and its statistics. Main thread only.
namespace support {

// The lines of a file in the log folder.
QList<QJsonObject> logRecords(const char* fileName);

struct Commit {
  QString text(const char* dimension) const { return dimensions[dimension].toString("missing"); }
  double number(const char* measure) const { return measures[measure].toDouble(-1e9); }

  // The point; of "onePlay" with ":begin" or ":end", and of a failure with ":" and its code.
  QString name;
  QJsonObject dimensions;
  QJsonObject measures;
};

// What the monitor's file holds.
QList<Commit> commits(const QString& name = {});
QStringList commitNames();

// Pings are answered by a made-up network, and briefly, for as long as it lives.
struct MadeUpPings {
  enum Way { kAnswered, kForbidden };
  explicit MadeUpPings(Way way = kAnswered);
  ~MadeUpPings();
};

// Forgets the errors of earlier tests, once their diagnosis has ended.
void resetDiagnosis();

}  // namespace support
