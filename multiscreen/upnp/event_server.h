#pragma once

#include <functional>
#include <stop_token>
#include <string>

#include "multiscreen/upnp/events.h"
#include "multiscreen/upnp/socket.h"

namespace upnp {

// Reads one NOTIFY request, within limits of size and time, and answers it. Returns the event when
// it is well-formed and belongs to one of our subscriptions.
std::optional<StateEvent> ReceiveEvent(const Socket& connection,
                                       const std::function<bool(const std::string&)>& isSubscribed,
                                       const std::stop_token& stop);

}  // namespace upnp
