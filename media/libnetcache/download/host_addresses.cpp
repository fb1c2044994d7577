#include "media/libnetcache/download/host_addresses.h"

#include <arpa/inet.h>

#include "common/osal/ascii_text.h"
#include "media/libnetcache/download/dl_global.h"

UrlServer::UrlServer(std::string_view url) {
  const size_t mark = url.find("://");
  if (mark == url.npos) return;
  scheme = LowerCase(url.substr(0, mark));

  std::string_view authority = url.substr(mark + 3);
  authority = authority.substr(0, authority.find_first_of("/?#"));
  if (const size_t at = authority.rfind('@'); at != url.npos) authority.remove_prefix(at + 1);
  const size_t colon = authority.find(':', authority.starts_with('[') ? authority.find(']') : 0);
  host = LowerCase(authority.substr(0, colon));

  if (colon != url.npos) port = authority.substr(colon + 1);
  if (!port.empty() && port.find_first_not_of("0123456789") == port.npos) return;
  const auto known = DLPortMap().find(scheme);
  port = known == DLPortMap().end() ? "" : known->second;
}

bool IsNumericAddress(std::string_view text) {
  if (text.starts_with('[') && text.ends_with(']')) text = text.substr(1, text.size() - 2);
  const int family = text.find(':') == text.npos ? AF_INET : AF_INET6;
  in6_addr address;
  return inet_pton(family, std::string(text).c_str(), &address) == 1;
}

bool HostAddresses::set(std::string_view host, const DL_Strings& addresses) {
  if (host.empty()) return !std::exchange(mHosts, {}).empty();
  const std::string name = LowerCase(host);
  if (addresses.empty()) return mHosts.erase(name) > 0;
  const DL_Strings before = std::exchange(mHosts[name].addresses, addresses);
  return before.empty() || before.front() != addresses.front();
}

DL_Strings HostAddresses::of(const std::string& host) const {
  const auto found = mHosts.find(host);
  return found == mHosts.end() ? DL_Strings() : found->second.addresses;
}

std::string HostAddresses::takeNext(const std::string& host) {
  const auto found = mHosts.find(host);
  if (found == mHosts.end()) return {};
  auto& [addresses, next] = found->second;
  return next < std::ssize(addresses) ? addresses[next++] : std::string();
}

bool HostAddresses::fallBackToLocalDns(const std::string& host) {
  const auto found = mHosts.find(host);
  return found != mHosts.end() && std::exchange(found->second.next, kLocalDns) != kLocalDns;
}
