#include "media/component/actions/ip_strategy_interface.h"

#include <numeric>

#include "media/component/actions/action_controller_base.h"
#include "media/rezav/utils/u_log.h"

namespace {

constexpr const char* kTag = "ip_strategy_interface";
constexpr double kTimeoutCoefficient = 3;

int32_t TimeoutFor(int32_t bytes, const std::vector<double>& speeds) {
  const double sum = std::accumulate(speeds.begin(), speeds.end(), 0.0);
  if (sum <= 0) return 0;
  return SaturatedInt32(bytes * kTimeoutCoefficient / (sum / speeds.size() + 1.0));
}

}  // namespace

CIpStrategyInterface::CIpStrategyInterface(int32_t id) {
  ULogPrint(ULOG_INFO, kTag, "CIpStrategyInterface construct enter!");
  mStrategies[id] = std::make_unique<actions::IMVIpAdaptive>();
}

CIpStrategyInterface::~CIpStrategyInterface() {
  ULogPrint(ULOG_INFO, kTag, "CIpStrategyInterface release enter!");
}

actions::IMVIpAdaptive* CIpStrategyInterface::Find(int32_t id) const {
  const auto found = mStrategies.find(id);
  return found != mStrategies.end() ? found->second.get() : nullptr;
}

void CIpStrategyInterface::UpdateIpStrategy(int32_t id, const actions::IpInfoUpdate& report) {
  if (auto* strategy = Find(id)) strategy->updateIpList(report);
}

void CIpStrategyInterface::NotifyIpStrategy(int32_t id) {
  if (auto* strategy = Find(id)) strategy->clearIpList();
}

bool CIpStrategyInterface::IsIpListRetriesChanged(int32_t id) const {
  const auto* strategy = Find(id);
  return strategy && strategy->checkIpListRetriesChanged();
}

std::string CIpStrategyInterface::GetIpStrategyList(int32_t id, const std::string& url,
                                                    const std::string& host, std::string* proxyIps,
                                                    bool isProxyUrl) {
  auto* strategy = Find(id);
  return strategy ? strategy->getHttpdns(url, host, proxyIps, isProxyUrl) : std::string();
}

int32_t CIpStrategyInterface::GetIpList(bool* replaced, int32_t id, const std::string& host,
                                        int32_t count, int32_t timeoutFactor,
                                        std::vector<std::string>* ips, int32_t* timeout) {
  if (count <= 0) return 0;
  *timeout = 0;
  auto* strategy = Find(id);
  if (!strategy) return 0;
  std::vector<std::string> best;
  std::vector<double> speeds;
  *replaced = false;
  const int32_t result = strategy->getIpListContext(&best, &speeds, host, replaced);
  if (best.empty()) return 0;

  const size_t wanted = count;
  best.resize(std::min(best.size(), wanted));
  speeds.resize(std::min(speeds.size(), wanted));
  ips->insert(ips->end(), wanted - best.size(), best.front());
  ips->insert(ips->end(), best.begin(), best.end());
  *timeout = TimeoutFor(timeoutFactor, speeds);
  return result;
}
