#include "media/libnetcache/download/mdl_curl.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <span>

#include "media/libnetcache/download/dl_log.h"
#include "media/libnetcache/tools/mv_clock.h"

namespace {
constexpr int64_t kMinSharedLength = 16 * 1024;
constexpr int64_t kMaxSharedLength = 40 * 1024 * 1024;
constexpr long kMaxRedirects = 30;
}  // namespace

MDLCurl::~MDLCurl() {
  DL_LOG_AT(LOG_INFO, this, "- MDLCurl:%p close download handle: enter", mHandle);
  std::scoped_lock lock(apiMutex);
  mTask.stop(0);
  DL_LOG_AT(LOG_INFO, this, "- MDLCurl:%p close download handle: return", mHandle);
}

int32_t MDLCurl::download(DLRequest request, bool async, const DLEvents& events) {
  std::scoped_lock lock(apiMutex);
  DL_LOG_AT(LOG_INFO, this, "- MDLCurl:%p MDL_Download range(%" PRId64 ",%" PRId64 ")，url:%s",
            mHandle, request.start, request.start + request.length, request.url.c_str());
  if (!mTask.begin()) return DL_ERR_BUSY;
  mRequest = std::move(request);
  mEvents = events;
  mTotalSize.reset();
  mLastTickUs = 0;
  {
    std::scoped_lock debugLock(mDebugMutex);
    mDebugList.clear();
  }
  createMembers();

  DL_LOG_AT(LOG_INFO, this, "- MDLCurl:%p start download url=%s", mHandle, mRequest.url.c_str());
  const int32_t result =
      mTask.run(async, [](void* self) { return static_cast<MDLCurl*>(self)->mdl_curl_thread(); });
  if (result == DL_ERR_THREAD) dropMembers();
  return result;
}

int32_t MDLCurl::stop(int64_t limitNs) {
  DL_LOG_AT(LOG_INFO, this, "- MDLCurl:%p stop download task: enter", mHandle);
  std::scoped_lock lock(apiMutex);
  const int32_t result = mTask.stop(limitNs);
  DL_LOG_AT(LOG_INFO, this, "- MDLCurl:%p stop download task: return", mHandle);
  return result;
}

// The primary's parameters are those of every member of the next transfer.
int32_t MDLCurl::setParameter(int32_t index, const void* value, int32_t length) {
  std::scoped_lock lock(apiMutex);
  return mPrimary->setParameter(index, value, length);
}

int32_t MDLCurl::addResolves(const std::string& host, const DL_Strings& addresses) {
  std::scoped_lock lock(apiMutex);
  return mPrimary->addResolves(host, addresses);
}

int32_t MDLCurl::setSpeed(bool enable, int32_t min, int32_t max, bool adaptive) {
  std::scoped_lock lock(apiMutex);
  if (mHasSecondaries) return DL_ERR_THREAD;
  mPrimary->setSpeed(enable, min, max, adaptive);
  return DL_OK;
}

int32_t MDLCurl::reset() {
  std::scoped_lock lock(apiMutex);
  if (mTask.busy()) {
    DL_LOG_AT(LOG_ERROR, this, "MDL_ResetCurlHandle handle is STATE_BUSY");
    return DL_ERR_NULL_HANDLE;
  }
  if (const int32_t result = mPrimary->reset()) return result;
  return mMulti.renew() ? DL_OK : DL_ERR_NULL_HANDLE;
}

std::vector<DL_DebugData> MDLCurl::debugList() const {
  std::scoped_lock lock(mDebugMutex);
  return mDebugList;
}

void MDLCurl::createMembers() {
  const int64_t length = mRequest.length;
  DL_Strings addresses = mPrimary->resolves().of(UrlServer(mRequest.url).host);
  const bool shared = length == 0 || (length >= kMinSharedLength && length <= kMaxSharedLength);
  if (!shared || addresses.empty()) addresses.resize(1);

  mMembers.push_back({.handle = mPrimary.get(), .start = mRequest.start, .waiting = true});
  while (mMembers.size() < addresses.size()) {
    OwnedDLCurl secondary(DL_CreateHandle());
    if (!secondary) {
      DL_LOG_AT(LOG_ERROR, this, "- MDLCurl:%p Cannot get a new dlCurl!!!", mHandle);
      break;
    }
    mMembers.push_back({secondary.get(), std::move(secondary)});
  }
  mHasSecondaries = mMembers.size() > 1;

  Member& primary = mMembers.front();
  primary.asked = length / std::ssize(mMembers) + length % std::ssize(mMembers);
  if (length != 0) primary.expected = length;
  mPrimary->speedControl().restart();
  for (size_t i = 0; i < mMembers.size(); ++i) dlHandle_setopt(mMembers[i], addresses[i]);
  const std::string range = primary.connection().setRange(primary.start, primary.asked);
  DL_LOG_AT(LOG_INFO, this, "- MDLCurl:%p range %s", mHandle, range.c_str());
}

void MDLCurl::dlHandle_setopt(Member& member, const std::string& address) {
  CurlConnection::Options options = mPrimary->connectionOptions();
  options.maxRedirects = kMaxRedirects;
  options.sharesMulti = true;
  options.stop = mTask.stopToken();
  if (!address.empty()) {
    const int32_t attempts = std::max(mPrimary->parameter(DL_IP_ATTEMPTS_INT), 1);
    options.addresses.set(UrlServer(mRequest.url).host, DL_Strings(attempts, address));
  }
  const auto onHeader = [this, &member](std::string_view line, const HeaderLine& meaning) {
    const CurlConnection& connection = member.connection();
    if (meaning.kind == HeaderLine::kEnd)
      member.replaced |=
          !member.versions.isSameFile(connection.currentAddress(), connection.answer());
    if (member.showsHeaders()) mdl_curl_header_cb(line, meaning);
  };
  const auto onBody = [this, &member](std::string_view bytes) { return write(member, bytes); };
  member.connection().configure(mRequest, std::move(options), mEvents,
                                {onHeader, onBody, [this] { return mdl_curl_progress_cb(); }});
}

int32_t MDLCurl::mdl_curl_thread() {
  const int32_t result = mdl_pollHandle();
  DL_LOG_AT(LOG_INFO, this, "- MDLCurl:%p, response: %d", mHandle, result);
  if (result == DL_OK) deliverSecondaries();
  for (Member& member : mMembers) recordMember(member, result);
  dropMembers();
  mTask.finish(mEvents, result);
  return result;
}

int32_t MDLCurl::mdl_pollHandle() {
  const std::stop_callback wake(mTask.stopToken(), [this] { mMulti.wakeUp(); });
  const auto isRunning = [](const Member& member) { return member.inMulti || member.waiting; };
  int32_t result = DL_OK;
  while (result == DL_OK && std::ranges::any_of(mMembers, isRunning)) {
    CURLMcode error = attachWaiting();
    if (!error) error = mMulti.wait();
    if (!error) error = mMulti.perform();
    if (error) {
      DL_LOG_AT(LOG_ERROR, this, "- MDLCurl:%p, curl_multi failed, code %d\n", mHandle, error);
      result = error;
    } else {
      result = mdl_curl_progress_cb() ? handleEnded() : DL_ERR_ABORTED;
    }
  }
  DL_LOG_AT(LOG_INFO, this, "- MDLCurl:%p response:%d", mHandle, result);
  return result;
}

CURLMcode MDLCurl::attachWaiting() {
  for (Member& member : mMembers) {
    if (!std::exchange(member.waiting, false)) continue;
    member.connection().beginAttempt();
    if (const CURLMcode error = mMulti.attach(member.connection().easy())) return error;
    member.inMulti = true;
  }
  return CURLM_OK;
}

int32_t MDLCurl::handleEnded() {
  while (const auto ended = mMulti.nextEnded()) {
    Member& member = *std::ranges::find(mMembers, ended->easy,
                                        [](const Member& one) { return one.connection().easy(); });
    mMulti.detach(ended->easy);
    member.inMulti = false;
    if (const int32_t result = onMemberEnded(member, ended->code)) return result;
  }
  return DL_OK;
}

int32_t MDLCurl::onMemberEnded(Member& member, CURLcode code) {
  code = member.connection().endAttempt(code);
  // We cut off the primary, and whoever gets the whole file. Any other excess is a wrong answer.
  const int32_t status = member.connection().answer().status();
  const bool hasEnough = member.hasShare() && (!member.owned || status == 200);
  int32_t result = dl_map_result(code, status, hasEnough);
  if (result == DL_OK) result = checkShare(member);
  if (result == DL_OK) return DL_OK;

  if (dl_is_address_failure(result) && !mTask.stopped() && mdl_reConnect(member)) return DL_OK;
  mEvents.sendCode(DL_ET_ENGINE_CODE, code);
  return result;
}

// For a member that ended without an error.
int32_t MDLCurl::checkShare(Member& member) {
  if (mMembers.size() == 1) return DL_OK;
  const ResponseHeaders& answer = member.connection().answer();
  // Another size means that this address has another file.
  const std::optional<int64_t> size = answer.fileSize();
  if (mTotalSize && size && size != mTotalSize) return DL_ERR_WRITE;
  if (member.hasShare()) return DL_OK;

  // The primary had to ask before the shares were known, and its own may have come out larger.
  if (member.asked != 0 && member.received == member.asked && answer.status() == 206) {
    resume(member);
    return DL_OK;
  }
  // Without a size, a short answer is the end of the file.
  return mTotalSize ? DL_ERR_WRITE : DL_OK;
}

bool MDLCurl::mdl_reConnect(Member& member) {
  CurlConnection& connection = member.connection();
  if (const std::string& failed = connection.currentAddress(); !failed.empty()) {
    mEvents.send(DL_ET_INVALID_IP, failed);
    DL_LOG_AT(LOG_ERROR, this, "- MDLCurl:%p invalid ip:%s ", mHandle, failed.c_str());
  }
  if (!connection.setNextHostIp()) return false;
  if (member.received > 0) resume(member);
  member.waiting = !member.hasShare();
  return true;
}

// Asks for the rest of the member's share.
void MDLCurl::resume(Member& member) {
  member.asked = member.expected.value_or(0);
  member.connection().setRange(member.start + member.received,
                               member.expected ? member.asked - member.received : 0);
  member.waiting = member.resumed = true;
}

// False aborts the transfer.
bool MDLCurl::mdl_curl_progress_cb() {
  if (mTask.stopped()) {
    DL_LOG_AT(LOG_VERBOSE, this, "- MDLCurl:%p download stop now", mHandle);
    return false;
  }
  const int64_t nowUs = mv_steady_us();
  if (nowUs - mLastTickUs < CurlMulti::kTickMs * kUsPerMs) return true;
  mLastTickUs = nowUs;

  mEvents.send(DL_ET_PROGRESS);
  if (mEvents.interrupted()) return false;
  if (mMembers.size() == 1) {
    mPrimary->applyPendingLimit("MDLCurl");
    mPrimary->adaptLimit();
  }
  return true;
}

void MDLCurl::mdl_curl_header_cb(std::string_view line, const HeaderLine& meaning) {
  const ResponseHeaders& answer = mPrimary->connection().answer();
  const bool tellsSize = meaning.kind == HeaderLine::kEnd && answer.carriesContent() &&
                         answer.hasContentRange() && answer.fileSize() > mRequest.start;
  if (tellsSize && !mTotalSize) shareOut(*answer.fileSize());
  mEvents.send(DL_ET_HEADER, line);
}

void MDLCurl::shareOut(int64_t totalSize) {
  mTotalSize = totalSize;
  const int64_t remaining = totalSize - mRequest.start;
  const int64_t length = mRequest.length ? std::min(mRequest.length, remaining) : remaining;
  const int64_t count = std::ssize(mMembers), share = length / count, rest = length % count;
  Member& primary = mMembers.front();
  primary.expected = length;
  if (length < kMinSharedLength || count < 2 || !allocateBuffers(share)) return;

  primary.expected = share + rest;
  int64_t next = primary.start + share + rest;
  DL_LOG_AT(LOG_INFO, this,
            "MDLCurl:%p 0:new range(%" PRId64 " - %" PRId64 ") / %" PRId64 ";  length=%" PRId64
            ", remainder=%" PRId64,
            mHandle, primary.start, next - 1, totalSize, length, rest);
  for (Member& secondary : std::span(mMembers).subspan(1)) {
    secondary.start = std::exchange(next, next + share);
    secondary.expected = secondary.asked = share;
    secondary.waiting = true;
    const std::string range = secondary.connection().setRange(secondary.start, share);
    DL_LOG_AT(LOG_INFO, this, "MDLCurl:%p new range(%s) / %" PRId64, mHandle, range.c_str(),
              totalSize);
  }
}

bool MDLCurl::allocateBuffers(int64_t share) {
  // Without a length it is the server that names the size.
  if (share > kMaxSharedLength) return false;
  for (Member& secondary : std::span(mMembers).subspan(1)) {
    secondary.buffer.reset(new (std::nothrow) char[share]);
    if (!secondary.buffer) return false;
  }
  return true;
}

// False when there was more than the member's share.
bool MDLCurl::write(Member& member, std::string_view bytes) {
  const std::string_view wanted =
      member.expected ? bytes.substr(0, *member.expected - member.received) : bytes;
  if (wanted.empty() || member.replaced) return false;
  // Without the header lines the caller could not tell an error page.
  if (!member.showsHeaders() && !member.connection().answer().carriesContent()) return false;

  if (member.owned) {
    std::memcpy(member.buffer.get() + member.received, wanted.data(), wanted.size());
  } else {
    mEvents.send(DL_ET_DATA, wanted);
    mPrimary->speedControl().add(std::ssize(wanted));
  }
  member.received += std::ssize(wanted);
  return wanted.size() == bytes.size();
}

void MDLCurl::deliverSecondaries() {
  for (Member& secondary : std::span(mMembers).subspan(1)) {
    if (secondary.received == 0) continue;
    mEvents.send(DL_ET_DATA, {secondary.buffer.get(), static_cast<size_t>(secondary.received)});
    secondary.buffer.reset();
  }
  mEvents.sendCode(DL_ET_ENGINE_CODE, mPrimary->connection().report().debugData().engineCode);
  DL_LOG_AT(LOG_VERBOSE, this, "- MDLCurl:%p, userWriteCB(DL_ET_DATA) is completed", mHandle);
}

void MDLCurl::recordMember(Member& member, int32_t result) {
  const DL_DebugData debug = member.connection().report().debugData();
  const DL_DownloadInfo info = member.connection().report().downloadInfo();
  const std::string address = debug.addressText();
  DL_LOG_AT(LOG_INFO, this, "- MDLCurl:%p time_consumed:%" PRId64 ",  last_ip:%s", mHandle,
            debug.elapsedUs, address.c_str());
  DL_LOG_AT(LOG_INFO, this,
            "- MDLCurl:%p, response:%d time_consumed:%" PRId64 ", ip[%s], | %" PRId64
            " |download_size:%f, download_speed:%f",
            mHandle, result, debug.elapsedUs, address.c_str(), member.received, info.downloadSize,
            info.downloadSpeed);
  std::scoped_lock lock(mDebugMutex);
  mDebugList.push_back(debug);
}

void MDLCurl::dropMembers() {
  for (const Member& member : mMembers) {
    if (member.inMulti) mMulti.detach(member.connection().easy());
  }
  mMembers.clear();
  mHasSecondaries = false;
}
