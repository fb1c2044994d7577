#pragma once

#include <map>
#include <memory>

#include "media/component/actions/ip_adaptive.h"

// Keeps the address strategy of a player. For any other id it does nothing, and answers as if it
// knew no address. Any thread may call.
class CIpStrategyInterface {
 public:
  explicit CIpStrategyInterface(int32_t id);
  ~CIpStrategyInterface();

  void UpdateIpStrategy(int32_t id, const actions::IpInfoUpdate& report);
  // Makes the strategy forget its addresses.
  void NotifyIpStrategy(int32_t id);
  bool QueryIpStrategy(int32_t) const { return true; }
  bool IsIpListRetriesChanged(int32_t id) const;
  std::string GetIpStrategyList(int32_t id, const std::string& url, const std::string& host,
                                std::string* proxyIps, bool isProxyUrl);
  // Appends `count` addresses, the best first and repeated when there are too few. `timeout` gets
  // the seconds that `timeoutFactor` bytes may take; 0 while no speed is known.
  int32_t GetIpList(bool* replaced, int32_t id, const std::string& host, int32_t count,
                    int32_t timeoutFactor, std::vector<std::string>* ips, int32_t* timeout);

 private:
  actions::IMVIpAdaptive* Find(int32_t id) const;

  // Filled by the constructor alone; a strategy guards itself.
  std::map<int32_t, std::unique_ptr<actions::IMVIpAdaptive>> mStrategies;
};
