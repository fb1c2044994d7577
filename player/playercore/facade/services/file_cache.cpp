// What all players share: the file cache, preloading, and the callbacks of the native core.

#include <QCoreApplication>
#include <QFile>
#include <QTimer>

#include <mutex>

#include "common/osal/product_folders.h"
#include "player/playercore/facade/core_player.h"
#include "player/playercore/facade/services/native_callbacks.h"
#include "player/playercore/native/software_statics.h"
#include "player/playercore/support/dictionary.h"
#include "player/playercore/support/font_downloader.h"
#include "player/playercore/support/tool_files.h"
#include "player/playercore/support/vantor_helper.h"
#include "player/session/controller/mirvo_player.h"
#include "sdk/kit/notifications.h"

namespace {

using Native = MXCoreSoftwarePlayerStatics;

constexpr int64_t kDiskMegabytes = 128;
constexpr int64_t kMemoryMegabytes = 16;

int64_t cacheMemorySize() {
  const QVariantMap switches = MXVantorHelper::valueForGroup("player_new_core").toMap();
  const QString lowDevices = mxc_stringForKey(switches, "effective_device");
  const bool isLow =
      lowDevices.size() >= 2 && lowDevices.split('-').contains(MXCoreUtility::machine());
  return isLow ? mxc_integerForKey(switches, "low_device_netcache_init_size") : kMemoryMegabytes;
}

}  // namespace

void MXCorePlayer::loadDynamicLibAndInitNetcache() {
  static std::once_flag once;
  std::call_once(once, [] {
    createMirvoFileCacheSystem();
    setP2PCb();
    MXRunOnMainQueue([] { QTimer::singleShot(50, qApp, &MXCorePlayer::setLogCb); });
  });
}

void MXCorePlayer::createMirvoFileCacheSystem() {
  configMirvoFileCacheSystem(getMirvoFileCacheSystemPath(), kDiskMegabytes, cacheMemorySize());
}

QString MXCorePlayer::getMirvoFileCacheSystemPath() {
  const auto path =
      QString::fromStdString(FolderPath(ProductFolder::kCache) / "MXCORE_PLAYER_CACHE");
  ToolFiles::createDirectory(path);
  return path;
}

void MXCorePlayer::configMirvoFileCacheSystem(const QString& path, int64_t diskSize,
                                              int64_t memorySize) {
  if (loadDynamicPlayerBundle()) Native::configMirvoFileCacheSystem(path, diskSize, memorySize);
}

int32_t MXCorePlayer::getMirvoFileCacheSize() {
  return static_cast<int32_t>(Native::getMirvoFileCacheSize());
}

void MXCorePlayer::clearMirvoFileCache() { Native::clearMirvoFileCache(); }

int64_t MXCorePlayer::preloadUrl(const QString& playlist) {
  return playlist.isEmpty() ? -1 : Native::preloadUrl(playlist);
}

int64_t MXCorePlayer::cancelPreloadUrlWithIndex(int64_t index) {
  return index < 0 ? index : Native::cancelPreloadUrlWithIndex(index);
}

int64_t MXCorePlayer::checkSource(const QString& path) {
  return path.isEmpty() ? 1 : Native::checkSource(path);
}

int64_t MXCorePlayer::addPreloadTask(const QString& url, int64_t preloadSize) {
  return url.isEmpty() ? -1 : Native::addPreloadTask(url, preloadSize);
}

int64_t MXCorePlayer::addPreloadTask(const QString& url, const QString& header,
                                     const QVariantMap& extraInfo) {
  if (url.isEmpty()) return -1;
  return mxc_boolForKey(extraInfo, "isUseShuttle") ? 0 : Native::addPreloadTask(url, header);
}

int64_t MXCorePlayer::preloadDownloadFile(const QString& path, int64_t startTime) {
  return path.isEmpty() || startTime < 0 ? -1 : Native::preloadDownloadFile(path, startTime);
}

int64_t MXCorePlayer::cancelPreloadDownloadFile(const QString& path) {
  return path.isEmpty() ? -1 : Native::cancelPreloadDownloadFile(path);
}

int64_t MXCorePlayer::cancelAllPreloadDownloadFile() {
  return Native::cancelAllPreloadDownloadFile();
}

bool MXCorePlayer::cacheVideoAdWithFileID(const QString& fileId, const QString& path) {
  return !fileId.isEmpty() && !path.isEmpty() && Native::getMirvoCacheFile(fileId, path) == 0;
}

void MXCorePlayer::setHttpUserAgent(const QString& userAgent) {
  Native::setHttpUserAgent(userAgent);
}
QString MXCorePlayer::coreplayerNetworkSpeedInfo() { return Native::coreplayerNetworkSpeedInfo(); }

void MXCorePlayer::setIsLoadCorvaPlayer(bool load) { MXDynamicFW::updateCacheWithCoreType(load); }
int64_t MXCorePlayer::playerCoreType() { return MXDynamicFW::playerCoreType(); }
bool MXCorePlayer::loadDynamicPlayerBundle() { return MXDynamicFW::loadPlayerCoreBundle(); }

void MXCorePlayer::setLogCb() { Native::setLogCallback(MXCoreNativeLogCallback); }

void MXCorePlayer::setP2PCb() {
  MirvoPlayerNS::MirvoPlayer::setPcdnCallbacks(MXCoreP2PSetCallback, MXCoreP2PGetCallback);
}

void MXCorePlayer::registerCrashEvent() {
  if (mxc_boolForKey(Native::vantorConfig(), "disable_clear_netcache_when_crash")) return;
  mCrashEvent = kit::Notifications::observe("QBcrashReporterInformationNotification", this,
                                            [](const QVariant&) { appCrashHappend(); });
}

void MXCorePlayer::deregisterCrashEvent() { disconnect(mCrashEvent); }

// At its next start the cache distrusts its files when it finds this one.
void MXCorePlayer::appCrashHappend() {
  QFile(getMirvoFileCacheSystemPath() + "/.cachecrash").open(QIODevice::NewOnly);
}
