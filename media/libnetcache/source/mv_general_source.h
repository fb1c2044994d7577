#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "media/libnetcache/base/mv_cache_context.h"
#include "media/libnetcache/base/mv_source.h"
#include "media/libnetcache/tools/mv_condition.h"

// A stream that comes as slices: the first is the source's URL, further ones are appended through
// `config` ("append_new_url"). A reader gets their bytes one after another, and MVERR_EOF behind
// slice "max_segment_no"; when that ran out of time or was cancelled, the client must append it
// again. Its size is that of the latest slice, and only a source of one single
// slice can seek.
class CMVGeneralSource : public MVSource {
 public:
  CMVGeneralSource(MVCacheContextRef context, int32_t playerId, int32_t sourceId);
  ~CMVGeneralSource() override;

  void setListener(MVRefPtr<IMVCacheListener> listener) override;
  void setInterruptCB(MVInterruptCB interrupt) override;

  int32_t open(bool preload) override;
  void close() override;
  void interrupt() override {}

  int32_t read(std::span<uint8_t> buffer) override;
  int64_t seek(int64_t offset, int32_t whence) override;
  int32_t getSize(int64_t* size) override;

  int32_t getDownloadStatInfo(MVDownloadStatInfo& info) override;
  int32_t getInfo(MVMessage& query) override;
  void config(MVMessage& parameters) override;

  void notify(MVMessage& message) override;

 private:
  // The queue and the controller. Each call holds them while it runs, so `close` frees nothing
  // under it.
  struct Loader;

  // What `config` is told.
  struct Settings {
    int32_t playerId = MV_PLAYER_NONE;
    std::string url = {};
    std::string fileId = {};
    int32_t chunkId = -1;
    int32_t gearIndex = -1;
    int32_t expectedSize = 0;
    int32_t maxSegmentNo = -1;
    int32_t ads = 0;
    int32_t hd = -1;
    int32_t live = 0;
    int32_t singleSlice = 0;
    int32_t downloadTimeout = 0;
    int64_t preloadSize = -1;
  };

  std::shared_ptr<Loader> loader() const;
  Settings settings() const;
  bool wantsToStop() const;

  int32_t startLoading(bool preload);
  void handOver(Loader& loader, bool preload);
  void takeSettings(const MVMessage& parameters);
  void watchStall(Loader& loader);

  void onSliceLoaded(MVMessage& message);
  void onSliceSize(const MVMessage& message);
  void onError(MVMessage& message);
  void onSliceUrl(const MVMessage& message);
  void onAddress(const MVMessage& message);
  void onReadEnd(const MVMessage& message);
  void endIfLastWasRead();  // with the lock held
  void onReadStart(const MVMessage& message);

  const MVCacheContextRef mContext;
  const int32_t mSourceId;
  const int32_t mReadTimeMs;
  MVListenerSlot mListener;
  std::atomic<int32_t> mLastConfigSpeed{-1};
  int64_t mStallStartUs = 0;  // the reader's

  std::mutex mLifeLock;             // keeps starting and closing apart; taken first
  mutable std::mutex mLock;         // guards the rest
  MVCondition mChanged;             // the size or an error has come, or the source was closed
  std::shared_ptr<Loader> mLoader;  // null unless it is open
  Settings mSettings;
  MVInterruptCB mInterrupt;
  std::atomic<int32_t> mError{0};  // may be read without the lock
  int64_t mChunkSize = 0;
  bool mSizeSettled = false;  // it is known, or the slice has ended without one
  bool mReadChunkComesAgain = false;
  int32_t mReadChunkId = -1;
  std::string mConnectIp;
  bool mShootReportPending = true;

  // A player that takes a preloading source over hears what it has missed.
  bool mWasPreloading = false;
  bool mPlayerIdAssigned = false;
  bool mListenerChanged = true;
  std::optional<MVMessage> mStoredMessage;
};
