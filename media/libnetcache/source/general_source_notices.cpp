// CMVGeneralSource: what its controller and its queue tell it.

#include <utility>

#include "media/libnetcache/source/general_source_parts.h"

// Handlers that only read the message take it as const; the others add to it before they pass it
// on to the listener.
void CMVGeneralSource::notify(MVMessage& message) {
  switch (message.msgCode) {
    case MV_NOTICE_COMPLETE:
    case MV_NOTICE_SLICE_START:
      return onSliceLoaded(message);
    case MV_NOTICE_JITTER:
      return mListener.sendInfo(MV_INFO_JITTER, message);
    case MV_NOTICE_SLICE_SIZE:
      return onSliceSize(message);
    case MV_NOTICE_SLICE_ERROR:
      return onError(message);
    case MV_NOTICE_SLICE_URL:
      return onSliceUrl(message);
    case MV_NOTICE_SLICE_ADDRESS:
      return onAddress(message);
    case MV_NOTICE_SLICE_READ_END:
      return onReadEnd(message);
    case MV_NOTICE_SLICE_READ_START:
      return onReadStart(message);
    default:
      return mListener.notify(message);
  }
}

void CMVGeneralSource::onSliceLoaded(MVMessage& message) {
  message.setInt32("source_id", mSourceId);
  {
    const std::scoped_lock lock(mLock);
    if (message.msgCode == MV_NOTICE_COMPLETE) mSizeSettled = true;
    // Keeps the notice while preloading or while the listener hasn't changed. Later ones are
    // merged into it, and the code of the latest one wins.
    if (mSettings.preloadSize > 0 || !mListenerChanged) {
      if (!mStoredMessage) mStoredMessage.emplace();
      mStoredMessage->msgCode = message.msgCode;
      mStoredMessage->append(message);
    }
  }
  // Waiters and the listener are told without mLock, so both can call into the source at once.
  mChanged.signalAll();
  mListener.notify(message);
}

void CMVGeneralSource::onSliceSize(const MVMessage& message) {
  std::unique_lock lock(mLock);
  if (message.findInt64("chunk_file_size", &mChunkSize)) mSizeSettled = true;
  // Only the first size notice can lead to the report below. One that wasn't loaded from external
  // uses up the chance as well.
  const bool first = std::exchange(mShootReportPending, false);
  lock.unlock();
  mChanged.signalAll();
  // The reference from loader() keeps the queue alive during the call, and it is null when nothing
  // is loading.
  if (const auto running = loader()) running->queue.config(message);
  if (!first || message.int32Or("load from external", 0) != 1) return;
  mListener.sendInfo(MV_INFO_PRELOAD_RESULT, MessageWith("result", 1));
  kGeneralLog.log(LOG_INFO, "report external shoot result");
}

void CMVGeneralSource::onError(MVMessage& message) {
  if (int32_t error = 0; message.findInt32("error_code", &error)) {
    kGeneralLog.report(LOG_INFO, settings().playerId, "receive error: %d", error);
    mListener.sendSubError(message);
    const std::scoped_lock lock(mLock);
    // Set before the listener hears of the error, so that a listener which turns to the source at
    // once finds it there.
    mError = error;
    mChanged.signalAll();
  }
  message.setInt32("source_id", mSourceId);
  mListener.notify(message);
}

void CMVGeneralSource::onSliceUrl(const MVMessage& message) {
  std::unique_lock lock(mLock);
  // A notice without an ID or with an empty URL leaves the known value in place.
  message.findInt32("chunk_id", &mSettings.chunkId);
  if (std::string url = message.stringOr("url"); !url.empty()) mSettings.url = std::move(url);
  // The entries are filled under mLock, so that index and URL belong together, and sent after it
  // is released.
  MVMessage entries = MessageWith("upload current index", mSettings.chunkId);
  entries.setInt32("isCDN", message.int32Or("isCDN", 0));
  entries.setString("upload cdn url", mSettings.url);
  lock.unlock();
  mListener.sendInfo(MV_INFO_OPENED, std::move(entries));
}

void CMVGeneralSource::onAddress(const MVMessage& message) {
  std::unique_lock lock(mLock);
  // A notice without an address falls back to the known one and so counts as no change.
  const std::string address = message.stringOr("connect_ip", mConnectIp);
  // Stores the new address and compares the old one in one step; a repeated address isn't
  // reported.
  if (std::exchange(mConnectIp, address) == address) return;
  MVMessage entries = MessageWith("upload current index", mSettings.chunkId);
  entries.setString("upload cdn ip", address);
  entries.setString("upload cdn url", mSettings.url);
  lock.unlock();
  if (std::string list; message.findString("httpdns_iplist", &list))
    entries.setString("httpdns_iplist", list);
  mListener.sendInfo(MV_INFO_ADDRESS_CHANGED, std::move(entries));
}

void CMVGeneralSource::onReadEnd(const MVMessage& message) {
  const int32_t sliceId = message.int32Or("playlist slice id", -1);
  const bool queueIsEmpty = message.int32Or("read eof no report", 0) == 1;
  std::unique_lock lock(mLock);
  // A single slice never leaves the queue: there, an empty one means that it hasn't begun.
  if (mSettings.singleSlice ? !queueIsEmpty : sliceId >= 0) {
    mReadChunkId = sliceId;
    // One that was cut short is appended again, and the stream goes on with that.
    mReadChunkComesAgain = message.int32Or("dl_timeout", 0) == 1;
    // Comes after both fields above, from which it decides, and needs mLock.
    endIfLastWasRead();
  }
  lock.unlock();
  // An empty queue has finished no slice, so neither the controller nor the listener is told.
  if (queueIsEmpty) return;
  // The slice that was read makes room, and the controller is asked to append the next.
  if (const auto running = loader())
    running->controller.postMsg(MVMessage::create(MV_LOAD_SLICE_APPEND));
  mListener.notify(message);
}

void CMVGeneralSource::endIfLastWasRead() {
  // With a maxSegmentNo of 7, slice 6 goes on and slice 7 ends the stream, unless 7 was cut short
  // and comes again. A negative maxSegmentNo makes any slice the last.
  const bool isLast = mSettings.maxSegmentNo < 0 ||
                      (mReadChunkId >= mSettings.maxSegmentNo && !mReadChunkComesAgain);
  // An earlier error stays in place and isn't hidden by the end of the file. Live streams don't
  // end here.
  if (!isLast || mSettings.live || mError != 0) return;
  kGeneralLog.log(LOG_INFO, "touch eof, maxSegNum: %d, mReadChunkId: %d", mSettings.maxSegmentNo,
                  mReadChunkId);
  mError = MVERR_EOF;
}

void CMVGeneralSource::onReadStart(const MVMessage& message) {
  const int32_t sliceId = message.int32Or("playlist slice id", -1);
  const int32_t gearIndex = message.int32Or("playlist slice gear index", -1);
  // Slice 0 and gear 0 are valid; only a missing or negative value drops the notice.
  if (sliceId < 0 || gearIndex < 0) return;
  kGeneralLog.log(LOG_INFO, "slice read start, slice id: %d, gear index: %d", sliceId, gearIndex);
  mListener.notify(message);
}
