#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "media/libnetcache/download/dl_api.h"

// Whom a URL connects to. All empty without "://".
struct UrlServer {
  explicit UrlServer(std::string_view url);

  std::string scheme;  // in lower case
  std::string host;    // in lower case; an IPv6 address keeps its brackets
  std::string port;    // the scheme's own when the URL has none
};

// IPv4, or IPv6 with or without brackets.
bool IsNumericAddress(std::string_view text);

// The HTTP-DNS addresses of hosts, and how far a transfer has got through them. Each transfer works
// on a copy.
class HostAddresses {
 public:
  // True when a connection that is open may now lead to the wrong address.
  bool set(std::string_view host, const DL_Strings& addresses);
  DL_Strings of(const std::string& host) const;

  // Empty when all are used up.
  std::string takeNext(const std::string& host);
  // True once for a host that has addresses.
  bool fallBackToLocalDns(const std::string& host);

 private:
  static constexpr int32_t kLocalDns = INT32_MAX;

  struct Entry {
    DL_Strings addresses;  // never empty
    int32_t next = 0;
  };
  std::map<std::string, Entry> mHosts;
};
