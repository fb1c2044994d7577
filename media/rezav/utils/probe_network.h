#pragma once

#include <netinet/in.h>

#include <array>
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

// An echo reply from the destination, or a router's word that a probe's time to live ran out.
struct ProbeReply {
  int32_t cycle = 0;  // whose socket it came to
  std::chrono::microseconds time{};
  std::string address{};
  uint8_t type = 0;
  uint8_t code = 0;
  uint16_t checksum = 0;
  uint16_t identifier = 0;
  uint16_t sequence = 0;
  std::string data{};
  int32_t ttl = 0;  // what was left of the reply's own
};

// The network as a traceroute or a ping sees it: one socket for each cycle of probes.
class IProbeNetwork {
 public:
  virtual ~IProbeNetwork() = default;

  virtual std::chrono::microseconds Now() = 0;
  // In place of the cycle's earlier socket.
  virtual bool OpenSocket(int32_t cycle) = 0;
  // False when the probe could not be sent.
  virtual bool Send(int32_t cycle, in_addr destination, int32_t ttl, uint16_t sequence) = 0;
  // What all sockets have got; waits until there is something or the time has passed.
  virtual std::vector<ProbeReply> Poll(std::chrono::milliseconds timeout) = 0;
};

// ICMP datagram sockets, which the system may forbid.
std::unique_ptr<IProbeNetwork> CreateIcmpNetwork();

// An echo request whose identifier names the socket that sends it.
std::array<uint8_t, 64> MakeProbePacket(int descriptor, uint16_t sequence);

std::string DottedAddress(in_addr address);
