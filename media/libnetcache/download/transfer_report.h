#pragma once

#include <curl/curl.h>

#include <mutex>
#include <string>

#include "media/libnetcache/download/dl_task.h"

// What is known about a handle's transfer. Its thread reports; any thread reads.
class TransferReport {
 public:
  enum Kind : int32_t {
    kStart = 0,
    kResolved = 1,
    kConnected = 2,
    kRequestSent = 3,
    kHeadersComplete = 4,
    kDone = 5,
    kNewConnection = 6,
    kResolveFailed = 100,
    kConnectFailed = 101,
    kReceiveFailed = 102,
    kRequestFailed = 103,
    kOtherFailure = 104,
  };

  // `handle` is for the log.
  explicit TransferReport(const void* handle) : mHandle(handle) {}

  void restart();
  // Records a stage of the transfer and tells the caller. `address` is the server's, as text.
  void dl_curl_zlog_debug_cb(Kind kind, const std::string& url, const std::string& address,
                             const DLEvents& events);
  void setEngineCode(int32_t code);
  // libcurl may be asked only by the transfer's thread, so others read a copy.
  void copyStatistics(CURL* easy);

  DL_DebugData debugData() const;
  DL_DownloadInfo downloadInfo() const;

 private:
  void log(Kind kind, const std::string& url, const std::string& address) const;

  const void* const mHandle;

  mutable std::mutex mInfoMutex;  // guards all below
  int64_t mStartUs = 0;
  DL_DebugData mDebugData;
  DL_DownloadInfo mInfo;
};
