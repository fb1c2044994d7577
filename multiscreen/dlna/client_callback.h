#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "multiscreen/dlna/action_context.h"
#include "multiscreen/upnp/upnp.h"

// Where the stack's events enter the control point, on the stack's threads.
namespace dlna {

// The cookie of a request's event is its DmrActionContext.
int ControlPointCallback(upnp::EventType type, const upnp::Event& event, void* cookie);

// Gives the record, with the caller's cookie in it, to `send`, which passes it to the stack. When
// that returns an error, the caller has its cookie back.
int HandToStack(DmrActionContext record, Cookie& cookie,
                const std::function<int(upnp::Cookie)>& send);

void DeviceEventCallback(int32_t event, const std::string& text, const int32_t* origin);
void ErrorReportCallback(const char* tag, const char* detail);

}  // namespace dlna
