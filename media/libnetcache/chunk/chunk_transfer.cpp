// CMVSimpleChunkController: starting a transfer, and what runs on the transfer's thread.

#include <algorithm>
#include <cstring>
#include <utility>

#include "media/libnetcache/chunk/chunk_log.h"
#include "media/libnetcache/chunk/mv_chunk_controller.h"
#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/libnetcache/tools/mv_speed_sampler.h"
#include "media/libnetcache/url/mv_url.h"
#include "media/libnetcache/url/url_rewrites.h"

namespace {
// What the first data may take beyond the connect time-out.
constexpr int64_t kFirstDataGraceMs = 3000;

// `bytes` may be unaligned.
template <class T>
T CopyOf(std::span<const uint8_t> bytes) {
  // Copied by bytes, because reading through a cast pointer would need an aligned address. `bytes`
  // must hold at least sizeof(T).
  T value;
  std::memcpy(&value, bytes.data(), sizeof(value));
  return value;
}
}  // namespace

void CMVSimpleChunkController::startDownload() {
  const State before = mState;
  if (before == DOWNLOADING) return kChunkLog.report(LOG_ALWAYS, mId, "invalid state");

  // These two come first: `followQueue` may reset the position that `requestHeaders` writes out,
  // and `returnToRestartedProxy` may clear mP2pSwitchToCdn, which chooses the URL below.
  followQueue();
  returnToRestartedProxy();
  const std::string known = mUrl.get();
  std::string url = applyAddresses(mP2pSwitchToCdn ? toCdnUrl(known) : known);
  url = mv_strip_p2p_param(mUseHttps ? toHttpsUrl(url) : url);
  const DL_Strings headers = requestHeaders();
  // Kept for the log: once the transfer runs, `writeData` moves mStartTs on its own thread.
  const int64_t startTs = mStartTs;
  // Must precede DL_Download, since `onDownloadProcess` drops events unless the state is
  // DOWNLOADING and mError is 0.
  beginTransfer(url);

  // The callback gets `this` as a bare pointer, so the transfer has to be stopped before the
  // controller goes away.
  const auto onEvent = [](void*, void* self, int32_t event, const void* data, int32_t length) {
    static_cast<CMVSimpleChunkController*>(self)->onDownloadProcess(
        event, {static_cast<const uint8_t*>(data), static_cast<size_t>(length)});
  };
  const int32_t result = DL_Download(mHandle.get(), url, 0, 0, true, onEvent, this, headers);
  kChunkLog.report(LOG_INFO, mId, "===> Download Start: queue ID[%d], url[%s]", mId, url.c_str());
  if (result != DL_OK) {
    kChunkLog.report(LOG_ALWAYS, mId, "dl download failed, ret = %d", result);
    // Takes back what `beginTransfer` did, above all the start of the speed sampler.
    endTransfer();
    return retryLater();
  }
  kChunkLog.log(LOG_INFO, "[%d]Change State from %d to DOWNLOADING", mId, before);
  kChunkLog.log(LOG_INFO, "start download: mId:%d, handle: %p, %ld, url: %s", mId,
                static_cast<void*>(mHandle.get()), startTs, known.c_str());
}

// What lay in an emptied queue has reached nobody. A reader who has got nothing yet needs a first
// start: only that brings the FLV header and the codecs' configuration.
void CMVSimpleChunkController::followQueue() {
  const int64_t generation = mQueue.generation();
  // The exchange also adopts the new generation, with which `writeData` marks its chunks. If it
  // hasn't changed, the position and mRepeats stay, and a retry goes on from there.
  if (std::exchange(mGeneration, generation) == generation) return;
  mRepeats = {};
  if (!mQueue.wasRead()) mStartTs = mStream = mChunkIndex = -1;
}

void CMVSimpleChunkController::returnToRestartedProxy() {
  if (!mP2pEnabled || !mP2pSwitchToCdn) return;
  const std::string url = mUrl.get();
  const std::string status = mvcache_pcdn_query("p2p-status", url.c_str());
  kChunkLog.report(LOG_INFO, mId, "get pcdn status, params: %s, status: %s", url.c_str(),
                   status.c_str());
  if (status.find("p2p_started") == status.npos) return;
  clearP2pSwitchToCdn();
  // Remembered until content arrives. If the transfer fails before that, `prepareRetry` takes the
  // proxy's second chance as used and turns mP2pEnabled off.
  mP2pRestarted = true;
  kChunkLog.report(LOG_INFO, mId, "p2p_status: %s, re-start pcdn", status.c_str());
}

// Tells the handle the host's addresses, and the proxy through the URL that comes back.
std::string CMVSimpleChunkController::applyAddresses(std::string url) {
  if (mCurrentIpIndex == kLocalDns) {
    kChunkLog.report(LOG_INFO, mId, "Use Local DNS");
    DL_AddResolves(mHandle.get(), mHost, {});
    return url;
  }
  // The whole list goes along, with the address whose turn it is in front, where `rotateIpList`
  // has put it.
  DL_AddResolves(mHandle.get(), mHost, mIpList);
  return concatP2PUrl(url, mv_join_addresses(mIpList));
}

DL_Strings CMVSimpleChunkController::requestHeaders() {
  DL_Strings headers;
  if (mIsRtmp) {
    // Time stamp, stream and chunk index of the last chunk received, so that the server can go on
    // from there: 5000, 2 and 7 become "5000/2/7" after the prefix. A first start sends
    // "-1/-1/-1".
    headers.push_back(DL_RTMP_START_PREFIX + std::to_string(mStartTs) + '/' +
                      std::to_string(mStream) + '/' + std::to_string(mChunkIndex));
    kChunkLog.log(LOG_INFO, "mStartReqHeader: %s", headers.back().c_str());
  } else {
    headers.emplace_back(DL_DECODE_HEADER);  // some servers keep their playlists compressed
  }
  if (mProtoInfoUploadOn) mv_add_proto_info(*mActionsClient, headers);
  return headers;
}

void CMVSimpleChunkController::beginTransfer(const std::string& url) {
  mRepeats.beginTry();
  mHeaders = ResponseHeaders(url);
  mAdvanced = false;
  mError = 0;
  mRecvBytes = 0;
  // No two transfers share a name.
  mDownloadStartTime = mTransferStartTime = std::max(mv_steady_us(), mDownloadStartTime + 1);
  mTraffic.begin(mDownloadStartTime);
  // Set after the fields above, because this state opens `onDownloadProcess` to events.
  mState = DOWNLOADING;
  MVDownloadSpeedSampler::getInstance().start();
  mSampling = true;
}

// Also for one that has reported its end: the handle is busy until that callback has returned.
void CMVSimpleChunkController::endTransfer() {
  // Comes first, because the transfer's thread writes mAdvanced. The exchanges below make repeated
  // calls harmless: the sampler is stopped once for each start, and the pause is reset once for a
  // transfer that brought something new.
  DL_StopDownload(mHandle.get());
  if (std::exchange(mSampling, false)) MVDownloadSpeedSampler::getInstance().stop();
  if (std::exchange(mAdvanced, false)) mRetryPause.reset();
}

void CMVSimpleChunkController::onDownloadProcess(int32_t event, std::span<const uint8_t> data) {
  if (const State state = mState; state != DOWNLOADING)
    return kChunkLog.log(LOG_INFO, "invalid state, mState: %d", state);
  // After `postUnusableAnswer` the rest of the transfer is ignored, its finish event included, so
  // the worker gets one verdict and not two.
  if (const int32_t error = mError)
    return kChunkLog.log(LOG_INFO, "error happend, mError: %d", error);
  const int64_t received = event == DL_ET_DATA || event == DL_ET_HEADER ? std::ssize(data) : 0;
  if (received > 0) MVDownloadSpeedSampler::getInstance().addBytes(received);
  // The finish event brings no bytes of its own but sends out the remainder, even within the half
  // second.
  mTraffic.add(mActionsClient.get(), received, mv_steady_us(), event == DL_ET_FINISH);
  watchFirstData();

  if (event == DL_ET_DATA) return onData(data);
  if (event == DL_ET_FINISH) return onFinish(CopyOf<int32_t>(data));
  // Other events have done their part by now: they gave the traffic report and the watch for the
  // first data a chance to run.
  if (event != DL_ET_HEADER) return;
  const std::string line(data.begin(), data.end());
  kChunkLog.report(LOG_INFO, mId, "===> %s", HeaderLineForLog(line).c_str());
  onHeaderLine(line);
}

void CMVSimpleChunkController::watchFirstData() {
  // With the default connect time-out of 4000 ms, the first data may take 7000 ms.
  const int64_t limitMs = mTcpConnTimeout + kFirstDataGraceMs;
  if (mTransferStartTime == 0 || mv_steady_us() - mTransferStartTime <= limitMs * kUsPerMs) return;
  // 0 switches the watch off, so that later events don't post the time-out again.
  mTransferStartTime = 0;
  const MVMessageRef message = transferMessage(kFirstDataTimeout);
  message->setInt32("error", MVERR_HTTP_TIMEOUT);
  postMsg(message);
  kChunkLog.report(LOG_ERROR, mId, "too long to receive data, report timeout, %ld", limitMs);
}

void CMVSimpleChunkController::onData(std::span<const uint8_t> data) {
  if (!mIsRtmp && !mHeaders.carriesContent()) return;  // an error page
  // Content has come: the watch for the first data ends, and with mInitTime 0 neither the total
  // time-out nor `isUnreachable` applies any more.
  mTransferStartTime = mInitTime = 0;
  mP2pRestarted = false;
  writeData({.playerId = mId}, data);
}

int32_t CMVSimpleChunkController::writeData(const MVTransferInfo&, std::span<const uint8_t> data) {
  kChunkLog.trace("Enter writeData");
  if (mState != DOWNLOADING) return -1;
  if (mIsRtmp) {
    // Too short for the header that precedes each RTMP chunk; it is dropped before the stored
    // position changes.
    if (data.size() < sizeof(DL_ChunkHeader)) return -1;
    const auto header = CopyOf<DL_ChunkHeader>(data);
    // The position for the next request, should this transfer break off.
    mStream = header.stream;
    mChunkIndex = header.chunkIndex;
    mStartTs = header.timestamp;
    data = data.subspan(sizeof(header));
  }
  kChunkLog.trace(
      "[rtmpe data comes] stream: %d, timestamp: %ld, chunk_index: %d, ptr:%p, size:%zu", mStream,
      mStartTs, mChunkIndex, static_cast<const void*>(data.data()), data.size());
  mRecvBytes += std::ssize(data);

  if (!mIsRtmp) {
    // A new try can bring again what the reader already has; only the part beyond that goes on. If
    // the answer contradicts the earlier one, the transfer is declared unusable.
    data = mRepeats.take(data);
    if (mRepeats.hasChanged()) postUnusableAnswer();
    if (data.empty()) return 0;
  }
  // Not reached by mere repeats, so a try that brings nothing new doesn't make `endTransfer` reset
  // the retry pause.
  mAdvanced = true;
  mvchunk chunk{{data.begin(), data.end()}, mStartTs, false, mGeneration};
  if (mQueue.appendBlock(std::move(chunk)) != 0)
    kChunkLog.report(LOG_ALWAYS, mId, "append block failed");
  return 0;
}

void CMVSimpleChunkController::onFinish(int32_t result) {
  // A plain download that ends well may still have been an error page, or have stopped short of
  // what an earlier try delivered. Neither may pass as the end of the content.
  if (result == DL_OK && !mIsRtmp && !(mHeaders.carriesContent() && mRepeats.hasCaughtUp()))
    return postUnusableAnswer();
  const MVMessageRef message = transferMessage(result == DL_OK ? MV_LOAD_END : MV_LOAD_ERROR);
  // `onDownloadError` chooses its branch by the presence of this entry.
  if (result != DL_OK) message->setInt32("error", result);
  postMsg(message);
}

void CMVSimpleChunkController::onHeaderLine(std::string_view text) {
  const HeaderLine line = mHeaders.read(text);
  const MVMessageRef message = MVMessage::create(MV_LOAD_INFO);
  if (line.kind == HeaderLine::kLocation) {
    // Set at once on this thread; the message is for the worker, which tells the listener.
    mUrl.set(line.value);
    kChunkLog.report(LOG_INFO, mId, "effective url: %s", line.value.c_str());
    message->setString("dl_session_redirect_url", line.value);
  } else if (line.kind == HeaderLine::kVia) {
    mVia.set(line.value);
    parseForbiddenCode();
  } else if (line.kind == HeaderLine::kForbiddenReason) {
    message->setInt32("forbidden_code", static_cast<int32_t>(line.number));
  } else if (line.kind == HeaderLine::kStatus && mHeaders.carriesContent()) {
    message->setInt32("dl_session_header_end", 1);
  }
  // Most header lines concern nobody here and leave the message empty.
  if (message->countEntries() > 0) postMsg(message);
}

void CMVSimpleChunkController::parseForbiddenCode() {
  const std::optional<int32_t> code = ForbiddenCodeOfVia(mVia.get());
  // A line without a code leaves an earlier code in place.
  if (!code) return;
  mForbiddenCode = *code;
  kChunkLog.log(LOG_INFO, "mId[%d], mForbiddenCode[%d]", mId, *code);
}

MVMessageRef CMVSimpleChunkController::transferMessage(int32_t code) const {
  MVMessageRef message = MVMessage::create(code);
  // `isOfThisTransfer` compares this on the worker.
  message->setInt64("timestamp", mDownloadStartTime);
  return message;
}

// The answer has no body, or one that doesn't go on from what the reader has got.
void CMVSimpleChunkController::postUnusableAnswer() {
  // Set here and not on the worker, so that the very next event of this transfer is already
  // ignored. `reportError` later passes it to the listener.
  mError = MVERR_OPERATION;
  const MVMessageRef message = transferMessage(MV_LOAD_ERROR);
  message->setInt32("unusable_answer", 1);
  postMsg(message);
}
