/*
 * Downloads the first block of a file into the preload storage and tells its listener how that
 * ended. `init` ends early if the block is already there, else it starts a download whose events
 * arrive in `onEvent`. Header lines lead to a size message and the end of the transfer to an end
 * or error message, which `sendMsg` handles; data goes to `writeData` page by page. The size must
 * be known before the first page, and mState leaves kLoading once, on completion or failure.
 */
#include "media/libnetcache/preload/mv_preload_controller.h"

#include <utility>

#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/tools/mv_error.h"

namespace {
constexpr CacheLogger kLog("MVPreloadController");
constexpr int32_t kFirstBlock = 0;
}  // namespace

// The initialisers read mContext and mUrl, as the parameters have been moved from by then.
MVPreloadController::MVPreloadController(MVCacheContextRef context, std::string url,
                                         std::string fileId, IMVLoadListener& listener)
    : IMVLoadController(std::move(context)),
      mUrl(std::move(url)),
      mFileId(std::move(fileId)),
      mUserAgent("User-Agent: " + mContext->config.getString("User-Agent")),
      mConnectTimeoutMs(mContext->config.getInt32("TCP-Connection-Timeout", 0)),
      mListener(listener),
      mHeaders(mUrl) {}

MVPreloadController::~MVPreloadController() {
  kLog.report(LOG_ALWAYS, REPORT_NO_PLAYER, "~MVPreloadController(), %s", mFileId.c_str());
  release();
}

int32_t MVPreloadController::init() {
  kLog.log(LOG_ALWAYS, "MVPreloadController::init enter, %s", mFileId.c_str());
  mBlock = mContext->pool->getBlock();
  if (!mBlock) {
    kLog.log(LOG_ALWAYS, "Cannot alloc block buffer for preload controller!!!");
    return MVERR_NOMEM;
  }
  mBlock->id = kFirstBlock;
  if (isPreloaded()) {
    kLog.log(LOG_ALWAYS, "MVPreloadController::hit [%s]", mFileId.c_str());
    return kAlreadyPreloaded;
  }
  if (const int32_t result = prepareHandle()) return result;
  return startDownload();
}

// The size alone may be what a broken transfer has left, unless the file is too small to be stored.
bool MVPreloadController::isPreloaded() const {
  const external_storage_t& storage = mContext->preloadStorage;
  const std::optional<int64_t> size = storage.getFileSize(mFileId);
  // An unknown size compares as not greater than 0. A file shorter than a block never fills one
  // and so is never saved by `writeData`; its size is all there is to find.
  if (size > 0 && (size < MVBlock::kSize || storage.hasBlock(mFileId, kFirstBlock))) return true;
  kLog.log(LOG_INFO, "ret = %d mFileId [%s] fileSize= %ld", size.has_value(), mFileId.c_str(),
           size.value_or(0));
  return false;
}

int32_t MVPreloadController::prepareHandle() {
  mHandle.reset(DL_CreateHandle());
  if (!mHandle) {
    kLog.log(LOG_ALWAYS, "cannot create download handle");
    return MVERR_NOMEM;
  }
  // Makes the data come in whole pages, the one length that `writeData` accepts.
  int32_t result = mv_set_handle_parameter(mHandle.get(), DL_WRITEBUFFER_SIZE_INT, MVS_PAGE_SIZE);
  // The setting is in milliseconds and is passed on divided by 1000, so 2500 becomes 2. Without a
  // positive one the handle keeps its own timeout.
  if (result == DL_OK && mConnectTimeoutMs > 0)
    result = mv_set_handle_parameter(mHandle.get(), DL_CONN_TIMEOUT_INT, mConnectTimeoutMs / 1000);
  if (result == DL_OK) return 0;
  kLog.log(LOG_INFO, "SetParameter Failed, error: %d", result);
  return MVERR_IO;
}

int32_t MVPreloadController::startDownload() {
  kLog.log(LOG_ALWAYS, "start old downloader userAgent: %s", mUserAgent.c_str());
  const auto forward = [](void*, void* self, int32_t event, const void* data, int32_t length) {
    static_cast<MVPreloadController*>(self)->onEvent(event, data, length);
  };
  // A server that ignores the range would go on to send the whole film.
  const auto hasEnded = [](void* self) -> int32_t {
    return static_cast<MVPreloadController*>(self)->mState != kLoading;
  };
  // A download that can't start is told by the result alone; the listener hears nothing.
  if (const int32_t result = DL_Download(mHandle.get(), mUrl, 0, MVBlock::kSize, true, forward,
                                         this, {mUserAgent}, hasEnded)) {
    kLog.log(LOG_ERROR, "download fail: %d", result);
    return MVERR_OPERATION;
  }
  kLog.log(LOG_INFO, "start preload success, fileid: %s", mFileId.c_str());
  return 0;
}

int32_t MVPreloadController::release() {
  // The handle goes before the block, since its events write into the block through a bare `this`.
  mHandle.reset();
  mBlock.reset();
  return 0;
}

void MVPreloadController::onEvent(int32_t event, const void* data, int32_t length) {
  if (mState == kCompleted) return;
  const auto size = static_cast<size_t>(length);
  // Data is dropped unless the headers read so far say that this response carries content.
  if (event == DL_ET_DATA && mHeaders.carriesContent()) {
    writeData({}, {static_cast<const uint8_t*>(data), size});
  } else if (event == DL_ET_CONNECT_IP) {
    mAddress = static_cast<const char*>(data);
  } else if (event == DL_ET_HEADER) {
    onHeaderLine({static_cast<const char*>(data), size});
  } else if (event == DL_ET_FINISH) {
    onFinish(*static_cast<const int32_t*>(data));
  }
}

void MVPreloadController::onHeaderLine(std::string_view text) {
  kLog.log(LOG_INFO, "====> %s", HeaderLineForLog(text).c_str());
  const HeaderLine line = mHeaders.read(text);
  // Waits for the end of the headers, when all of them can be judged together. An unknown size is
  // sent as 0, which `onFileSize` ignores; a page that then finds no size makes `writeData` fail.
  if (line.kind != HeaderLine::kEnd || !mHeaders.carriesContent() || !mHeaders.hasContentRange())
    return;
  const int64_t size = mHeaders.fileSize().value_or(0);
  kLog.log(LOG_INFO, "send msg of file size: %ld", size);
  const MVMessageRef message = MVMessage::create(MV_LOAD_INFO);
  message->setInt64("file_size", size);
  postMsg(message);
}

void MVPreloadController::onFinish(int32_t result) {
  kLog.log(LOG_INFO, "type: AC_ET_ERR");
  const MVMessageRef message = MVMessage::create(result == DL_OK ? MV_LOAD_END : MV_LOAD_ERROR);
  if (result != DL_OK) message->setInt32("error", result);
  postMsg(message);
}

int32_t MVPreloadController::writeData(const MVTransferInfo&, std::span<const uint8_t> data) {
  if (mState != kLoading) return 0;
  // A shorter last piece is refused here without ending the load, so a file smaller than a block
  // can still complete.
  if (data.size() != MVS_PAGE_SIZE || mPid >= MVBlock::kPages) {
    kLog.report(LOG_ALWAYS, REPORT_NO_PLAYER, "WriteData mPid = %d invalid buffer size!!!", mPid);
    return -1;
  }
  if (mFileSize <= 0) {
    kLog.report(LOG_ALWAYS, REPORT_NO_PLAYER, "WriateData at invalid state, mFileSize <= 0");
    fail(MVERR_OPERATION);
    return -1;
  }
  mBlock->writePage(data, mPid++);
  // Saved once, when the last page is in. Whether that worked is kept for `onCompleted`, which
  // decides on the outcome.
  if (mPid == MVBlock::kPages)
    mSaved = mContext->preloadStorage.saveBlock(mFileId, kFirstBlock, *mBlock, 0, 0);
  return 0;
}

int32_t MVPreloadController::sendMsg(MVMessageRef message) {
  // After completion or failure, late messages are refused, so the listener isn't told of a second
  // end.
  if (!message || mState != kLoading) return -1;
  if (message->msgCode == MV_LOAD_INFO) {
    onFileSize(message->int64Or("file_size", 0));
  } else if (message->msgCode == MV_LOAD_END) {
    onCompleted();
  } else if (const int32_t code = message->int32Or("error", 0);
             message->msgCode == MV_LOAD_ERROR && code != 0) {
    // The sign is turned round: a download result of 7 becomes the error -7 for the listener,
    // while `fail` stores and logs 7.
    fail(-code);
  }
  return 0;
}

void MVPreloadController::onFileSize(int64_t size) {
  if (size <= 0) return;
  mFileSize = size;
  const bool stored = mContext->preloadStorage.setFileSize(mFileId, size);
  kLog.log(LOG_INFO, "ret = %d fileSize = %ld", stored, size);
  FileVersions versions;
  versions.isSameFile(mAddress, mHeaders);
  mContext->preloadStorage.setVersions(mFileId, versions.toText());
}

void MVPreloadController::onCompleted() {
  if (!mHeaders.carriesContent()) return fail(MVERR_OPERATION);
  // A file of at least one block must have been saved. If all pages came, the storage failed;
  // otherwise the transfer ended too early. A smaller file completes with just its size stored,
  // which is what `isPreloaded` looks for.
  if (mFileSize >= MVBlock::kSize && !mSaved)
    return fail(mPid == MVBlock::kPages ? MVERR_FILE_IO : MVERR_OPERATION);
  kLog.log(LOG_ALWAYS, "preload download FileId[%s] completely", mFileId.c_str());
  mState = kCompleted;
  MVMessage notice(MV_NOTICE_PRELOAD_DONE);
  mListener.notify(notice);
}

void MVPreloadController::fail(int32_t error) {
  // Set before the listener is called, so that during the notice the load already counts as ended.
  mState = -error;
  kLog.log(LOG_ALWAYS, "preload download FileId[%s] error, error code = %d", mFileId.c_str(),
           -error);
  MVMessage notice(MV_NOTICE_PRELOAD_FAILED);
  notice.setInt32("error", error);
  mListener.notify(notice);
}
