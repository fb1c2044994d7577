#pragma once

#include <cstdint>

#include "multiscreen/dlna/action_context.h"
#include "multiscreen/upnp/events.h"

// Subscriptions to the events of a renderer's AVTransport service.
namespace dlna {

// 0 when the request is under way; kNothingSent without a client, a text or the service; else the
// stack's code. Nobody is told how an unsubscription ends.
int32_t SendSubscribe(const char* text, Cookie&& cookie, DmrDevice renderer);
int32_t SendUnSubscribe(const char* text, Cookie&& cookie, DmrDevice renderer);

// These run on the stack's workers.
void HandleSubscribeComplete(const upnp::SubscriptionEvent& event, DmrActionContext* record);
void EventCallback(void* context, const upnp::SubscriptionEvent& event, DmrActionContext* record);
// Casting polls the renderer, so its events change nothing.
inline void HandleEventReceived(const upnp::StateEvent&) {}

}  // namespace dlna
