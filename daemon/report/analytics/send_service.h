#pragma once

#include <map>
#include <optional>
#include <string>

#include "daemon/report/analytics/configuration.h"
#include "daemon/report/analytics/trace.h"

// Sends analytics events, each once. Any thread may call. Without an address for the collector,
// every event fails.
namespace mxget {

class QBRestSendService {
 public:
  static QBRestSendService& shareInstance();

  /// False, and nothing changes, without an app key.
  bool configBasicParamWithQBConfiguration(const QBRestConfiguration& configuration);
  /// Returns at once. A failure goes to the system's log.
  void sendLogAsync(analytics_event event);
};

/// Both block, and answer whether the collector accepted the record.
class QBRestSendReq {
 public:
  /// One event at a time.
  static bool sendLog(const analytics_event& event);
  bool sendLog(const std::string& traceLog) const;
};

struct QBRestHttpHelper {
  enum FormKind { kMultipart = 1 };

  /// Blocks for 10 s at most. The answer's body, whatever its status; nothing when none came.
  static std::optional<std::string> post(FormKind kind, const std::string& url,
                                         const std::map<std::string, std::string>& files);
};

}  // namespace mxget
