#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "media/libnetcache/base/mv_listener.h"
#include "media/libnetcache/base/mv_retry_pause.h"
#include "media/libnetcache/base/mv_transfer_setup.h"
#include "media/libnetcache/base/mv_worker_controller.h"
#include "media/libnetcache/chunk/mv_chunk_queue.h"
#include "media/libnetcache/chunk/repeat_filter.h"
#include "media/libnetcache/download/response_headers.h"
#include "media/libnetcache/tools/mv_shared_text.h"

// Whether the download library delivers this URL as packets with a DL_ChunkHeader.
inline bool IsRtmpUrl(std::string_view url) {
  return url.starts_with("rtmp://") || url.starts_with("rtmpe://");
}

// Loads a timed stream into a chunk queue, with one open-ended transfer at a time. An RTMP stream
// is resumed behind its last packet, however often it breaks; a playlist is fetched again a limited
// number of times. Threads as for IMVLoadController.
class CMVSimpleChunkController final : public MVWorkerController {
 public:
  // The queue and the listener outlive it.
  CMVSimpleChunkController(MVCacheContextRef context, int32_t id, CMVChunkQueue& queue,
                           IMVLoadListener& listener);
  ~CMVSimpleChunkController() override;

  int32_t init() override;
  int32_t release() override;
  // By time, in ms; it always waits.
  int64_t seekTo(int64_t timestamp, bool) override { return seekTime(timestamp, 0); }
  int32_t seekTime(int64_t timestamp, int32_t flag);
  int32_t pause() override { return sendMsg(MVMessage::create(MV_LOAD_PAUSE)); }
  int32_t resume() override { return sendMsg(MVMessage::create(MV_LOAD_RESUME)); }
  // "url" only before `init`.
  void config(const MVMessage& parameters) override;
  int32_t getInfo(MVMessage& query) override;
  int32_t getDownloadStatInfo(MVDownloadStatInfo& info) override;
  void postMsg(MVMessageRef message) override;
  int32_t sendMsg(MVMessageRef message) override;
  int32_t writeData(const MVTransferInfo&, std::span<const uint8_t> data) override;

 private:
  enum State : int32_t { CREATED, INITIALIZED, IDLE, DOWNLOADING, PENDDING };
  // Beside those of MVLoadMessage.
  enum Message : int32_t { kNothing = 0, kFirstDataTimeout = 11, kSpare = 16 };
  static constexpr int32_t kLocalDns = -1;

  // mv_chunk_controller.cpp: the worker
  int32_t prepareHandle();
  void getHttpDnsResult();
  void onRun();
  void processMsg(const MVMessage& message);
  int32_t handle(const MVMessage& message);
  void onRelease();
  int32_t doSeek(const MVMessage& message);
  void doDownloadReset();
  void setPendding();
  void removePendding();
  void stopDownload();

  // chunk_transfer.cpp: starting on the worker, receiving on the transfer's thread
  void startDownload();
  void followQueue();
  void beginTransfer(const std::string& url);
  void endTransfer();
  DL_Strings requestHeaders();
  void returnToRestartedProxy();
  std::string applyAddresses(std::string url);
  void onDownloadProcess(int32_t event, std::span<const uint8_t> data);
  void watchFirstData();
  void onData(std::span<const uint8_t> data);
  void onFinish(int32_t result);
  void onHeaderLine(std::string_view text);
  void parseForbiddenCode();
  MVMessageRef transferMessage(int32_t code) const;
  void postUnusableAnswer();

  // chunk_results.cpp: on the worker
  bool isOfThisTransfer(const MVMessage& message) const;
  int32_t onDownloadInfo(const MVMessage& message);
  int32_t onFirstDataTimeout(const MVMessage& message);
  int32_t onDownloadError(const MVMessage& message);
  int32_t onDownloadCompelete(const MVMessage& message);
  void onHttpError(int32_t result);
  bool mayRetry();
  bool isUnreachable() const;
  void prepareRetry(const std::string& url);
  void retryLater();
  void rotateIpList();
  void reportError();
  void giveUp();
  void notifyError(MVMessage notice, int32_t error);

  const int32_t mId;
  CMVChunkQueue& mQueue;
  IMVLoadListener& mListener;
  const int32_t mRetryTimes;
  const bool mProtoInfoUploadOn;

  // Settled before the worker starts.
  bool mIsRtmp = true;
  std::string mHost;
  int64_t mTotalTimeoutMs = 0;
  int64_t mTcpConnTimeout = 0;  // ms
  std::unique_ptr<IMVActionsClient> mActionsClient;
  MVDownloadHandle mHandle;

  // The worker's own.
  DL_Strings mIpList;
  int32_t mCurrentIpIndex = kLocalDns;
  int32_t mRetryCount = 0;  // failures on the local DNS
  bool mUseHttps = false;
  bool mSampling = false;  // the speed sampler counts this transfer
  MVRetryPause mRetryPause;

  // The running transfer's; the worker's between two transfers.
  int64_t mStartTs = -1;  // of the last packet, or the time sought
  int32_t mStream = -1;
  int32_t mChunkIndex = -1;
  int64_t mGeneration = 0;         // the queue's when it began
  int64_t mInitTime = 0;           // 0 once data has come
  int64_t mTransferStartTime = 0;  // 0 once this one has brought data
  bool mAdvanced = false;          // it has brought something new
  ResponseHeaders mHeaders;
  MVTrafficReport mTraffic;
  RepeatFilter mRepeats;

  std::atomic<State> mState{CREATED};
  std::atomic<int32_t> mError{0};
  std::atomic<int32_t> mForbiddenCode{0};
  std::atomic<int64_t> mDownloadStartTime{0};  // also names the transfer in its messages
  std::atomic<int64_t> mRecvBytes{0};
  MVSharedText mUrl;
  MVSharedText mVia;
};
