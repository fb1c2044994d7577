#pragma once

#include <memory>
#include <optional>

#include "common/foundation/a_message.h"
#include "media/rezav/utils/traceroute.h"

// Traces the way to a player's server while its buffer is short. Its owner locks.
class RouteTrace {
 public:
  // At most once a minute.
  void StartIfDue(int32_t playerId, int64_t bufferedMs, const char* tag);
  // Writes the "trace route ..." items of the latest trace.
  void Answer(AMessage* query) const;

 private:
  std::optional<int64_t> mLastStart;
  const sp<TracerouteResult> mResult = std::make_shared<TracerouteResult>();
};

// A trace as the statistics want it.
struct RouteReport {
  // From what RouteTrace has answered.
  static RouteReport Read(const AMessage& answer);
  void Write(AMessage* report) const;

  int32_t code = -1;
  int32_t ip = 0;
  int32_t sent = 0;
  int32_t acknowledged = 0;
  float maxRtt = 0;
  float minRtt = 0;
  float averageRtt = 0;
  int32_t ageSeconds = -1;
};
