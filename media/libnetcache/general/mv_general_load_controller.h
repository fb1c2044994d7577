#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "media/libnetcache/base/mv_listener.h"
#include "media/libnetcache/base/mv_retry_pause.h"
#include "media/libnetcache/base/mv_speed_limits.h"
#include "media/libnetcache/base/mv_transfer_setup.h"
#include "media/libnetcache/base/mv_worker_controller.h"
#include "media/libnetcache/general/download_task_manager.h"
#include "media/libnetcache/general/mv_slice_unit.h"
#include "media/libnetcache/general/slice_messages.h"
#include "media/libnetcache/general/slice_speed_meter.h"

// Loads a stream's slices in the order in which they are appended: from the disk cache, from a
// local file or over the network. A slice goes to the reader's queue as soon as it starts; while
// the queue is full, slices are loaded ahead to disk as far as the settings allow.
//
// The listener is called on the worker, without a lock. No call but `release` and `sendMsg` waits
// for the worker.
class CMVGeneralLoadController : public MVWorkerController {
 public:
  // The queue and the listener must live until `release` has returned; the queue for as long as
  // `getInfo` may be called.
  CMVGeneralLoadController(MVCacheContextRef context, int32_t playerId, IMVSliceQueue& queue,
                           IMVLoadListener& listener);
  ~CMVGeneralLoadController() override;

  int32_t init() override;
  int32_t release() override;
  int64_t seekTo(int64_t offset, bool) override { return offset; }
  int32_t pause() override { return 0; }
  int32_t resume() override;

  // "hd" counts only before `init`, "append_new_url" and the commands only after it.
  void config(const MVMessage& parameters) override;
  int32_t getInfo(MVMessage& query) override;
  int32_t getDownloadStatInfo(MVDownloadStatInfo& info) override;

 private:
  enum State : int32_t {
    kWorking,  // looks for a slice to start
    kAwaitingHandle,
    kPending,  // nothing to start, no room, a failure or an abort
  };
  static constexpr int32_t kAborted = 0x10;  // in mPendingFlags

  // In seconds.
  struct Timeouts {
    int32_t firstPacket = 7;
    int32_t dataReceive = 10;
    int32_t completeInit = 12;
    int32_t completeMax = 20;
    int32_t completeInc = 2;
  };

  // Asked for by the player, and ended by the next connection or error.
  struct AddressSwitch {
    std::atomic<bool> underWay{false};
    std::atomic<bool> toProxy{false};
    std::atomic<int32_t> toProxyCount{0};
    std::atomic<int64_t> startUs{0};
    std::atomic<int32_t> downloadIp{0};
    std::atomic<int32_t> waterLevel{-1};
  };

  // Failures since data last came.
  struct Retries {
    int32_t count = 0;
    int32_t uselessAnswers = 0;
    MVRetryPause pause;
  };

  // mv_general_load_controller.cpp: the worker
  void readSettings();
  void onRun();
  int32_t processMsg(MVMessage& message);
  int32_t dispatch(MVMessage& message);
  void dispatchSessionMessage(MVMessage& message);
  void onRelease();
  void onResume();
  void onAbort();
  void leavePending();
  void post(int32_t code, MVMessage entries = MVMessage());
  void notify(int32_t code, MVMessage entries);
  void notifyInfo(MVInfoCode code, MVMessage entries = MVMessage());
  int32_t playerId() const { return mPlayerId; }

  // controller_slices.cpp: what is loaded next, and where to
  void takeSettings(const MVMessage& parameters);
  void runCommand(const MVMessage& command);
  void appendSlice(const std::string& text, const MVMessage& parameters);
  void learnHost(const std::string& url);
  void checkDownload();
  MVSliceRef findWaitingTask();
  MVSliceUnit::CacheFlag checkMemory(int32_t sliceId);
  void doAppendDataToMemQueue();
  void bringBack(const MVSliceRef& unit);
  void queueParcel(const MVSliceRef& unit);
  std::deque<MVSliceRef> tasks() const;
  MVSliceRef headTask() const;
  void removeTask(const MVSliceRef& unit);

  // controller_transfers.cpp: starting a transfer
  static std::string aroundProxy(const std::string& url);
  void startDownload(const MVSliceRef& unit);
  DL_Strings chooseAddresses(const MVSliceUnit& unit, int32_t connections, int32_t size);
  std::string chooseUrl(MVSliceUnit& unit, const DL_Strings& addresses, DownloadHandle& handle);
  std::string applyProxyState(MVSliceUnit& unit, std::string url);
  DL_Strings requestHeaders();
  void announceStart(const std::string& url);
  int32_t startSession(const MVSliceRef& unit, DownloadHandle& handle, const std::string& url,
                       const DL_Strings& addresses);
  void onStartRefused(MVSliceUnit& unit, int32_t result);
  void reportSliceStart(int32_t sliceId, const std::string& url);
  void reportAddress(const std::string& address);
  void applySpeedLimits();
  void onProgress(int32_t event, int32_t length);

  // controller_results.cpp: how a transfer ends
  void onConnection(MVSliceUnit& unit, MVMessage& message);
  void onDownloadEnd(const MVSliceRef& unit, MVMessage& message);
  void onDownloadTimeout(const MVSliceRef& unit, const MVMessage& message);
  void onDownloadHttpReqTimeout(const MVSliceRef& unit, const MVMessage& message);
  void onDownloadError(const MVSliceRef& unit, const MVMessage& message);
  void extendCompleteTimeout(MVSliceUnit& unit);
  bool mayRetry(const MVSliceUnit& unit, int32_t error);
  bool mayPassOver(int32_t error);
  void retry(const MVSliceRef& unit, int32_t error, const MVMessage& message);
  void failSlice(MVSliceUnit& unit, int32_t error, MVMessage entries = MVMessage());
  void onDownloadComplete(const MVSliceRef& unit, const MVMessage& message);
  void reportComplete(const MVSliceUnit& unit, const MVMessage& cause, bool external,
                      int64_t elapsedUs);
  int32_t doTimeoutDownload(MVMessage& message);
  void recycleHandle(MVSliceUnit& unit);

  // controller_switch.cpp: changing the address
  void switchAddress(const MVMessage& command);
  void switchToProxy(const MVMessage& command);
  bool beginSwitch(const MVMessage& command);
  void onResetDownload(const MVMessage& message);
  void endSwitch(const MVSliceUnit& unit, bool success);

  // controller_storage.cpp: slices that need no transfer
  int32_t loadDataFromExtCache(const MVSliceRef& unit);
  bool loadStored(MVSliceUnit& unit);
  bool loadLocal(const MVSliceRef& unit);
  void store(const MVSliceUnit& unit);
  void setStreamType(const std::string& type);
  void requestScan(const MVSliceUnit& unit);
  void scanExternalStorage(const MVMessage& message);

  IMVSliceQueue& mQueue;
  IMVLoadListener& mListener;

  // Set by `init`.
  std::unique_ptr<IMVActionsClient> mActionsClient;
  std::string mUserAgentLine;
  MVSpeedLimits mSpeedLimits;
  Timeouts mTimeouts;
  bool mCachedDurationUpdate = false;
  bool mProtoInfoUpload = false;

  // Any thread.
  std::atomic<int32_t> mPlayerId;
  std::atomic<int32_t> mHd{-1};
  std::atomic<int32_t> mLimitSpeed{0};
  std::atomic<int32_t> mLimitSpeedType{MV_LIMIT_PLAYING};
  std::atomic<int64_t> mPreloadSize{-1};
  std::atomic<int64_t> mDataSizeLoadExt{0};  // bytes of the slices that wait on disk
  std::atomic<bool> mIsLive{false};
  std::atomic<bool> mNoVid{false};  // nothing tells this stream from others: the disk isn't used
  MVSharedText mHost;
  MVSharedText mDomainNameAfterNetChanged;
  MVSharedText mHttpDnsList;
  MVSharedText mProxyIps;  // for the proxy to ask
  MVSharedText mUsedIpsText;
  MVSharedText mStreamType;
  AddressSwitch mSwitch;
  SliceSpeedMeter mMeter;

  mutable std::mutex mTaskLock;   // guards the next two
  std::deque<MVSliceRef> mTasks;  // unfinished, or waiting on disk; only the worker removes
  MVSliceRef mLastUnit;           // finished last

  // The worker's.
  State mState = kWorking;
  int32_t mPendingFlags = 0;
  int32_t mRetryTimes;
  Retries mRetries;
  static constexpr int32_t kMostMissingSlices = 3;
  // That were passed over since the last whole one. Before the first, none is.
  int32_t mMissingSlices = kMostMissingSlices;
  int32_t mLastReportedSliceId = -1;
  std::string mConnectIp;
  std::vector<std::string> mUsedIps;  // each once, in the order of their first use
  std::string mCachedFiles;
  MVPeerLoadCommands mPeerCommands;
  bool mFirstDownload = true;
  bool mHttps = false;
  bool mIsResettingDownload = false;
  bool mIsDownloadError = false;
  bool mReportExternalLoad = true;

  DownloadTaskManager mTaskManager;
};
