#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "multiscreen/dlna/action_context.h"
#include "multiscreen/upnp/upnp.h"

// The process-wide words of the control point, and the slots through which its lower half reaches
// its upper half. Any thread may read them; the caller of an empty slot does nothing.
namespace dlna {

enum StackState : int32_t { kStopping = -1, kStopped = 0, kRunning = 1 };

enum DeviceEvent : int32_t {
  kDeviceDescribed = 1,  // with the device text
  kDeviceLeft = 2,       // with the UDN
};

using ActionResultHandler = void (*)(void* context, const DmrActionResult&, DmrActionContext*);
using EventHandler = void (*)(void* context, const upnp::SubscriptionEvent&, DmrActionContext*);
using DeviceEventHandler = void (*)(int32_t event, const std::string& text, const int32_t* origin);
// Gives the saved history, or null. The text stays the provider's and is copied at once.
using ReadHistory = const char* (*)(void* controlPoint);
// Its result is not read.
using WriteHistory = int (*)(const char* text);

struct ControlPointState {
  // These two change under the stack lock only.
  std::atomic<int32_t> stack = kStopped;
  std::atomic<upnp::ClientHandle> client = upnp::kNoClient;

  std::atomic<ActionResultHandler> actionResultCallback = nullptr;
  std::atomic<EventHandler> eventCallback = nullptr;
  std::atomic<DeviceEventHandler> deviceEventCallback = nullptr;
  std::atomic<ReadHistory> readHistory = nullptr;
  std::atomic<WriteHistory> writeHistory = nullptr;
};

ControlPointState& State();

// All return 0.
int SetActionResultCallback(ActionResultHandler callback);
int SetEventCallback(EventHandler callback);
int SetDeviceEventCallback(DeviceEventHandler callback);
using upnp::SetErrorCallback;

void NotifyDeviceEvent(DeviceEvent event, const std::string& text, const int32_t* origin);

}  // namespace dlna
