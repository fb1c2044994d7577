/*
 * Gives a play's values their starting state and derives a few of them. The constructor fills one
 * table per native table id, each listed key holding the mark for an unknown value, so the keys
 * are there before the core has told anything.
 */
#include "player/playerengine/statistics/monitor/statistics_model.h"

#include "player/playerengine/base/adaptors.h"
#include "player/playerengine/base/configuration.h"
#include "player/playerengine/statistics/monitor/record_values.h"

NPVIzudirEngineStatisticsModel::NPVIzudirEngineStatisticsModel()
    : playerCoreType(QString::number(MXEngineConfiguration::playerCoreType())) {
  initCorvaCoreStatisticsData();
}

void NPVIzudirEngineStatisticsModel::initCorvaCoreStatisticsData() {
  // Built once, on the first call; each model then takes a copy, which QMap shares until one side
  // writes.
  static const auto untouched = [] {
    QMap<QString, CoreTable> tables;
    const QMap<QString, Lists> lists = tableIdCoreDimValKeysRelateInfo();
    for (const auto& [id, keys] : lists.asKeyValueRange()) {
      tables[id] = {unknownDimensions(keys.dimKeys), unknownMeasures(keys.valKeys)};
    }
    return tables;
  }();
  corvaCoreStatisticsData = untouched;
}

QString NPVIzudirEngineStatisticsModel::currentNetworkStatusZTString() {
  const MXENWReachabilityManager* host = MXENWReachabilityManager::shareInstance();
  const QString status = host ? host->currentNetworkStatusString() : QString();
  // Null covers both a missing manager and a manager without an answer.
  if (status.isNull()) return "NONE";
  return status == "NoNetwork" ? "noNetwork" : status;
}

QVariantMap unknownDimensions(const QStringList& keys) {
  QVariantMap values;
  for (const QString& key : keys) values[key] = kUnknownDimension;
  return values;
}

QVariantMap unknownMeasures(const QStringList& keys) {
  QVariantMap values;
  for (const QString& key : keys) values[key] = kUnknownMeasure;
  return values;
}

// Stalls from 1000 to 1500 and from 4000 to 4200 give 4000 - 1500 = 2500.
double lastImpairmentInterval(const QList<NPNStatisticsImpairment>& stalls) {
  return stalls.size() < 2 ? 0 : stalls.last().startTime - stalls[stalls.size() - 2].endTime;
}
