/*
 * Turns registrations and commits into JSON lines and delivers them. Both public calls build their
 * own part of a line and pass it to write(), which adds the common fields and picks the target:
 * the receiver if one is set, else the log file. The receiver is shared by all threads and guarded
 * by a lock. RegisteredPoints stands apart and helps callers to register a point before they
 * commit to it.
 */
#include "player/playerengine/statistics/monitor/app_monitor.h"

#include <QJsonArray>
#include <QJsonObject>

#include "common/osal/clock_time.h"
#include "sdk/support/trace_file.h"

namespace {

struct ReceiverSlot {
  std::mutex lock;
  AppMonitorStat::Receiver receiver;
};

// Allocated once and not freed, so threads that still commit while the process exits find a valid
// lock.
ReceiverSlot& receiverSlot() {
  static auto* slot = new ReceiverSlot;
  return *slot;
}

void write(const char* kind, const QString& module, const QString& point, QJsonObject line) {
  line["time"] = qint64{WallMs()};
  line["kind"] = kind;
  line["module"] = module;
  line["point"] = point;
  std::unique_lock lock(receiverSlot().lock);
  // Copied under the lock and called after its release, so a receiver may itself commit or call
  // setReceiver without a deadlock. In return, a call already under way can still reach the old
  // receiver after setReceiver has returned.
  const AppMonitorStat::Receiver receiver = receiverSlot().receiver;
  lock.unlock();
  if (receiver) return receiver(line);
  appendLogRecord("app_monitor.log", line);
}

template <class Named>
QJsonArray namesOf(const QList<Named>& list) {
  QJsonArray names;
  for (const Named& item : list) names << item.name;
  return names;
}

}  // namespace

void AppMonitorStat::registerWithModule(const QString& module, const QString& point,
                                        const AppMonitorMeasureSet& measures,
                                        const AppMonitorDimensionSet& dimensions,
                                        bool isCommitDetail) {
  write("register", module, point,
        {{"dimensions", namesOf(dimensions.dimensions)},
         {"measures", namesOf(measures.measures)},
         {"isCommitDetail", isCommitDetail}});
}

void AppMonitorStat::commitWithModule(const QString& module, const QString& point,
                                      const AppMonitorDimensionValueSet& dimensions,
                                      const AppMonitorMeasureValueSet& measures) {
  write("commit", module, point,
        {{"dimensions", QJsonObject::fromVariantMap(dimensions.dict)},
         {"measures", QJsonObject::fromVariantMap(measures.dict)}});
}

void AppMonitorStat::setReceiver(Receiver receiver) {
  const std::scoped_lock lock(receiverSlot().lock);
  receiverSlot().receiver = std::move(receiver);
}

// The lock covers just the lookup, so a slow registration does not hold up other points. The
// reference stays valid because a std::map does not move its entries when others are added. If
// registerIt throws, the flag stays unset and the next caller tries again.
void RegisteredPoints::once(const QString& point, const std::function<void()>& registerIt) {
  std::unique_lock lock(mLock);
  std::once_flag& flag = mPoints[point];
  lock.unlock();
  std::call_once(flag, registerIt);
}
