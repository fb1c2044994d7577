/*
 * Runs one transfer and turns its events into slice bytes and controller messages. `start` arms
 * the timers and hands over to the transfer, whose events reach `onEvent`; that counts the
 * traffic, calls the handler for the event and then checks the time limits. The headers decide
 * whether a body is taken and how the payload is allocated, data is appended to it, and the finish
 * event settles the outcome. Nothing is retried here: the outcome goes out through `post`, and
 * flags for a refusal, an overflow and an elapsed limit keep later events from being used or
 * reported again.
 */
#include "media/libnetcache/general/mv_download_session.h"

#include <algorithm>
#include <cinttypes>
#include <optional>
#include <utility>

#include "media/libnetcache/general/slice_messages.h"
#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/url/mv_download_error.h"

namespace {
// The time of day in microseconds, but never the same twice.
int64_t NextSessionId() {
  static std::atomic<int64_t> latest{0};
  int64_t before = latest, id = 0;
  do {
    // If the last id was 1000 and the clock has gone back to 990, the next is 1001. A failed
    // exchange reloads `before`, so two threads can't take the same id.
    id = std::max(before + 1, mv_wall_us());
  } while (!latest.compare_exchange_weak(before, id));
  return id;
}
}  // namespace

bool MVDownloadSession::Timer::expires(int64_t nowUs) {
  // The limit itself is still in time: with 4 seconds, 4000000 us pass and 4000001 us expire.
  // Clearing `sinceUs` disarms the timer until it is set again.
  if (sinceUs == 0 || nowUs - sinceUs <= seconds * kUsPerSecond) return false;
  sinceUs = 0;
  return true;
}

MVDownloadSession::MVDownloadSession(Setup setup)
    : mId(NextSessionId()), mSetup(std::move(setup)), mUnit(*mSetup.unit) {}

MVDownloadSession::~MVDownloadSession() {
  // `mStartUs` is set even when the library refuses the download, so each `downloadStarted` gets
  // its `downloadEnded`. The addresses are judged only if the transfer did start.
  if (mStartUs != 0) mSetup.players.downloadEnded(mSetup.playerId);
  if (mStarted) {
    MVIpReport report;
    report.speed = BytesPerSecond(mBytesReceived, mv_steady_us() - mStartUs);
    report.failed = mErrorCode != 0;
    reportAddresses(std::move(report));
  }
  mUnit.candidateIp.set({});
}

void MVDownloadSession::setParams(int32_t firstPacketTimeout, int32_t dataTimeout,
                                  int32_t completeTimeout) {
  mFirstPacket.seconds = firstPacketTimeout;
  mLastData.seconds = dataTimeout;
  mCompletion.seconds = completeTimeout;
}

int32_t MVDownloadSession::start(const std::string& url, int64_t rangeStart, int64_t length,
                                 const DL_Strings& headers) {
  mSetup.players.downloadStarted(mSetup.playerId);
  // All of this state is set before `download`, because events may come on the transfer's thread
  // before that call returns.
  mStartUs = mFirstPacket.sinceUs = mLastData.sinceUs = mCompletion.sinceUs = mv_steady_us();
  mTraffic.begin(mStartUs);
  mHeaders = ResponseHeaders(url);
  // The type is that of the slice's own URL, not of the `url` argument.
  mFromProxy = urlType() == MV_URL_P2P;
  const int32_t result =
      mSetup.handle.download(url, rangeStart, length, onTransferEvent, this, headers);
  if (result != DL_OK) return result;
  mStarted = true;
  reportUrls();
  return DL_OK;
}

// Touches only the constant setup, the id and the atomic speed, which is why it needs no lock
// beside a running transfer.
void MVDownloadSession::reportUrls() const {
  MVIpReport report;
  report.speed = mSpeed;
  report.sessionId = mId;
  report.started = true;
  reportAddresses(std::move(report));
}

void MVDownloadSession::reportAddresses(MVIpReport report) const {
  if (!mSetup.ipStrategy) return;
  report.host = mSetup.host;
  for (const std::string& address : mSetup.addresses) {
    report.ip = address;
    mSetup.ipStrategy->UpdateIpStrategy(report);
  }
}

void MVDownloadSession::onTransferEvent(void*, void* session, int32_t event, const void* data,
                                        int32_t length) {
  if (session) static_cast<MVDownloadSession*>(session)->onEvent(event, data, length);
}

void MVDownloadSession::onEvent(int32_t event, const void* data, int32_t length) {
  // Counted first: whoever has read a byte finds it in the statistics.
  const int64_t nowUs = mv_steady_us();
  const bool isTraffic = event == DL_ET_DATA || event == DL_ET_HEADER || event == DL_ET_PROGRESS;
  if (isTraffic) countBytes(length, nowUs);
  // The finish event adds no bytes, whatever its length, but tells the traffic report that this is
  // the end.
  if (isTraffic || event == DL_ET_FINISH)
    mTraffic.add(mSetup.ipStrategy, isTraffic ? length : 0, nowUs, event == DL_ET_FINISH);
  if (mSetup.dataCallback) mSetup.dataCallback(event, length);

  // A lambda, so that `data` is read as a number only for the events that carry one.
  const auto code = [data] { return *static_cast<const int32_t*>(data); };
  switch (event) {
    case DL_ET_DATA:
      onData({static_cast<const uint8_t*>(data), static_cast<size_t>(length)});
      break;
    case DL_ET_HEADER:
      onHeader({static_cast<const char*>(data), static_cast<size_t>(length)});
      break;
    case DL_ET_FINISH:
      CacheLog(LOG_INFO, "===> Download End[%d][%" PRId64 "], ret = (%d), handle(%p)",
               mSetup.playerId, mId, code(), static_cast<void*>(&mSetup.handle));
      // An abort comes from our side and is no failure of the server, so it skips `onFinish`.
      code() == DL_ERR_ABORTED ? onStopped() : onFinish(code());
      break;
    case DL_ET_CONNECT_IP:
      onConnected(static_cast<const char*>(data));
      break;
    case DL_ET_PHASE:
      if (code() == DL_PHASE_NEW_CONNECTION) {
        CacheLog(LOG_INFO, "Start new tcp connect");
        MVMessage entries;
        entries.setInt32("new_connection", 1);
        post(MV_SLICE_CONNECTION, std::move(entries));
      }
      break;
  }
  // Comes after the handler, so data that has just arrived rearms or disarms its timers before
  // they are judged.
  if (isTraffic) checkTimeouts(nowUs);
}

void MVDownloadSession::onData(std::span<const uint8_t> bytes) {
  // Drops the body of an answer that isn't content, such as an error page, and whatever follows a
  // refusal or an overflow.
  if (!mHeaders.carriesContent() || mRefused || mOverflowed) return;
  // The first content ends the wait for an answer, and each later piece restarts the wait for
  // data.
  mFirstPacket.sinceUs = 0;
  mLastData.sinceUs = mv_steady_us();
  mUnit.proxyRestarted = false;
  writeData(bytes);
}

void MVDownloadSession::writeData(std::span<const uint8_t> bytes) {
  // Taken before the append, so that the overflow log shows the position at which these bytes
  // should have gone.
  const SlicePayload::Progress progress = mUnit.payload.progress();
  if (bytes.empty() || !progress.allocated) {
    return CacheLog(LOG_ERROR, "writeData params error! %p,%zu,%p",
                    static_cast<const void*>(bytes.data()), bytes.size(), mUnit.payload.address());
  }
  const SlicePayload::Write result = mUnit.payload.append(bytes);
  if (result == SlicePayload::Write::kNoMemory) return refuse(MVERR_NOMEM);
  if (result == SlicePayload::Write::kDone) return;
  // Unlike a refusal, this posts nothing: later bytes are dropped, and the finish event still
  // decides the result.
  mOverflowed = true;
  CacheLog(LOG_INFO,
           "Download Size Error: income size(%zu), cur_write_pos(%" PRId64 "), file size(%" PRId64
           ")",
           bytes.size(), progress.downloaded, progress.size);
}

void MVDownloadSession::onHeader(std::string_view line) {
  CacheLog(LOG_INFO, "===>[%d][%" PRId64 "] %s", mSetup.playerId, mId,
           HeaderLineForLog(line).c_str());
  const HeaderLine header = mHeaders.read(line);
  switch (header.kind) {
    case HeaderLine::kVia:
      return onVia(header.value);
    case HeaderLine::kXCache:
      return mUnit.xCache.set(header.value);
    case HeaderLine::kForbiddenReason:
      mErrorDetail = static_cast<int32_t>(header.number);
      return;
    case HeaderLine::kLocation:
      mUnit.url.set(header.value);
      // The redirect may lead to another kind of URL, which changes how bytes are counted and
      // which address is reported.
      mFromProxy = urlType() == MV_URL_P2P;
      mRedirected = true;
      return CacheLog(LOG_INFO, "hhhh debug, mbUseRedirectIp = 1");
    case HeaderLine::kEnd:
      return onHeadersEnd();
    default:
      return;
  }
}

void MVDownloadSession::onVia(const std::string& via) {
  mUnit.via.set(via);
  // The code in this header is taken as a reason only for a 403.
  if (const auto code = ForbiddenCodeOfVia(via); code && mHeaders.status() == 403)
    mErrorDetail = *code;

  // The proxy names the server that it has asked.
  constexpr std::string_view kPeerMark = "PCDN-";
  const size_t mark = via.find(kPeerMark);
  // Everything behind the mark is the address. Without a proxy `onConnected` has already reported
  // one, so it isn't replaced here.
  if (!mFromProxy || mark == via.npos) return;
  const std::string address = via.substr(mark + kPeerMark.size());
  mUnit.candidateIp.set(address);
  MVMessage entries;
  entries.setString("connect_ip", address);
  post(MV_SLICE_CONNECTION, std::move(entries));
}

void MVDownloadSession::onHeadersEnd() {
  if (!mHeaders.carriesContent() || mRefused) return;
  const SlicePayload::Progress known = mUnit.payload.progress();
  const std::optional<int64_t> size = mHeaders.fileSize();
  // Another size or tag than before means another file, whose bytes don't continue ours.
  if (known.downloaded == 0) mUnit.versions = {};
  // With a known size of 1000, an answer of 900 is refused. With 500 bytes held and no known size,
  // 400 is refused, but 600 is accepted and becomes the size.
  const bool otherSize = size && (known.sized ? *size != known.size : *size < known.downloaded);
  if (otherSize || !mUnit.versions.isSameFile(mAddress, mHeaders)) return refuse(MVERR_FILE_IO);
  if (known.sized) return;
  if (size) return setSize(*size);
  // Without a total the payload must grow with the data; `onFinish` may settle its size later.
  mUnit.payload.allocateGrowing();
}

void MVDownloadSession::setSize(int64_t size) {
  CacheLog(LOG_INFO, "allocate payload buffer, slice id: %d, size: %" PRId64, mUnit.sliceId, size);
  // The size is announced only once the memory is there.
  if (!mUnit.payload.allocate(size)) return refuse(MVERR_NOMEM);
  MVMessage entries;
  entries.setInt64("chunk_file_size", size);
  entries.setInt32("chunk_id", mUnit.sliceId);
  post(MV_NOTICE_SLICE_SIZE, std::move(entries));
}

void MVDownloadSession::onConnected(const std::string& address) {
  mAddress = address;
  // This is the proxy's own address; `onVia` reports the server behind it.
  if (mFromProxy) return;
  // Reading the flag also clears it, so that only the first connection after a redirect counts as
  // the redirect's.
  if (std::exchange(mRedirected, false)) {
    mUnit.redirectIp.set(address);
    mUnit.useRedirectIp = true;
    CacheLog(LOG_INFO, "hhhh debug, mResUnit->useRedirectIp = 1");
  } else {
    mUnit.candidateIp.set(address);
  }
  MVMessage entries;
  entries.setString("connect_ip", address);
  entries.setInt32("chunk_id", mUnit.sliceId);
  post(MV_SLICE_CONNECTION, std::move(entries));
}

void MVDownloadSession::onFinish(int32_t result) {
  // Set for refused answers too, since the controller's statistics show it.
  mUnit.durationUs = mv_steady_us() - mUnit.firstStartUs;
  // `refuse` has already posted the error, and a second message would report the same failure
  // twice.
  if (mRefused) return;
  const SlicePayload::Progress progress = mUnit.payload.progress();
  // A range that starts at the end of the file gets a 416. If 5000 bytes are held and the answer
  // gives a total of 5000 or none, the slice is complete; a total of 8000 makes it an error.
  if (result == DL_ERR_HTTP_416 && !progress.sized && progress.downloaded > 0 &&
      mHeaders.fileSize().value_or(progress.downloaded) == progress.downloaded) {
    setSize(progress.downloaded);
    return post(MV_SLICE_DOWNLOAD_END);
  }
  if (result != DL_OK) {
    return postError(MV_SLICE_DOWNLOAD_ERROR,
                     mv_download_result_to_error(result, mErrorDetail, urlType()));
  }
  // Such as 204, or a redirect that leads nowhere: that is no slice of 0 bytes.
  if (!mHeaders.carriesContent()) return refuse(MVERR_HTTP_OTHER_4XX);
  // A part without a total may not be the last: the controller asks on until a 416 comes.
  if (!progress.sized && !mHeaders.hasContentRange()) setSize(progress.downloaded);
  post(MV_SLICE_DOWNLOAD_END);
}

void MVDownloadSession::onStopped() {
  // An ordinary stop posts nothing. If the slice's time has run out, this reports it, unless
  // `checkTimeouts` already has.
  if (!mUnit.isOutOfTime(mv_steady_us()) || std::exchange(mOutOfTime, true)) return;
  post(MV_SLICE_OUT_OF_TIME);
  CacheLog(LOG_INFO, "===> Download Timeout error cancel[%" PRId64 "][%d]", mId, mUnit.sliceId);
}

void MVDownloadSession::countBytes(int32_t count, int64_t nowUs) {
  mSetup.players.addBytes(mSetup.playerId, count);
  mSetup.players.addBytesFrom(
      mSetup.playerId, mFromProxy ? MVPlayerStatistics::kPeer : MVPlayerStatistics::kDirect, count);
  // Header and progress lengths count as well, so this can exceed what lies in the payload.
  mBytesReceived += count;
  if (mWindow.add(count, nowUs)) mSpeed = mWindow.speed();
}

void MVDownloadSession::checkTimeouts(int64_t nowUs) {
  if (mUnit.isOutOfTime(nowUs) && !std::exchange(mOutOfTime, true)) {
    CacheLog(LOG_INFO, "Download Timeout[%" PRId64 "], %" PRId64 ", %d", mId,
             mUnit.downloadTimeoutMs, mUnit.sliceId);
    post(MV_SLICE_OUT_OF_TIME);
  }
  // Both timers start together and at most one fires per call. With the defaults and no content,
  // the request times out after 4 seconds and the data after 7.
  if (mFirstPacket.expires(nowUs)) {
    postError(MV_SLICE_REQUEST_TIMEOUT, MVERR_HTTP_TIMEOUT);
  } else if (mLastData.expires(nowUs)) {
    postError(MV_SLICE_DATA_TIMEOUT, MVERR_HTTP_TIMEOUT);
  }
  // Without the first test, a limit of 0 would expire at once instead of meaning none.
  if (mCompletion.seconds > 0 && mCompletion.expires(nowUs)) {
    CacheLog(LOG_INFO, "download timeout, complete timeout: %d sec", mCompletion.seconds);
    postError(MV_SLICE_DOWNLOAD_ERROR, MVERR_COMPLETE_TIMEOUT);
  }
}

void MVDownloadSession::refuse(int32_t error) {
  // Set for the rest of the session's life. The transfer itself goes on until someone stops it,
  // but its content is ignored.
  mRefused = true;
  postError(MV_SLICE_DOWNLOAD_ERROR, error);
}

void MVDownloadSession::postError(int32_t code, int32_t error) {
  // Kept for the destructor, which then reports the addresses as failed; this includes time-outs.
  mErrorCode = error;
  MVMessage entries;
  entries.setInt32("error_code", error);
  post(code, std::move(entries));
}

void MVDownloadSession::post(int32_t code, MVMessage entries) const {
  entries.msgCode = code;
  entries.setPointer("handle", &mSetup.handle);
  // Handles are lent again, so the id tells this transfer's late messages from those of the next
  // one.
  entries.setInt64("session", mId);
  mSetup.controller.postMsg(std::make_shared<MVMessage>(std::move(entries)));
}
