#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "media/libnetcache/base/mv_speed_limits.h"
#include "media/libnetcache/download/dl_api.h"

// A handle of the download library, of either kind. The operations are those of dl_api.h.
class DownloadHandle {
 public:
  enum Type : int32_t { kSingle, kMulti };

  // Null when the library can't make one.
  static std::unique_ptr<DownloadHandle> create(Type type);
  // Stops the transfer and waits for it.
  ~DownloadHandle();
  DownloadHandle(const DownloadHandle&) = delete;
  DownloadHandle& operator=(const DownloadHandle&) = delete;

  Type type() const { return mMulti ? kMulti : kSingle; }

  // Answers at once.
  int32_t download(const std::string& url, int64_t start, int64_t length, DL_Callback callback,
                   void* userData, const DL_Strings& headers);
  int32_t stop();
  int32_t reset();
  int32_t setParameter(DL_Parameter key, int32_t value);
  int32_t addResolves(const std::string& host, const DL_Strings& addresses);
  int32_t setSpeed(const MVSpeedLimit& limit);

 private:
  DownloadHandle(DLCurl* single, MDLCurl* multi) : mSingle(single), mMulti(multi) {}

  // One of them is null.
  DLCurl* const mSingle;
  MDLCurl* const mMulti;
};
