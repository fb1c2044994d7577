#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "media/libnetcache/base/mv_cache_context.h"
#include "media/libnetcache/base/mv_session_record.h"
#include "media/libnetcache/base/mv_source.h"
#include "media/libnetcache/tools/mv_condition.h"

// The source for one whole file, which is read and sought by bytes. Threads as for MVSource.
class CMVCacheSource final : public MVSource {
 public:
  CMVCacheSource(MVCacheContextRef context, int32_t id, std::string url);
  ~CMVCacheSource() override;

  void setListener(MVRefPtr<IMVCacheListener> listener) override;
  void setInterruptCB(MVInterruptCB callback) override;
  int32_t open(bool preload) override;
  void close() override;
  void interrupt() override;
  int32_t read(std::span<uint8_t> buffer) override;
  int64_t seek(int64_t offset, int32_t whence) override;
  int64_t read_seek(int64_t timeMs, int32_t flags) override;
  int32_t getSize(int64_t* size) override;
  int32_t getDownloadStatInfo(MVDownloadStatInfo& info) override;
  int32_t getInfo(MVMessage& query) override;
  void config(MVMessage& parameters) override;

  void notify(MVMessage& message) override;
  void updateSessionInfo(int32_t what, int32_t type, int32_t value,
                         const std::string& text) override;

 private:
  // What exists from `open` to `close`. A call holds a reference while it runs, so that a `close`
  // neither waits for it nor pulls anything from under it.
  struct Opening {
    std::shared_ptr<CMVCacheQueue> queue;
    std::unique_ptr<IMVLoadController> controller;  // goes before the queue
    std::atomic<bool> closed{false};
    // The reader's own.
    int64_t mOff = 0;
    int64_t mReadTimeoutStart = 0;  // 0 while data flows
  };
  using OpeningRef = std::shared_ptr<Opening>;

  // What `config` has told.
  struct Attributes {
    std::string url;
    std::string fileId = {};
    int32_t ads = 0;
    int32_t hd = -1;
    int32_t isHls = 0;
    int32_t firstSlice = 0;
    int32_t dlTimeout = 0;
    int32_t duration = -1;
    int64_t preloadSize = -2;       // -1 once it is played
    bool playerIdAssigned = false;  // to a real player
  };

  OpeningRef opening() const;
  Attributes attributes() const;
  bool readerWantsToStop() const;

  // These need mLock.
  int32_t startLoading(bool preload);
  MVMessage controllerSettings(bool preload) const;
  void takeAttributes(const MVMessage& parameters);

  void reopen(IMVLoadController& controller, bool preload);
  int32_t readQueued(Opening& open, std::span<uint8_t> buffer);
  void logClosed(std::span<uint8_t> buffer) const;
  void watchStall(Opening& open);
  int32_t onNothingRead(Opening& open);
  void onFileSize(int64_t size);
  void onError(const MVMessage& message);

  const MVCacheContextRef mContext;
  const int32_t mId;
  const int32_t mReadTimeMs;
  const int32_t mRetryLimit;
  const int32_t mBufferControl;
  MVListenerSlot mListener;
  MVSessionRecord mSession;

  std::atomic<int32_t> mPlayerId{MV_PLAYER_NONE};
  std::atomic<int32_t> mSliceId{0};
  std::atomic<int32_t> mLastConfigSpeed{-1};
  std::atomic<int32_t> mRetryCount{0};  // download errors since the last byte was read
  std::atomic<bool> mSpeedResetPending{true};
  std::atomic<bool> mTimedOut{false};  // the data ends here

  // Held while a controller ends, so that a second `close` or an `open` waits for that. Taken
  // first.
  std::mutex mLifeLock;
  // Guards the rest. The atomic ones are read without it; what `getSize` waits for is set with it.
  mutable std::mutex mLock;
  MVCondition mSizeSettled;
  std::atomic<int64_t> mSize{-1};
  std::atomic<int32_t> mError{0};
  std::atomic<bool> mInterrupted{false};
  MVInterruptCB mInterruptCB;
  Attributes mAttributes;
  OpeningRef mOpening;  // null unless it is open
};
