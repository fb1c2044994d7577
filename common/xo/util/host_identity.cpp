#include "common/xo/util/host_identity.h"

#include <arpa/inet.h>
#include <endian.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <random>

#include "common/osal/number_text.h"
#include "common/osal/whole_file.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/files.h"
#include "common/xo/util/paths.h"
#include "common/xo/util/text.h"

namespace xo::utils {
namespace {

constexpr int kMacSize = 6;
constexpr int kPeerIdSize = 40;

const sockaddr_ll* LinkAddress(const ifaddrs& entry) {
  if (!entry.ifa_addr || entry.ifa_addr->sa_family != AF_PACKET) return nullptr;
  const auto* const link = reinterpret_cast<const sockaddr_ll*>(entry.ifa_addr);
  return link->sll_halen == kMacSize ? link : nullptr;
}

bool Passes(const ifaddrs& entry, int flags) {
  const bool active = (entry.ifa_flags & (IFF_UP | IFF_LOOPBACK)) == IFF_UP;
  if ((flags & MAC_ACTIVE) && !active) return false;
  return !(flags & MAC_PHYSICAL) ||
         filesystem_exists(std::string("/sys/class/net/") + entry.ifa_name + "/device");
}

void MakeUpMac(uint8_t* out) {
  std::random_device random;
  std::generate_n(out, kMacSize, std::ref(random));
  out[0] = out[kMacSize - 1] = 0xFF;
}

std::string PeerInfoPath() { return get_executable_image_path() + "peerinfo.dat"; }

}  // namespace

bool get_local_mac_address(unsigned char* out, int, int flags) {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return false;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, freeifaddrs);
  // By name, as the order of the list changes with the order in which drivers load.
  const ifaddrs* first = nullptr;
  for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
    if (!LinkAddress(*entry) || !Passes(*entry, flags)) continue;
    if (!first || std::strcmp(entry->ifa_name, first->ifa_name) < 0) first = entry;
  }
  if (!first) return false;
  std::copy_n(LinkAddress(*first)->sll_addr, kMacSize, out);
  return true;
}

std::string get_peerid_or_mac(bool peer_id) {
  unsigned char mac[kMacSize] = {};
  get_local_mac_address(mac, 0, MAC_ACTIVE | MAC_PHYSICAL);
  std::string text = to_hex_string(reinterpret_cast<const char*>(mac), kMacSize);
  to_lower(text.data(), text.size());
  return peer_id ? chg_str_len(text, kPeerIdSize) : text;
}

bool generate_peer_id(common::Number& number, bool) {
  constexpr size_t kTimeAt = 6;
  constexpr size_t kMacAt = 14;
  constexpr int kBestFirst[] = {MAC_ACTIVE | MAC_PHYSICAL, MAC_ACTIVE, 0};
  number = {0x11};
  const uint64_t now = htobe64(std::time(nullptr));
  std::memcpy(&number[kTimeAt], &now, sizeof(now));
  const auto found = [&](int flags) { return get_local_mac_address(&number[kMacAt], 0, flags); };
  if (std::ranges::none_of(kBestFirst, found)) MakeUpMac(&number[kMacAt]);
  return true;
}

std::string get_local_ip() {
  // Connecting a UDP socket picks a route and sends nothing. The address is one that no host has.
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(9);
  inet_pton(AF_INET, "203.0.113.1", &address.sin_addr);
  auto* const generic = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof(address);

  char text[INET_ADDRSTRLEN] = "";
  if (const int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0); probe >= 0) {
    if (connect(probe, generic, size) == 0 && getsockname(probe, generic, &size) == 0) {
      inet_ntop(AF_INET, &address.sin_addr, text, sizeof(text));
    }
    close(probe);
  }
  return is_valid_ip(text) ? text : "127.0.0.1";
}

bool is_valid_ip(const std::string& text) {
  const int64_t first = LeadingInteger(text);
  return !text.empty() && !is_loopback(text) && (first < 224 || first > 239);
}

bool is_loopback(const std::string& text) { return LeadingInteger(text) == 127; }

bool is_private_ip(const std::string& text) {
  const size_t dot = text.find('.');
  const int64_t first = LeadingInteger(text);
  const int64_t second = dot == text.npos ? 0 : LeadingInteger(text.substr(dot + 1));
  return first == 10 || (first == 192 && second == 168) || (first == 169 && second == 254) ||
         (first == 172 && second >= 16 && second <= 31);
}

bool is_public_ip(const std::string& text) { return is_valid_ip(text) && !is_private_ip(text); }

int load_peer_info(peer_info& info) {
  const std::optional<std::string> content = ReadWholeFile(PeerInfoPath());
  if (!content || content->size() < info.bytes.size()) return -1;
  content->copy(info.bytes.data(), info.bytes.size());
  return 0;
}

int store_peer_info(const peer_info& info) {
  if (ensure_directory_path(get_executable_image_path()) != 0) return -1;
  return WriteWholeFile(PeerInfoPath(), {info.bytes.data(), info.bytes.size()}) ? 0 : -1;
}

}  // namespace xo::utils
