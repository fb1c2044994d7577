#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "media/libnetcache/base/mv_load_controller.h"
#include "media/libnetcache/base/mv_source.h"

// A source that nobody reads: while it is open, it stores the start of a file for a later player.
// The callback hears once how that has ended. Any thread.
class CMVPreloadSource final : public MVSource {
 public:
  CMVPreloadSource(MVCacheContextRef context, std::string url, std::string fileId,
                   MVPreloadCallback callback, void* callbackContext);
  ~CMVPreloadSource() override { close(); }

  // The result of MVPreloadController::init.
  int32_t open(bool preload) override;
  void close() override;
  void setCallback(MVPreloadCallback callback) { mCallback = callback; }
  void notify(MVMessage& message) override;

  void setListener(MVRefPtr<IMVCacheListener>) override {}
  void interrupt() override {}
  int32_t read(std::span<uint8_t>) override { return 0; }
  int64_t seek(int64_t, int32_t) override { return 0; }
  int32_t getSize(int64_t*) override { return 0; }
  int32_t getDownloadStatInfo(MVDownloadStatInfo&) override { return 0; }
  int32_t getInfo(MVMessage&) override { return 0; }
  void config(MVMessage&) override {}

 private:
  const MVCacheContextRef mContext;
  const std::string mUrl;
  const std::string mFileId;
  std::atomic<MVPreloadCallback> mCallback;
  void* const mCallbackContext;

  std::mutex mControlLock;  // keeps `open` and `close` apart; the transfer never takes it
  std::unique_ptr<IMVLoadController> mController;  // null unless it is open
};
