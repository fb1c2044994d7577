#pragma once

#include <QVariant>

#include <atomic>

#include "player/playerengine/statistics/monitor/statistics_keys.h"

// A point whose keys are fixed.
struct MonitorPoint {
  QString module;
  QString name;
  StatisticsKeys::Lists keys;
  int constantValue = -1;  // of its measures
};

// Turns the dictionaries of one event into one commit. Any thread may call.
class MXEngineAppMonitor {
 public:
  using Values = const QVariantMap&;

  static bool isOpen() { return sIsOpen; }
  static void enableRealTimeMonitor(bool open) { sIsOpen = open; }

  static void commitVpmOneChangeWithDimensionInfo(Values dimensions, Values measures) {
    commitFamily("oneChange", dimensions, measures);
  }
  static void commitVpmOneEventWithDimensionInfo(Values dimensions, Values measures) {
    commitFamily("oneEvent", dimensions, measures);
  }
  static void commitVpmAdPlayWithDimensionInfo(Values dimensions, Values measures) {
    commitFamily("adPlay", dimensions, measures);
  }
  static void commitVpmAdErrorWithDimensionInfo(Values dimensions, Values measures) {
    commitFamily("adError", dimensions, measures);
  }
  static void commitVpmAdImpairmentWithDimensionInfo(Values dimensions, Values measures) {
    commitFamily("adImpairment", dimensions, measures);
  }
  static void commitVpmAbnormalDetectWithDimensionInfo(Values dimensions, Values measures) {
    commitFamily("abnormalDetect", dimensions, measures);
  }
  static void commitVpmStartLoadingWithDimensionInfo(Values dimensions, Values measures) {
    commitFamily("startLoading", dimensions, measures);
  }
  static void commitPlayVipOpSceneWithDimensionInfo(Values dimensions, Values measures) {
    commitFamily("playVipOpScene", dimensions, measures);
  }
  static void commitSubtitleEventWithDimensionInfo(Values dimensions, Values measures) {
    commitFamily("subtitleEvent", dimensions, measures);
  }
  static void commitPlayAbnormalSummaryEventWithDimensionInfo(Values dimensions, Values measures) {
    commitFamily("playAbnormalSummary", dimensions, measures);
  }
  static void commitPlayAbnormalDetailEventWithDimensionInfo(Values dimensions, Values measures) {
    commitFamily("playAbnormalDetail", dimensions, measures);
  }

  // These two do nothing for null, or while the monitor is not open.
  static void commitRequestErrInfoWithPlayVideoRequestErrInfo(const QVariantMap* info);
  static void commitHttpDNSErrInfoWithRequestErrInfo(const QVariantMap* info);
  static void commitPlayPreloadVidHitCacheInfoWithInfo(Values info);

  // The point of the module "vpm" that has the name and the keys of this family.
  static void commitFamily(const QString& family, Values dimensions, Values measures);
  // Registers the point at its first commit. Keys that are not the point's are left out. A missing
  // or empty dimension is "-1", and a measure that is no number -1.
  static void commit(const MonitorPoint& point, Values dimensions, Values measures);

 private:
  static void p_registerWithModule(const MonitorPoint& point);
  static void p_commitWithModule(const MonitorPoint& point, Values dimensions, Values measures);

  static inline std::atomic<bool> sIsOpen = true;
};
