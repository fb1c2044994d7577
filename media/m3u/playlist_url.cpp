/*
 * Resolves the addresses in a playlist and tells local content from network content. resolveUrl
 * does the text work, trying the forms of a reference from the most complete to the plain relative
 * path. makeAbsoluteUrl wraps it with a check of the base beforehand and of the result afterwards.
 * Local files appear either as file: addresses or behind the sentinel, whose remainder is a path.
 */
#include "media/m3u/playlist_url.h"

#include <algorithm>
#include <cctype>
#include <cstdint>
#include <filesystem>

#include "common/osal/ascii_text.h"
#include "common/osal/url_login.h"
#include "common/osal/url_scheme.h"

namespace {
bool isHttp(std::string_view url) {
  return StartsWithIgnoringCase(url, "http://") || StartsWithIgnoringCase(url, "https://");
}

bool isFile(std::string_view url) { return StartsWithIgnoringCase(url, "file:"); }

bool isAbsolute(std::string_view url) { return isHttp(url) || isFile(url); }

bool isFromNetwork(std::string_view base) {
  if (!hasLocalContentSentinel(base)) return isHttp(base);
  // A real host's name may begin like the sentinel's.
  const std::string_view rest = base.substr(kLocalContentSentinelLength);
  return !rest.empty() && !rest.starts_with('/');
}

std::string_view fileNameOf(std::string_view url) {
  // The query goes first, since it may hold a '/'. Without any slash, npos + 1 wraps to 0 and the
  // whole text is the name.
  url = withoutQuery(url);
  return url.substr(url.rfind('/') + 1);
}

// "Film: 1.ts" has none.
bool hasScheme(std::string_view url) {
  // In "a/b:c.ts" the slash comes before the colon, so there is no scheme. Looking one character
  // past the colon finds the blank in "Film: 1.ts".
  const size_t end = url.find_first_of(":/?#");
  return end != url.npos && url[end] == ':' && std::isalpha(static_cast<uint8_t>(url.front())) &&
         url.substr(0, end + 2).find(' ') == url.npos;
}
}  // namespace

bool hasLocalContentSentinel(std::string_view url) {
  return StartsWithIgnoringCase(url, kLocalContentSentinel);
}

std::string localPathOf(std::string_view url) {
  // The URL must begin with the sentinel: the substr throws on text shorter than that.
  const std::string path(url.substr(kLocalContentSentinelLength));
  std::error_code error;
  return std::filesystem::is_other(path, error) ? "" : path;
}

std::string resolveUrl(std::string_view base, std::string_view reference) {
  const std::string known = WithLowerScheme(std::string(base));  // a redirect may have led there
  // From here `base` views `known`, which must stay alive until the return.
  base = known;
  if (hasScheme(reference)) return WithLoginOf(base, WithLowerScheme(std::string(reference)));
  const size_t scheme = hasScheme(base) ? base.find("://") : base.npos;
  // A base without "://" is treated as a path: "/a/list.m3u8" and "b.ts" give "/a/b.ts".
  if (scheme == base.npos) {
    const std::string_view folder = base.substr(0, base.rfind('/') + 1);
    return std::string(reference.starts_with('/') ? "" : folder).append(reference);
  }
  if (reference.starts_with("//"))
    return WithLoginOf(base, std::string(base.substr(0, scheme + 1)).append(reference));
  // Must precede the lines below: a slash in the query would mislead parentOf, and a reference
  // "?y=2" would be added to the old query instead of replacing it.
  if (isFromNetwork(base)) base = withoutQuery(base);  // a folder may be called "Who?"
  if (reference.starts_with('?')) return std::string(base).append(reference);

  const std::string_view server = base.substr(0, base.find('/', scheme + 3));
  const auto parentOf = [&](std::string_view path) {
    return path.substr(0, std::max(path.rfind('/'), server.size()));
  };
  if (reference.starts_with('/')) return std::string(server).append(reference);
  std::string_view folder = parentOf(base);
  while (reference.starts_with("./") || reference.starts_with("../")) {
    if (reference.starts_with("../")) folder = parentOf(folder);
    reference.remove_prefix(reference.find('/') + 1);
  }
  return std::string(folder).append("/").append(reference);
}

bool makeAbsoluteUrl(std::string_view base, std::string_view url, AString* out) {
  out->clear();
  if (!isAbsolute(base) && !StartsWithIgnoringCase(base, "m3u8://")) return false;
  std::string absolute = resolveUrl(base, url);
  // Tested on the resolved address, because "//m.invalid/x" shows the sentinel only once the base
  // has lent its "http:".
  const bool isLocal = isFile(absolute) || hasLocalContentSentinel(absolute);
  if (isLocal && isFromNetwork(base)) return false;
  *out = std::move(absolute);
  return true;
}

std::string_view withoutQuery(std::string_view url) { return url.substr(0, url.find('?')); }

std::optional<size_t> indexOfSameFile(std::string_view url, const std::vector<std::string>& urls) {
  const auto isSame = [name = fileNameOf(url)](const std::string& other) {
    return fileNameOf(other) == name;
  };
  // Counted before the search, as "a/1.ts" and "b/1.ts" share a name and the first would be an
  // arbitrary choice.
  if (std::ranges::count_if(urls, isSame) != 1) return std::nullopt;
  return std::ranges::find_if(urls, isSame) - urls.begin();
}
