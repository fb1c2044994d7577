#pragma once

#include "media/component/actions/action_controller_base.h"

// Has the cache try another address when the buffer runs low and the download is slow, and go back
// to its peers once the buffer has stayed healthy. Live sources are left alone.
class CPlaybackSwitchIPController : public CActionControllerBase {
 public:
  explicit CPlaybackSwitchIPController(ActionServices services);
  ~CPlaybackSwitchIPController() override;

  void Attach(ActionContext* context, ZudGeneralConfig* config, const AMessage& options) override;
  void ReleaseContext(ActionContext* context) override;
  void UpdateEveryFrame(ActionContext* context, const PlayInfo& info) override;
  int32_t UpdateEvery500Ms(ActionContext* context, const PlayInfo& info) override;
  void NotifyFirstFrame(ActionContext* context) override;
  void NotifyFirstFrameAfterSeek(ActionContext* context);
  const char* GetName() const override { return "action_controller_switch_ip"; }

 private:
  // Each answers true once, and begins the next wait.
  bool TakeDueCheck(SwitchIpPart& part, const PlayInfo& info) const;
  bool TakeRecovery(SwitchIpPart& part) const;
  void DoCheckSwitchIp(int32_t id, SwitchIpPart& part, const PlayInfo& info);

  std::mutex mSwitching;  // one player switches at a time; nothing else waits for this
};
