#pragma once

#include <chrono>
#include <cstdint>
#include <thread>

namespace dlna {

class DmrDeviceManager;

// While the stack runs, probes the listed renderers once a period, and saves the history every
// third time. The destructor wakes the thread and waits for it.
class DlnaDeviceTimer {
 public:
  DlnaDeviceTimer(DmrDeviceManager& manager, std::chrono::microseconds period);

 private:
  static int OnTimer_stub(const std::stop_token& stop, DlnaDeviceTimer* timer);
  void tick();

  DmrDeviceManager& mManager;
  const std::chrono::microseconds mPeriod;
  int32_t mTicksSinceSave = 0;
  std::jthread mThread;
};

}  // namespace dlna
