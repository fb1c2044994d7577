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

// What tells a file from others of its name. The service's content servers name a file after its
// content, but anywhere else "film.mp4" and "0.ts" are the names of countless films.
std::string Distinction(std::string url) {
  std::string value;
  if (mv_url_find_param(url, "ts_seg_no", &value, false) > 0) return '-' + value;
  if (mv_url_find_param(url, "ccode", &value, false) > 0) return {};
  return '-' + mv_file_id_from_hash(url);
}
}  // namespace

bool FileIdUrlParser::parse(const std::string& url, std::string* fileId) {
  return mv_file_id_from_path(url, fileId) || mv_file_id_from_query(url, fileId);
}

bool CdnUrlParser::parse(const std::string& url, std::string* fileId) {
  const std::string path = LoweredPath(url);
  if (path.empty()) return false;
  const size_t folderEnd = path.find('/', 1);
  if (folderEnd != npos)
    kLog.log(LOG_INFO, "cdnurl parser: cache identifier: %s",
             path.substr(1, folderEnd - 1).c_str());

  // A dot in a folder's name doesn't count: all files in that folder would share one id.
  const std::string name = path.substr(path.rfind('/') + 1);
  const size_t dot = name.rfind('.');
  std::string id = dot == npos || dot == 0 ? "" : name.substr(0, dot) + Distinction(url);
  *fileId = IsFileName(id) ? std::move(id) : mv_file_id_from_hash(url);
  return true;
}
