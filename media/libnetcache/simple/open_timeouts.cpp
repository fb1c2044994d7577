#include "media/libnetcache/simple/open_timeouts.h"

#include <algorithm>

#include "media/libnetcache/simple/simple_log.h"
#include "media/libnetcache/tools/mv_string.h"

namespace {
constexpr int64_t kLeastSchedulerMs = 3000;
constexpr int64_t kLeastCdnMs = 5000;
constexpr int64_t kCdnFallbackMs = 20000;
}  // namespace

ConnectTimeouts::ConnectTimeouts(std::string_view list, int64_t fallbackMs, int64_t leastMs) {
  while (const std::optional<int64_t> number = mv_leading_digits(list)) {
    const auto seconds = static_cast<int32_t>(std::min<int64_t>(*number, INT32_MAX));
    kSimpleLog.log(LOG_INFO, "int value: %d", seconds);
    mMs.push_back(std::max(seconds * int64_t{1000}, leastMs));
    const size_t comma = list.find(',');
    list = comma == list.npos ? "" : list.substr(comma + 1);
  }
  if (mMs.empty()) mMs.push_back(std::max(fallbackMs, leastMs));
}

bool ConnectTimeouts::next() {
  if (mPosition + 1 == mMs.size()) return false;
  ++mPosition;
  return true;
}

OpenTimeouts OpenTimeouts::read(const MVCacheConfig& config, bool ads) {
  const int32_t schedulerMs =
      config.getInt32("CDN-Conn_Timeout", config.getInt32("KS-Open_Timeout", 10000));
  const std::string scheduler = config.getString("KS_Conn_Retry");
  const std::string cdn = config.getString(ads ? "CDN_Conn_Retry_AD" : "CDN_Conn_Retry");
  kSimpleLog.log(LOG_ERROR, "K Connect Timeouts[%s], Cdn Connect Timeouts[%s]", scheduler.c_str(),
                 cdn.c_str());
  return {{scheduler, schedulerMs, kLeastSchedulerMs},
          {cdn, kCdnFallbackMs, kLeastCdnMs},
          config.getInt64("total_timeout_ms", 120000)};
}
