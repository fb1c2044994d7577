#include "daemon/config/config.h"

#include <algorithm>

#include "common/osal/service_settings.h"

namespace mxget {

void config::reset() {
  static_cast<program_options&>(*this) = {};
  maxConcurrentTasks = 3;
  maxConcurrentSegments = 1;
  const ServiceAddress service = AddressOf(services::kPlayInfo);
  play_info_hosts(service ? std::vector{service.base} : std::vector<std::string>{});
}

int config::init(std::vector<std::string>&) {
  name("config");
  state(INITIALIZED);
  return 0;
}

int config::start() {
  state(STARTED);
  return 0;
}

int config::stop(int) {
  state(STOPPED);
  return 0;
}

int config::fini() {
  state(FINISHED);
  return 0;
}

std::optional<std::string> config::play_info_host() const {
  std::lock_guard lock(mHostsLock);
  if (mPlayInfoHosts.empty()) return std::nullopt;
  return mPlayInfoHosts.front();
}

bool config::rotate_play_info_hosts() {
  std::lock_guard lock(mHostsLock);
  if (mPlayInfoHosts.empty()) return false;
  std::ranges::rotate(mPlayInfoHosts, mPlayInfoHosts.begin() + 1);
  return true;
}

void config::play_info_hosts(std::vector<std::string> hosts) {
  std::lock_guard lock(mHostsLock);
  mPlayInfoHosts = std::move(hosts);
}

}  // namespace mxget
