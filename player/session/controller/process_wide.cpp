// What holds for all sessions: the network cache, preloading and the application's hooks.

#include <algorithm>
#include <cstdio>

#include "common/osal/clock_time.h"
#include "media/libnetcache/tools/mv_codes.h"
#include "player/session/base/session_utils.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/playlist/playlist_parser.h"

namespace MirvoPlayerNS {
namespace {

std::atomic<MirvoPlayer::CdnIpCallback> gCdnIpCallback = nullptr;
void* gCdnIpObject = nullptr;

int32_t answerCdnIp(const char* url, char* addresses, int32_t size) {
  const auto callback = gCdnIpCallback.load();
  if (!url || !callback || !addresses || size <= 0) return -1;
  // One more, so that the text ends whatever the callback writes.
  std::vector<char> work(static_cast<size_t>(size) + 1);
  callback(url, work.data(), size, gCdnIpObject);
  std::snprintf(addresses, size, "%s", work.data());
  return 0;
}

}  // namespace

int MirvoPlayer::initNetCache(const char* home, int64_t diskMb, int64_t memoryMb,
                              const char* preloadHome, int64_t preloadMb) {
  return CorvaPlayer::initNetCache(orEmpty(home), diskMb, memoryMb, preloadHome, preloadMb);
}

void MirvoPlayer::setUserAgent(const char* userAgent) {
  logInfo("MirvoPlayer::setUserAgent: %s", orEmpty(userAgent));
  if (userAgent) CorvaPlayer::setUserAgent(userAgent);
  logInfo("MirvoPlayer::setUserAgent exit");
}

int MirvoPlayer::preloadSource(const char* url, CorvaPlayer::PreloadCallback callback,
                               void* context) {
  return url ? CorvaPlayer::preloadSource(url, callback, context) : -1;
}

void MirvoPlayer::setAvailableMemoryCallback(mvcache_free_memory_callback callback) {
  CorvaPlayer::setAvailableMemoryCallback(callback);
}

void MirvoPlayer::setNetworkStatusCallback(mvcache_network_type_callback callback) {
  CorvaPlayer::setNetworkStatusCallback(callback);
}

int MirvoPlayer::generateCacheFile(const char* url, const char* path) {
  return url && path ? CorvaPlayer::generateCacheFile(url, path) : -1;
}

int MirvoPlayer::clearCachedFiles() {
  return CorvaPlayer::configByPlayerId(0, MV_SET_CLEAR_CACHE, nullptr);
}

int MirvoPlayer::preloadDataSource(const char* playlist, int index) {
  logInfo("MirvoPlayer::preloadDataSource enter, url: %s", orEmpty(playlist));
  PlaylistItems items;
  PlaylistParser::ParseMirvoPlayList(playlist, items, true, 0);
  if (items.empty()) {
    logInfo("MirvoPlayer::preloadDataSource failed, index(%d)", index);
    return -1;
  }
  const Item& item = items[index >= 0 && index < std::ssize(items) ? index : 0];
  const SourceOptions options;
  const int id = CorvaPlayer::PreloadDataSource(item.targetUrl.c_str(), &options);
  logInfo("MirvoPlayer::preloadDataSource exit");
  return id;
}

int MirvoPlayer::closePreloadDataSource(int id) {
  logInfo("MirvoPlayer::closePreloadDataSource enter, id:%d", id);
  return CorvaPlayer::closePreloadDataSource(id);
}

int MirvoPlayer::addPreloadSource(const char* url, int64_t startTime) {
  logInfo("MirvoPlayer::addPreloadSource enter, url: %s, time:%" PRId64, orEmpty(url), startTime);
  const int result = CorvaPlayer::addHlsPreloadContext(url, startTime);
  logInfo("MirvoPlayer::preloadDataSource exit, ret:%d", result);
  return result;
}

int MirvoPlayer::closePreloadSource(const char* url) {
  logInfo("MirvoPlayer::closePreloadSource enter, url:%s", orEmpty(url));
  const int result = CorvaPlayer::closeHlsPreloadContext(url);
  logInfo("MirvoPlayer::closePreloadSource exit, ret:%d", result);
  return result;
}

int MirvoPlayer::closePreloadSource() {
  logInfo("MirvoPlayer::closePreloadSource enter");
  return CorvaPlayer::closeAllHlsPreloadContexts();
}

int MirvoPlayer::checkSource(const char* path) {
  return path ? CorvaPlayer::isSourceFormatRight(path) : 1;
}

void MirvoPlayer::setPcdnCallbacks(mvcache_pcdn_command_callback control,
                                   mvcache_pcdn_query_callback query) {
  // The cache's slots are the session's too, also while the cache does not run.
  mvcache_set_pcdn_callbacks(control, query);
  CorvaPlayer::setPcdnCallbacks(control, query);
}

void MirvoPlayer::pcdnCommand(const std::string& command, const std::string& argument) {
  mvcache_pcdn_command(command.c_str(), argument.c_str());
}

std::string MirvoPlayer::pcdnQuery(const std::string& name, const std::string& argument) {
  return mvcache_pcdn_query(name.c_str(), argument.c_str());
}

void** MirvoPlayer::getCdnIpCallbackRefer() { return &gCdnIpObject; }

void MirvoPlayer::setCdnIpCallback(void** slot, CdnIpCallback callback, void* object) {
  if (slot) *slot = object;
  gCdnIpCallback = callback;
  CorvaPlayer::setCdnIpCallback(answerCdnIp);
}

int64_t MirvoPlayer::getNowTimeMS() {
  const int64_t now = WallMs();
  playerLog(kLogVerbose, kUtilsTag, "MirvoPlayer::getNowTimeMS, ret_val = %" PRId64, now);
  return now;
}

void MirvoPlayer::dumpMap(const ParamMap& map) {
  playerLog(kLogInfo, kUtilsTag, "dumpMap:\n");
  for (const auto& [key, value] : map) {
    playerLog(kLogInfo, kUtilsTag, "\tkey:%s, value:%s\n", key.c_str(), value.c_str());
  }
}

}  // namespace MirvoPlayerNS
