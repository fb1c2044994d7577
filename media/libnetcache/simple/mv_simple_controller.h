#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "media/libnetcache/base/mv_listener.h"
#include "media/libnetcache/base/mv_retry_pause.h"
#include "media/libnetcache/base/mv_speed_limits.h"
#include "media/libnetcache/base/mv_transfer_setup.h"
#include "media/libnetcache/base/mv_worker_controller.h"
#include "media/libnetcache/download/response_headers.h"
#include "media/libnetcache/simple/address_rotation.h"
#include "media/libnetcache/simple/address_switch.h"
#include "media/libnetcache/simple/block_saver.h"
#include "media/libnetcache/simple/block_window.h"
#include "media/libnetcache/simple/open_timeouts.h"
#include "media/libnetcache/simple/transfer_meter.h"
#include "media/libnetcache/tools/mv_shared_text.h"
#include "media/libnetcache/url/mv_url.h"

// Loads one file, given by a URL or by several with ';' between them, into a source's block queue:
// from the disk where it can, else one range after another. The public operations are for the
// source's threads, and none of them notifies the listener.
class CMVSimpleController final : public MVWorkerController {
 public:
  // Listener and queue outlive it.
  CMVSimpleController(MVCacheContextRef context, int32_t playerId, IMVLoadListener& listener,
                      CMVCacheQueue& queue);
  ~CMVSimpleController() override;

  int32_t init() override;
  int32_t release() override;
  int64_t seekTo(int64_t offset, bool sync) override;
  // A file has no time line: -1.
  int64_t readSeekTo(int64_t offset);
  int32_t pause() override;
  int32_t resume() override;
  void config(const MVMessage& parameters) override;
  int32_t getInfo(MVMessage& query) override;
  int32_t getDownloadStatInfo(MVDownloadStatInfo& info) override;
  void postMsg(MVMessageRef message) override;
  int32_t sendMsg(MVMessageRef message) override;

 private:
  enum State : int32_t {
    LOAD_MANAGER_STATE_INIT = 1,
    LOAD_MANAGER_STATE_IDLE,
    LOAD_MANAGER_STATE_DOWNLOADING,
    LOAD_MANAGER_STATE_PENDDING,
    LOAD_MANAGER_STATE_BUFFERFULL,
  };
  enum PenddingReason : int32_t { kTimedOut = 2, kFailed = 4, kNoUrl = 8, kAborted = 16 };
  static constexpr int32_t kNewUrlMessage = 16;  // "url"

  // A file whose server tells no size. No page has a place before that is known, so all of it waits
  // here, and blocks are filled from here.
  struct UnsizedFile {
    std::string bytes;
    int64_t beganUs = 0;
    bool outgrowsRange = false;  // it has to be asked for without an end
    bool whole = false;
    std::atomic<int64_t> lastDataUs{0};  // the worker reads it while a transfer runs
  };

  // What the data path knows of the running transfer.
  struct Transfer {
    int64_t timestamp = 0;
    ByteRange range = {};
    ResponseHeaders headers = {};
    bool throughProxy = false;
    bool refused = false;  // a page was left out, so that none behind it has a place
    bool timedOut = false;
    bool unsized = false;  // its bytes go to mUnsized
    int32_t uncountedBytes = 0;
    MVTrafficReport traffic = {};
    MVBlockRef block = {};  // the one that was written last
    std::vector<std::string> deadAddresses = {};
  };

  // Settings and commands (simple_config.cpp), on the caller's thread.
  void configFile(const MVMessage& parameters);
  void configLimits(const MVMessage& parameters);
  void setSpeedLimitsByHd(int32_t hd);
  void runCommand(const MVMessage& command);
  void switchCdnToP2p(const MVMessage& command);
  void beginSwitch(const MVMessage& command);

  // The worker's loop (mv_simple_controller.cpp, simple_open.cpp).
  int32_t createHandle();
  void onRun();
  void processMsg(const MVMessageRef& message);
  int32_t dispatch(MVMessage& message);
  void loadStoredSize();
  // Of HLS. A live one changes from second to second, so it is never kept.
  static bool isPlaylist(std::span<const uint8_t> start);
  bool isPlaylistStored() const;
  bool isStoredFileReplaced();
  bool serverNamesOtherFile(FileVersions& versions, int64_t deadlineUs);
  struct ServerAnswer;
  ServerAnswer askForFirstByte(int64_t deadlineUs);
  bool serverSendsStart();
  void preProcess() override;
  bool keepWaiting(OpenTimeouts& timeouts, int64_t attemptMs);
  void giveUpWaiting(int32_t error, int64_t timeoutMs);
  void notify(MVMessage message);
  void notifyInfo(MVInfoCode code, MVMessage entries = MVMessage());
  void notifyFileSize(int64_t size);
  void notifyAddress(const std::string& address);

  // States and blocks (simple_blocks.cpp), on the worker.
  void setPendding(PenddingReason reason);
  void removePendding(bool force);
  void doResume(bool force);
  int32_t onSeek(const MVMessage& message);
  void doSeek(int64_t offset);
  void doAppendata(const MVMessage& message);
  int32_t bufferMaxSize() const;
  bool hasBlocksToLoad() const;
  void allocBlocks();
  bool loadStoredBlock(MVBlock& block);
  void reportStorageResult(bool fromStorage, int32_t bid);
  void appendToQueue();
  bool appendHead();
  bool findDownloadRange(ByteRange* range);

  // Starting and stopping transfers (simple_start.cpp), on the worker.
  void checkDownload();
  void startDownload(ByteRange range);
  DL_Strings requestHeaders();
  bool selectUrl(bool* leftProxy);
  void onNoUrlLeft();
  void chooseRoute(bool leftProxy);
  void resolveHost();
  void consultPeerEngine();
  std::string proxyUrl() const;
  std::string announceTransfer(ByteRange range);
  void onTransferStarted();
  void stopDownload();
  void endTransfer();
  void doConfigDownloadSpeed();

  // Results (simple_results.cpp), on the worker.
  bool isStale(const MVMessage& message) const;
  void onDownloadInfo(MVMessage& message);
  void onDownloadFirstDataComes() const;
  void parseForbiddenCode();
  void parseP2PIpFormVia(MVMessage& message);
  void onOtherFile(int64_t size);
  void onDownloadRedirect(const MVMessage& message);
  void onDownloadEnd(const MVMessage& message);
  void onDownloadError(const MVMessage& message);
  int32_t toErrorTag(int32_t result) const;
  bool moveOn();
  bool shouldRetry(bool wayLeft);
  void retry();
  void failForGood(int32_t error, std::optional<int32_t> subError = {});
  bool isCutShort() const;
  void endFileEarly();
  bool paceRetries();
  void onUselessAnswer();
  bool isHopeless(bool wayLeft);
  void reportSwitch(const std::optional<std::string>& report);

  // Files without a size (simple_unsized.cpp): the first two on the transfer's thread.
  bool beginUnsized();
  void gatherUnsized(std::span<const uint8_t> page);
  void onUnsizedEnd();
  void fillFromUnsized(MVBlock& block) const;

  // Other URLs and addresses (simple_addresses.cpp), on the worker.
  void takeUrl(const std::string& url);
  void nextCdnUrl();
  void getHttpDnsResult(bool reset);
  void doDownloadReset(const MVMessage& message);
  bool isSkipping() const;
  bool chooseSwitchTarget();

  // The data path (simple_data.cpp), on the transfer's thread.
  static void userWriteCB(void* handle, void* self, int32_t event, const void* data,
                          int32_t length);
  void onDownloadProcess(int32_t event, const void* data, int32_t length);
  void countBytes(bool ends);
  void checkTimeLimit(int64_t nowUs);
  void postJitter(const std::optional<TransferMeter::Jitter>& jitter);
  void onTransferEvent(int32_t event, const void* data, int32_t length);
  void onFinish(int32_t result);
  void onHeaderLine(std::string_view text);
  int64_t parseContentRange() const;
  void onHeadersEnd();
  int32_t writeData(const MVTransferInfo& info, std::span<const uint8_t> data) override;
  bool fitsFile(int64_t offset, int32_t size) const;
  bool isWhole(const MVBlock& block, int32_t written) const;
  MVBlock* blockToWrite(int32_t bid);
  void saveBlock(MVBlockRef block);
  MVMessageRef transferMessage(int32_t code) const;
  void postFact(int32_t code, const char* key, int32_t value);
  void postFact(int32_t code, const char* key, std::string_view text);

  bool isDownloading() const { return mState == LOAD_MANAGER_STATE_DOWNLOADING; }
  MVUrlType currUrlType() const { return mv_get_url_type(mCurrUrl.get()); }

  IMVLoadListener& mListener;
  CMVCacheQueue& mCacheQueue;

  // As the settings were when it was made.
  const std::string mUserAgent;  // a whole header line
  const bool mMultiCdnEnable;
  const int32_t mMultiTask;
  const int32_t mTcpConnTimeout;  // ms
  const bool mParseContentLength;
  const bool mDisableP2pPlayBegin;
  const bool mUseCurrentSpeed;
  const bool mProtoInfoUploadOn;

  // Set by `config`.
  std::atomic<int32_t> mId;  // the player's
  std::atomic<int32_t> mAds{0};
  std::atomic<int32_t> mSliceId{0};
  std::atomic<int32_t> mImportentLevel{0};
  std::atomic<int32_t> mBufferMaxSize{8};  // blocks
  std::atomic<int64_t> mPreloadSize{0};
  std::atomic<int32_t> mLimitSpeed;
  std::atomic<int32_t> mLimitSpeedType{MV_LIMIT_PLAYING};
  std::atomic<int32_t> mDlTimeout{0};  // seconds for all transfers together
  std::atomic<int32_t> mFirstSlice{0};
  std::atomic<int32_t> mIsHls{0};
  std::atomic<bool> mIsLive{false};
  std::atomic<bool> mDoSwitchCdnToP2p{false};
  std::atomic<bool> mNeedChangeUrlFromP2pToCdn{false};
  std::atomic<int32_t> mP2pSwitches{0};
  MVSharedText mFileId;
  MVSharedText mDomainAfterNetChanged;
  std::mutex mSpeedLimitsLock;
  MVSpeedLimits mSpeedLimits;

  // Read by several threads.
  std::atomic<bool> mIsReleased{false};
  std::atomic<State> mState{LOAD_MANAGER_STATE_INIT};
  std::atomic<int64_t> mFileSize{0};  // not above 0 while unknown
  std::atomic<int64_t> mWriteoff{0};  // of the running transfer's next page
  std::atomic<int32_t> mError{0};
  std::atomic<int64_t> mSentSeeks{0};
  std::atomic<bool> mLocalDnsInUse{false};
  MVSharedText mCurrUrl;
  MVSharedText mHost;
  MVSharedText mDownloadIp;
  MVSharedText mHttpDnsResult;
  MVSharedText mVia;
  BlockWindow mBlocks;
  BlockSaver mSaver;
  TransferMeter mMeter;
  AddressSwitch mSwitch;

  // The worker's own.
  int32_t mPendding = 0;  // PenddingReasons
  bool mPaused = false;
  int64_t mStartOff = 0;     // the cache queue has all that it needs before this
  int32_t mStorageFlag = 0;  // 1: the size was known without a transfer; -1: that has been reported
  int32_t mStageCode = 0;    // 1 when the wait for the size is over
  int64_t mTimestamp = 0;    // of the last transfer
  int64_t mTransferOffset = 0;  // where it began
  bool mSampling = false;       // it counts with the speed sampler
  int32_t mForbiddenCode = 0;
  MVRetryPause mRetryPause;
  int32_t mUselessRounds = 0;  // through all addresses and URLs, since data last came
  std::string mUrl;
  std::vector<std::string> mCdnUrls;
  size_t mCurCdnUrlIndex = 0;
  AddressRotation mAddresses;
  std::string mChosenAddress;
  MVPeerLoadCommands mPeerCommands;
  bool mIsFirstTransfer = true;
  bool mIsResettingDownload = false;
  bool mIsDownloadError = false;
  bool mbUseRedirectIp = false;
  bool mUseHttps = false;  // after too many redirects
  bool mHttpsServes = false;

  // The worker sets it up while no transfer runs.
  Transfer mTransfer;
  UnsizedFile mUnsized;
  // These two like mTransfer, but through all transfers.
  FileVersions mVersions;
  std::string mSavedVersions;

  // Made by `init`.
  std::unique_ptr<IMVActionsClient> mActionsClient;
  MVDownloadHandle mCurrentNode;
};
