#include "media/libnetcache/url/url_parser.h"

#include <string_view>
#include <utility>

#include "common/osal/file_name.h"
#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/tools/mv_string.h"
#include "media/libnetcache/url/file_id.h"
#include "media/libnetcache/url/mv_url.h"

namespace {
constexpr CacheLogger kLog("CdnUrlParser");
constexpr size_t npos = std::string_view::npos;

// Without the query. Empty unless the URL is an http or https one.
std::string LoweredPath(std::string_view url) {
  const std::string lowered = mv_string_to_lower(mv_string_trim_left(mv_string_trim_right(url)));
  if (!lowered.starts_with("http://") && !lowered.starts_with("https://")) return {};
  const std::string path = mv_url_split(lowered).path;
  return path.substr(0, path.find('?'));
}

std::string SegmentSuffix(std::string_view url) {
  constexpr std::string_view kMarker = "ts_seg_no=";
  const size_t marker = url.find(kMarker, url.find('?'));
  if (marker == npos) return {};
  return std::string("-").append(mv_url_value_after(url.substr(marker), kMarker));
}
}  // namespace

bool FileIdUrlParser::parse(const std::string& url, std::string* fileId) {
  return mv_file_id_from_path(url, fileId) || mv_file_id_from_query(url, fileId);
}

bool CdnUrlParser::parse(const std::string& url, std::string* fileId) {
  const std::string path = LoweredPath(url);
  const size_t folderEnd = path.find('/', 1);
  if (folderEnd == npos) return false;
  kLog.log(LOG_INFO, "cdnurl parser: cache identifier: %s", path.substr(1, folderEnd - 1).c_str());

  // A dot in a folder's name doesn't count: all files in that folder would share one id.
  const std::string name = path.substr(path.rfind('/') + 1);
  const size_t dot = name.rfind('.');
  if (dot == npos || dot == 0) return false;
  std::string id = name.substr(0, dot) + SegmentSuffix(url);
  if (!IsFileName(id)) return false;
  *fileId = std::move(id);
  return true;
}
