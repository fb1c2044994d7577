#pragma once

#include "multiscreen/dlna/action_context.h"
#include "multiscreen/upnp/events.h"

// What follows a request's completion, on a worker of the stack.
namespace dlna {

// Passes the result to the action-result callback, follows a cast with "Play", and reports the
// failures of those two.
void HandleActionComplete(const upnp::ActionEvent& event, DmrActionContext* record);

// Updates the list after a probe; tells the delegate after any other request.
void ActionResultCallback(void* context, const DmrActionResult& result, DmrActionContext* record);

}  // namespace dlna
