// CMVCacheManager: what the disk holds of a URL.

#include "common/osal/file_name.h"
#include "media/libnetcache/manager/manager_log.h"
#include "media/libnetcache/manager/mv_cache_manager.h"
#include "media/libnetcache/url/file_id.h"
#include "media/libnetcache/url/mv_scheme_parser.h"

namespace {
// As a parser id: ask the whole set instead of one parser.
constexpr int32_t kAllParsers = 0;

// Both look for the text anywhere in the URL, so a match in its query counts too.
bool NamesPlaylist(const std::string& url) { return url.find("m3u8") != url.npos; }
bool NamesSegment(const std::string& url) { return url.find(".ts") != url.npos; }

// Empty when the URL gives none; nothing when there is no such parser.
std::optional<std::string> ParseWith(const UrlParserManager& parsers, int32_t parserId,
                                     const std::string& url) {
  std::string fileId;
  // A failed parse gives an empty id here, never `nullopt`. So the callers' "cannot find parser"
  // branch is reached only with the id of a single parser.
  if (parserId == kAllParsers) return parsers.parse(url, &fileId) ? fileId : "";
  const MVRefPtr<IMVUrlParser> parser = parsers.getParserById(parserId);
  if (!parser) return std::nullopt;
  return parser->parse(url, &fileId) ? fileId : "";
}
}  // namespace

// Empty when there is none that may name a folder. Unless `raw`, a stream's URL gives its folder.
std::string CMVCacheManager::cacheIdOf(const std::string& url, int32_t parserId, bool raw) const {
  // A URL in the cache's own scheme wraps the real one, and it is the real one that names the
  // file.
  const MVSchemeParser slice(url);
  const std::string& subject = slice.isValid() ? slice.realUrl() : url;
  std::optional<std::string> id = ParseWith(*mParsers, parserId, subject);
  if (!id) {
    kManagerLog.log(LOG_ALWAYS, "cannot find parser by[%d], clean file failed", parserId);
    return {};
  }
  // The stream's key replaces whatever the parser found, even an empty id. The parser must exist
  // all the same, since the check above comes first.
  if (!raw && (NamesPlaylist(subject) || NamesSegment(subject))) id = mv_vid_key(subject);
  // Checked last, so that it covers the parser's id and the stream's key alike.
  return IsFileName(*id) ? *id : "";
}

int32_t CMVCacheManager::cleanFile(const std::string& url, int32_t parserId) {
  TRACE_CALL("url[ %s ], parseId[%d]", url.c_str(), parserId);
  const std::string id = cacheIdOf(url, parserId, false);
  // Kept in a local, so that both storages below belong to the same context. Without one nothing
  // is cleaned and the result is -1. The result tells of `storage` alone, not of `preloadStorage`.
  const MVCacheContextRef parts = context();
  const bool cleaned = parts && parts->storage.cleanFile(id);
  // Else a damaged beginning would be played, and could not be loaded ahead, ever again.
  if (parts) parts->preloadStorage.cleanFile(cacheIdOf(url, parserId, true));
  kManagerLog.report(LOG_INFO, REPORT_NO_PLAYER, "Clean Cache File, url: %s, fileid: %s, ret: %d",
                     url.c_str(), id.c_str(), cleaned);
  TRACE_CALL("ret[%s]", cleaned ? "true" : "false");
  return cleaned ? 0 : -1;
}

int32_t CMVCacheManager::generateCacheFile(const std::string& url, const std::string& destination,
                                           int32_t parserId) {
  TRACE_CALL("url[%s], parseId[%d]", url.c_str(), parserId);
  // Unlike `cacheIdOf`, this parses the URL as it is given: no scheme is unwrapped and no stream
  // key is used.
  const std::optional<std::string> id = ParseWith(*mParsers, parserId, url);
  if (!id) {
    kManagerLog.log(LOG_ALWAYS, "cannot find parser by[%d], generateCacheFile failed", parserId);
    return -1;
  }
  if (!IsFileName(*id)) {
    kManagerLog.log(LOG_ALWAYS, "cannot parse fileid, generateCacheFile failed");
    return -1;
  }
  const auto storage = getStorage();
  const bool merged = storage && storage->merge(*id, destination);
  TRACE_CALL("ret[%s]", merged ? "true" : "false");
  return merged ? 0 : -1;
}

int32_t CMVCacheManager::getCachePath(const std::string& url, std::span<char> path) {
  kManagerLog.log(LOG_INFO, "Enter getCachePath, url:%s", url.c_str());
  // An empty span has no room for the terminator, and `path.size() - 1` would wrap around.
  if (path.empty() || (NamesPlaylist(url) && NamesSegment(url))) return -1;
  // `uid` names the folder and `fileId` the file looked for in it. They differ for a playlist or a
  // segment; for other URLs both calls give the same id.
  const std::string uid = cacheIdOf(url, kAllParsers, false);
  const std::string fileId = cacheIdOf(url, kAllParsers, true);
  kManagerLog.log(LOG_INFO, "uid: %s, fileid:%s", uid.c_str(), fileId.c_str());
  const auto storage = getStorage();
  if (!storage || uid.empty() || fileId.empty()) return -1;

  const std::string found = storage->getFilePath(uid, fileId);
  kManagerLog.log(LOG_INFO, "getCachePath result: %s", found.c_str());
  if (found.empty()) return -1;
  // One place is kept for the terminator: with room for 8 characters, at most 7 are copied, and a
  // longer path is cut.
  path[found.copy(path.data(), path.size() - 1)] = '\0';
  return 0;
}
