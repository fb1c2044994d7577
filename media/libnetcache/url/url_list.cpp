#include "media/libnetcache/url/url_list.h"

#include <algorithm>

#include "common/osal/ascii_text.h"

namespace {
bool BeginsUrl(std::string_view text) {
  constexpr std::string_view kSchemes[] = {"http://", "https://", "rtmp://", "rtmpe://"};
  return std::ranges::any_of(
      kSchemes, [text](std::string_view scheme) { return StartsWithIgnoringCase(text, scheme); });
}

// Empty places of a list don't count.
void AddUrl(std::string_view place, std::vector<std::string>& urls) {
  const std::string_view url = place.substr(0, place.find_last_not_of(';') + 1);
  if (!url.empty()) urls.emplace_back(url);
}
}  // namespace

std::vector<std::string> splitUrls(std::string_view list) {
  std::vector<std::string> urls;
  size_t start = 0;
  for (size_t at = list.find(';'); at != list.npos; at = list.find(';', at + 1)) {
    if (!BeginsUrl(list.substr(at + 1))) continue;
    AddUrl(list.substr(start, at - start), urls);
    start = at + 1;
  }
  if (start == 0) return {std::string(list)};
  AddUrl(list.substr(start), urls);
  return urls;
}
