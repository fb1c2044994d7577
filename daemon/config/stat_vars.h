#pragma once

#include <atomic>
#include <chrono>
#include <string>
#include <vector>

#include "common/xo/runtime/module.h"

namespace mxget {

/// When the latest play-info request of the process left, and when its answer was read. Any thread
/// may use both; the last writer wins.
class stat_vars : public xo::common::Module {
 public:
  using Clock = std::chrono::steady_clock;
  static constexpr Clock::time_point kNever = Clock::time_point::max();
  static constexpr bool kOutlivesExit = true;  // nobody waits for the play-info workers

  using Module::init;
  virtual int init(std::vector<std::string>& /*options*/) {
    name("stat_vars");
    return enter(INITIALIZED);
  }
  int start() override { return enter(STARTED); }
  int stop(int /*flags*/) override { return enter(STOPPED); }
  int fini() override { return enter(FINISHED); }

  std::atomic<Clock::time_point> request_start_time{kNever};
  std::atomic<Clock::time_point> answer_time{kNever};

 private:
  int enter(State next) {
    state(next);
    return 0;
  }
};

}  // namespace mxget
