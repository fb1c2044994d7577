#include "service/peer_user.h"

#include <unistd.h>

#include <bit>
#include <cstdio>
#include <fstream>
#include <sstream>
#include <string>

namespace service {
namespace {

using boost::asio::ip::tcp;

// Where the kernel lists all connections, and what stands there before an IPv4 address.
constexpr struct {
  const char* file;
  const char* start;
} kTables[] = {{"/proc/net/tcp", ""}, {"/proc/net/tcp6", "0000000000000000FFFF0000"}};

// "0100007F:1F90": the address is written as a number of this machine.
std::string listed(const tcp::endpoint& end) {
  char text[14];
  std::snprintf(text, sizeof text, "%08X:%04X",
                std::bit_cast<uint32_t>(end.address().to_v4().to_bytes()), end.port());
  return text;
}

// Takes what follows the addresses in a row. A closed socket has no file, and reads as root's.
bool isOpenForThisUser(const std::string& facts) {
  std::istringstream columns(facts);
  std::string state, queues, timer, retries, timeout;
  uid_t user = 0;
  uint64_t file = 0;
  columns >> state >> queues >> timer >> retries >> user >> timeout >> file;
  return columns && file != 0 && user == geteuid();
}

}  // namespace

bool isOfThisUser(const tcp::socket& connection) {
  boost::system::error_code error;
  const tcp::endpoint here = connection.local_endpoint(error);
  const tcp::endpoint there = error ? here : connection.remote_endpoint(error);
  if (error || !here.address().is_v4()) return false;
  for (const auto& table : kTables) {
    const std::string ends = ' ' + (table.start + listed(there)) + ' ' + table.start + listed(here);
    std::ifstream rows(table.file);
    for (std::string row; std::getline(rows, row);) {
      if (const size_t at = row.find(ends); at != row.npos)
        return isOpenForThisUser(row.substr(at + ends.size()));
    }
  }
  return false;
}

}  // namespace service
