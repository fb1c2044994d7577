#include "multiscreen/upnp/ssdp.h"

#include "common/osal/ascii_text.h"
#include "common/osal/number_text.h"
#include "multiscreen/upnp/message_head.h"
#include "multiscreen/upnp/socket.h"

namespace upnp {
namespace {

std::optional<EventType> typeOf(const MessageHead& head) {
  const std::string_view line = head.startLine;
  if (line.starts_with("HTTP/1.") && line.find(" 200") != line.npos)
    return EventType::kSearchResult;
  if (!line.starts_with("NOTIFY ")) return std::nullopt;
  const std::string kind = head.header("nts");
  if (kind == "ssdp:alive") return EventType::kAdvertisementAlive;
  if (kind == "ssdp:byebye") return EventType::kAdvertisementByebye;
  return std::nullopt;
}

// "uuid:ID", or "uuid:ID::" and what is announced.
DiscoveryEvent readServiceName(const std::string& name) {
  const size_t split = name.find("::");
  DiscoveryEvent event{.deviceId = name.substr(0, split)};
  if (split != name.npos && name.find(":device:", split) != name.npos) {
    event.deviceType = name.substr(split + 2);
  }
  return event;
}

}  // namespace

std::optional<SsdpMessage> ParseSsdpMessage(std::string_view datagram) {
  const auto head = MessageHead::parse(datagram);
  const auto type = head ? typeOf(*head) : std::nullopt;
  if (!type) return std::nullopt;

  DiscoveryEvent event = readServiceName(head->header("usn"));
  event.location = head->header("location");
  const std::string maxAge = head->header("cache-control");
  event.expires = LeadingInt32(maxAge.substr(maxAge.find('=') + 1));
  if (event.deviceId.empty()) return std::nullopt;
  if (event.location.empty() && type != EventType::kAdvertisementByebye) return std::nullopt;
  return SsdpMessage{*type, head->header(type == EventType::kSearchResult ? "st" : "nt"), event};
}

std::string SearchMessage(const std::string& target, int maxWaitSeconds) {
  return std::string("M-SEARCH * HTTP/1.1\r\nHOST: ") + kSsdpGroup + ":" +
         std::to_string(kSsdpPort) +
         "\r\nMAN: \"ssdp:discover\"\r\nMX: " + std::to_string(maxWaitSeconds) +
         "\r\nST: " + target + "\r\n\r\n";
}

bool AnswersSearch(std::string_view answered, std::string_view searched) {
  if (searched == "ssdp:all") return true;
  if (!searched.starts_with("urn:")) return EqualsIgnoringCase(answered, searched);
  return StartsWithIgnoringCase(answered, searched.substr(0, searched.rfind(':') + 1));
}

}  // namespace upnp
