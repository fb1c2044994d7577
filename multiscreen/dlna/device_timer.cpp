#include "multiscreen/dlna/device_timer.h"

#include "multiscreen/dlna/control_point_state.h"
#include "multiscreen/dlna/device_manager.h"
#include "multiscreen/upnp/sleep.h"

namespace dlna {
namespace {

constexpr int32_t kTicksPerSave = 3;

}  // namespace

DlnaDeviceTimer::DlnaDeviceTimer(DmrDeviceManager& manager, std::chrono::microseconds period)
    : mManager(manager), mPeriod(period), mThread(OnTimer_stub, this) {}

int DlnaDeviceTimer::OnTimer_stub(const std::stop_token& stop, DlnaDeviceTimer* timer) {
  while (upnp::SleepUnlessStopped(timer->mPeriod, stop)) timer->tick();
  return 0;
}

void DlnaDeviceTimer::tick() {
  ++mTicksSinceSave;
  if (State().stack != kRunning) return;
  mManager.ProbeListedDevices();
  if (mTicksSinceSave < kTicksPerSave) return;
  if (State().writeHistory) mManager.SaveHistory();
  mTicksSinceSave = 0;
}

}  // namespace dlna
