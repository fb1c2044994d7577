#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace xo::common {

/// The older peer number: 0x11, five zeros, the time (8 bytes, big-endian), the hardware address.
using Number = std::array<uint8_t, 20>;

}  // namespace xo::common

// How this machine names itself to the services.
namespace xo::utils {

/// What get_local_mac_address asks of an interface.
enum MacFlags {
  MAC_ACTIVE = 1,    // up, and not the loopback
  MAC_PHYSICAL = 2,  // has a device: no bridge, tunnel or container link
};

/// Copies the 6 bytes of the first such interface by name. False when there is none.
bool get_local_mac_address(unsigned char* out, int unused, int flags);
/// The first active physical interface's address as 12 small digits, zeros without one.
/// The peer id is that filled up with "0" to 40 characters.
std::string get_peerid_or_mac(bool peer_id);
/// Returns true. Makes up an address when the machine has none.
bool generate_peer_id(common::Number& number, bool unused);

/// The IPv4 address from which the internet is reached; "127.0.0.1" without a route.
std::string get_local_ip();

/// Neither empty, nor loopback, nor multicast. The form of the text is not checked.
bool is_valid_ip(const std::string& text);
bool is_loopback(const std::string& text);
bool is_private_ip(const std::string& text);
bool is_public_ip(const std::string& text);

/// The content of "peerinfo.dat" beside the executable.
struct peer_info {
  std::array<char, 48> bytes{};
};

/// 0 or -1.
int load_peer_info(peer_info& info);
int store_peer_info(const peer_info& info);

}  // namespace xo::utils
