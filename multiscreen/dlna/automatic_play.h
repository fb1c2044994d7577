#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "multiscreen/dlna/action_context.h"

// A cast only hands the renderer an address. The control point itself starts it a little later,
// unless the renderer was asked to stop in between. Any thread may call.
namespace dlna {

// Turns true when NoteStop is called with this address.
std::shared_ptr<const std::atomic<bool>> WatchForStop(const std::string& controlUrl);
void NoteStop(const std::string& controlUrl);

// Sleeps two seconds on the calling thread first: renderers refuse "Play" while they still load.
void PlayAfterCast(const std::string& controlUrl, const DmrActionContext& cast);

}  // namespace dlna
