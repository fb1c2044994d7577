/*
 * Turns the public C-style functions into calls on DLCurl and MDLCurl. Each one first refuses a
 * null handle, and those that write through a pointer or start a transfer check their arguments
 * too; a refusal is logged under the public function's name and returned as a result code. Both
 * kinds of download go through one template, so they accept the same arguments. Locking and the
 * transfer itself are left to the handle classes.
 */
#include "media/libnetcache/download/dl_api.h"

#include <new>
#include <source_location>

#include "media/libnetcache/download/dl_curl.h"
#include "media/libnetcache/download/dl_log.h"
#include "media/libnetcache/download/mdl_curl.h"

namespace {
using Place = std::source_location;

// A default argument is evaluated where the call stands, so the log shows the caller's line.
// Helpers in between must take the place themselves and pass it on, or the log would show the
// helper's line instead.
int32_t Refuse(int32_t result, const void* handle, const char* function, const char* why,
               Place at = Place::current()) {
  DLLogAt(LOG_ERROR, handle, function, static_cast<int>(at.line()), "%s", why);
  return result;
}

int32_t NullHandle(const char* function, Place at = Place::current()) {
  return Refuse(DL_ERR_NULL_HANDLE, nullptr, function, "handle is NULL", at);
}

int32_t InvalidParam(const void* handle, const char* function, Place at = Place::current()) {
  return Refuse(DL_ERR_INVALID_PARAM, handle, function, "invalid param", at);
}

// Checks a request before any transfer begins, so a refusal reaches the caller as a result and not
// through the callback. The handle is tested first because the later refusals log it.
template <typename Handle>
int32_t Download(const char* function, DLRequest request, bool async, const DLEvents& events) {
  if (!events.handle) return NullHandle(function);
  if (!events.userWriteCB)
    return Refuse(DL_ERR_INVALID_PARAM, events.handle, function, "pCBFunc is NULL");
  // The order matters: with start known to be 0 or more, the subtraction can't overflow, and it
  // proves that start + length fits. With start at INT64_MAX - 10, a length of 10 passes and 11 is
  // refused.
  if (request.start < 0 || request.length < 0 || request.length > INT64_MAX - request.start)
    return InvalidParam(events.handle, function);
  // The events carry the handle as a plain pointer, so Handle must be the type that the public
  // function put in.
  return static_cast<Handle*>(events.handle)->download(std::move(request), async, events);
}
}  // namespace

DLCurl* DL_CreateHandle() {
  if (!dl_is_initialised()) return nullptr;
  std::unique_ptr<DLCurl> handle(new (std::nothrow) DLCurl);
  // The owner frees the handle again if libcurl gives no easy handle, so callers get a working one
  // or null.
  if (!handle || !handle->connection().renew()) return nullptr;
  const void* const id = handle.get();
  DLLog(LOG_INFO, id, "DL_CreateHandle %p", id);
  DL_LOG_AT(LOG_VERBOSE, id, "- DLCurl:%p create download handle", id);
  return handle.release();
}

void DL_CloseHandle(DLCurl* handle) {
  // The refusal is made for its log line; there is no result to return it in.
  if (!handle) return static_cast<void>(NullHandle(__func__));
  delete handle;
  // The handle is gone by now, so the line is logged without one.
  DL_LOG_AT(LOG_INFO, nullptr, "close OK");
}

int32_t DL_Download(DLCurl* handle, const std::string& url, int64_t start, int64_t length,
                    bool async, DL_Callback pCBFunc, void* userData, const DL_Strings& headers,
                    DL_InterruptFunc pInterruptFunc) {
  // The braces fill DLRequest and DLEvents by position, so the order of their fields matters here.
  return Download<DLCurl>(__func__, {url, start, length, headers}, async,
                          {handle, pCBFunc, userData, pInterruptFunc});
}

int32_t DL_StopDownload(DLCurl* handle, int64_t limitNs) {
  return handle ? handle->stop(limitNs) : NullHandle(__func__);
}

int32_t DL_SetParameter(DLCurl* handle, int32_t index, const void* value, int32_t length) {
  return handle ? handle->setParameter(index, value, length) : NullHandle(__func__);
}

int32_t DL_GetParameter(DLCurl* handle, int32_t index, const void** value, int32_t* length) {
  return handle ? handle->getParameter(index, value, length) : NullHandle(__func__);
}

int32_t DL_AddResolves(DLCurl* handle, std::string host, const DL_Strings& addresses) {
  return handle ? handle->addResolves(host, addresses) : NullHandle(__func__);
}

int32_t DL_SetDownloadSpeed(DLCurl* handle, bool enable, int32_t min, int32_t max, bool adaptive) {
  if (!handle) return NullHandle(__func__);
  // Gives no result to pass on, unlike the call on MDLCurl below, which may refuse.
  handle->setSpeed(enable, min, max, adaptive);
  return DL_OK;
}

int32_t DL_ResetCurlHandle(DLCurl* handle) {
  return handle ? handle->reset() : NullHandle(__func__);
}

int32_t DL_GetDownloadSpeed(DLCurl* handle, double* speed) {
  if (!handle) return NullHandle(__func__);
  // The pointer is tested before the handle is asked, so a refused call writes nothing.
  if (!speed) return InvalidParam(handle, __func__);
  *speed = handle->speed();
  return DL_OK;
}

int32_t DL_GetDownloadInfo(DLCurl* handle, DL_DownloadInfo* info) {
  if (!handle) return NullHandle(__func__);
  if (!info) return InvalidParam(handle, __func__);
  *info = handle->connection().report().downloadInfo();
  return DL_OK;
}

int32_t DL_GetDownloadDebugData(DLCurl* handle, DL_DebugData* data) {
  if (!handle) return NullHandle(__func__);
  if (!data) return InvalidParam(handle, __func__);
  *data = handle->connection().report().debugData();
  return DL_OK;
}

MDLCurl* MDL_CreateHandle() {
  // Fails along with DL_CreateHandle(), so the library must have been initialised here too. Until
  // MDLCurl takes them over, these two locals own the connection and the multi handle, and an
  // early return frees both.
  OwnedDLCurl primary(DL_CreateHandle());
  CurlMulti multi;
  if (!primary || !multi.renew()) return nullptr;
  // If the allocation fails, nothing has been moved out of the locals, so they still clean up and
  // the caller gets null.
  auto* handle = new (std::nothrow) MDLCurl(std::move(primary), std::move(multi));
  if (handle)
    DL_LOG_AT(LOG_VERBOSE, handle, "- MDLCurl:%p create download handle",
              static_cast<void*>(handle));
  return handle;
}

void MDL_CloseHandle(MDLCurl* handle) {
  if (!handle) return static_cast<void>(NullHandle(__func__));
  delete handle;
}

int32_t MDL_Download(MDLCurl* handle, const std::string& url, int64_t start, int64_t length,
                     bool async, DL_Callback pCBFunc, void* userData, const DL_Strings& headers,
                     DL_InterruptFunc pInterruptFunc) {
  return Download<MDLCurl>(__func__, {url, start, length, headers}, async,
                           {handle, pCBFunc, userData, pInterruptFunc});
}

int32_t MDL_StopDownload(MDLCurl* handle, int64_t limitNs) {
  return handle ? handle->stop(limitNs) : NullHandle(__func__);
}

int32_t MDL_SetParameter(MDLCurl* handle, int32_t index, const void* value, int32_t length) {
  return handle ? handle->setParameter(index, value, length) : NullHandle(__func__);
}

int32_t MDL_AddResolves(MDLCurl* handle, std::string host, const DL_Strings& addresses) {
  return handle ? handle->addResolves(host, addresses) : NullHandle(__func__);
}

int32_t MDL_SetDownloadSpeed(MDLCurl* handle, bool enable, int32_t min, int32_t max,
                             bool adaptive) {
  // Passes the result on, because the limit is refused while several connections run.
  return handle ? handle->setSpeed(enable, min, max, adaptive) : NullHandle(__func__);
}

int32_t MDL_ResetCurlHandle(MDLCurl* handle) {
  return handle ? handle->reset() : NullHandle(__func__);
}

int32_t MDL_GetDownloadDebugData(MDLCurl* handle, std::vector<DL_DebugData>* list) {
  if (!handle) return NullHandle(__func__);
  // The list is replaced as a whole, so what the caller had in it is lost; after a refusal it is
  // untouched.
  if (!list) return InvalidParam(handle, __func__);
  *list = handle->debugList();
  return DL_OK;
}
