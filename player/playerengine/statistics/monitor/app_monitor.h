#pragma once

#include <QVariant>

#include <functional>
#include <map>
#include <mutex>
#include <optional>

class QJsonObject;

// The monitor, through which all statistics leave. A point has a module and a name, and is
// registered with the names of its dimensions (texts) and measures (numbers); an event is a commit.

struct AppMonitorDimension {
  QString name;
};

struct AppMonitorMeasure {
  QString name;
  std::optional<int> constantValue = {};
};

struct AppMonitorDimensionSet {
  void addDimension(const AppMonitorDimension& dimension) { dimensions << dimension; }
  void addDimensionWithName(const QString& name) { addDimension({name}); }

  QList<AppMonitorDimension> dimensions;
};

struct AppMonitorMeasureSet {
  void addMeasure(const AppMonitorMeasure& measure) { measures << measure; }
  void addMeasureWithName(const QString& name) { addMeasure({name}); }

  QList<AppMonitorMeasure> measures;
};

struct AppMonitorDimensionValueSet {
  void setValue(const QString& value, const QString& name) { dict[name] = value; }
  void setDict(const QVariantMap& values) { dict = values; }

  QVariantMap dict;
};

struct AppMonitorMeasureValue {
  double value = 0;
};

struct AppMonitorMeasureValueSet {
  void setValue(AppMonitorMeasureValue value, const QString& name) { dict[name] = value.value; }
  void setDoubleValue(double value, const QString& name) { dict[name] = value; }

  QVariantMap dict;
};

// Writes each call as one line of "app_monitor.log" in the log folder; nothing is uploaded. A line
// has "time", "kind" ("register" or "commit"), "module", "point", "dimensions" and "measures".
// Any thread may call.
struct AppMonitorStat {
  using Receiver = std::function<void(const QJsonObject& line)>;

  // May come more than once for a point.
  static void registerWithModule(const QString& module, const QString& point,
                                 const AppMonitorMeasureSet& measures,
                                 const AppMonitorDimensionSet& dimensions, bool isCommitDetail);
  static void commitWithModule(const QString& module, const QString& point,
                               const AppMonitorDimensionValueSet& dimensions,
                               const AppMonitorMeasureValueSet& measures);

  // Unless it is empty, it gets the lines in place of the file, on the callers' threads.
  static void setReceiver(Receiver receiver);
};

// Lets each point be registered once in a process. Any thread may ask.
class RegisteredPoints {
 public:
  // No other thread gets past it for this point before `registerIt` has run.
  void once(const QString& point, const std::function<void()>& registerIt);

 private:
  std::mutex mLock;
  std::map<QString, std::once_flag> mPoints;
};
