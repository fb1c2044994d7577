// CMVSimpleController: starting and stopping transfers.

#include <algorithm>
#include <utility>

#include "media/libnetcache/simple/mv_simple_controller.h"
#include "media/libnetcache/simple/simple_log.h"
#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/libnetcache/tools/mv_speed_sampler.h"
#include "media/libnetcache/url/url_rewrites.h"

void CMVSimpleController::checkDownload() {
  if (isDownloading() || !mCurrentNode)
    return kSimpleLog.log(LOG_ERROR, "invalid state in checkDownload");
  if (mBlocks.size() <= bufferMaxSize() / 2 && hasBlocksToLoad()) allocBlocks();

  if (ByteRange range; findDownloadRange(&range)) {
    kSimpleLog.trace("mId[%d], find download range[%ld, %ld]", mId.load(), range.start, range.end);
    startDownload(range);
    return appendToQueue();
  }
  if (mState == LOAD_MANAGER_STATE_PENDDING) return;
  mState = LOAD_MANAGER_STATE_BUFFERFULL;
  kSimpleLog.log(LOG_INFO, "Cannot find empty hole to Download, Change State to BUFFERFULL");
  if (mPreloadSize > 0) notify(MVMessage(MV_NOTICE_BUFFER_FULL));
}

void CMVSimpleController::startDownload(ByteRange range) {
  if (mState != LOAD_MANAGER_STATE_IDLE) {
    return kSimpleLog.log(LOG_ERROR,
                          "start_download state is not LOAD_MANAGER_STATE_IDLE, mState = %d",
                          mState.load());
  }
  mWriteoff = mTransferOffset = range.start;
  mTimestamp = std::max(mv_steady_us(), mTimestamp + 1);
  bool leftProxy = false;
  if (!selectUrl(&leftProxy)) return onNoUrlLeft();

  mForbiddenCode = mError = 0;
  mVia.set({});
  getHttpDnsResult(false);
  chooseRoute(leftProxy);
  doConfigDownloadSpeed();
  consultPeerEngine();
  const DL_Strings headers = requestHeaders();
  const std::string url = announceTransfer(range);

  mTransfer = {mTimestamp, range, ResponseHeaders(url), currUrlType() == MV_URL_P2P};
  mTransfer.traffic.begin(mv_steady_us());
  mMeter.begin(mv_steady_us());
  mState = LOAD_MANAGER_STATE_DOWNLOADING;
  const int64_t length = mUnsized.outgrowsRange && mFileSize <= 0 ? 0 : range.end - range.start;
  const int32_t result =
      DL_Download(mCurrentNode.get(), url, range.start, length, true, userWriteCB, this, headers);
  if (result == DL_OK) return onTransferStarted();
  kSimpleLog.report(LOG_ERROR, mId, "download fail: %d", result);
  mState = LOAD_MANAGER_STATE_IDLE;
  mListener.updateSessionInfo(MV_NOTICE_SESSION, MV_SESSION_ENDED, 0, {});
  mRetryPause.begin();
}

DL_Strings CMVSimpleController::requestHeaders() {
  DL_Strings headers = {mv_user_agent_line(mUserAgent, *mContext->players, mId)};
  kSimpleLog.log(LOG_INFO, "start download, http_user_agent = %s", headers.front().c_str());
  if (mProtoInfoUploadOn) mv_add_proto_info(*mActionsClient, headers);
  return headers;
}

// Makes the first usable URL from mCurCdnUrlIndex on the current one. `leftProxy`: playing begins,
// and so it goes around the proxy.
bool CMVSimpleController::selectUrl(bool* leftProxy) {
  for (; mCurCdnUrlIndex < mCdnUrls.size(); ++mCurCdnUrlIndex) {
    std::string url = mCdnUrls[mCurCdnUrlIndex];
    kSimpleLog.log(LOG_INFO,
                   "hhhh debug, startDownload, mIsResettingDownload(%d), mIsDownloadError(%d), "
                   "mbUseRedirectIp(%d)",
                   mIsResettingDownload, mIsDownloadError, mbUseRedirectIp);
    if ((mIsResettingDownload || mIsDownloadError) && mbUseRedirectIp) {
      // Tells the scheduler which server has failed.
      url += (url.find('?') == url.npos ? "?fct=1&fip=" : "&fct=1&fip=") + mDownloadIp.get();
      mIsResettingDownload = mIsDownloadError = false;
    }
    if (const std::string domain = mDomainAfterNetChanged.get(); !domain.empty())
      url = replaceUrlDomain(url, domain);
    if (mDisableP2pPlayBegin && mFirstSlice && mv_get_url_type(url) == MV_URL_P2P) {
      url = toCdnUrl(url);
      mFirstSlice = 0;
      *leftProxy = true;
    }
    mCurrUrl.set(url);
    if (isLegalUrl(url)) return true;
    mError = MVERR_ILLEGAL_URL;
  }
  return false;
}

void CMVSimpleController::onNoUrlLeft() {
  kSimpleLog.report(LOG_ERROR, mId, "There is no url last(%zu, %zu)", mCurCdnUrlIndex,
                    mCdnUrls.size());
  if (mError == MVERR_ILLEGAL_URL) return failForGood(MVERR_ILLEGAL_URL);
  setPendding(kNoUrl);
}

// Through the proxy, to addresses from HTTP-DNS, or where the system's resolver says.
void CMVSimpleController::chooseRoute(bool leftProxy) {
  const bool localDns = mAddresses.useLocalDns();
  const std::string first = mAddresses.first();
  const bool proxy = !leftProxy && (mDoSwitchCdnToP2p || (!localDns && first == kP2pAddress));
  if (localDns) kSimpleLog.report(LOG_INFO, mId, "Use Local DNS");
  if (localDns || !proxy) resolveHost();
  std::string url = proxy ? proxyUrl() : toCdnUrl(mCurrUrl.get());
  if (proxy)
    kSimpleLog.log(LOG_INFO, "switch_ip_log_tag, doSwitchCdnToP2p concatP2PUrl: %s\n", url.c_str());
  if (!localDns) kSimpleLog.log(LOG_INFO, "switch_ip_log_tag, use httpdns: %s\n", first.c_str());
  mLocalDnsInUse = localDns && !mDoSwitchCdnToP2p;
  mChosenAddress = localDns && !first.empty() ? kLocalDnsAddress : first;

  // A player whose last file went around the proxy begins the next one so too.
  if (std::exchange(mIsFirstTransfer, false) && !mIsLive &&
      !mContext->players->checkActivePlayer(mId))
    url = toCdnUrl(url);
  mCurrUrl.set(std::move(url));
}

void CMVSimpleController::resolveHost() {
  DL_AddResolves(mCurrentNode.get(), mAddresses.host(),
                 mAddresses.useLocalDns() ? DL_Strings() : mAddresses.serverAddresses());
}

void CMVSimpleController::consultPeerEngine() {
  const std::string p2pUrl = proxyUrl();
  const std::string hasData = mvcache_pcdn_query("dsize", p2pUrl.c_str());
  kSimpleLog.log(LOG_INFO, "current segment p2p_status: %s", hasData.c_str());
  if (hasData == "1") mCurrUrl.set(p2pUrl);

  const std::string url = mCurrUrl.get();
  if (mP2pSwitchToCdn && mP2pEnabled) {
    const std::string status = mvcache_pcdn_query("p2p-status", url.c_str());
    kSimpleLog.report(LOG_INFO, mId, "get pcdn status, params: %s, status: %s", url.c_str(),
                      status.c_str());
    if (status.find("p2p_started") != status.npos) {
      clearP2pSwitchToCdn();
      mP2pRestarted = true;
      kSimpleLog.report(LOG_INFO, mId, "p2p_status: %s, re-start pcdn", status.c_str());
    }
  }
  if (mP2pSwitchToCdn) mCurrUrl.set(toCdnUrl(url));
}

std::string CMVSimpleController::proxyUrl() const {
  const std::string& url = mCdnUrls[mCurCdnUrlIndex];
  const std::string& addresses = mAddresses.joinedAddresses();
  kSimpleLog.trace("mId[%d], src[%s], ip[%s]", mId.load(), url.c_str(), addresses.c_str());
  std::string result = concatP2PUrl(url, addresses);
  kSimpleLog.trace("mId[%d], des[%s]", mId.load(), result.c_str());
  return result;
}

// Tells all who want to know. Returns the URL as it goes out.
std::string CMVSimpleController::announceTransfer(ByteRange range) {
  std::string url = mCurrUrl.get();
  kSimpleLog.log(LOG_INFO, "switch_ip_log_tag, begin startDownload, mDoSwitchCdnToP2p (%d)\n",
                 mDoSwitchCdnToP2p.load());
  if (mSwitch.running()) {
    kSimpleLog.report(LOG_INFO, mId, "switch_ip_log_tag, switch %s\n",
                      mDoSwitchCdnToP2p ? "cdn to p2p ##end##" : "ip **end**");
    kSimpleLog.log(LOG_INFO,
                   "switch_ip_log_tag, CMVSimpleController::startDownload, download_url (%s), "
                   "mNeedChangeUrlFromP2pToCdn (%d)\n",
                   url.c_str(), mNeedChangeUrlFromP2pToCdn.load());
  }
  MVMessage session(MV_NOTICE_SESSION);
  session.setString("dl_session_url", url);
  session.setInt64("dl_session_starttime", mv_steady_us());
  session.setInt64("dl_session_range_first", range.start);
  session.setInt64("dl_session_range_second", range.end);
  notify(std::move(session));

  if (!mIsLive) mContext->players->setActivePlayer(mId, mv_get_url_type(url) == MV_URL_P2P);
  if (mUseHttps) url = toHttpsUrl(url);
  mPeerCommands.announce(url);
  url = mv_strip_p2p_param(url);
  kSimpleLog.report(LOG_INFO, mId, "===> Download Start: queue ID[%d], range[%ld, %ld], url[%s]",
                    mId.load(), range.start, range.end, url.c_str());
  MVMessage entries;
  entries.setString("netcache_cur_download_url", url);
  notifyInfo(MV_INFO_DOWNLOAD_URL, std::move(entries));
  return url;
}

void CMVSimpleController::onTransferStarted() {
  kSimpleLog.log(LOG_INFO, "Start Download Success, Change State to DOWNLOADING");
  if (mSwitch.running()) mDoSwitchCdnToP2p = false;
  MVDownloadSpeedSampler::getInstance().start();
  mSampling = true;
  // The data path doesn't report the proxy's address.
  if (mAddresses.useLocalDns() || currUrlType() != MV_URL_P2P || mChosenAddress.empty()) return;
  mDownloadIp.set(mAddresses.first());
  notifyAddress(mAddresses.first());
}

void CMVSimpleController::stopDownload() {
  kSimpleLog.trace("mId[%d], mState[%d]", mId.load(), mState.load());
  if (mState <= LOAD_MANAGER_STATE_IDLE) return;
  endTransfer();
  mState = LOAD_MANAGER_STATE_IDLE;
}

// Also after a transfer has told of its end: the handle is busy until that callback has returned.
void CMVSimpleController::endTransfer() {
  if (!mCurrentNode) return kSimpleLog.log(LOG_ERROR, "mCurrentNode == NULL !!!");
  mBlocks.setWaiting(false);
  DL_StopDownload(mCurrentNode.get());
  mBlocks.setWaiting(true);
  mTransfer.block.reset();
  for (const std::string& address : std::exchange(mTransfer.deadAddresses, {})) {
    // Without data from another one, it may be the network that was down.
    if (mWriteoff > mTransferOffset) mAddresses.putBack(address);
  }
  if (std::exchange(mSampling, false)) MVDownloadSpeedSampler::getInstance().stop();
}

void CMVSimpleController::doConfigDownloadSpeed() {
  const int32_t limitSpeed = mLimitSpeed;
  const int32_t type = mLimitSpeedType;
  if (mContext->config.getInt32("disable_limit_p2p", 0) != 0 && currUrlType() == MV_URL_P2P) return;

  std::unique_lock lock(mSpeedLimitsLock);
  const MVSpeedLimits limits = mSpeedLimits;
  lock.unlock();
  const MVSpeedLimit limit = limits.choose(limitSpeed, type, mId, kSimpleLog);
  if (limitSpeed <= 0 && type == MV_LIMIT_PLAYING) removePendding(false);
  DL_SetDownloadSpeed(mCurrentNode.get(), limit.enable, limit.min, limit.max, limit.adaptive);
}
