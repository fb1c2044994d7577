#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "media/libnetcache/download/response_headers.h"
#include "media/libnetcache/tools/mv_condition.h"
#include "media/libnetcache/tools/mv_message.h"
#include "media/libnetcache/tools/mv_shared_text.h"

// The bytes of a slice. One thread at a time adds them, and the reader follows right behind.
class SlicePayload {
 public:
  struct Progress {
    int64_t size = -1;  // not above 0 while it is unknown; only a guess until `sized`
    int64_t downloaded = 0;
    bool allocated = false;   // there is a buffer
    bool sized = false;       // the buffer won't grow
    bool endedEarly = false;  // no more will come

    bool isWhole() const { return size > 0 && downloaded == size; }
  };
  enum class Write { kDone, kTooLong, kNoMemory };

  Progress progress() const;

  // What the playlist says of the size.
  void expect(int64_t size);
  // Makes room for the whole slice. False when there is no memory for it.
  bool allocate(int64_t size);
  // For a slice whose size shows only at its end; `allocate` may follow.
  void allocateGrowing();
  // All or nothing.
  Write append(std::span<const uint8_t> bytes);
  void adopt(std::vector<uint8_t> whole);
  void endEarly();
  // Keeps the counts, for a slice that waits on disk.
  void freeBytes();
  void clear();

  // Until there are so many bytes, no more will come, or the time is over. One thread.
  void waitFor(int64_t downloaded, std::chrono::milliseconds limit);
  // The number of bytes copied.
  int32_t copy(int64_t position, std::span<uint8_t> buffer) const;
  // Only while nothing is added.
  std::span<const uint8_t> bytes() const;
  // For the log.
  const void* address() const { return bytes().data(); }

 private:
  // Needs mLock.
  bool hasAwaited() const;

  mutable std::mutex mLock;  // guards all others
  MVCondition mArrived;
  int64_t mAwaited = 0;  // bytes
  Progress mProgress;
  std::vector<uint8_t> mBytes;
};

// One slice: the task of loading it, and the parcel that the reader's queue gets. Shared by the
// controller's worker, the transfer's thread and the reader.
struct MVSliceUnit : MVRefBase {
  enum Status : int32_t { kWaiting, kDownloading, kFinished, kFailed };
  // Where the slice goes first.
  enum CacheFlag : int32_t { kMemory, kExternal };

  // The time budget runs from the first start, through all retries.
  bool isOutOfTime(int64_t nowUs) const;

  // These are set before the unit is shared.
  std::string fileId;
  std::string vidKey;
  int32_t sliceId = -1;
  int32_t gearIndex = -1;
  int64_t downloadTimeoutMs = 0;  // 0: none
  bool completeBeforeRead = false;
  // Decided by the appended URL alone: no redirect can turn a slice into a local file.
  bool isLocal = false;

  MVSharedText url;          // follows redirects
  MVSharedText downloadUrl;  // of the latest transfer
  MVSharedText candidateIp;  // to connect to, or connected to
  MVSharedText redirectIp;
  MVSharedText via;
  MVSharedText xCache;
  std::atomic<bool> useRedirectIp{false};

  std::atomic<Status> status{kWaiting};
  std::atomic<CacheFlag> cacheFlag{kMemory};
  std::atomic<bool> timedOut{false};
  std::atomic<int32_t> completeTimeout{0};  // seconds for one transfer; 0: no limit
  std::atomic<int32_t> multi{-1};           // 1: over several connections
  std::atomic<bool> proxyRestarted{false};  // and has sent no data since
  std::atomic<int64_t> sessionId{0};        // 0 while it holds no handle
  std::atomic<int64_t> rangeStart{0};       // of the latest transfer
  std::atomic<int64_t> firstStartUs{0};
  std::atomic<int64_t> durationUs{0};

  // These two are the queue's.
  std::atomic<bool> inMemoryQueue{false};
  std::atomic<int64_t> readPosition{0};

  FileVersions versions;  // the running transfer's
  SlicePayload payload;
};

using MVSliceRef = MVRefPtr<MVSliceUnit>;

// The reader's queue, as the controller of slices sees it. Any thread.
class IMVSliceQueue {
 public:
  virtual ~IMVSliceQueue() = default;

  // Takes a unit as the object "new_chunk_parcel", and "check_buffer".
  virtual void config(const MVMessage& parameters) = 0;
  // Answers "max_buffer_size_mb", "cur_avail_data_size_mb" and "cur_buffer_size_mb_before_chunk".
  virtual int32_t getInfo(MVMessage& query) = 0;
  virtual int32_t chunkCount() const = 0;
};
