#pragma once

#include <QJsonObject>
#include <QMap>
#include <QStringList>

#include <functional>

// For tests of the engine and its statistics. Main thread only.
namespace rig {

// Runs the main loop until it has happened. False when a generous limit passes first.
[[nodiscard]] bool runUntil(const std::function<bool()>& happened);
void runFor(int milliseconds);

// The remote switches, as "group/key", for as long as it lives.
struct Switches {
  explicit Switches(const QMap<QString, QString>& values);
  ~Switches();
};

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

}  // namespace rig
