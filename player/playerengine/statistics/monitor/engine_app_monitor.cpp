/*
 * Fits loosely filled dictionaries to the fixed keys of a monitor point. The named entry points
 * choose a module, a name and keys, and meet in commit(), which registers the point if needed and
 * then sends the values. Texts and numbers take separate ways, each with its own mark for an
 * unknown value, so a commit carries every key of its point.
 */
#include "player/playerengine/statistics/monitor/engine_app_monitor.h"

#include "player/playerengine/statistics/monitor/app_monitor.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "sdk/values/safe_value.h"

namespace {

// Drops one sign, then one decimal point, and looks for a digit: "-.5" and "12kb" pass, while "-"
// and "fast" do not.
bool beginsAsNumber(QString text) {
  text = text.trimmed();
  if (text.startsWith('-') || text.startsWith('+')) text.remove(0, 1);
  if (text.startsWith('.')) text.remove(0, 1);
  return !text.isEmpty() && text.front().isDigit();
}

// Tells a real 0 from a value that is absent or no number, which becomes kUnknownMeasure.
double measureOf(const QVariant& value) {
  const bool isNumeric = isNumber(value) || (isText(value) && beginsAsNumber(value.toString()));
  return isNumeric ? MVHD_asDouble(value) : kUnknownMeasure;
}

}  // namespace

void MXEngineAppMonitor::commitRequestErrInfoWithPlayVideoRequestErrInfo(const QVariantMap* info) {
  if (!info || !isOpen()) return;
  const QStringList keys = {"errorCode",       "URL",
                            "Header",          "VIA",
                            "suffixErrorCode", "IP",
                            "detailErrorCode", "requestUrl",
                            "errorDesc",       "requestHeader",
                            "responseUrl",     "responseHeader",
                            "responseRawData", "resignActiveTime"};
  commit({"ETM", "playError", {keys, {}}}, *info, {});
}

void MXEngineAppMonitor::commitHttpDNSErrInfoWithRequestErrInfo(const QVariantMap* info) {
  if (info && isOpen()) commit({"vpm", "httpdns", {{"isSuccess", "host"}, {}}}, *info, {});
}

void MXEngineAppMonitor::commitPlayPreloadVidHitCacheInfoWithInfo(Values info) {
  // With no values there is nothing to count, and a commit would consist of unknowns.
  if (info.isEmpty()) return;
  commit({"playlink", "play_preloadvid_hitrate", {{"isSuccess"}, {}}}, info, {});
}

void MXEngineAppMonitor::commitFamily(const QString& family, Values dimensions, Values measures) {
  commit({"vpm", family, StatisticsKeys::keysOf(family)}, dimensions, measures);
}

void MXEngineAppMonitor::commit(const MonitorPoint& point, Values dimensions, Values measures) {
  // Shared by all callers and kept until the process ends, so late commits from other threads can
  // still use it.
  static auto* registered = new RegisteredPoints;
  // The module is part of the key, so points of the same name in two modules are registered
  // separately. This must come before the commit below; a second thread waits here until the first
  // has registered the point.
  registered->once(point.module + '/' + point.name, [&] { p_registerWithModule(point); });
  p_commitWithModule(point, dimensions, measures);
}

void MXEngineAppMonitor::p_registerWithModule(const MonitorPoint& point) {
  AppMonitorDimensionSet dimensions;
  for (const QString& key : point.keys.dimKeys) dimensions.addDimension({key});
  AppMonitorMeasureSet measures;
  // The constant goes along with the registration only; a missing value is filled in at the
  // commit.
  for (const QString& key : point.keys.valKeys) measures.addMeasure({key, point.constantValue});
  AppMonitorStat::registerWithModule(point.module, point.name, measures, dimensions, false);
}

void MXEngineAppMonitor::p_commitWithModule(const MonitorPoint& point, Values dimensions,
                                            Values measures) {
  AppMonitorDimensionValueSet texts;
  // Walks the point's keys and not the event's, which drops foreign entries and fills gaps in one
  // pass.
  for (const QString& key : point.keys.dimKeys) {
    const QString text = textForm(dimensions.value(key));
    texts.setValue(text.isEmpty() ? kUnknownDimension : text, key);
  }
  AppMonitorMeasureValueSet numbers;
  for (const QString& key : point.keys.valKeys) {
    numbers.setValue({measureOf(measures.value(key))}, key);
  }
  AppMonitorStat::commitWithModule(point.module, point.name, texts, numbers);
}
