/*
 * Turns single playlist lines into checked values. A number or an attribute list is cut from the
 * line, parsed by the text helpers, tested for range and then stored in the message or handed
 * back. Parsing comes before created(), so a malformed number leaves a null `meta` null. Addresses
 * are resolved against the given base through makeAbsoluteUrl.
 */
#include "media/m3u/playlist_tags.h"

#include <cmath>
#include <limits>

#include "media/m3u/m3u_log.h"
#include "media/m3u/playlist_text.h"
#include "media/m3u/playlist_url.h"

namespace m3u {
namespace {
// Keeps the sum of a playlist's durations far from overflowing.
constexpr double kMaxDurationSeconds = 1'000'000;
constexpr double kMicrosecondsPerSecond = 1'000'000;

AString keyUri(std::string_view baseUri, const std::string& value) {
  const std::string uri = unquote(value);
  AString absolute;
  if (makeAbsoluteUrl(baseUri, uri, &absolute)) return absolute;
  M3ULog(LOG_ERROR, "failed to make absolute url for '%s'.", uri.c_str());
  return uri;
}
}  // namespace

AMessage& created(sp<AMessage>& meta) {
  if (!meta) meta = std::make_shared<AMessage>();
  return *meta;
}

int32_t parseMetaData(std::string_view line, std::string_view key, sp<AMessage>& meta) {
  const std::optional<int32_t> value = parseInt32(tagValue(line));
  if (!value) return M3U_MALFORMED;
  created(meta).setInt32(key, *value);
  return M3U_OK;
}

int32_t parseDuration(std::string_view line, sp<AMessage>& meta) {
  const std::optional<double> seconds = parseDouble(tagValue(line));
  // Infinity, NaN and huge values must go before the cast below, which is undefined for a double
  // that int64_t cannot hold. Negative durations within the limit pass.
  if (!seconds || !std::isfinite(*seconds) || std::abs(*seconds) > kMaxDurationSeconds) {
    return M3U_MALFORMED;
  }
  // The fraction of a microsecond is cut off; 9.5 seconds become 9500000.
  created(meta).setInt64("durationUs", static_cast<int64_t>(*seconds * kMicrosecondsPerSecond));
  return M3U_OK;
}

int32_t parseFileSize(std::string_view line, std::string_view name, sp<AMessage>& meta) {
  const size_t found = line.find(name);
  // A name that ends the line has no '=' behind it, and the substr below would start past the end
  // and throw.
  if (found == line.npos || found + name.size() == line.size()) return M3U_MALFORMED;
  const std::optional<int32_t> size = parseInt32(line.substr(found + name.size() + 1));
  if (!size) return M3U_MALFORMED;
  created(meta).setInt32("filesize", *size);
  return M3U_OK;
}

// "500@1000" after the colon gives offset 1000 and length 500; "500" alone gives length 500 at
// `nextOffset`.
std::optional<ByteRange> parseByteRange(std::string_view line, int64_t nextOffset) {
  const std::string_view text = tagValue(line);
  const size_t at = text.find('@');
  const std::optional<int64_t> length = parseUnsigned(Trimmed(text.substr(0, at)));
  const std::optional<int64_t> offset =
      at == text.npos ? nextOffset : parseUnsigned(Trimmed(text.substr(at + 1)));
  if (!length || !offset) return std::nullopt;
  // Ensures that offset plus length fits in int64_t. It subtracts because the sum itself could
  // overflow.
  if (*length > std::numeric_limits<int64_t>::max() - *offset) return std::nullopt;
  return ByteRange{*offset, *length};
}

int32_t parseCipherInfo(std::string_view line, std::string_view baseUri, sp<AMessage>& meta) {
  for (const auto& [key, name, value] : parseAttributes(line)) {
    if (name != "method" && name != "uri" && name != "iv") continue;
    M3ULog(LOG_VERBOSE, "key=%s value=%s", name.c_str(), value.c_str());
    // The key is built from the lower-case name, so METHOD=AES-128 is stored as "cipher-method".
    // Values other than the uri keep any quotes they were written with.
    created(meta).setString("cipher-" + name, name == "uri" ? keyUri(baseUri, value) : value);
  }
  return M3U_OK;
}

int32_t parseXMap(std::string_view line, std::string_view baseUri, AString& initSectionUrl) {
  for (const auto& [key, name, value] : parseAttributes(line)) {
    if (name != "uri") continue;
    M3ULog(LOG_VERBOSE, "parseXMap key=%s value=%s", key.c_str(), value.c_str());
    // One character is dropped at either end below, which needs two; on an empty value the substr
    // would throw. A shorter uri is passed over.
    if (value.size() < 2) continue;
    const std::string uri = value.substr(1, value.size() - 2);
    if (!makeAbsoluteUrl(baseUri, uri, &initSectionUrl)) return M3U_MALFORMED;
    M3ULog(LOG_VERBOSE, "parseXMap init media url=%s", initSectionUrl.c_str());
  }
  // Also reached when there was no usable uri, with `initSectionUrl` left as the caller had it.
  return M3U_OK;
}

}  // namespace m3u
