#pragma once

#include <mutex>

#include "media/libnetcache/tools/mv_actions_client.h"

class CManagerActions;

// How a loader of the network cache reaches the action controllers of its player.
class CManagerActionsClient : public IMVActionsClient {
 public:
  // Has the cache give one to each loader that it makes from now on.
  static void Install();

  void Attach(int32_t instanceId) override;
  void Detach() override;

  void NotifyIpStrategy() override;
  void UpdateIpStrategy(const MVIpReport& report) override;
  std::string GetIpStrategyList(const std::string& url, const std::string& host,
                                std::string* proxyIps, bool isProxyUrl) override;
  int32_t GetIpList(const std::string& host, int32_t count, int32_t sliceSize,
                    std::vector<std::string>* ips, int32_t* timeout) override;
  void GetMultiDownloadInfo(const std::string& host, int32_t sliceSize,
                            int32_t* connections) override;
  void AddMultiDownloadBytes(int32_t bytes, int32_t milliseconds) override;
  std::string GetNetInfo() override;

 private:
  std::mutex mLock;  // held through every call, so that Detach waits for it
  int32_t mId = -1;
  CManagerActions* mpManager = nullptr;
};
