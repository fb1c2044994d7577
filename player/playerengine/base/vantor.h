#pragma once

#include <QString>

#include <cstdint>

// The remote switches, on any thread.
struct MXEVantor {
  // The null text when the host has no switch service.
  static QString getConfigByGroupName(const QString& group, const QString& key,
                                      const QString& defaultConfig);
  // The same, but the default without a switch service too.
  static int64_t integerConfig(const QString& group, const QString& key, int64_t defaultConfig);
};

// The engine's own switches, read at each use.
class MXEngineVantor {
 public:
  static const MXEngineVantor* sharedInstance();

  // Stalls come from the native loading messages, not from `isLoading`.
  bool useNewImpairmentVpm() const { return playerSwitch("use_new_impairment_vpm", 1) > 0; }
  bool reportAdImpairment() const { return playerSwitch("report_ad_impairment", 1) > 0; }
  // The milliseconds from which a loading is a stall.
  int64_t impairmentTimeLimit() const;
  // In seconds.
  int64_t seekdoneNotImpairmentInterval() const { return playerSwitch("impairmentSkipTime", 5); }
  bool ignoreBackgroundStartLoading() const {
    return playerSwitch("mx_ignore_background_loading", 1) > 0;
  }
  bool needReportNotwaitingImpairment() const {
    return playerSwitch("mx_report_notwaiting_impairment", 0) > 0;
  }
  bool needReportNotwaitingSeek() const { return playerSwitch("mx_report_notwaiting_seek", 1) > 0; }
  bool seekConsumeTimeUseKernel() const {
    return playerSwitch("seek_consumetime_use_kernel", 0) > 0;
  }
  int64_t isMasterM3u8Open() const { return playerSwitch("mx_use_master_node_bucket", 0); }

 private:
  static int64_t playerSwitch(const char* key, int64_t defaultConfig);
};
