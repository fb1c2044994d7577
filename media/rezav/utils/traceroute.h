#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

class IProbeNetwork;

// A route that was traced is one of the three grades, plus 10 or 20 for loss and 1 or 2 for delay.
enum TracerouteCode : int32_t {
  TRACE_GOOD = 50000,
  TRACE_RESOLVE_FAILED = 50001,
  TRACE_SOCKET_FAILED = 50002,
  TRACE_NO_ANSWER = 50010,
  TRACE_BAD_FROM_THE_START = 51000,  // even the best hop loses or delays
  TRACE_BAD_ON_THE_WAY = 52000,
  TRACE_STRAY_REPLY = 99999,  // an answer came to a probe that was never sent
};

// Delays are milliseconds.
struct HopRecord {
  int32_t sent = 0;
  int32_t replies = 0;
  float last = 0;
  float maximum = 0;
  float minimum = 0;
  float average = 0;
  std::string address{};  // dotted
};

// What the latest run has found. A run shares it with its starter, who may be gone by its end.
class TracerouteResult {
 public:
  struct Values {
    int32_t code = 0;  // 0 until a run has ended
    HopRecord hop{};   // the farthest that answered; a run that has none leaves the one before
    int32_t time = 0;  // when the run ended, in seconds since 1970
  };

  Values Get() const;
  void Store(int32_t code, const std::optional<HopRecord>& hop);

 private:
  mutable std::mutex mLock;
  Values mValues;
};

// Finds out where on the way to a server packets are lost or delayed.
class Traceroute {
 public:
  struct Plan {
    int32_t passes = 1;
    int32_t cycles = 20;  // of a pass; each takes a second
    int32_t probes = 25;  // that the last hop gets in a cycle; the others get one
  };

  // Gets the table of hops at the end of each pass.
  struct Printer {
    std::function<void()> begin;
    std::function<void(const char* line)> print;
  };

  struct Route {
    int32_t code = 0;
    std::vector<HopRecord> hops{};  // up to the farthest that answered
  };

  // Traces on a thread of its own, for about twenty seconds, and writes the table to the log.
  static int32_t Start(const std::string& host, std::shared_ptr<TracerouteResult> result);
  // The same on the calling thread. The printer may be null.
  static Route Run(const std::string& host, const Plan& plan, const Printer* printer,
                   IProbeNetwork& network);
};
