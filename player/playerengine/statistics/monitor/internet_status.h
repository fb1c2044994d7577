#pragma once

#include "sdk/support/device.h"
#include "sdk/support/reachability.h"

// A ReachabilityMonitor::Status, but never the unknown one. Any thread may ask.
inline int internetStatus() {
  const int status = ReachabilityMonitor::sharedManager()->status();
  if (status != ReachabilityMonitor::kUnknown) return status;
  return hasNetworkConnection() ? ReachabilityMonitor::kWiFi : ReachabilityMonitor::kNotReachable;
}
