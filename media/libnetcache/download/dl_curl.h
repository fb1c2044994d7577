#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <string>

#include "media/libnetcache/download/curl_connection.h"
#include "media/libnetcache/download/curl_multi.h"
#include "media/libnetcache/download/dl_global.h"
#include "media/libnetcache/download/dl_task.h"
#include "media/libnetcache/download/speed_control.h"

// Cuts what arrives into blocks of one size, copying only what straddles two pieces.
class BlockStager {
 public:
  static constexpr int64_t kMinBlockSize = 1024;
  static constexpr int64_t kMaxBlockSize = 16384;

  void restart(int64_t blockSize);
  void write(std::string_view bytes, const DLEvents& events);
  // The last, short block.
  void flush(const DLEvents& events);

 private:
  size_t mBlockSize = kMinBlockSize;
  std::string mStaged;
};

// The handle behind the DL_ functions, which tell what its operations do.
class DLCurl {
 public:
  DLCurl() = default;
  ~DLCurl();

  int32_t download(DLRequest request, bool async, const DLEvents& events);
  int32_t stop(int64_t limitNs);
  int32_t setParameter(int32_t index, const void* value, int32_t length);
  int32_t getParameter(int32_t index, const void** value, int32_t* length);
  int32_t addResolves(const std::string& host, const DL_Strings& addresses);
  void setSpeed(bool enable, int32_t min, int32_t max, bool adaptive);
  int32_t reset();
  double speed() const { return mTask.busy() ? static_cast<double>(mSpeed.speed()) : -1; }

  // For the MDLCurl that owns this handle and runs its transfers. The first three need its
  // apiMutex.
  int32_t parameter(DL_Parameter index) const { return static_cast<int32_t>(mParameters[index]); }
  const HostAddresses& resolves() const { return mResolves; }
  CurlConnection::Options connectionOptions() const;
  CurlConnection& connection() { return mConnection; }
  SpeedControl& speedControl() { return mSpeed; }
  // On the transfer's thread. `kind` names the handle in the log.
  void applyPendingLimit(const char* kind);
  void adaptLimit();

 private:
  void configure();
  int32_t transfer();
  CURLcode attempt();
  CURLcode perform(int* socket);
  CURLcode drive();
  CURLcode performRtmp();
  bool chooseNextAddress();
  bool write(std::string_view bytes);
  bool dl_curl_progress_cb();
  void logResult(int32_t result);

  const DLLibraryUse mLibraryUse;
  void* const mHandle = this;

  std::mutex apiMutex;  // guards the next four; taken before the task's
  std::array<int64_t, DL_RESOLVE_ENTRY_STR> mParameters = {1024, 10, 0, 0, 0, 0, 1, 0, 20};
  std::string mResolveEntryAnswer;
  HostAddresses mResolves;
  bool mFreshConnect = false;

  DLTask mTask{"DLCurl", this};
  SpeedControl mSpeed{this};

  // The transfer's while it runs.
  DLRequest mRequest;
  DLEvents mEvents;
  bool mIsRtmp = false;
  bool use_direct_mode = false;
  BlockStager mStager;
  CurlConnection mConnection{this};
  // In place of curl_easy_perform, which would notice a stop only a second later.
  CurlMulti mMulti;
};

struct DLCloser {
  void operator()(DLCurl* handle) const { DL_CloseHandle(handle); }
};
using OwnedDLCurl = std::unique_ptr<DLCurl, DLCloser>;
