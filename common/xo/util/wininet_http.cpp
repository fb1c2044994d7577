#include "common/xo/util/wininet_http.h"

#include <algorithm>
#include <ctime>
#include <iomanip>
#include <optional>
#include <sstream>

#include "common/osal/ascii_text.h"
#include "common/osal/service_settings.h"
#include "common/xo/util/argv.h"
#include "common/xo/util/curl_handle.h"
#include "common/xo/util/unicode.h"

namespace {

// Of a text such as "Sun, 06 Nov 1994 08:49:37 GMT".
std::optional<int64_t> ParseDate(const std::string& text) {
  constexpr size_t kLongestFields[] = {7, 3, 7, 7, 15};
  const xo::utils::ARGV fields(text.c_str());
  if (fields.argc < std::ssize(kLongestFields)) return std::nullopt;
  for (size_t i = 0; i < std::size(kLongestFields); ++i) {
    if (std::string_view(fields.argv[i]).size() > kLongestFields[i]) return std::nullopt;
  }
  std::istringstream date(xo::utils::ARGV::argv_to_string(4, fields.argv + 1));
  date.imbue(std::locale::classic());
  tm parts{};
  if (!(date >> std::get_time(&parts, "%d %b %Y %H:%M:%S"))) return std::nullopt;
  return timegm(&parts);
}

}  // namespace

int WinInet_Http::Download(const std::wstring& url, xo::common::Memory_Io& target, int) {
  return _Download(xo::utils::unicode_to_utf8(url), curl_write_buff, &target);
}

int WinInet_Http::_Download(const std::string& url, WriteFunction write, void* target) {
  constexpr long kUsualTimeout = 30;
  const xo::utils::CurlHandle handle = xo::utils::make_curl_handle();
  CURL* const curl = handle.get();
  if (!curl) return -CURLE_FAILED_INIT;
  curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
  curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, write);
  curl_easy_setopt(curl, CURLOPT_WRITEDATA, target);
  curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, header_callback);
  curl_easy_setopt(curl, CURLOPT_HEADERDATA, this);
  curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, std::max<long>(connect_timeout, 0));
  curl_easy_setopt(curl, CURLOPT_TIMEOUT, timeout > 0 ? timeout : kUsualTimeout);
  curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
  return -curl_easy_perform(curl);
}

size_t WinInet_Http::curl_write_buff(const char* data, size_t size, size_t count, void* target) {
  if (!target) return 0;
  return static_cast<xo::common::Memory_Io*>(target)->write(data, static_cast<int>(size * count));
}

size_t WinInet_Http::header_callback(const char* data, size_t size, size_t count, void* object) {
  constexpr size_t kLongestLine = 1023;
  constexpr std::string_view kName = "Date:";  // in small letters over HTTP/2
  const std::string_view line(data, size * count);
  if (line.size() > kLongestLine || line.size() <= kName.size() ||
      !StartsWithIgnoringCase(line, kName)) {
    return line.size();
  }
  if (!object) return static_cast<size_t>(-1);
  auto& http = *static_cast<WinInet_Http*>(object);
  http.date_text = line.substr(kName.size() + 1);
  http.server_time = ParseDate(http.date_text).value_or(http.server_time);
  return line.size();
}

uint32_t xo::utils::get_timeoffset_bysever() {
  const ServiceAddress web = AddressOf(services::kClientWeb);
  if (!web) return 0;
  common::Message_Block page;
  common::Memory_Io target(page, /*append=*/false);
  WinInet_Http http;
  http.connect_timeout = http.timeout = 5000;
  http.Download(utf8_to_unicode(web.base + "/"), target, 0);
  return http.server_time == 0 ? 0 : static_cast<uint32_t>(http.server_time - std::time(nullptr));
}
