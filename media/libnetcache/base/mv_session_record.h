#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "media/libnetcache/base/mv_listener.h"
#include "media/libnetcache/base/mv_load_controller.h"
#include "media/libnetcache/base/mv_player_statistics.h"
#include "media/libnetcache/tools/mv_stat_info.h"

// One download request. Times are those of mv_steady_us; 0 means "not yet".
struct MVSessionInfo {
  std::string url;
  std::string ip;
  std::string redirectUrl;
  std::string redirectIp;
  int32_t error = 0;
  int32_t phase_code = 0;
  std::string via;
  std::string xCache;
  int64_t startTime = 0;
  int64_t redirectTime = 0;
  int64_t endTime = 0;
  int64_t income = 0;
  int64_t rangeFirst = -1;
  int64_t rangeSecond = -1;
  int32_t network_error_code = 0;
};

// A byte source's record of the request that its controller runs. It also feeds the player's
// statistics and tells the client of new addresses. Any thread; nobody is called under its lock.
class MVSessionRecord {
 public:
  enum class Preload { kNone = -1, kRunning, kReached };

  // Both outlive it.
  MVSessionRecord(MVPlayerStatistics& players, const MVListenerSlot& listener)
      : mPlayers(players), mListener(listener) {}

  // For the source's `notify`: MV_NOTICE_SESSION and MV_NOTICE_ADDRESS.
  void onSessionUpdate(int32_t playerId, const MVMessage& message);
  void onAddress(int32_t sliceId, const MVMessage& message);
  // For the source's operation of this name.
  void updateSessionInfo(int32_t playerId, int32_t sliceId, int32_t what, int32_t type,
                         int32_t value, const std::string& text);

  // -1 before the first request. `controller` may be null.
  int32_t getDownloadStatInfo(IMVLoadController* controller, MVDownloadStatInfo& info,
                              int64_t nowUs = mv_steady_us()) const;
  // For a size that couldn't be learned.
  void logSizeFailure(int32_t playerId) const;

  // When the source is opened anew.
  void clearTotal();
  // A positive size starts a preload, which is reached when the total is.
  void setPreloadSize(int64_t size);
  Preload preloadState() const;
  std::string downloadIp() const;

 private:
  void addIncome(int32_t count);
  void storeFact(int32_t type, int32_t value, const std::string& text);
  // Needs mLock.
  std::string connectedIps() const;

  MVPlayerStatistics& mPlayers;
  const MVListenerSlot& mListener;

  mutable std::mutex mLock;  // guards the rest
  MVSessionInfo mCurrentSessionInfo;
  std::string mDownloadIp;
  std::vector<std::string> mConnectedIps;  // each once, in the order of their first use
  int64_t mTotal = 0;
  int64_t mPreloadSize = 0;
  Preload mPreload = Preload::kNone;
};

// Tells the client, as MV_INFO_CLOSING, how the download of a source that closes went.
void mv_report_closing(const MVListenerSlot& listener, int32_t id, const MVDownloadStatInfo& info);
