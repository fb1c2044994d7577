#include "media/libnetcache/url/mv_scheme_parser.h"

#include <algorithm>
#include <optional>

#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/tools/mv_string.h"

namespace {
constexpr size_t npos = std::string_view::npos;
constexpr std::string_view kScheme = "mvstream://";
constexpr std::string_view kBlockStart = "[[:";
constexpr std::string_view kValueStart = "=\"";
constexpr std::string_view kBlockEnd = "\":]]";
constexpr std::string_view kUrlKey = "url";
// The scheme and a block with an empty URL.
constexpr size_t kTooShort = 23;

bool HasScheme(std::string_view url) {
  if (url.size() <= kTooShort) {
    CacheLog(LOG_INFO, "MIRVO SCHEMEM DEBUG: size: %zu", url.size());
    return false;
  }
  const auto [expected, found] = std::ranges::mismatch(kScheme, url);
  if (expected == kScheme.end()) return true;
  const auto position = expected - kScheme.begin();
  CacheLog(LOG_INFO, "MIRVO SCHEMEM DEBUG: mvurl[%td](%c) != mvlable[%td](%c)", position, *found,
           position, *expected);
  return false;
}

// Takes the text before `end`, and `end` itself, off the front. The text holds no `end[0]`.
std::optional<std::string_view> TakeUntil(std::string_view& rest, std::string_view end) {
  const std::string_view text = rest.substr(0, rest.find(end.front()));
  if (!rest.substr(text.size()).starts_with(end)) return std::nullopt;
  rest.remove_prefix(text.size() + end.size());
  return text;
}

std::optional<std::pair<std::string_view, std::string_view>> TakeBlock(std::string_view& rest) {
  if (!rest.starts_with(kBlockStart)) return std::nullopt;
  rest.remove_prefix(kBlockStart.size());
  const auto key = TakeUntil(rest, kValueStart);
  if (!key || key->empty()) return std::nullopt;
  const auto value = TakeUntil(rest, kBlockEnd);
  if (!value) return std::nullopt;
  return std::pair(*key, *value);
}
}  // namespace

MVSchemeParser::MVSchemeParser(std::string_view url) {
  if (parse(mv_string_trim_left(mv_string_trim_right(url)))) return;
  mAttributes.clear();
  mRealUrl.clear();
}

bool MVSchemeParser::parse(std::string_view url) {
  if (!HasScheme(url)) return false;
  for (std::string_view rest = url.substr(kScheme.size()); !rest.empty();) {
    const auto block = TakeBlock(rest);
    if (!block) return false;
    const auto& [key, value] = *block;
    mAttributes.emplace_back(key, value);
    if (key != kUrlKey) continue;
    if (value.empty() || !mRealUrl.empty()) return false;
    mRealUrl = value;
  }
  return !mRealUrl.empty();
}

bool MVSchemeParser::getString(std::string_view key, std::string* out) const {
  const auto attribute = std::ranges::find(mAttributes, key, &Attributes::value_type::first);
  if (attribute == mAttributes.end()) return false;
  *out = attribute->second;
  return true;
}

bool MVSchemeParser::getInt(std::string_view key, int32_t* out) const {
  std::string value;
  if (!getString(key, &value) || value.empty()) return false;
  const bool negative = value.starts_with('-');
  const std::string digits = value.substr(negative || value.starts_with('+') ? 1 : 0);
  if (digits.find_first_not_of("0123456789") != npos) return false;
  const int64_t number = mv_leading_digits(digits).value_or(0) * (negative ? -1 : 1);
  if (!std::in_range<int32_t>(number)) return false;
  *out = static_cast<int32_t>(number);
  return true;
}

void MVSchemeParser::appendBlock(std::string& url, std::string_view key, std::string_view value) {
  url.append(kBlockStart).append(key).append(kValueStart);
  for (const char& c : value) url.append(c == '"' ? "%22" : std::string_view(&c, 1));
  url.append(kBlockEnd);
}

std::string MVSchemeParser::withRealUrl(std::string_view realUrl) const {
  std::string url(kScheme);
  for (const auto& [key, value] : mAttributes)
    appendBlock(url, key, key == kUrlKey ? realUrl : value);
  return url;
}

std::string MVSchemeParser::encode(std::string_view realUrl, const Attributes& attributes) {
  std::string url(kScheme);
  for (const auto& [key, value] : attributes) appendBlock(url, key, value);
  appendBlock(url, kUrlKey, realUrl);
  return url;
}

std::string EncodeMvsScheme(std::string_view url, std::string_view pairs) {
  constexpr CacheLogger kLog("MVCache");
  kLog.log(LOG_INFO, "EncodeMvsScheme %s", std::string(pairs).c_str());
  MVSchemeParser::Attributes attributes;
  while (TakeUntil(pairs, "[")) {
    auto pair = TakeUntil(pairs, "]");
    if (!pair) break;
    const auto key = TakeUntil(*pair, ":");
    if (key && !key->empty() && !pair->empty()) attributes.emplace_back(*key, *pair);
  }
  std::string result = MVSchemeParser::encode(url, attributes);
  kLog.log(LOG_INFO, "EncodeMvsScheme, result: %s", result.c_str());
  return result;
}
