/*
 * Passes the calls that concern the whole native stack on to its static functions, and keeps the
 * little state they share: the cache root under a lock, the play mode and the buffer callback as
 * atomics. The cache has to be configured first, because its size and its clearing work on the
 * root stored then; before that they find no folder, answer 0 and remove nothing. Both walk the
 * disk themselves instead of asking the native cache.
 */
#include "player/playercore/native/software_statics.h"

#include <atomic>
#include <filesystem>
#include <mutex>

#include "common/osal/product_folders.h"
#include "common/osal/saturated.h"
#include "player/playercore/support/vantor_helper.h"
#include "player/session/base/log_forward.h"
#include "player/session/controller/mirvo_player.h"
#include "sdk/values/safe_value.h"

namespace fs = std::filesystem;
using MirvoPlayerNS::MirvoPlayer;
using Statics = MXCoreSoftwarePlayerStatics;

namespace {

constexpr int64_t kDiskMegabytes = 128;
constexpr int64_t kPreloadMegabytes = 300;

// Guards cacheRoot, which one thread may replace while another reads it. Readers take a copy
// through fileCacheRoot() and walk the disk without the lock.
std::mutex rootLock;
QString cacheRoot;
std::atomic<int64_t> playMode = 0;
std::atomic<MXCoreSchemePlayerFeature::PlayerBufferCallback> bufferCallback = nullptr;

QString fileCacheRoot() {
  const std::scoped_lock lock(rootLock);
  return cacheRoot;
}

// None for what is no folder, or only a link to one.
std::vector<fs::path> entriesOf(const fs::path& folder) {
  // The list is complete before the caller sees it, so the caller may delete entries without
  // disturbing a running iteration.
  std::vector<fs::path> entries;
  std::error_code error;
  // symlink_status looks at the link and not at its target. With a plain status, counting and
  // clearing would leave the cache through a link.
  if (!fs::is_directory(fs::symlink_status(folder, error))) return entries;
  // An error ends the walk, and what was found until then is returned.
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    entries.push_back(entry->path());
  }
  return entries;
}

// Adds up regular files, going down through folders. A link is neither file nor folder here and
// counts 0, which also keeps a link to a parent folder from making the recursion endless.
int64_t bytesAt(const fs::path& path) {
  std::error_code error;
  if (fs::is_regular_file(fs::symlink_status(path, error))) {
    const auto size = fs::file_size(path, error);
    // On an error file_size answers the largest value of its type, which must not get into the
    // sum. A file that has just vanished counts 0.
    return error ? 0 : size;
  }
  int64_t total = 0;
  for (const fs::path& entry : entriesOf(path)) total += bytesAt(entry);
  return total;
}

}  // namespace

void Statics::configMirvoFileCacheSystem(const QString& root, int64_t, int64_t memorySize) {
  {
    // The lock ends with this block, so it is not held during the slower native setup below.
    const std::scoped_lock lock(rootLock);
    cacheRoot = root;
  }
  // A null switch means 128 megabytes; one that is set is taken as a number of megabytes.
  const QString disk = MXVantorHelper::valueForKey("netcache_disksize", "player_new_core");
  const fs::path preloadHome = FolderPath(ProductFolder::kCache) / "MXCORE_PLAYER_PRELOAD_CACHE";
  MirvoPlayer::initNetCache(qUtf8Printable(root),
                            disk.isNull() ? kDiskMegabytes : MVHD_asLongLong(disk), memorySize,
                            preloadHome.c_str(), kPreloadMegabytes);
}

int32_t Statics::getMirvoCacheFile(const QString& url, const QString& path) {
  return MirvoPlayer::generateCacheFile(qUtf8Printable(url), qUtf8Printable(path));
}

int64_t Statics::getTotalSizeByPath(const QString& path) { return bytesAt(path.toStdString()); }

// Shifting by 20 turns bytes into whole megabytes and rounds down: 3500000 bytes give 3.
int64_t Statics::getMirvoFileCacheSize() { return getTotalSizeByPath(fileCacheRoot()) >> 20; }

void Statics::clearMirvoFileCache() {
  std::error_code ignored;
  // Goes two levels down: the root's entries, then what lies in each of them. For a file or a link
  // in the root entriesOf() answers nothing, so these stay. Errors are ignored one by one, so an
  // entry that cannot be removed does not keep the others.
  for (const fs::path& folder : entriesOf(fileCacheRoot().toStdString())) {
    for (const fs::path& entry : entriesOf(folder)) fs::remove_all(entry, ignored);
  }
}

int32_t Statics::preloadUrl(const QString& playlist) {
  return MirvoPlayer::preloadDataSource(qUtf8Printable(playlist), 0);
}

int32_t Statics::cancelPreloadUrlWithIndex(int64_t id) {
  return MirvoPlayer::closePreloadDataSource(Saturated(id));
}

int32_t Statics::checkSource(const QString& path) {
  // A null path gets the answer for no media file without a native call.
  return path.isNull() ? 1 : MirvoPlayer::checkSource(qUtf8Printable(path));
}

int32_t Statics::addPreloadTask(const QString& url, int64_t preloadSize) {
  return CorvaPlayer::addPreloadTask(url.toStdString(), preloadSize);
}

int32_t Statics::addPreloadTask(const QString& url, const QString& header) {
  return CorvaPlayer::addPreloadTaskWithHeader(url.toStdString(), qUtf8Printable(header));
}

int32_t Statics::preloadDownloadFile(const QString& url, int64_t startTime) {
  return MirvoPlayer::addPreloadSource(qUtf8Printable(url), startTime);
}

int32_t Statics::cancelPreloadDownloadFile(const QString& url) {
  return MirvoPlayer::closePreloadSource(qUtf8Printable(url));
}

int32_t Statics::cancelAllPreloadDownloadFile() { return MirvoPlayer::closePreloadSource(); }

QVariantMap Statics::vantorConfig() {
  // In live mode the groups are network_retry_config_live, player_new_core_live and
  // picture_enhance, which has no variant for live.
  const QString suffix = playMode == kLivePlayMode ? "_live" : "";
  QVariantMap switches;
  for (const QString& group : QStringList{"network_retry_config" + suffix,
                                          "player_new_core" + suffix, "picture_enhance"}) {
    // Inserting a map replaces keys that are already there, so the order of the groups is their
    // rank: for a key found in several, the last group wins.
    switches.insert(MXVantorHelper::valueForGroup(group).toMap());
  }
  return switches;
}

void Statics::setPlayMode(int64_t mode) { playMode = mode; }

void Statics::setHttpUserAgent(const QString& userAgent) {
  // An empty name leaves the user agent as it was.
  if (!userAgent.isEmpty()) MirvoPlayer::setUserAgent(qUtf8Printable(userAgent));
}

void Statics::setLogCallback(LogCallback callback) { MXCoreSoftwarePlayerSetLogCallback(callback); }

void Statics::setPlayerBufferCallback(MXCoreSchemePlayerFeature::PlayerBufferCallback callback) {
  bufferCallback = callback;
}

MXCoreSchemePlayerFeature::PlayerBufferCallback Statics::playerBufferCallback() {
  return bufferCallback;
}

void Statics::setCdnipCallback(CdnIpCallback callback, void* playerRefer) {
  MirvoPlayer::setCdnIpCallback(MirvoPlayer::getCdnIpCallbackRefer(), callback, playerRefer);
}
