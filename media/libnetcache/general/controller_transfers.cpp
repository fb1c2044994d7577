// CMVGeneralLoadController: starting a slice's transfer.

#include <algorithm>
#include <utility>

#include "media/libnetcache/general/controller_log.h"
#include "media/libnetcache/general/mv_general_load_controller.h"
#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/libnetcache/url/mv_ip_adaptive.h"
#include "media/libnetcache/url/url_rewrites.h"

namespace {
bool IsProxyUrl(const std::string& url) { return mv_get_url_type(url) == MV_URL_P2P; }
}  // namespace

std::string CMVGeneralLoadController::aroundProxy(const std::string& url) {
  if (!IsProxyUrl(url)) return url;
  kSliceLog.log(LOG_INFO, "p2p url: %s", url.c_str());
  std::string cdnUrl = toCdnUrl(url);
  kSliceLog.log(LOG_INFO, "cdn url: %s", cdnUrl.c_str());
  return cdnUrl;
}

void CMVGeneralLoadController::startDownload(const MVSliceRef& unit) {
  const SlicePayload::Progress progress = unit->payload.progress();
  if (progress.isWhole()) return onDownloadComplete(unit, MVMessage());
  kSliceLog.log(LOG_INFO,
                "hhhh debug, startDownload, mIsResettingDownload(%d), mIsDownloadError(%d), "
                "unit->useRedirectIp(%d)",
                mIsResettingDownload, mIsDownloadError, unit->useRedirectIp.load());

  const auto size = static_cast<int32_t>(progress.size);
  int32_t connections = 1;
  mActionsClient->GetMultiDownloadInfo(mHost.get(), size, &connections);
  unit->multi = connections > 1;
  DownloadHandle* handle = mTaskManager.allocDownloadHandle(
      unit, connections > 1 ? DownloadHandle::kMulti : DownloadHandle::kSingle);
  if (!handle) {
    kSliceLog.log(LOG_INFO, "there has no idle worker to download");
    mState = kAwaitingHandle;
    return;
  }

  const DL_Strings addresses = chooseAddresses(*unit, connections, size);
  std::string url = applyProxyState(*unit, chooseUrl(*unit, addresses, *handle));
  announceStart(url);
  if (unit->cacheFlag == MVSliceUnit::kMemory && !unit->inMemoryQueue) {
    kSliceLog.log(LOG_INFO, "add new chunk into cache queue. chunk_id(%d)", unit->sliceId);
    queueParcel(unit);
  }
  if (mHttps) url = toHttpsUrl(url);
  mPeerCommands.announce(url);
  if (const int32_t result = startSession(unit, *handle, url, addresses))
    return onStartRefused(*unit, result);

  mSwitch.toProxy = false;
  reportSliceStart(unit->sliceId, url);
  if (IsProxyUrl(url) && !addresses.empty()) reportAddress(addresses.front());
}

DL_Strings CMVGeneralLoadController::chooseAddresses(const MVSliceUnit& unit, int32_t connections,
                                                     int32_t size) {
  DL_Strings addresses;
  if (std::string candidate = unit.candidateIp.get(); !candidate.empty()) {
    addresses.push_back(std::move(candidate));
  } else {
    int32_t timeout = 0;
    mActionsClient->GetIpList(mHost.get(), connections, size, &addresses, &timeout);
  }
  std::string text;
  for (const std::string& address : addresses) text += address + ";";
  kSliceLog.report(LOG_INFO, playerId(), "[%d][%d] IpList From Policy: %s", playerId(),
                   unit.sliceId, text.c_str());
  return addresses;
}

std::string CMVGeneralLoadController::chooseUrl(MVSliceUnit& unit, const DL_Strings& addresses,
                                                DownloadHandle& handle) {
  std::string url = unit.url.get();
  if ((mIsResettingDownload || mIsDownloadError) && unit.useRedirectIp) {
    // Tells the scheduler which of its servers has failed us. Without a query, it would be taken
    // for a part of the path.
    url += (url.find('?') == url.npos ? "?fct=1&fip=" : "&fct=1&fip=") + unit.redirectIp.get();
    mIsResettingDownload = mIsDownloadError = false;
  }
  if (!addresses.empty() && addresses.front() == kP2pAddress) {
    url = concatP2PUrl(url, mProxyIps.get());
  } else {
    url = aroundProxy(url);
    handle.addResolves(mHost.get(), addresses);
  }
  if (!std::exchange(mFirstDownload, false)) return url;

  const bool mayUseProxy = mIsLive || mContext->players->checkActivePlayer(playerId());
  kSliceLog.log(LOG_INFO, "llll debug, getLastDownloadType, enbaleP2PToFristDownload (%d)\n",
                mayUseProxy);
  return mayUseProxy ? url : aroundProxy(url);
}

// The proxy is preferred when it has the slice, and avoided while it is gone.
std::string CMVGeneralLoadController::applyProxyState(MVSliceUnit& unit, std::string url) {
  const std::string sliceUrl = unit.url.get();
  const std::string proxyUrl = concatP2PUrl(sliceUrl, mProxyIps.get());
  const std::string hasData = mvcache_pcdn_query("dsize", proxyUrl.c_str());
  kSliceLog.log(LOG_INFO, "current ts p2p_status: %s", hasData.c_str());
  if (hasData == "1") url = proxyUrl;

  if (mP2pSwitchToCdn && mP2pEnabled) {
    const std::string status = mvcache_pcdn_query("p2p-status", sliceUrl.c_str());
    kSliceLog.log(LOG_INFO, "get pcdn status, params: %s, status: %s", sliceUrl.c_str(),
                  status.c_str());
    if (status.find("p2p_started") != status.npos) {
      clearP2pSwitchToCdn();
      unit.proxyRestarted = true;
      kSliceLog.log(LOG_INFO, "p2p_status: %s, re-start pcdn", status.c_str());
    }
  }
  return mP2pSwitchToCdn ? aroundProxy(url) : url;
}

void CMVGeneralLoadController::announceStart(const std::string& url) {
  if (mSwitch.underWay) {
    kSliceLog.log(LOG_INFO, "switch_ip_log_tag, %s\n",
                  mSwitch.toProxy ? "switch cdn to p2p ##end##" : "switch ip **end**");
  }
  MVMessage entries;
  entries.setString("netcache_cur_download_url", url);
  notifyInfo(MV_INFO_DOWNLOAD_URL, std::move(entries));
  if (!mIsLive) mContext->players->setActivePlayer(playerId(), IsProxyUrl(url));
}

DL_Strings CMVGeneralLoadController::requestHeaders() {
  const std::string userAgent = mv_user_agent_line(mUserAgentLine, *mContext->players, playerId());
  kSliceLog.log(LOG_INFO, "start download, http_user_agent = %s", userAgent.c_str());
  DL_Strings headers = {"Connection: keep-alive", userAgent};
  if (mProtoInfoUpload) mv_add_proto_info(*mActionsClient, headers);
  return headers;
}

int32_t CMVGeneralLoadController::startSession(const MVSliceRef& unit, DownloadHandle& handle,
                                               const std::string& url,
                                               const DL_Strings& addresses) {
  const auto session = std::make_shared<MVDownloadSession>(MVDownloadSession::Setup{
      .playerId = playerId(),
      .handle = handle,
      .controller = *this,
      .players = *mContext->players,
      .unit = unit,
      .dataCallback = [this](int32_t event, int32_t length) { onProgress(event, length); },
      .ipStrategy = mActionsClient.get(),
      .host = mHost.get(),
      .addresses = addresses,
  });
  session->setParams(mTimeouts.firstPacket, mTimeouts.dataReceive, unit->completeTimeout);
  mTaskManager.addDownloadSession(&handle, session);

  const SlicePayload::Progress progress = unit->payload.progress();
  const int64_t nowUs = mv_steady_us();
  mMeter.transferStarts(nowUs);
  mConnectIp.clear();
  if (unit->firstStartUs == 0) unit->firstStartUs = nowUs;
  // With the proxy's marker, by which an error is later laid at the proxy's door.
  unit->downloadUrl.set(url);
  unit->rangeStart = progress.downloaded;
  unit->sessionId = session->id();
  unit->status = MVSliceUnit::kDownloading;
  applySpeedLimits();

  const std::string requestUrl = mv_strip_p2p_param(url);
  const bool resumes = progress.size > 0 && progress.downloaded > 0;
  const int32_t result =
      session->start(requestUrl, progress.downloaded,
                     resumes ? progress.size - progress.downloaded : 0, requestHeaders());
  kSliceLog.report(LOG_INFO, playerId(),
                   "===> Download Start[%d][%" PRId64 "]: type:%d, url:%s, [%" PRId64 ", %" PRId64
                   "]",
                   playerId(), session->id(), unit->multi.load(), requestUrl.c_str(),
                   progress.downloaded, progress.size);
  return result;
}

void CMVGeneralLoadController::onStartRefused(MVSliceUnit& unit, int32_t result) {
  kSliceLog.report(LOG_INFO, playerId(), "====> Download Start failed[%d][%" PRId64 "], (%d)",
                   playerId(), unit.sessionId.load(), result);
  recycleHandle(unit);
  if (!mayRetry(unit, MVERR_OPERATION)) return failSlice(unit, MVERR_HTTP_TIMEOUT);
  unit.status = MVSliceUnit::kWaiting;
}

void CMVGeneralLoadController::reportSliceStart(int32_t sliceId, const std::string& url) {
  if (std::exchange(mLastReportedSliceId, sliceId) == sliceId) return;
  MVMessage entries;
  entries.setInt32("chunk_id", sliceId);
  entries.setInt32("isCDN", mv_get_url_type(url));
  entries.setString("url", url);
  notify(MV_NOTICE_SLICE_URL, std::move(entries));
}

void CMVGeneralLoadController::reportAddress(const std::string& address) {
  mConnectIp = address;
  if (std::ranges::count(mUsedIps, address) == 0) {
    mUsedIpsText.set(mUsedIps.empty() ? address : mUsedIpsText.get() + "&" + address);
    mUsedIps.push_back(address);
  }
  MVMessage entries;
  entries.setString("connect_ip", address);
  entries.setString("httpdns_iplist", mHttpDnsList.get());
  notify(MV_NOTICE_SLICE_ADDRESS, std::move(entries));
}

void CMVGeneralLoadController::applySpeedLimits() {
  const MVSpeedLimit limit =
      mSpeedLimits.choose(mLimitSpeed, mLimitSpeedType, playerId(), kSliceLog);
  for (const MVSliceRef& unit : tasks()) {
    if (unit->status == MVSliceUnit::kDownloading)
      mTaskManager.configDownloadSpeed(unit->sliceId, limit);
  }
}

// On a transfer's thread.
void CMVGeneralLoadController::onProgress(int32_t event, int32_t length) {
  if (event != DL_ET_DATA && event != DL_ET_HEADER && event != DL_ET_PROGRESS) return;
  if (MVMessageRef jitter = mMeter.add(length, mv_steady_us())) postMsg(std::move(jitter));
}
