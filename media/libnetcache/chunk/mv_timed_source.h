#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "media/libnetcache/base/mv_cache_context.h"
#include "media/libnetcache/base/mv_source.h"
#include "media/libnetcache/tools/mv_condition.h"

// The source for a stream that has no byte offsets: RTMP, read as FLV and sought by time, and the
// text of a playlist. Threads as for MVSource.
class CMVTimedSource final : public MVSource {
 public:
  CMVTimedSource(MVCacheContextRef context, int32_t id, std::string url, std::string fileId);
  ~CMVTimedSource() override;

  void setListener(MVRefPtr<IMVCacheListener> listener) override;
  void setInterruptCB(MVInterruptCB callback) override;
  int32_t open(bool preload) override;
  void close() override;
  void interrupt() override;
  int32_t read(std::span<uint8_t> buffer) override;
  int64_t seek(int64_t, int32_t) override { return -1; }
  int64_t read_seek(int64_t timeMs, int32_t flags) override;
  // There is no size: it only waits until a playlist's server has answered.
  int32_t getSize(int64_t* size) override;
  int32_t getDownloadStatInfo(MVDownloadStatInfo& info) override;
  int32_t getInfo(MVMessage& query) override;
  // MV_CMD_RESTART waits for the controller, so it is not for the listener.
  void config(MVMessage& parameters) override;

  void notify(MVMessage& message) override;

 private:
  // What exists from `open` to `close`. A call holds a reference while it runs.
  struct Stream;

  std::shared_ptr<Stream> stream() const;
  void setMarks(Stream& fresh) const;
  int32_t start(std::shared_ptr<Stream> fresh);
  void restart();
  bool waitForData(Stream& open);
  int32_t waitForHeader();
  void onSession(const MVMessage& message);
  void onError(const MVMessage& message);

  const MVCacheContextRef mContext;
  const int32_t mId;
  const std::string mUrl;
  const std::string mFileId;
  const int32_t mReadTimeMs;
  MVListenerSlot mListener;

  std::atomic<int32_t> mAds{0};
  std::atomic<int32_t> mDuration{-1};  // seconds
  std::atomic<int32_t> mPlayerId{MV_PLAYER_NONE};
  std::atomic<int32_t> mSliceId{0};
  std::atomic<int64_t> mPreloadSize{-1};
  std::atomic<bool> mReadStarted{false};  // since the last restart

  // Keeps opening, seeking, restarting and closing apart. These wait for the controller's worker,
  // which therefore never takes it; nor do the queries that a listener may make.
  std::mutex mControlLock;

  mutable std::mutex mLock;  // guards the rest
  MVCondition mAnswered;
  std::shared_ptr<Stream> mStream;  // null unless it is open
  std::atomic<int32_t> mError{0};   // read without the lock
  bool mHeaderReceived = false;
  MVInterruptCB mInterruptCB;
};
