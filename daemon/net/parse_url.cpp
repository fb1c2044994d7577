/*
 * Splits URLs by hand and resolves references with libcurl's URL functions. TakeParts cuts the
 * parts off the front of a view, and parse_url stores what is left as the last part. resolve_url
 * uses the same split to tell a whole address from a relative one.
 */
#include "daemon/net/parse_url.h"

#include <curl/curl.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <string_view>

namespace mxget {
namespace {

constexpr uint16_t kHttpPort = 80;
constexpr uint16_t kHttpsPort = 443;

// Takes each part that it finds off the front of `text`.
bool TakeParts(std::string_view& text, url_parts& parts) {
  auto& [scheme, user, host, port, rest] = parts;
  // For blank text the search gives npos, and removing more than there is would be undefined.
  text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
  scheme = text.substr(0, text.find(':'));
  port = scheme == "https" ? kHttpsPort : kHttpPort;
  if (!text.substr(scheme.size()).starts_with("://")) return false;
  text.remove_prefix(scheme.size() + 3);

  // User information needs an "@" before the first "/" and a ":" before that "@". In "u@h/" the
  // whole "u@h" is thus the host.
  if (const size_t at = text.find('@'); at < text.find('/') && text.find(':') < at) {
    user = text.substr(0, at);
    text.remove_prefix(at + 1);
  }

  const std::string_view authority = text.substr(0, text.find('/'));
  // The port's colon is searched from the bracket on, past those of an IPv6 address: in
  // "[::1]:8080" from index 4, which finds index 5.
  const size_t bracket = authority.starts_with('[') ? authority.find(']') : 0;
  if (bracket == authority.npos) return false;
  host = authority.substr(0, authority.find(':', bracket));
  if (host.size() < authority.size()) {
    const std::string_view digits = authority.substr(host.size() + 1);
    if (digits.find_first_not_of("0123456789") != digits.npos) return false;
    port = 0;
    // The port wraps at 16 bits, so 65537 gives 1, and a colon without digits leaves 0.
    for (const char digit : digits) port = static_cast<uint16_t>(port * 10 + (digit - '0'));
  }
  // Removed only now, so that a failure above leaves the host and port in the rest.
  text.remove_prefix(authority.size());
  return true;
}

}  // namespace

url_parts parse_url(const std::string& url, boost::system::error_code& error) {
  url_parts parts;
  std::string_view rest = url;
  if (!TakeParts(rest, parts)) error.assign(EINVAL, boost::system::system_category());
  std::get<4>(parts) = rest;
  return parts;
}

std::string resolve_url(const std::string& base, const std::string& reference) {
  boost::system::error_code isRelative;
  parse_url(reference, isRelative);
  if (!isRelative) return reference;
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), &curl_url_cleanup);
  char* whole = nullptr;
  // Setting a second URL on the same handle resolves it against the first.
  if (!url || curl_url_set(url.get(), CURLUPART_URL, base.c_str(), 0) != CURLUE_OK ||
      curl_url_set(url.get(), CURLUPART_URL, reference.c_str(), CURLU_URLENCODE) != CURLUE_OK ||
      curl_url_get(url.get(), CURLUPART_URL, &whole, 0) != CURLUE_OK) {
    return {};
  }
  // libcurl allocated the text. The result is copied from it before this owner frees it.
  const std::unique_ptr<char, decltype(&curl_free)> owned(whole, &curl_free);
  return whole;
}

std::string trim(const std::string& text, const std::string& set) {
  const size_t first = text.find_first_not_of(set);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(set) - first + 1);
}

}  // namespace mxget
