#pragma once

#include <netinet/in.h>

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace upnp {

constexpr char kSsdpGroup[] = "239.255.255.250";
constexpr uint16_t kSsdpPort = 1900;

sockaddr_in Endpoint(const std::string& address, uint16_t port);

// The IPv4 address of the named interface. Without a name, that of the first one that is up, can
// multicast and is not the loopback.
std::optional<std::string> DetectLocalAddress(const std::string& interfaceName);

struct LocalInterface {
  std::string name;
  std::string address;
};

// The same, with the name of the interface that was found.
std::optional<LocalInterface> DetectLocalInterface(const std::string& interfaceName);

// An owned, non-blocking IPv4 socket. One that could not be made is not valid, and all its
// operations fail.
class Socket {
 public:
  Socket() = default;
  Socket(Socket&& other) noexcept : mDescriptor(std::exchange(other.mDescriptor, -1)) {}
  Socket& operator=(Socket other) noexcept {
    std::swap(mDescriptor, other.mDescriptor);
    return *this;
  }
  ~Socket();

  static Socket tcp();
  // Both take a free port.
  static Socket udp(const std::string& address = "0.0.0.0");
  static Socket listening(const std::string& address = "0.0.0.0");
  // Shares the port with other programs, and hears the SSDP group where it has joined it.
  static Socket ssdpListener(uint16_t port);

  bool valid() const { return mDescriptor >= 0; }
  int descriptor() const { return mDescriptor; }
  uint16_t port() const;

  bool joinSsdpGroup(const std::string& localAddress) const;
  bool multicastFrom(const std::string& localAddress) const;

  Socket accept() const;
  bool waitReadable(std::chrono::milliseconds limit) const;
  // One datagram, or what a connection has ready: empty at its end. None when nothing was read.
  std::optional<std::string> receive(sockaddr_in* sender = nullptr) const;
  // For texts that fit the socket's buffer.
  bool send(std::string_view text) const;
  bool sendTo(std::string_view text, const sockaddr_in& receiver) const;

 private:
  explicit Socket(int descriptor) : mDescriptor(descriptor) {}
  static Socket open(int type);
  bool bind(const sockaddr_in& endpoint) const;
  bool setOption(int level, int name, const auto& value) const;

  int mDescriptor = -1;
};

}  // namespace upnp
