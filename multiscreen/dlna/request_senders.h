#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "multiscreen/dlna/action_context.h"

// Hand requests to the stack, from any thread, without waiting for the renderer.
namespace dlna {

using RendererCopy = std::optional<DmrDevice>;
using RequestMembers = std::vector<std::pair<const char*, std::string>>;

// What a sender reads: a JSON object of "ActionURI" and the action's arguments.
std::string RequestText(const std::string& controlUrl, const RequestMembers& members);

// 0 when the request is under way; kNothingSent without a client or when the text lacks a member;
// else the stack's code.
using Sender = int32_t(const std::string& text, Cookie&& cookie, RendererCopy renderer);
Sender SendSetAVTransportURI;
Sender SendPlay;
Sender SendPause;
Sender SendSeek;
Sender SendStop;
Sender SendGetMediaInfo;
Sender SendGetPositionInfo;
Sender SendGetTransportInfo;
Sender SendGetVolume;
Sender SendSetVolume;
Sender SendGetMute;
Sender SendSetMute;
Sender SendGetProtocolInfo;
Sender SendGetCurrentConnectionInfo;
Sender SendGetCurrentConnectionIDs;

// Asks whether a renderer is there, unless it has no AVTransport service. A renderer that takes no
// connection leaves the list; `listWhenItAnswers` joins it.
void SendProbe(const DmrDevice& renderer, RendererCopy listWhenItAnswers);

}  // namespace dlna
