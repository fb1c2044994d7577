// CMVSimpleController: the events of a transfer, on its thread. Pages go into their blocks; all
// else goes to the worker as messages.

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/osal/ascii_text.h"
#include "media/libnetcache/simple/mv_simple_controller.h"
#include "media/libnetcache/simple/simple_log.h"
#include "media/libnetcache/tools/mv_speed_sampler.h"
#include "media/libnetcache/url/url_rewrites.h"

namespace {
// Counting takes half a dozen locks, which is too much for each page.
constexpr int32_t kCountingStep = 64 * 1024;
constexpr int64_t kSpeedLogIntervalUs = 2 * kUsPerSecond;
// Block ids have 32 bits.
constexpr int64_t kLargestFile = OffsetOf(INT32_MAX - 1);

std::atomic<int64_t> gLastSpeedLogUs{0};

int32_t CodeIn(const void* data) {
  int32_t code = 0;
  std::memcpy(&code, data, sizeof(code));
  return code;
}
}  // namespace

bool CMVSimpleController::isPlaylist(std::span<const uint8_t> start) {
  const std::string_view text(reinterpret_cast<const char*>(start.data()), start.size());
  return WithoutByteOrderMark(text).starts_with("#EXTM3U");
}

void CMVSimpleController::userWriteCB(void*, void* self, int32_t event, const void* data,
                                      int32_t length) {
  if (self) static_cast<CMVSimpleController*>(self)->onDownloadProcess(event, data, length);
}

void CMVSimpleController::onDownloadProcess(int32_t event, const void* data, int32_t length) {
  if (event == DL_ET_DATA || event == DL_ET_HEADER) mTransfer.uncountedBytes += length;
  // A server that ignores the range goes on behind it.
  const int64_t end = mWriteoff < mTransfer.range.end ? mTransfer.range.end : mFileSize.load();
  const int64_t offset = mWriteoff + length;
  // Whoever has read a whole block finds it counted.
  if (event != DL_ET_DATA || mTransfer.uncountedBytes >= kCountingStep || offset >= end ||
      offset % MVBlock::kSize == 0)
    countBytes(event == DL_ET_FINISH);
  if (event == DL_ET_PROGRESS) return;
  if (event == DL_ET_FINISH) postJitter(mMeter.end(mv_steady_us()));
  if (mError != 0) return kSimpleLog.log(LOG_INFO, "error happend, please check");
  if (event != DL_ET_DATA) return onTransferEvent(event, data, length);

  mP2pRestarted.store(false, std::memory_order_relaxed);
  // An error page is no part of the file.
  if (mTransfer.refused || !mTransfer.headers.carriesContent()) return;
  const std::span page(static_cast<const uint8_t*>(data), length);
  if (mTransfer.unsized) return gatherUnsized(page);
  mTransfer.refused = writeData({mId, mTransfer.timestamp}, page) != 0;
}

void CMVSimpleController::countBytes(bool ends) {
  const int64_t now = mv_steady_us();
  const int32_t count = std::exchange(mTransfer.uncountedBytes, 0);
  MVDownloadSpeedSampler::getInstance().addBytes(count, now);
  mTransfer.traffic.add(mActionsClient.get(), count, now, ends);
  mListener.updateSessionInfo(MV_NOTICE_SESSION, MV_SESSION_BYTES, count, {});
  mContext->players->addBytesFrom(
      mId, mTransfer.throughProxy ? MVPlayerStatistics::kPeer : MVPlayerStatistics::kDirect, count);

  const TransferMeter::News news = mMeter.add(count, now);
  if (const std::optional<double> speed = mUseCurrentSpeed ? news.speed : news.addressSpeed)
    mSwitch.setSpeedAfter(*speed);
  postJitter(news.jitter);
  checkTimeLimit(now);
  if (now - gLastSpeedLogUs < kSpeedLogIntervalUs) return;
  gLastSpeedLogUs = now;
  kSimpleLog.report(LOG_INFO, mId, "[Download Speed] %0.2f B/s",
                    isDownloading() ? mMeter.figures().speed : -1);
}

void CMVSimpleController::checkTimeLimit(int64_t nowUs) {
  const int32_t seconds = mDlTimeout;
  if (seconds <= 0 || mTransfer.timedOut) return;
  const std::optional<double> speed = mMeter.exceeds(seconds, nowUs);
  if (!speed) return;
  mTransfer.timedOut = true;
  MVMessageRef message = MVMessage::create(MV_NOTICE_TIMEOUT);
  message->setDouble("download_speed", *speed * 8 / 1000);
  postMsg(std::move(message));
}

void CMVSimpleController::postJitter(const std::optional<TransferMeter::Jitter>& jitter) {
  if (!jitter) return;
  MVMessageRef message = MVMessage::create(MV_NOTICE_JITTER);
  message->setInt64("jitter_event_duration", jitter->durationMs);
  message->setInt64("jitter_event_income", jitter->income);
  postMsg(std::move(message));
}

void CMVSimpleController::onTransferEvent(int32_t event, const void* data, int32_t length) {
  const char* const text = static_cast<const char*>(data);
  switch (event) {
    case DL_ET_HEADER:
      return onHeaderLine({text, static_cast<size_t>(length)});
    case DL_ET_FINISH:
      return onFinish(CodeIn(data));
    case DL_ET_CONNECT_IP:
      if (mTransfer.throughProxy) return;
      mDownloadIp.set(text);
      return postFact(MV_LOAD_INFO, "download_ip", text);
    case DL_ET_INVALID_IP:
      mTransfer.deadAddresses.emplace_back(text, length);
      return;
    case DL_ET_PHASE:
      mListener.updateSessionInfo(MV_NOTICE_SESSION, MV_SESSION_PHASE, CodeIn(data), {});
      kSimpleLog.log(LOG_INFO, "CMVSimpleController::onDownloadProcess, last_phase_code = %d",
                     CodeIn(data));
      if (CodeIn(data) != DL_PHASE_NEW_CONNECTION) return;
      kSimpleLog.log(LOG_INFO, "Start new tcp connect");
      return postFact(MV_LOAD_INFO, "new_connection", 1);
    case DL_ET_ENGINE_CODE:
      mListener.updateSessionInfo(MV_NOTICE_SESSION, MV_SESSION_ENGINE_CODE, CodeIn(data), {});
      return kSimpleLog.log(LOG_INFO,
                            "CMVSimpleController::onDownloadProcess, network_error_code = %d",
                            CodeIn(data));
  }
}

void CMVSimpleController::onFinish(int32_t result) {
  mListener.updateSessionInfo(MV_NOTICE_SESSION, MV_SESSION_ENDED, 0, {});
  kSimpleLog.report(LOG_INFO, mId, "===> Download End[%d], ret = (%d)", mId.load(), result);
  if (result == DL_OK) {
    postMsg(transferMessage(MV_LOAD_END));
  } else if (result != DL_ERR_ABORTED) {
    postFact(MV_LOAD_ERROR, "error", result);
  }
}

void CMVSimpleController::onHeaderLine(std::string_view text) {
  kSimpleLog.report(LOG_INFO, mId, "===> %s", HeaderLineForLog(text).c_str());
  const HeaderLine line = mTransfer.headers.read(text);
  const auto number = static_cast<int32_t>(line.number);
  switch (line.kind) {
    case HeaderLine::kStatus:
      if (number != 200) return;
      mTransfer.refused |= mv_get_url_type(mTransfer.headers.url()) == MV_URL_SCHEDULER;
      return postFact(MV_LOAD_INFO, "state_code", number);
    case HeaderLine::kContentLength:
      return kSimpleLog.log(LOG_INFO, "content length = %ld", line.number);
    case HeaderLine::kLocation:
      mTransfer.refused |= !isLegalUrl(line.value);
      mTransfer.throughProxy = mv_get_url_type(line.value) == MV_URL_P2P;
      return postFact(MV_LOAD_REDIRECT, "redirect_url", line.value);
    case HeaderLine::kVia:
      return postFact(MV_LOAD_INFO, "info_via", line.value);
    case HeaderLine::kForbiddenReason:
      return postFact(MV_LOAD_INFO, "forbidden_code", number);
    case HeaderLine::kXCache:
      return postFact(MV_LOAD_INFO, "info_x_cache", line.value);
    case HeaderLine::kEnd:
      return onHeadersEnd();
    case HeaderLine::kContentRange:
    case HeaderLine::kOther:
      return;
  }
}

// The size of the whole file as this answer tells it; 0 when it doesn't.
int64_t CMVSimpleController::parseContentRange() const {
  const ResponseHeaders& answer = mTransfer.headers;
  return mParseContentLength || answer.hasContentRange() ? answer.fileSize().value_or(0) : 0;
}

void CMVSimpleController::onHeadersEnd() {
  if (mTransfer.refused) return;
  const int64_t told = parseContentRange();
  const int64_t size = told > 0 ? told : mFileSize.load();
  if (size <= 0 && beginUnsized()) return;
  if (size <= 0 || size > kLargestFile) {
    // No page has a place in a file of unknown size.
    mTransfer.refused = mTransfer.headers.carriesContent();
    if (mTransfer.refused) postMsg(transferMessage(MV_LOAD_END));
    return;
  }
  const bool same = (mFileSize <= 0 || mFileSize == size) &&
                    mVersions.isSameFile(mDownloadIp.get(), mTransfer.headers);
  std::string versions = mVersions.toText();
  if (same && told <= 0 && versions == mSavedVersions) return;
  MVMessageRef message = transferMessage(MV_LOAD_INFO);
  if (same) {
    mFileSize = size;
    kSimpleLog.log(LOG_INFO, "send msg of file size: %ld", size);
    if (versions != mSavedVersions) message->setString("versions", versions);
    mSavedVersions = std::move(versions);
  }
  mTransfer.refused = !same;
  message->setInt64(same ? "file_size" : "other_file_size", size);
  postMsg(std::move(message));
}

int32_t CMVSimpleController::writeData(const MVTransferInfo&, std::span<const uint8_t> data) {
  const auto size = static_cast<int32_t>(data.size());
  kSimpleLog.log(LOG_VERBOSE, "Http Download Data Comes, size: %d, state: %d", size, mState.load());
  if (!isDownloading()) {
    kSimpleLog.log(LOG_INFO, "Invalid Download State");
    return -1;
  }
  const int64_t offset = mWriteoff;
  MVBlock* const block = fitsFile(offset, size) ? blockToWrite(BlockOf(offset)) : nullptr;
  if (!block) return -1;

  if (offset == 0 && isPlaylist(data)) mIsHls = 1;
  // A server that ignores the range goes on into pages that a reader may be reading.
  const int32_t page = PageOf(offset);
  const bool isNew = offset < mTransfer.range.end || block->findEmptyPage(page) == page;
  if (isNew) block->writePage(data, page);
  mWriteoff.store(offset + size, std::memory_order_release);
  mCacheQueue.onWritten(offset + size);

  const bool isLastPage = page == MVBlock::kPages - 1 || offset + size >= mFileSize;
  if (!(isNew || isLastPage) || !isWhole(*block, page) || mIsHls) return 0;
  if (isNew) {
    kSimpleLog.log(LOG_INFO, "save block to storage, bid(%d)", block->id);
    saveBlock(mTransfer.block);
  }
  postFact(MV_LOAD_APPEND_DATA, "append_data_remove_pause", 0);
  return 0;
}

// Also when the hole that was filled last is not at its end.
bool CMVSimpleController::isWhole(const MVBlock& block, int32_t written) const {
  const int64_t size = std::min<int64_t>(MVBlock::kSize, mFileSize - OffsetOf(block.id));
  const int32_t lastPage = PageOf(size - 1);
  return block.findEmptyPage(written) > lastPage && block.findEmptyPage(0) > lastPage;
}

// Only the file's last page may be short.
bool CMVSimpleController::fitsFile(int64_t offset, int32_t size) const {
  const int64_t fileSize = mFileSize;
  if (size != MVS_PAGE_SIZE) {
    kSimpleLog.log(LOG_INFO, "size != MVS_PAGE_SIZE, info.offset: %ld, size: %d, FileSize : %ld",
                   offset, size, fileSize);
    return offset + size == fileSize;
  }
  if (offset + size <= fileSize) return true;
  kSimpleLog.log(LOG_ERROR,
                 "WARNNING!!!!! size is unavailable, write_off: %ld, size: %d, filesize: %ld",
                 offset, size, fileSize);
  return false;
}

// Without it, the worker is asked to start anew.
MVBlock* CMVSimpleController::blockToWrite(int32_t bid) {
  MVBlockRef& block = mTransfer.block;
  if (!block || block->id != bid) block = mBlocks.getBlock(bid);
  // Asked anew, a server that ignores the range would begin with the file's first byte.
  if (!block && mWriteoff >= mTransfer.range.end) {
    block = mBlocks.awaitBlock(bid);
    if (!block) return nullptr;
  }
  if (block) return block.get();
  kSimpleLog.report(LOG_ERROR, mId, "WARNNING STATE ERROR!!! cannot find block in queue by (%d)",
                    bid);
  postFact(MV_LOAD_RESET, "reset_download_change_cdn", 0);
  return nullptr;
}

void CMVSimpleController::saveBlock(MVBlockRef block) {
  if (!mIsHls) mSaver.save({mFileId.get(), std::move(block), mImportentLevel});
}

MVMessageRef CMVSimpleController::transferMessage(int32_t code) const {
  MVMessageRef message = MVMessage::create(code);
  message->setInt64("timestamp", mTransfer.timestamp);
  return message;
}

void CMVSimpleController::postFact(int32_t code, const char* key, int32_t value) {
  MVMessageRef message = transferMessage(code);
  message->setInt32(key, value);
  postMsg(std::move(message));
}

void CMVSimpleController::postFact(int32_t code, const char* key, std::string_view text) {
  MVMessageRef message = transferMessage(code);
  message->setString(key, text);
  postMsg(std::move(message));
}
