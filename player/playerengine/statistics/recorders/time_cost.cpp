/*
 * Stamps each event with the wall clock and pairs the stamps by name only when asked, so that the
 * pairing does not depend on the order in which events arrive.
 */
#include "player/playerengine/statistics/recorders/time_cost.h"

#include "common/osal/clock_time.h"
#include "common/osal/number_text.h"

void NPVIzudirEngineStatisticsTimeCollectModule::addTimeCostCollectEvent(const QString& event,
                                                                         const QVariantMap&) {
  const std::scoped_lock lock(mLock);
  if (!event.isNull()) timeCostCollectDic[event] = WallUs() / 1000.0;
}

QVariantMap NPVIzudirEngineStatisticsTimeCollectModule::timeCostStatisticsInfo() const {
  const QString prefix = "begin_";
  const std::scoped_lock lock(mLock);
  QVariantMap stages;
  for (const auto& [event, begin] : timeCostCollectDic.asKeyValueRange()) {
    // Other events give an empty stage, and so does a bare "begin_"; the check below skips both.
    const QString stage = event.startsWith(prefix) ? event.mid(prefix.size()) : QString();
    const auto end = timeCostCollectDic.find("end_" + stage);
    if (stage.isEmpty() || end == timeCostCollectDic.end()) continue;
    // A begin at 1000.2 and an end at 1250.4 give "250".
    stages[stage] = QString::fromStdString(FixedText(*end - begin, 0));
  }
  return stages;
}

void NPVIzudirEngineStatisticsTimeCollectModule::resetTimeCostStatisticsInfo() {
  const std::scoped_lock lock(mLock);
  timeCostCollectDic.clear();
}
