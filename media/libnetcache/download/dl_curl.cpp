/*
 * Carries out the caller's operations on a download handle, each under apiMutex once its arguments
 * have passed. download() claims the task first, then stores the request and copies the settings
 * into the connection, and only then lets transfer() run, here or on the pool. Settings changed
 * later are thus seen by the next download, except the speed limit, which a running transfer picks
 * up itself.
 */
#include "media/libnetcache/download/dl_curl.h"

#include <cstring>

#include "media/libnetcache/download/dl_log.h"

namespace {
// The last index is the text entry, kept by mConnection. It equals the size of mParameters, so
// callers must branch it off before they index the array.
bool IsParameter(int32_t index) { return index >= 0 && index <= DL_RESOLVE_ENTRY_STR; }

std::string DescribeAddresses(const std::string& host, const DL_Strings& addresses) {
  constexpr size_t kMaxShown = 5;
  std::string text = "Hostname:" + host + " IP:";
  // Six addresses give the first five, each with a comma behind it, and then "...".
  for (size_t i = 0; i < std::min(addresses.size(), kMaxShown); ++i) text += addresses[i] + ',';
  return addresses.size() > kMaxShown ? text + "..." : text;
}
}  // namespace

DLCurl::~DLCurl() {
  std::scoped_lock lock(apiMutex);
  // 0 waits without limit, so no transfer still uses the members when they are destroyed.
  mTask.stop(0);
}

int32_t DLCurl::download(DLRequest request, bool async, const DLEvents& events) {
  std::scoped_lock lock(apiMutex);
  // Must come before the assignments below, as a running transfer reads mRequest and mEvents.
  if (!mTask.begin()) return DL_ERR_BUSY;
  mRequest = std::move(request);
  mEvents = events;
  configure();
  DL_LOG_AT(LOG_INFO, this, "- DLHandle:%p start download url=%s", mHandle, mRequest.url.c_str());
  return mTask.run(async, [](void* self) { return static_cast<DLCurl*>(self)->transfer(); });
}

int32_t DLCurl::stop(int64_t limitNs) {
  std::scoped_lock lock(apiMutex);
  DL_LOG_AT(LOG_INFO, this, "- DLCurl:%p stop download, set dlcurl->stopped=true", mHandle);
  return mTask.stop(limitNs);
}

int32_t DLCurl::setParameter(int32_t index, const void* value, int32_t length) {
  const bool isText = index == DL_RESOLVE_ENTRY_STR;
  if (!IsParameter(index) || !value || length <= 0 ||
      (!isText && length > int32_t{sizeof(int64_t)})) {
    DL_LOG_AT(LOG_ERROR, this, "- DLHandle:%p invalid param", mHandle);
    return DL_ERR_INVALID_PARAM;
  }
  std::scoped_lock lock(apiMutex);
  if (isText) {
    mConnection.setResolveEntry(std::string(static_cast<const char*>(value), length));
  } else {
    // Clears the bytes that a short value leaves alone: a four-byte 5 written over an eight-byte
    // number must not keep its old upper half.
    mParameters[index] = 0;
    std::memcpy(&mParameters[index], value, length);
  }
  return DL_OK;
}

// The answer points into the handle. A number has eight bytes whatever length was set; the text
// lasts until the entry is asked for again.
int32_t DLCurl::getParameter(int32_t index, const void** value, int32_t* length) {
  if (!value || !length || !IsParameter(index)) {
    DL_LOG_AT(LOG_ERROR, this, "- DLHandle:%p invalid param %s", mHandle,
              value && length ? "key" : "ppData");
    return DL_ERR_INVALID_PARAM;
  }
  std::scoped_lock lock(apiMutex);
  if (index == DL_RESOLVE_ENTRY_STR) {
    // A copy: a running transfer may change the entry.
    mResolveEntryAnswer = mConnection.resolveEntry();
    *value = mResolveEntryAnswer.c_str();
    *length = static_cast<int32_t>(mResolveEntryAnswer.size());
  } else {
    *value = &mParameters[index];
    *length = sizeof(int64_t);
  }
  return DL_OK;
}

int32_t DLCurl::addResolves(const std::string& host, const DL_Strings& addresses) {
  std::scoped_lock lock(apiMutex);
  if (mTask.busy()) {
    DL_LOG_AT(LOG_ERROR, this, "- DLHandle:%p handle busy: a download is doing now.", mHandle);
    return DL_ERR_BUSY;
  }
  // With |=, a change noted by one call outlives later calls that change nothing, until
  // configure() consumes it.
  mFreshConnect |= mResolves.set(host, addresses);
  if (!host.empty() && !addresses.empty())
    DL_LOG_AT(LOG_INFO, this, "- DLHandle:%p HttpDns %s", mHandle,
              DescribeAddresses(host, addresses).c_str());
  return DL_OK;
}

void DLCurl::setSpeed(bool enable, int32_t min, int32_t max, bool adaptive) {
  std::scoped_lock lock(apiMutex);
  mSpeed.set(enable, min, max, adaptive);
  DLLog(LOG_INFO, this, "DL_SetDownloadSpeed(%p,%d,%d,%d)", mHandle, enable, min, max);
}

int32_t DLCurl::reset() {
  std::scoped_lock lock(apiMutex);
  if (!parameter(DL_RESET_ENABLE_INT)) return DL_ERR_INVALID_PARAM;
  // busy() is asked first, so that renew() cannot replace the connection under a running transfer.
  if (mTask.busy() || !mConnection.renew()) {
    DL_LOG_AT(LOG_ERROR, this, "create new handle failed");
    return DL_ERR_NULL_HANDLE;
  }
  // Left empty here; perform() makes a new one when it next needs it.
  mMulti = {};
  return DL_OK;
}

CurlConnection::Options DLCurl::connectionOptions() const {
  return {.connectTimeoutSeconds = parameter(DL_CONN_TIMEOUT_INT),
          .maxRedirects = parameter(DL_MAX_REDIRECTS_INT),
          .verbose = parameter(DL_VERBOSE_INT) != 0,
          .ipv4Only = !parameter(DL_ENABLE_IPV6_INT)};
}
