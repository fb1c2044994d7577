/*
 * Keeps the facts of the current download request, as the loader reports them, and turns them into
 * figures for the client and the log. A message with a session URL starts a fresh session; later
 * messages, addresses and single facts fill it in, while the total, the list of addresses and the
 * preload state go on across sessions. All of that is guarded by mLock, which isn't held while the
 * player statistics, the controller or the listener are called. A reading taken with
 * getDownloadStatInfo can then be sent to the client by mv_report_closing.
 */
#include "media/libnetcache/base/mv_session_record.h"

#include <algorithm>
#include <utility>

#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/url/mv_url.h"

namespace {
constexpr CacheLogger kLog("CMVCacheSource");
// What a fresh session shows until an MV_SESSION_PHASE fact replaces it.
constexpr int32_t kFirstPhase = 50500;

// False when the session hasn't begun.
bool DescribeWay(const MVSessionInfo& session, int64_t nowUs, MVDownloadStatInfo& info) {
  const bool redirected = !session.redirectUrl.empty();
  const std::string& url = redirected ? session.redirectUrl : session.url;
  info.url = url;
  info.ip = "";
  // The URL and the address are blanked by now, so an info that is used again doesn't show those
  // of an earlier reading.
  if (url.empty()) return false;
  info.ip = redirected ? session.redirectIp : session.ip;
  info.urlType = mv_get_url_type(url);

  // A request that still runs is measured up to now.
  const int64_t end = session.endTime != 0 ? session.endTime : nowUs;
  // This moment splits the whole time in two. Started at 100, redirected at 130 and asked at 200,
  // a request has a ktime of 30 and a cdntime of 70. Without a redirect, a scheduler's URL has
  // spent all its time there and any other URL none.
  const int64_t leftScheduler = redirected                         ? session.redirectTime
                                : info.urlType == MV_URL_SCHEDULER ? end
                                                                   : session.startTime;
  info.ktime = leftScheduler - session.startTime;
  info.cdntime = end - leftScheduler;
  return true;
}

void Trace(const MVDownloadStatInfo& info) {
  kLog.trace(
      "CMVCacheSource::getDownloadStatInfo, info->network_error_code = %d, "
      "mCurrentSessionInfo.network_error_code = %d",
      info.network_error_code, info.network_error_code);
  kLog.trace(
      "getDownloadInfo result: url[%s], ip[%s], urlType[%d], phase_code[%d], ktime[%ld], "
      "cdntime[%ld], income[%ld], total[%ld], speed[%0.2f], via[%s]",
      info.url.c_str(), info.ip.c_str(), info.urlType, info.phase_code, info.ktime, info.cdntime,
      info.income, info.total, info.speed, info.via.c_str());
  kLog.trace("getDownloadInfo result: connected_ips[%s]", info.connected_ips.c_str());
}
}  // namespace

// Each key is optional, and a missing one leaves its field as it was. That is how a redirect
// message without a start time keeps the one reported earlier.
void MVSessionRecord::onSessionUpdate(int32_t playerId, const MVMessage& message) {
  std::string url;
  const bool begins = message.findString("dl_session_url", &url);
  // Needs an MV_SESSION_ENDED later, which takes it back in updateSessionInfo; otherwise the
  // player counts as downloading for good.
  if (begins) mPlayers.downloadStarted(playerId);
  if (double speed = 0; message.findDouble("dl_speed_update", &speed))
    mPlayers.setSpeed(playerId, speed);

  const std::scoped_lock lock(mLock);
  MVSessionInfo& session = mCurrentSessionInfo;
  // Must come before the other keys are read: the same message may bring the start time and the
  // range, which the new session would wipe out.
  if (begins) {
    session = {};
    session.url = std::move(url);
    session.phase_code = kFirstPhase;
  }
  message.findInt64("dl_session_starttime", &session.startTime);
  message.findInt64("dl_session_range_first", &session.rangeFirst);
  message.findInt64("dl_session_range_second", &session.rangeSecond);
  if (message.findString("dl_session_redirect_url", &session.redirectUrl))
    kLog.log(LOG_INFO, "Current Session Redirect to: %s", session.redirectUrl.c_str());
  message.findInt64("dl_session_redirect_time", &session.redirectTime);
  message.findInt64("dl_session_endtime", &session.endTime);
  if (message.findInt32("dl_session_error", &session.error))
    kLog.log(LOG_INFO, "Current Session Error: %d", session.error);
}

void MVSessionRecord::onAddress(int32_t sliceId, const MVMessage& message) {
  std::string ip;
  if (!message.findString("download_ip", &ip)) return;
  // Filled in under the lock because it needs the session's URL, but sent after the lock is
  // released.
  MVMessage entries;
  {
    const std::scoped_lock lock(mLock);
    // An address that is reported again is neither stored nor sent a second time.
    if (ip == mDownloadIp) return;
    mDownloadIp = ip;
    // Once a redirect time is known, an address belongs to the redirect's target. The redirect
    // therefore has to be reported before the new server's address, or that would overwrite the
    // first one.
    MVSessionInfo& session = mCurrentSessionInfo;
    kLog.log(LOG_INFO, "Current Session IP: %s, Redirect Time: %ld", ip.c_str(),
             session.redirectTime);
    (session.redirectTime == 0 ? session.ip : session.redirectIp) = ip;
    // An empty address becomes the current one but stays out of the list, on which connectedIps
    // relies.
    if (!ip.empty() && std::ranges::count(mConnectedIps, ip) == 0) mConnectedIps.push_back(ip);
    entries.setString("upload cdn url", session.url);
  }
  entries.setInt32("upload current index", sliceId);
  entries.setString("upload cdn ip", ip);
  entries.setString("httpdns_iplist", message.stringOr("http_dns_result"));
  // The mutex isn't recursive: a listener that asks this record for something would hang if the
  // lock were still held.
  mListener.sendInfo(MV_INFO_ADDRESS_CHANGED, std::move(entries));
}

// Completion goes straight to the listener with the slice's id, and nothing is stored. Of the
// session notices, an end concerns the statistics only, bytes go to both the statistics and the
// session, and the rest are facts for storeFact.
void MVSessionRecord::updateSessionInfo(int32_t playerId, int32_t sliceId, int32_t what,
                                        int32_t type, int32_t value, const std::string& text) {
  if (what == MV_NOTICE_COMPLETE) {
    MVMessage complete(MV_NOTICE_COMPLETE);
    complete.setInt32("playlist slice id", sliceId);
    return mListener.notify(complete);
  }
  if (what != MV_NOTICE_SESSION) return;
  // The session's end time isn't set here; it comes with "dl_session_endtime" in onSessionUpdate.
  if (type == MV_SESSION_ENDED) return mPlayers.downloadEnded(playerId);
  if (type != MV_SESSION_BYTES) return storeFact(type, value, text);
  mPlayers.addBytes(playerId, value);
  addIncome(value);
}

// The income starts at 0 with each session, the total doesn't. With a preload size of 1000, a
// session of 600 bytes and another of 500 give an income of 500 and a total of 1100, so the
// preload is reached.
void MVSessionRecord::addIncome(int32_t count) {
  const std::scoped_lock lock(mLock);
  mCurrentSessionInfo.income += count;
  mTotal += count;
  if (mPreloadSize > 0 && mTotal >= mPreloadSize) mPreload = Preload::kReached;
}

void MVSessionRecord::storeFact(int32_t type, int32_t value, const std::string& text) {
  const std::scoped_lock lock(mLock);
  // A type without a case is ignored.
  switch (type) {
    case MV_SESSION_PHASE:
      mCurrentSessionInfo.phase_code = value;
      return kLog.log(LOG_INFO, "Current Session Phase: %d", value);
    case MV_SESSION_VIA:
      mCurrentSessionInfo.via = text;
      return kLog.log(LOG_INFO, "Current Session Via: %s", text.c_str());
    case MV_SESSION_X_CACHE:
      mCurrentSessionInfo.xCache = text;
      return kLog.log(LOG_INFO, "Current Session X-Cache: %s", text.c_str());
    case MV_SESSION_ENGINE_CODE:
      mCurrentSessionInfo.network_error_code = value;
      return kLog.log(LOG_INFO, "Current Session network_error_code: %d", value);
  }
}

int32_t MVSessionRecord::getDownloadStatInfo(IMVLoadController* controller,
                                             MVDownloadStatInfo& info, int64_t nowUs) const {
  MVMessage running;
  // These stand when there is no controller or it leaves the keys alone.
  running.setDouble("download_speed", 0);
  running.setInt32("download_status", 0);
  // Asked before mLock is taken, so the controller may wait for locks of its own.
  if (controller) controller->getInfo(running);

  const std::scoped_lock lock(mLock);
  const MVSessionInfo& session = mCurrentSessionInfo;
  info.error = session.error;
  // On -1 only the error, the URL and the address have been written; the other fields hold what
  // the caller had in them.
  if (!DescribeWay(session, nowUs, info)) return -1;
  info.network_error_code = session.network_error_code;
  info.phase_code = session.phase_code;
  info.income = session.income;
  info.total = mTotal;
  running.findDouble("download_speed", &info.speed);
  running.findInt32("download_status", &info.download_status);
  info.via = "via_" + session.via + "_x_cache_" + session.xCache;
  info.connected_ips = connectedIps();
  Trace(info);
  return 0;
}

void MVSessionRecord::logSizeFailure(int32_t playerId) const {
  // Copies what it needs and unlocks early, so that the many log lines are written from one
  // consistent state without holding up the loader.
  std::unique_lock lock(mLock);
  const MVSessionInfo session = mCurrentSessionInfo;
  const std::string ips = connectedIps();
  lock.unlock();

  using std::to_string;
  const std::pair<const char*, std::string> facts[] = {
      {"ip", session.ip},
      {"start_time", to_string(session.startTime)},
      {"redirect_url", session.redirectUrl},
      {"redirect_ip", session.redirectIp},
      {"redirect_time", to_string(session.redirectTime)},
      {"phase_code", to_string(session.phase_code)},
      {"network_error_code", to_string(session.network_error_code)},
      {"downlaod_range", to_string(session.rangeFirst) + ", " + to_string(session.rangeSecond)},
      {"download error", to_string(session.error)},
      {"download_income", to_string(session.income)},
      {"end_time", to_string(session.endTime)},
      {"download_via", session.via},
      {"conneted_ips", ips},
  };
  kLog.report(LOG_INFO, playerId, "getSize failed, last download session info: url[%s]",
              session.url.c_str());
  for (const auto& [name, value] : facts)
    kLog.report(LOG_INFO, playerId, "===> %s[%s]", name, value.c_str());
}

// The session's income and a preload that was already reached stay as they are.
void MVSessionRecord::clearTotal() {
  const std::scoped_lock lock(mLock);
  mTotal = 0;
}

void MVSessionRecord::setPreloadSize(int64_t size) {
  const std::scoped_lock lock(mLock);
  mPreloadSize = size;
  // With 0 or less the state stays as it was, and addIncome no longer compares. A new size is
  // compared when the next bytes arrive, not here.
  if (size > 0) mPreload = Preload::kRunning;
}

MVSessionRecord::Preload MVSessionRecord::preloadState() const {
  const std::scoped_lock lock(mLock);
  return mPreload;
}

std::string MVSessionRecord::downloadIp() const {
  const std::scoped_lock lock(mLock);
  return mDownloadIp;
}

std::string MVSessionRecord::connectedIps() const {
  std::string text;
  for (const std::string& ip : mConnectedIps) text.append(text.empty() ? "" : "&").append(ip);
  return text;
}

// Only formats what it is given, so the info must have been filled in before; log and client get
// the same text.
void mv_report_closing(const MVListenerSlot& listener, int32_t id, const MVDownloadStatInfo& info) {
  const std::string text = mv_stat_text(info);
  CacheReport(LOG_INFO, id, "VPM Info when Close[%s]", text.c_str());
  MVMessage entries;
  entries.setString("vpm_info", text);
  listener.sendInfo(MV_INFO_CLOSING, std::move(entries));
}
