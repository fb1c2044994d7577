#include "service/peer_user.h"

#include <arpa/inet.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <unistd.h>

#include <bit>
#include <cstdio>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>

namespace service {
namespace {

using boost::asio::ip::tcp;

struct Owner {
  uid_t user = 0;
  uint64_t file = 0;  // 0: the socket is closed, and reads as root's
};

uint32_t addressOf(const tcp::endpoint& end) {
  return std::bit_cast<uint32_t>(end.address().to_v4().to_bytes());
}

// Of the socket at the end `there`. Nothing when it has gone, or the kernel answers no such
// questions.
std::optional<Owner> askForOwner(const tcp::endpoint& there, const tcp::endpoint& here) {
  struct {
    nlmsghdr head;
    inet_diag_req_v2 socket;
  } question{};
  question.head = {sizeof question, SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST, 0, 0};
  question.socket.sdiag_family = AF_INET;
  question.socket.sdiag_protocol = IPPROTO_TCP;
  inet_diag_sockid& id = question.socket.id;
  id.idiag_sport = htons(there.port());
  id.idiag_dport = htons(here.port());
  id.idiag_src[0] = addressOf(there);
  id.idiag_dst[0] = addressOf(here);
  id.idiag_cookie[0] = id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;

  struct {
    nlmsghdr head;
    inet_diag_msg socket;
    char more[1024];
  } answer{};
  const int kernel = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG);
  if (kernel < 0) return std::nullopt;
  const bool isAnswered = send(kernel, &question, sizeof question, 0) == sizeof question &&
                          recv(kernel, &answer, sizeof answer, 0) > 0;
  close(kernel);
  // In place of a socket that has gone, it may tell of one that listens there.
  if (!isAnswered || answer.head.nlmsg_type != SOCK_DIAG_BY_FAMILY ||
      answer.socket.id.idiag_dport != id.idiag_dport) {
    return std::nullopt;
  }
  return Owner{answer.socket.idiag_uid, answer.socket.idiag_inode};
}

// Where all connections are listed, and what stands there before an IPv4 address.
constexpr struct {
  const char* file;
  const char* start;
} kTables[] = {{"/proc/net/tcp", ""}, {"/proc/net/tcp6", "0000000000000000FFFF0000"}};

// "0100007F:1F90": the address is written as a number of this machine.
std::string listed(const tcp::endpoint& end) {
  char text[14];
  std::snprintf(text, sizeof text, "%08X:%04X", addressOf(end), end.port());
  return text;
}

// The same on any kernel, but a hundred times slower.
std::optional<Owner> findOwner(const tcp::endpoint& there, const tcp::endpoint& here) {
  for (const auto& table : kTables) {
    const std::string ends = ' ' + (table.start + listed(there)) + ' ' + table.start + listed(here);
    std::ifstream rows(table.file);
    for (std::string row; std::getline(rows, row);) {
      const size_t at = row.find(ends);
      if (at == row.npos) continue;
      std::istringstream columns(row.substr(at + ends.size()));
      std::string state, queues, timer, retries, timeout;
      Owner owner;
      columns >> state >> queues >> timer >> retries >> owner.user >> timeout >> owner.file;
      return columns ? std::optional(owner) : std::nullopt;
    }
  }
  return std::nullopt;
}

}  // namespace

bool isOfThisUser(const tcp::socket& connection) {
  boost::system::error_code error;
  const tcp::endpoint here = connection.local_endpoint(error);
  const tcp::endpoint there = error ? here : connection.remote_endpoint(error);
  if (error || !here.address().is_v4()) return false;
  auto owner = askForOwner(there, here);
  if (!owner) owner = findOwner(there, here);
  return owner && owner->file != 0 && owner->user == geteuid();
}

}  // namespace service
