#include "media/libnetcache/general/download_handle.h"

std::unique_ptr<DownloadHandle> DownloadHandle::create(Type type) {
  DLCurl* single = type == kSingle ? DL_CreateHandle() : nullptr;
  MDLCurl* multi = type == kMulti ? MDL_CreateHandle() : nullptr;
  if (!single && !multi) return nullptr;
  return std::unique_ptr<DownloadHandle>(new DownloadHandle(single, multi));
}

DownloadHandle::~DownloadHandle() { mMulti ? MDL_CloseHandle(mMulti) : DL_CloseHandle(mSingle); }

int32_t DownloadHandle::download(const std::string& url, int64_t start, int64_t length,
                                 DL_Callback callback, void* userData, const DL_Strings& headers) {
  return mMulti ? MDL_Download(mMulti, url, start, length, true, callback, userData, headers)
                : DL_Download(mSingle, url, start, length, true, callback, userData, headers);
}

int32_t DownloadHandle::stop() {
  return mMulti ? MDL_StopDownload(mMulti) : DL_StopDownload(mSingle);
}

int32_t DownloadHandle::reset() {
  return mMulti ? MDL_ResetCurlHandle(mMulti) : DL_ResetCurlHandle(mSingle);
}

int32_t DownloadHandle::setParameter(DL_Parameter key, int32_t value) {
  return mMulti ? MDL_SetParameter(mMulti, key, &value, sizeof(value))
                : DL_SetParameter(mSingle, key, &value, sizeof(value));
}

int32_t DownloadHandle::addResolves(const std::string& host, const DL_Strings& addresses) {
  return mMulti ? MDL_AddResolves(mMulti, host, addresses)
                : DL_AddResolves(mSingle, host, addresses);
}

int32_t DownloadHandle::setSpeed(const MVSpeedLimit& limit) {
  const auto [enable, min, max, adaptive] = limit;
  return mMulti ? MDL_SetDownloadSpeed(mMulti, enable, min, max, adaptive)
                : DL_SetDownloadSpeed(mSingle, enable, min, max, adaptive);
}
