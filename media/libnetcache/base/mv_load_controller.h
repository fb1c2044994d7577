#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "media/libnetcache/base/mv_cache_context.h"
#include "media/libnetcache/tools/mv_codes.h"
#include "media/libnetcache/tools/mv_message.h"
#include "media/libnetcache/tools/mv_stat_info.h"
#include "media/libnetcache/tools/mv_thread.h"

// Which transfer a piece of data belongs to.
struct MVTransferInfo {
  int32_t playerId = MV_PLAYER_NONE;
  int64_t timestamp = 0;
};

// Fills a source's queue from the network. The source makes it, calls `config` and `init`, drives
// it from its own threads, and at last calls `release` and destroys it. What changes a controller's
// state is turned into a message for its worker thread; it reports to an IMVLoadListener.
class IMVLoadController {
 public:
  // A controller joins its worker before its own members go.
  virtual ~IMVLoadController() = default;

  // Starts the worker. 0 or an error tag.
  virtual int32_t init() = 0;
  // Waits until the worker has left its loop; also fine when it never ran. Returns 0.
  virtual int32_t release() = 0;

  // Goes on loading at `offset`. `sync` waits until the worker has done so.
  virtual int64_t seekTo(int64_t offset, bool sync) = 0;
  // Nothing is appended to the queue until `resume`.
  virtual int32_t pause() = 0;
  virtual int32_t resume() = 0;

  // Settings or an MVCommand. Unknown keys are ignored.
  virtual void config(const MVMessage& parameters) = 0;
  // Answers the keys that the query holds. Returns 0.
  virtual int32_t getInfo(MVMessage& query) = 0;
  virtual int32_t getDownloadStatInfo(MVDownloadStatInfo& info) = 0;

  // As those of MVMessageQueue.
  virtual void postMsg(MVMessageRef message) = 0;
  virtual int32_t sendMsg(MVMessageRef message) = 0;

  // On the transfer's thread. 0 when the data was taken, -1 when it was refused.
  virtual int32_t writeData(const MVTransferInfo&, std::span<const uint8_t> /*data*/) { return 0; }
  // On the worker, before its loop.
  virtual void preProcess() {}

  // When this error of this URL says that the proxy is gone, the next transfer goes around it.
  void setP2pSwitchToCdn(std::string_view url, int32_t error);
  void clearP2pSwitchToCdn() { mP2pSwitchToCdn = false; }

 protected:
  explicit IMVLoadController(MVCacheContextRef context) : mContext(std::move(context)) {}

  static bool isProxyGone(std::string_view url, int32_t error);

  const MVCacheContextRef mContext;
  std::unique_ptr<MVThread> mThread;  // the worker; made by `init`
  std::atomic<bool> mP2pSwitchToCdn{false};
  std::atomic<bool> mP2pEnabled{true};
  std::atomic<bool> mP2pRestarted{false};  // the proxy came back for the running transfer
};
