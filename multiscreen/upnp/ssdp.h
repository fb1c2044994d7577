#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "multiscreen/upnp/events.h"

namespace upnp {

struct SsdpMessage {
  EventType type;      // alive, byebye or search result
  std::string target;  // what was searched for, or is announced
  DiscoveryEvent event;
};

// None for what a control point has no use for: others' searches and incomplete messages.
std::optional<SsdpMessage> ParseSsdpMessage(std::string_view datagram);

std::string SearchMessage(const std::string& target, int maxWaitSeconds);

// A later version of a type answers for the earlier ones.
bool AnswersSearch(std::string_view answered, std::string_view searched);

}  // namespace upnp
