#pragma once

#include <string>

#include "common/xo/runtime/io_service_pool.h"

namespace mac::svc::mxget {

/// Sends records to the statistics collector, each once and on a connection of its own. Nobody
/// hears of the outcome. Without an address for the collector, records are dropped.
class ReportEngine : public xo::common::Mpm {
 public:
  static constexpr bool kOutlivesExit = true;  // nobody waits for the play-info workers

  ReportEngine();
  /// Ends the requests in flight.
  ~ReportEngine() override;

  /// Any thread may call. Both take a ready URL query and return 0 at once.
  int report_mac_ups_to_corva(const std::string& query);
  int report_mac_down_error_to_corva(const std::string& query);

 private:
  int report(const char* path, const std::string& query);
};

}  // namespace mac::svc::mxget
