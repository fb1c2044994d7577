#pragma once

#include "media/component/actions/action_controller_base.h"
#include "media/component/actions/ip_strategy_interface.h"

// Gives each attached player an address strategy, through which its loaders learn which addresses
// to try and tell how they did. Without one the answers are false, empty or 0.
class CPlaybackIpTableController : public CActionControllerBase {
 public:
  explicit CPlaybackIpTableController(ActionServices services);
  ~CPlaybackIpTableController() override;

  void Attach(ActionContext* context, ZudGeneralConfig* config, const AMessage& options) override;
  void Detach(ActionContext* context) override;
  void UpdateEveryFrame(ActionContext* context, const PlayInfo& info) override;
  int32_t UpdateEvery500Ms(ActionContext* context, const PlayInfo& info) override;
  void NotifyFirstFrame(ActionContext* context) override;
  int32_t GetProperty(int32_t key, ActionContext* context, AMessage& items) override;
  const char* GetName() const override { return "action_controller_ip_table"; }

  // See CIpStrategyInterface.
  void UpdateIpStrategy(ActionContext* context, int32_t id, const actions::IpInfoUpdate& report);
  void NotifyIpStrategy(int32_t id);
  bool QueryIpStrategy(int32_t id) const;
  bool IsIpListRetriesChanged(int32_t id) const;
  std::string GetIpStrategyList(int32_t id, const std::string& url, const std::string& host,
                                std::string* proxyIps, bool isProxyUrl);
  int32_t GetIpList(ActionContext* context, int32_t id, const std::string& host, int32_t count,
                    int32_t timeoutFactor, std::vector<std::string>* ips, int32_t* timeout);

 private:
  // It is used without the lock: a slow resolver must not hold up the other players.
  sp<CIpStrategyInterface> Find(int32_t id) const;

  std::atomic<int32_t> mTimeoutCoefficient{3};
  mutable std::mutex mLock;  // guards the rest
  std::map<int32_t, sp<CIpStrategyInterface>> mIpStrategyInterface;
};
