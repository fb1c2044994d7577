#pragma once

#include <cstdint>
#include <span>

#include "media/libnetcache/base/mv_listener.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/libnetcache/tools/mv_stat_info.h"

// Asked by a source while it waits for its reader, on the reader's thread.
struct MVInterruptCB {
  int32_t (*callback)(void* opaque) = nullptr;  // not 0: the reader wants to stop
  void* opaque = nullptr;

  bool wantsToStop() const { return callback && callback(opaque) != 0; }
};

// Tells how a preload into the preload storage has ended, on the transfer's thread: `code` is
// MV_NOTICE_PRELOAD_DONE, or MV_NOTICE_PRELOAD_FAILED with the error as `value`. The last two are
// always 0. It must not close or release the source.
using MVPreloadCallback = void (*)(void* context, int32_t code, int32_t value, int32_t, int32_t);

// What a reader holds for one URL. One thread reads and seeks; any thread may make the other calls
// at any time, `close` too: the cache manager doesn't keep calls apart. The manager calls
// `getInfo`, `config` and `setListener` with its source lock held, so these don't notify the
// listener.
class MVSource : public IMVLoadListener {
 public:
  virtual void setListener(MVRefPtr<IMVCacheListener> listener) = 0;
  virtual void setInterruptCB(MVInterruptCB) {}

  // Starts loading. 0 or an error tag. Opening again without `preload` lifts a preload's limits.
  virtual int32_t open(bool preload) = 0;
  // Stops loading; harmless when it isn't open. When it returns, no loader's thread reports any
  // more, also when another `close` came first. The source may be opened again.
  virtual void close() = 0;
  // Ends a wait in `getSize`.
  virtual void interrupt() = 0;

  // The bytes read, or an error. After MVERR_STALL and MVERR_AGAIN more may come.
  virtual int32_t read(std::span<uint8_t> buffer) = 0;
  // `whence` as for lseek, or MV_SEEK_SIZE. The new position; negative on failure.
  virtual int64_t seek(int64_t offset, int32_t whence) = 0;
  virtual int64_t read_seek(int64_t /*timeMs*/, int32_t /*flags*/) { return -1; }
  // Waits until the size is known or can't be learned. 0 or an error.
  virtual int32_t getSize(int64_t* size) = 0;

  // 0, or -1 when there is nothing to tell.
  virtual int32_t getDownloadStatInfo(MVDownloadStatInfo& info) = 0;
  // Answers the keys that the query holds. Returns 0.
  virtual int32_t getInfo(MVMessage& query) = 0;
  // Takes settings or an MVCommand, and hands them on to the controller, perhaps with more entries.
  virtual void config(MVMessage& parameters) = 0;
};
