#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "media/libnetcache/base/mv_listener.h"
#include "media/libnetcache/base/mv_load_controller.h"
#include "media/libnetcache/base/mv_transfer_setup.h"
#include "media/libnetcache/download/response_headers.h"

// Puts a file's size and its first block into the preload storage, with one transfer. It has no
// worker: messages are handled, and the listener is told of the end, on the transfer's thread.
class MVPreloadController final : public IMVLoadController {
 public:
  // The result of `init` when there is nothing left to do.
  static constexpr int32_t kAlreadyPreloaded = -2;

  // The listener outlives it.
  MVPreloadController(MVCacheContextRef context, std::string url, std::string fileId,
                      IMVLoadListener& listener);
  ~MVPreloadController() override;

  int32_t init() override;
  int32_t release() override;
  void postMsg(MVMessageRef message) override { sendMsg(std::move(message)); }
  // -1 once the preload has ended.
  int32_t sendMsg(MVMessageRef message) override;
  int32_t writeData(const MVTransferInfo&, std::span<const uint8_t> data) override;

  int64_t seekTo(int64_t, bool) override { return 0; }
  int32_t pause() override { return 0; }
  int32_t resume() override { return 0; }
  void config(const MVMessage&) override {}
  int32_t getInfo(MVMessage&) override { return 0; }
  int32_t getDownloadStatInfo(MVDownloadStatInfo&) override { return 0; }

 private:
  // Any other state is the code of a failure.
  static constexpr int32_t kLoading = 0;
  static constexpr int32_t kCompleted = -1;

  bool isPreloaded() const;
  int32_t prepareHandle();
  int32_t startDownload();
  void onEvent(int32_t event, const void* data, int32_t length);
  void onHeaderLine(std::string_view text);
  void onFinish(int32_t result);
  void onFileSize(int64_t size);
  void onCompleted();
  // `error` is negative.
  void fail(int32_t error);

  const std::string mUrl;
  const std::string mFileId;
  const std::string mUserAgent;  // the header line
  const int32_t mConnectTimeoutMs;
  IMVLoadListener& mListener;
  MVDownloadHandle mHandle;
  std::atomic<int32_t> mState{kLoading};

  // The transfer's while it runs.
  MVBlockRef mBlock;
  ResponseHeaders mHeaders;
  std::string mAddress;  // the server's
  int32_t mPid = 0;      // the next page
  int64_t mFileSize = 0;
  bool mSaved = false;
};
