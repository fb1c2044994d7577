/*
 * Runs an MVPreloadController while the source is open, and turns the notices it sends into calls
 * of a plain function pointer. open makes the controller and starts it with init, close releases
 * and destroys it, and one mutex keeps the two apart. Notices arrive through notify, which takes
 * no lock.
 */
#include "media/libnetcache/preload/mv_preload_source.h"

#include <utility>

#include "media/libnetcache/preload/mv_preload_controller.h"
#include "media/libnetcache/tools/cache_log.h"

namespace {
constexpr CacheLogger kLog("CMVPreloadSource");
}  // namespace

CMVPreloadSource::CMVPreloadSource(MVCacheContextRef context, std::string url, std::string fileId,
                                   MVPreloadCallback callback, void* callbackContext)
    : mContext(std::move(context)),
      mUrl(std::move(url)),
      mFileId(std::move(fileId)),
      mCallback(callback),
      mCallbackContext(callbackContext) {}

int32_t CMVPreloadSource::open(bool) {
  CACHE_TRACE_CALL(kLog, "mFileId[%s]", mFileId.c_str());
  const std::scoped_lock control(mControlLock);
  // The controller stays even when init has failed or found nothing to do, so a repeated open
  // returns 0 until close has removed it.
  if (mController) return 0;
  mController = std::make_unique<MVPreloadController>(mContext, mUrl, mFileId, *this);
  const int32_t result = mController->init();
  CACHE_TRACE_CALL(kLog, "mFileId[%s], ret[%d]", mFileId.c_str(), result);
  return result;
}

void CMVPreloadSource::close() {
  CACHE_TRACE_CALL(kLog, "mFileId[%s]", mFileId.c_str());
  const std::scoped_lock control(mControlLock);
  if (mController) mController->release();
  mController.reset();
}

void CMVPreloadSource::notify(MVMessage& message) {
  CACHE_TRACE_CALL(kLog, "msg code[%d]", message.msgCode);
  // One load serves both the test and the call, as setCallback may store null in between.
  const MVPreloadCallback callback = mCallback;
  if (!callback) return;
  const int32_t error = message.int32Or("error", 0);
  if (message.msgCode == MV_NOTICE_PRELOAD_DONE) {
    callback(mCallbackContext, MV_NOTICE_PRELOAD_DONE, 0, 0, 0);
  } else if (message.msgCode == MV_NOTICE_PRELOAD_FAILED && error < 0) {
    callback(mCallbackContext, MV_NOTICE_PRELOAD_FAILED, error, 0, 0);
  }
}
