#pragma once

#include <memory>

#include "player/playerengine/statistics/monitor/quality_records.h"

// These commit a pair of records under the module "vpm". With a null record they only log. Any
// thread may call.

// Its points are registered once, with the keys of their first records.
struct QBVideoPlayerMonitor {
  static void commitVideoAdPlayErrInfoStatisticsWithQBAdPlayErrInfo(
      const QBAdPlayErrInfo* info, const QBAdPlayErrStatisticsInfo* statistics);
  static void commitVideoVIPErrInfoStatisticsWithQBVideoVIPErrInfo(
      const QBVideoVIPErrorInfo* info, const QBVideoVIPErrStatisticsInfo* statistics = &kNoVip);
  static void commitPlayErrInfoStatisticsWithQBVideoPlayErrInfo(
      const QBVideoPlayErrInfo* info, bool isPlaying,
      const QBVideoPlayErrStatisticsInfo* statistics = &kNoPlay);
  // As an error before the play.
  static void commitRequestErrInfoStatisticsWithQBRequestErrInfo(
      const QBRequestErrInfo* info, const QBRequestErrStatisticsInfo* statistics = &kNoRequest);
  static void commitImpairmentStatisticsWithQBMediaBaseInfo(
      const QBMediaBaseInfo* info, const QBImpairmentStatisticsInfo* statistics);
  static void commitFluentStatisticsWithQBFluentBaseInfo(const QBFluentBaseInfo* info,
                                                         const QBFluentStatisticsInfo* statistics);
  static void commitSmoothSwitchStatisticsWithQBMediaBaseInfo(
      const QBMediaBaseInfo* info, const QBSmoothSwitchStatisticsInfo* statistics);
  static void commitPlayKeyStatisticsWithQBMediaInfo(const QBVPMMediaInfo* info,
                                                     const QBVPMStatisticsInfo* statistics);

 private:
  static inline const QBVideoVIPErrStatisticsInfo kNoVip{};
  static inline const QBVideoPlayErrStatisticsInfo kNoPlay{};
  static inline const QBRequestErrStatisticsInfo kNoRequest{};
};

// Its points are registered before each commit.
struct QBVideoFlowMonitor {
  static void commitImpairmentStatisticsWithQBFlowImpairmentInfo(
      const QBFlowImpairmentInfo* info, const QBFlowImpairmentStatisticsInfo* statistics);
  static void commitErrorStatisticsWithQBFlowErrorInfo(const QBFlowErrorInfo* info,
                                                       const QBFlowErrStatisticsInfo* statistics);
  static void commitUploadStatisticsWithQBFlowUploadInfo(
      const QBFlowUploadInfo* info, const QBFlowUploadStatisticsInfo* statistics);
};

// Collects named durations, and commits them once under a point of its own name.
class QBVPMTransaction {
 public:
  QBVPMTransaction(QString point, std::shared_ptr<const QBVPMMediaInfo> info)
      : name(std::move(point)), mediaInfo(std::move(info)) {}

  void addSegmentWithSegmentName(const QString& segment, double duration);
  void commit();

  QString name;
  std::shared_ptr<const QBVPMMediaInfo> mediaInfo;
  std::optional<AppMonitorMeasureValueSet> mvs = AppMonitorMeasureValueSet();
};
