/*
 * Sends ICMP echo requests through Linux datagram sockets and turns what comes back into
 * ProbeReply records. A cycle's socket must be opened before anything is sent on it, since sending
 * looks its descriptor up by cycle. Poll waits on the sockets together, then empties each ready
 * one: the error queue for routers' answers, the ordinary queue for echo replies. The packet
 * builder and the address formatter stand outside the class and keep no state.
 */
#include "media/rezav/utils/probe_network.h"

#include <arpa/inet.h>
#include <linux/errqueue.h>
#include <netinet/ip_icmp.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <optional>

#include "common/osal/big_endian.h"
#include "common/osal/clock_time.h"

namespace {

constexpr size_t kIcmpHeaderSize = 8;
constexpr size_t kMaxLoggedData = 79;
// The value socket() returns on failure, so a failed open leaves the entry looking unopened.
// poll() skips entries with a negative descriptor.
constexpr int kNoSocket = -1;

uint16_t WordAt(const uint8_t* bytes) { return static_cast<uint16_t>(GetBE(bytes, 2)); }

// An entry of the error queue holds our own probe; who answered it, and how, stands beside it.
void ReadRouterAnswer(msghdr& message, ProbeReply* reply) {
  for (cmsghdr* part = CMSG_FIRSTHDR(&message); part; part = CMSG_NXTHDR(&message, part)) {
    if (part->cmsg_level != IPPROTO_IP || part->cmsg_type != IP_RECVERR) continue;
    // The kernel puts the address of the host that sent the error directly behind the error
    // record, and this layout mirrors that.
    struct {
      sock_extended_err error;
      sockaddr_in router;
    } answer{};
    if (part->cmsg_len < CMSG_LEN(sizeof(answer))) continue;
    memcpy(&answer, CMSG_DATA(part), sizeof(answer));
    // An error raised on this machine leaves the type as read from the probe, an echo request,
    // which Drain then filters out.
    if (answer.error.ee_origin != SO_EE_ORIGIN_ICMP) continue;
    reply->type = answer.error.ee_type;
    reply->code = answer.error.ee_code;
    reply->address = DottedAddress(answer.router.sin_addr);
  }
}

int32_t TimeToLiveOf(msghdr& message) {
  int ttl = 0;
  for (cmsghdr* part = CMSG_FIRSTHDR(&message); part; part = CMSG_NXTHDR(&message, part))
    if (part->cmsg_level == IPPROTO_IP && part->cmsg_type == IP_TTL &&
        part->cmsg_len >= CMSG_LEN(sizeof(ttl)))
      memcpy(&ttl, CMSG_DATA(part), sizeof(ttl));
  return ttl;
}

// The kernel gives each socket an identifier of its own and hands it only the answers that carry
// it, without their IP header.
class IcmpNetwork : public IProbeNetwork {
 public:
  ~IcmpNetwork() override {
    for (const pollfd& socket : mSockets)
      if (socket.fd != kNoSocket) close(socket.fd);
  }

  std::chrono::microseconds Now() override { return std::chrono::microseconds(SteadyUs()); }

  bool OpenSocket(int32_t cycle) override {
    // Cycles that were skipped get entries without a socket: opening cycle 2 first makes three
    // entries, of which poll() ignores two.
    if (cycle >= std::ssize(mSockets)) mSockets.resize(cycle + 1, {kNoSocket, POLLIN, 0});
    int& descriptor = mSockets[cycle].fd;
    if (descriptor != kNoSocket) close(descriptor);
    descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_ICMP);
    // Without IP_RECVERR the routers' errors would not be queued for reading. The time to live of
    // 1 is a start value that Send replaces.
    return descriptor != kNoSocket && SetOption(descriptor, IP_TTL, 1) &&
           SetOption(descriptor, IP_RECVERR, 1) && SetOption(descriptor, IP_RECVTTL, 1);
  }

  bool Send(int32_t cycle, in_addr destination, int32_t ttl, uint16_t sequence) override {
    const int descriptor = mSockets[cycle].fd;
    const sockaddr_in to{AF_INET, 0, destination, {}};
    const auto packet = MakeProbePacket(descriptor, sequence);
    // The time to live belongs to the socket, not to the packet, so it has to be set before each
    // send.
    SetOption(descriptor, IP_TTL, ttl);
    // A router's answer that came since the last poll makes one call fail in its place.
    for (int attempt = 0; attempt < 2; ++attempt)
      if (sendto(descriptor, packet.data(), packet.size(), 0,
                 reinterpret_cast<const sockaddr*>(&to), sizeof(to)) >= 0)
        return true;
    return false;
  }

  std::vector<ProbeReply> Poll(std::chrono::milliseconds timeout) override {
    std::vector<ProbeReply> replies;
    // poll() would take a negative timeout as a wait without end.
    if (timeout.count() < 0) return replies;
    if (poll(mSockets.data(), mSockets.size(), static_cast<int>(timeout.count())) <= 0)
      return replies;
    for (int32_t cycle = 0; cycle < std::ssize(mSockets); ++cycle) {
      if (mSockets[cycle].revents == 0) continue;
      // The error queue goes first: a queued error is also pending on the socket and could make
      // the ordinary receive fail.
      Drain(cycle, MSG_ERRQUEUE, ICMP_TIME_EXCEEDED, replies);
      Drain(cycle, 0, ICMP_ECHOREPLY, replies);
    }
    return replies;
  }

 private:
  static bool SetOption(int descriptor, int option, int value) {
    return setsockopt(descriptor, IPPROTO_IP, option, &value, sizeof(value)) == 0;
  }

  // Reads until Receive has nothing more, which needs the non-blocking socket. Datagrams of
  // another type or code, or without an address, are consumed and dropped, and the loop goes on.
  void Drain(int32_t cycle, int queue, uint8_t wantedType, std::vector<ProbeReply>& replies) {
    while (auto reply = Receive(cycle, queue))
      if (reply->type == wantedType && reply->code == 0 && !reply->address.empty())
        replies.push_back(std::move(*reply));
  }

  // Nothing when the queue is empty. A datagram too short for ICMP comes without an address.
  std::optional<ProbeReply> Receive(int32_t cycle, int queue) {
    uint8_t packet[512];
    alignas(cmsghdr) char control[256];
    sockaddr_in from{};
    iovec room{packet, sizeof(packet)};
    msghdr message{&from, sizeof(from), &room, 1, control, sizeof(control), 0};
    // The time is that of reading, not of arrival, so a caller that polls late measures a longer
    // delay.
    ProbeReply reply{.cycle = cycle, .time = Now()};
    const ssize_t size = recvmsg(mSockets[cycle].fd, &message, queue);
    if (size < 0) return std::nullopt;
    if (static_cast<size_t>(size) < kIcmpHeaderSize) return reply;

    reply.address = DottedAddress(from.sin_addr);
    reply.type = packet[0];
    reply.code = packet[1];
    reply.checksum = WordAt(packet + 2);
    reply.identifier = WordAt(packet + 4);
    reply.sequence = WordAt(packet + 6);
    const uint8_t* data = packet + kIcmpHeaderSize;
    reply.data.assign(data, data + std::min(size - kIcmpHeaderSize, kMaxLoggedData));
    reply.ttl = TimeToLiveOf(message);
    // On the error queue the bytes read above are the probe's own. Type, code and address are now
    // replaced by the router's, while the sequence stays and tells which probe was answered.
    if (queue == MSG_ERRQUEUE) ReadRouterAnswer(message, &reply);
    return reply;
  }

  std::vector<pollfd> mSockets;  // by cycle
};

}  // namespace

std::unique_ptr<IProbeNetwork> CreateIcmpNetwork() { return std::make_unique<IcmpNetwork>(); }

std::array<uint8_t, 64> MakeProbePacket(int descriptor, uint16_t sequence) {
  constexpr uint8_t kIdentifierMark = 0xFD;
  std::array<uint8_t, 64> packet{ICMP_ECHO};
  packet[4] = static_cast<uint8_t>(descriptor);
  packet[5] = kIdentifierMark;
  packet[6] = static_cast<uint8_t>(sequence >> 8);
  packet[7] = static_cast<uint8_t>(sequence);

  // The checksum field is still zero while the words are added, as the sum requires; carries are
  // folded back into 16 bits. For descriptor 5 and sequence 2, 0x0800 + 0x05FD + 0x0002 is 0x0DFF,
  // whose complement 0xF200 is stored high byte first.
  uint32_t sum = 0;
  for (size_t i = 0; i < packet.size(); i += 2) sum += WordAt(&packet[i]);
  while (sum > UINT16_MAX) sum = (sum & UINT16_MAX) + (sum >> 16);
  packet[2] = static_cast<uint8_t>(~sum >> 8);
  packet[3] = static_cast<uint8_t>(~sum);
  return packet;
}

std::string DottedAddress(in_addr address) {
  // Long enough for the longest IPv4 text and its terminator, so inet_ntop has no cause to return
  // null, which a string can't be built from.
  char text[INET_ADDRSTRLEN];
  return inet_ntop(AF_INET, &address, text, sizeof(text));
}
