#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace mxget {

struct analytics_event {
  std::string page = {};
  int32_t eventId = 0;
  std::string arg1 = {};
  std::string arg2 = {};
  std::string arg3 = {};
  std::map<std::string, std::string> args = {};
};

/// The two texts of a record, each of fields between "||". Any thread may call.
struct QBRestTraceFZ {
  /// What happened, and that it happened now.
  static std::string produceTraceLog(const analytics_event& event);
  /// To whom it happened: the device and the configuration.
  static std::string produceSessionString();
};

}  // namespace mxget
