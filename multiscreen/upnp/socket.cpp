/*
 * Wraps IPv4 sockets for the stack and picks the network interface it works on. The sockets made
 * here are non-blocking, so a caller waits with poll or waitReadable before it accepts or
 * receives. A factory that also binds gives back an empty Socket when one of its steps fails,
 * which valid() tells. Listening for announcements takes two steps: ssdpListener binds the port,
 * then joinSsdpGroup enters the group on a local address.
 */
#include "multiscreen/upnp/socket.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <memory>

namespace upnp {
namespace {

constexpr int kMulticastHops = 4;
constexpr size_t kLargestDatagram = 8 * 1024;

in_addr parsed(const std::string& address) { return Endpoint(address, 0).sin_addr; }

bool isWanted(const ifaddrs& entry, const std::string& name) {
  if (!entry.ifa_addr || entry.ifa_addr->sa_family != AF_INET) return false;
  if (!(entry.ifa_flags & IFF_UP)) return false;
  // An interface asked for by name needs just to be up and have an IPv4 address, so even loopback
  // can be chosen this way.
  if (!name.empty()) return name == entry.ifa_name;
  // Idle bridges of containers and virtual machines are up, but not running.
  constexpr unsigned kNeeded = IFF_RUNNING | IFF_MULTICAST;
  // The mask keeps the needed and the unwanted flags, so one comparison demands the first and
  // rules out the second: a running loopback fails because its IFF_LOOPBACK bit remains.
  return (entry.ifa_flags & (kNeeded | IFF_LOOPBACK | IFF_POINTOPOINT)) == kNeeded;
}

}  // namespace

sockaddr_in Endpoint(const std::string& address, uint16_t port) {
  sockaddr_in endpoint{};
  endpoint.sin_family = AF_INET;
  endpoint.sin_port = htons(port);
  inet_pton(AF_INET, address.c_str(), &endpoint.sin_addr);
  return endpoint;
}

std::optional<std::string> DetectLocalAddress(const std::string& interfaceName) {
  const auto found = DetectLocalInterface(interfaceName);
  return found ? std::optional(found->address) : std::nullopt;
}

// MIRVO_INTERFACE stands in for an empty name. Tests and benchmarks name one there that does not
// exist, which keeps them, and the programs that they start, off the real network.
std::optional<LocalInterface> DetectLocalInterface(const std::string& interfaceName) {
  const char* preset = std::getenv("MIRVO_INTERFACE");
  const std::string name = interfaceName.empty() && preset ? preset : interfaceName;
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) return std::nullopt;
  // Frees the list on both ways out, the return inside the loop included.
  const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> list(first, freeifaddrs);
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
    if (!isWanted(*entry, name)) continue;
    char text[INET_ADDRSTRLEN];
    const in_addr& address = reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr;
    // The first match in the system's order wins.
    return LocalInterface{entry->ifa_name, inet_ntop(AF_INET, &address, text, sizeof text)};
  }
  return std::nullopt;
}

Socket::~Socket() {
  if (valid()) close(mDescriptor);
}

Socket Socket::open(int type) {
  // SOCK_CLOEXEC keeps the descriptor out of programs that this process starts.
  return Socket(socket(AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
}

bool Socket::bind(const sockaddr_in& endpoint) const {
  return ::bind(mDescriptor, reinterpret_cast<const sockaddr*>(&endpoint), sizeof endpoint) == 0;
}

bool Socket::setOption(int level, int name, const auto& value) const {
  return setsockopt(mDescriptor, level, name, &value, sizeof value) == 0;
}

Socket Socket::tcp() { return open(SOCK_STREAM); }

Socket Socket::udp(const std::string& address) {
  Socket result = open(SOCK_DGRAM);
  // Port 0 lets the system pick a free one, which port() reads back. If opening failed, bind fails
  // on the bad descriptor too, so one check covers both.
  return result.bind(Endpoint(address, 0)) ? std::move(result) : Socket();
}

Socket Socket::listening(const std::string& address) {
  Socket result = tcp();
  const bool ready =
      result.bind(Endpoint(address, 0)) && listen(result.mDescriptor, SOMAXCONN) == 0;
  return ready ? std::move(result) : Socket();
}

Socket Socket::ssdpListener(uint16_t port) {
  Socket result = open(SOCK_DGRAM);
  // SO_REUSEADDR must come before bind; it lets several programs on the host share the SSDP port.
  // With IP_MULTICAST_ALL off, the socket gets no datagrams of groups that just other sockets have
  // joined. Binding to the group address keeps out datagrams sent to the host's own address.
  const bool ready = result.setOption(SOL_SOCKET, SO_REUSEADDR, 1) &&
                     result.setOption(IPPROTO_IP, IP_MULTICAST_ALL, 0) &&
                     result.bind(Endpoint(kSsdpGroup, port));
  return ready ? std::move(result) : Socket();
}

uint16_t Socket::port() const {
  sockaddr_in endpoint{};
  socklen_t size = sizeof endpoint;
  getsockname(mDescriptor, reinterpret_cast<sockaddr*>(&endpoint), &size);
  return ntohs(endpoint.sin_port);
}

bool Socket::joinSsdpGroup(const std::string& localAddress) const {
  const ip_mreq membership{parsed(kSsdpGroup), parsed(localAddress)};
  // EADDRINUSE means that the socket is a member on this interface already, so joining again
  // counts as success.
  return setOption(IPPROTO_IP, IP_ADD_MEMBERSHIP, membership) || errno == EADDRINUSE;
}

bool Socket::multicastFrom(const std::string& localAddress) const {
  return setOption(IPPROTO_IP, IP_MULTICAST_IF, parsed(localAddress)) &&
         setOption(IPPROTO_IP, IP_MULTICAST_TTL, kMulticastHops);
}

Socket Socket::accept() const {
  // On Linux an accepted connection doesn't inherit these flags from the listening socket, so they
  // are given again.
  return Socket(accept4(mDescriptor, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
}

bool Socket::waitReadable(std::chrono::milliseconds limit) const {
  pollfd entry{mDescriptor, POLLIN, 0};
  // An error or a hang-up also counts as readable; the read that follows then shows it. A time-out
  // and an interrupting signal both give false.
  return poll(&entry, 1, static_cast<int>(limit.count())) > 0;
}

std::optional<std::string> Socket::receive(sockaddr_in* sender) const {
  char bytes[kLargestDatagram];
  socklen_t senderSize = sizeof *sender;
  const ssize_t size =
      recvfrom(mDescriptor, bytes, sizeof bytes, 0, reinterpret_cast<sockaddr*>(sender),
               sender ? &senderSize : nullptr);
  // None also covers the case that nothing is waiting. An empty string is an empty datagram or, on
  // a connection, its end by the peer. A datagram above 8192 bytes is cut to that size.
  if (size < 0) return std::nullopt;
  return std::string(bytes, static_cast<size_t>(size));
}

bool Socket::send(std::string_view text) const {
  // MSG_NOSIGNAL turns a connection closed by the peer into an error instead of a SIGPIPE that
  // would end the process. A partial write is false as well, though some bytes have gone out.
  return ::send(mDescriptor, text.data(), text.size(), MSG_NOSIGNAL) == std::ssize(text);
}

bool Socket::sendTo(std::string_view text, const sockaddr_in& receiver) const {
  return sendto(mDescriptor, text.data(), text.size(), 0,
                reinterpret_cast<const sockaddr*>(&receiver), sizeof receiver) == std::ssize(text);
}

}  // namespace upnp
