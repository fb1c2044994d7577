#pragma once

#include "player/playerengine/statistics/monitor/statistics_model.h"

// Takes the values of a play to the quality monitor, and its failures and stalls to the play-link
// manager too. Main thread only.
struct NPVIzudirEngineStatisticsDispatch {
  using Model = NPVIzudirEngineStatisticsModel;

  // The begin or the end of a play, by the model's `playType`.
  static void playKeyStatisticsWithModel(const Model& model);
  static void playErrInfoStatisticsWithModel(const Model& model,
                                             const NPNStatisticsPlayError& error);
  static void requestErrInfoStatisticsWithModel(const Model& model,
                                                const NPNStatisticsPlayRequestError& error);
  // Of the model's last stall.
  static void impairmentStatisticsWithModel(const Model& model);
  static void fluentStatisticWithModel(const Model&) {}
  static void smoothSwitchStatisticsWithModel(const Model&) {}
};

struct MXPlayAbortVidAnalysis {
  // Leaves the id in the performance trace, so that a crash can be laid to its video.
  static void addAbortPathForVid(const QString& vid);
};
