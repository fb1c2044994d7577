#include "media/libnetcache/url/mv_url.h"

#include <algorithm>
#include <limits>
#include <mutex>
#include <utility>

#include "media/libnetcache/tools/mv_string.h"

namespace {
constexpr size_t npos = std::string_view::npos;
constexpr std::string_view kP2pMarker = "iscdn=p2p";

struct SchedulingHost {
  std::mutex lock;
  std::string name;
};

// Never destroyed: transfers may run while the process exits.
SchedulingHost& Scheduler() {
  static auto* const host = new SchedulingHost;
  return *host;
}

bool HostBeginsWith(std::string_view url, std::string_view name) {
  constexpr size_t kLongestScheme = std::string_view("https://").size();
  return !name.empty() && url.substr(0, kLongestScheme + name.size()).find(name) != npos;
}

// Reads ":8080".
int32_t PortOf(std::string_view behindHost) {
  if (!behindHost.starts_with(':')) return -1;
  const int64_t port = mv_leading_digits(behindHost.substr(1)).value_or(-1);
  return static_cast<int32_t>(std::min<int64_t>(port, std::numeric_limits<int32_t>::max()));
}

void SplitAuthority(std::string_view authority, MVUrlParts& parts) {
  if (const size_t at = authority.rfind('@'); at != npos) {
    parts.userInfo = authority.substr(0, at);
    authority.remove_prefix(at + 1);
  }
  if (const size_t bracket = authority.find(']'); authority.starts_with('[') && bracket != npos) {
    parts.host = authority.substr(1, bracket - 1);
    parts.port = PortOf(authority.substr(bracket + 1));
    return;
  }
  parts.host = authority.substr(0, authority.find(':'));
  parts.port = PortOf(authority.substr(parts.host.size()));
}
}  // namespace

void mv_set_scheduling_host(std::string host) {
  const std::scoped_lock lock(Scheduler().lock);
  Scheduler().name = std::move(host);
}

MVUrlType mv_get_url_type(std::string_view url) {
  const bool loopback = HostBeginsWith(url, "127.0.0.1") || url.find("[::1]") != npos;
  if (loopback && url.find(kP2pMarker) != npos) return MV_URL_P2P;
  const std::scoped_lock lock(Scheduler().lock);
  return HostBeginsWith(url, Scheduler().name) ? MV_URL_SCHEDULER : MV_URL_CDN;
}

std::string mv_strip_p2p_param(std::string_view url) {
  std::string stripped(url);
  if (mv_get_url_type(url) != MV_URL_P2P) return stripped;
  const size_t marker = url.find(kP2pMarker);
  const size_t next = url.find('&', marker);
  if (next != npos) return stripped.erase(marker, next + 1 - marker);
  return stripped.erase(marker > 0 ? marker - 1 : 0);
}

MVUrlParts mv_url_split(std::string_view url) {
  MVUrlParts parts;
  const size_t colon = url.find(':');
  if (colon == npos) {
    parts.path = url;
    return parts;
  }
  parts.protocol = url.substr(0, colon);
  url.remove_prefix(colon + 1);
  for (int slashes = 0; slashes < 2 && url.starts_with('/'); ++slashes) url.remove_prefix(1);

  const std::string_view authority = url.substr(0, url.find_first_of("/?"));
  parts.path = url.substr(authority.size());
  SplitAuthority(authority, parts);
  return parts;
}

int64_t mv_url_find_param(std::string& url, std::string_view key, std::string* value, bool remove) {
  value->clear();
  const std::string marker = std::string(key) + '=';
  size_t position = url.find(marker, url.find('?'));
  if (position == npos || position == 0) return -1;
  const char before = url[position - 1];
  if (before != '?' && before != '&') return -1;

  *value = mv_url_value_after(std::string_view(url).substr(position), marker);
  if (remove) {
    if (before == '&') --position;
    url.erase(position, marker.size() + value->size() + 1);
  }
  return static_cast<int64_t>(position);
}

std::string_view mv_url_value_after(std::string_view url, std::string_view marker) {
  const size_t position = url.find(marker);
  if (position == npos) return {};
  const std::string_view rest = url.substr(position + marker.size());
  return rest.substr(0, rest.find('&'));
}
