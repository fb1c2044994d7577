#pragma once

#include <string>

#include "media/component/actions/action_controller_base.h"

// Rates the network, suspends the speed limit of a player that stalls too much, and describes a
// player's network to the servers.
class CPlaybackNetInfoController : public CActionControllerBase {
 public:
  explicit CPlaybackNetInfoController(ActionServices services);
  ~CPlaybackNetInfoController() override;

  void Attach(ActionContext* context, ZudGeneralConfig* config, const AMessage& options) override;
  void Detach(ActionContext* context) override;
  // A NetInfoAction, or 0.
  int32_t UpdateEvery500Ms(ActionContext* context, const PlayInfo& info) override;
  const char* GetName() const override { return "action_controller_net_info"; }

  // One score for all players, from 0 to 10; -1 before the first analysis.
  virtual int32_t GetNetInfoValue() const { return mScore; }
  // Numbers between commas, the last of them a check value.
  std::string GetNetInfo(ActionContext* context);

 private:
  int32_t ControlSpeedLimit(int32_t id, NetInfoPart& part);
  int32_t AnalyzeNetWorkInfo(int32_t id, const PlayInfo& info);
  // True once in a second, for whoever comes first.
  bool TakeTurnToAnalyze();
  int32_t StallPoints();
  int32_t DownloadPoints(int32_t id, const PlayInfo& info) const;

  std::atomic<int32_t> mScore{-1};
  std::atomic<int64_t> mLastAnalysisTime{0};
};
