/*
 * Rewrites segment URLs for the network cache and the peer-assisted proxy, working on the text
 * alone and keeping no state.
 */
#include "media/streams/datasource/slice_url_writer.h"

#include "common/osal/zud_log.h"
#include "media/libnetcache/url/mv_scheme_parser.h"
#include "media/libnetcache/url/mv_url.h"

namespace {
constexpr std::string_view kPeerItem = "iscdn=p2p";

bool Contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

// Starts a query or extends one: "a" becomes "a?item", and "a?x=1" becomes "a?x=1&item".
std::string WithQueryItem(std::string_view url, std::string_view item) {
  return std::string(url).append(Contains(url, "?") ? "&" : "?").append(item);
}
}  // namespace

std::string EncodeMvsScheme(std::string_view url, int32_t sliceId, int32_t duration, int32_t p2p) {
  // A URL that already contains the cache's scheme is left alone, so nothing gets wrapped twice.
  if ((!url.starts_with("http://") && !url.starts_with("https://")) || Contains(url, "mvstream://"))
    return std::string(url);
  ZudLogPrint(LOG_INFO, "hlx_adaptive_hls_ex", "EncodeMvsScheme %d", sliceId);
  MVSchemeParser::Attributes attributes{
      {"ads", "0"}, {"hd", "0"}, {"sliceid", std::to_string(sliceId)}};
  if (duration > 0) attributes.emplace_back("duration", std::to_string(duration));
  // The peer item is added before encoding, so it becomes part of the wrapped URL, and it is never
  // added a second time.
  if (p2p == 0 || Contains(url, kPeerItem)) return MVSchemeParser::encode(url, attributes);
  return MVSchemeParser::encode(WithQueryItem(url, kPeerItem), attributes);
}

std::string AddPcdnFlag(std::string_view url, int32_t mode) {
  if (Contains(url, "mvstream://") || mv_get_url_type(url) != MV_URL_P2P) return std::string(url);
  return WithQueryItem(url, mode == PCDN_START  ? "pcdn-start=1"
                            : mode == PCDN_SEEK ? "pcdn-seek=1"
                                                : "");
}
