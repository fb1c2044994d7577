#pragma once

#include <QVariant>

#include <mutex>

// Measures the stages of a play, each between the events "begin_NAME" and "end_NAME". Any thread.
class NPVIzudirEngineStatisticsTimeCollectModule {
 public:
  // A later event of the same name replaces the earlier one.
  void addTimeCostCollectEvent(const QString& event, const QVariantMap& extraInfo);
  // From the name of each stage that has both events to its whole milliseconds, as text.
  QVariantMap timeCostStatisticsInfo() const;
  void resetTimeCostStatisticsInfo();

  // Milliseconds since 1970. Only the operations above take the lock.
  QMap<QString, double> timeCostCollectDic;

 private:
  mutable std::mutex mLock;
};
