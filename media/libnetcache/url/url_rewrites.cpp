/*
 * Rewrites URLs by searching their text for landmarks, without splitting them into parts first.
 * Whether a URL belongs to the proxy decides where the content server's name is sought: behind the
 * loopback address and some path segments, or right after the scheme. A missing landmark travels
 * through the position helpers as npos, and the rewrites then return a copy of their input.
 */
#include "media/libnetcache/url/url_rewrites.h"

#include <algorithm>

#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/tools/mv_string.h"
#include "media/libnetcache/url/mv_url.h"

namespace {
constexpr size_t npos = std::string_view::npos;
constexpr std::string_view kHttp = "http://";
constexpr std::string_view kHttps = "https://";

bool IsProxyUrl(std::string_view url) { return mv_get_url_type(url) == MV_URL_P2P; }

size_t LoopbackPosition(std::string_view url) {
  const size_t position = url.find("127.0.0.1");
  return position != npos ? position : url.find("[::1]");
}

// Moves behind the next count slashes. Once a slash is missing the position stays npos, so calls
// can be chained and checked afterwards.
size_t SkipSegments(std::string_view url, size_t position, int count) {
  for (; count > 0 && position != npos; --count) {
    position = url.find('/', position);
    if (position != npos) ++position;
  }
  return position;
}

// Where the content server's name begins in a proxy URL.
size_t CarriedHostPosition(std::string_view url) {
  const size_t first = SkipSegments(url, LoopbackPosition(url), 1);
  if (first == npos || !mv_string_starts_with(url.substr(first), "pcdn")) return first;
  const size_t second = SkipSegments(url, first, 1);
  if (second == npos) return npos;
  // For pcdn/h/x/HOST the two segments h and x are skipped, for pcdn/s/a/b/c/HOST the four from s
  // to c.
  return SkipSegments(url, second, url.substr(second).starts_with('s') ? 4 : 2);
}

size_t HostPosition(std::string_view url) {
  if (IsProxyUrl(url)) return CarriedHostPosition(url);
  const size_t scheme = url.find("://");
  return scheme == npos ? npos : scheme + 3;
}
}  // namespace

std::string toCdnUrl(std::string_view url) {
  std::string result(url);
  const size_t host = IsProxyUrl(url) ? CarriedHostPosition(url) : npos;
  if (host == npos) return result;
  const size_t proxy = LoopbackPosition(url);
  // With the loopback address at 7 and HOST at 22, the 15 characters between them go, port and
  // slash included, and the scheme in front stays.
  return result.erase(proxy, host - proxy);
}

std::string replaceUrlDomain(std::string_view url, std::string_view domain) {
  std::string result(url);
  CacheLog(LOG_INFO, "source url: %s", result.c_str());
  if (const size_t host = HostPosition(url); host != npos) {
    // The name ends at the path, the query or the end of the URL. A port counts as part of it and
    // is replaced too.
    const size_t end = std::min(url.find_first_of("/?", host), url.size());
    result.replace(host, end - host, domain);
  }
  CacheLog(LOG_INFO, "target url: %s", result.c_str());
  return result;
}

std::string concatP2PUrl(std::string_view url, std::string_view ips) {
  std::string result(url);
  if (!IsProxyUrl(url)) return result;
  return result.append(url.find('?') != npos ? "&ips=" : "?ips=").append(ips);
}

std::string toHttpsUrl(std::string_view url) {
  // In an https URL, "http://" can only be part of a parameter.
  const size_t scheme = IsProxyUrl(url) || url.starts_with(kHttps) ? npos : url.find(kHttp);
  if (scheme == npos) return std::string(url);
  return std::string(kHttps).append(url.substr(scheme + kHttp.size()));
}

bool isLegalUrl(std::string_view url) {
  // A folder may be called so, as on many web servers.
  const std::string_view path = url.substr(0, url.find('?'));
  const std::string_view name = path.substr(path.rfind('/') + 1);
  const size_t ending = name.rfind('.');
  // Only the ending counts: index.html has "htm" behind its last dot and is refused, while htm.ts
  // passes.
  if (ending == npos || name.find("htm", ending) == npos) return true;
  CacheLog(LOG_ERROR, "This is a illegal url which would lead to play error. (%s)",
           std::string(url).c_str());
  return false;
}
