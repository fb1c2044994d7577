/*
 * Owns the one ControlPointState of the process and fills its callback slots, through which events
 * are later passed upward.
 */
#include "multiscreen/dlna/control_point_state.h"

namespace dlna {

ControlPointState& State() {
  // Built on first use, which C++ makes safe against several threads arriving at once.
  static ControlPointState state;
  return state;
}

int SetActionResultCallback(ActionResultHandler callback) {
  State().actionResultCallback = callback;
  return 0;
}

int SetEventCallback(EventHandler callback) {
  State().eventCallback = callback;
  return 0;
}

int SetDeviceEventCallback(DeviceEventHandler callback) {
  State().deviceEventCallback = callback;
  return 0;
}

void NotifyDeviceEvent(DeviceEvent event, const std::string& text, const int32_t* origin) {
  // Loaded once into a local, so that the pointer tested is the pointer called even if the slot
  // changes meanwhile.
  if (const auto callback = State().deviceEventCallback.load()) callback(event, text, origin);
}

}  // namespace dlna
