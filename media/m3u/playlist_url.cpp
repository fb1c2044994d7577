#include "media/m3u/playlist_url.h"

#include <string>

#include "common/osal/ascii_text.h"

namespace {
bool isHttp(std::string_view url) {
  return StartsWithIgnoringCase(url, "http://") || StartsWithIgnoringCase(url, "https://");
}

bool isFile(std::string_view url) { return StartsWithIgnoringCase(url, "file://"); }

bool isAbsolute(std::string_view url) { return isHttp(url) || isFile(url); }

bool isFromNetwork(std::string_view base) {
  if (!hasLocalContentSentinel(base)) return isHttp(base);
  // A real host's name may begin like the sentinel's.
  const std::string_view rest = base.substr(kLocalContentSentinelLength);
  return !rest.empty() && !rest.starts_with('/');
}

std::string resolve(std::string_view base, std::string_view url) {
  if (isAbsolute(url)) return std::string(url);
  const size_t authority = base.find("//") + 2;
  if (url.starts_with('/'))
    return std::string(base.substr(0, base.find('/', authority))).append(url);
  if (base.ends_with('/')) return std::string(base).append(url);

  const size_t lastSlash = base.rfind('/');
  if (lastSlash >= authority) base = base.substr(0, lastSlash);
  return std::string(base).append("/").append(url);
}
}  // namespace

bool hasLocalContentSentinel(std::string_view url) {
  return StartsWithIgnoringCase(url, kLocalContentSentinel);
}

bool makeAbsoluteUrl(std::string_view base, std::string_view url, AString* out) {
  out->clear();
  if (!isAbsolute(base) && !StartsWithIgnoringCase(base, "m3u8://")) return false;
  base = withoutQuery(base);  // a slash in there is none of the path's
  std::string absolute = resolve(base, url);
  const bool isLocal = isFile(absolute) || hasLocalContentSentinel(absolute);
  if (isLocal && isFromNetwork(base)) return false;
  *out = std::move(absolute);
  return true;
}

std::string_view withoutQuery(std::string_view url) { return url.substr(0, url.find('?')); }
