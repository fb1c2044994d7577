#pragma once

#include <QVariant>

#include <cstdint>

#include "player/playercore/contracts/scheme_player.h"

// The operations of the software scheme player that concern the whole native stack: file cache,
// preloading, switches and callbacks. Any thread may call them. Sizes of the cache are megabytes.
class MXCoreSoftwarePlayerStatics {
 public:
  using LogCallback = void (*)(int kind, const char* text);
  using CdnIpCallback = int (*)(const char* url, char* addresses, int size, void* object);
  static constexpr int64_t kLivePlayMode = 1;

  // The size on disk comes from a remote switch alone.
  static void configMirvoFileCacheSystem(const QString& root, int64_t diskSize, int64_t memorySize);
  // Writes what the cache holds of the URL into the file; 0 when it did.
  static int32_t getMirvoCacheFile(const QString& url, const QString& path);
  // In bytes, of a file or of all files below a folder.
  static int64_t getTotalSizeByPath(const QString& path);
  static int64_t getMirvoFileCacheSize();
  // Empties the folders in the root. They stay, and so do the root's own files.
  static void clearMirvoFileCache();
  static QString coreplayerNetworkSpeedInfo() { return "0,0,0"; }

  // The id of the preload of the playlist's first item; -1 when it has none.
  static int32_t preloadUrl(const QString& playlist);
  static int32_t cancelPreloadUrlWithIndex(int64_t id);
  // 0 for a media file.
  static int32_t checkSource(const QString& path);
  static int32_t addPreloadTask(const QString& url, int64_t preloadSize);
  static int32_t addPreloadTask(const QString& url, const QString& header);
  static int32_t preloadDownloadFile(const QString& url, int64_t startTime);
  static int32_t cancelPreloadDownloadFile(const QString& url);
  static int32_t cancelAllPreloadDownloadFile();

  // The remote switches of the play mode, in one map.
  static QVariantMap vantorConfig();
  static void setPlayMode(int64_t mode);
  static void setHttpUserAgent(const QString& userAgent);
  // The native player takes no notice of earphones.
  static void setIsEarphones(int64_t) {}
  static void setLogCallback(LogCallback callback);
  static void setPlayerBufferCallback(MXCoreSchemePlayerFeature::PlayerBufferCallback callback);
  static void setCdnipCallback(CdnIpCallback callback, void* playerRefer);

 protected:
  static MXCoreSchemePlayerFeature::PlayerBufferCallback playerBufferCallback();
};
