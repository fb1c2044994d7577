// CMVSimpleController: going from one URL or address to another.

#include <algorithm>
#include <iterator>

#include "media/libnetcache/simple/mv_simple_controller.h"
#include "media/libnetcache/simple/simple_log.h"
#include "media/libnetcache/url/url_list.h"

void CMVSimpleController::takeUrl(const std::string& url) {
  mUrl = url;
  mCurrUrl.set(url);
  kSimpleLog.log(LOG_INFO, "url is : %s", url.c_str());
  kSimpleLog.log(LOG_INFO, "mCurrUrl: %s", url.c_str());
  kSimpleLog.log(LOG_INFO, "mUrl: %s", mUrl.c_str());
  std::vector<std::string> urls = splitUrls(url);
  if (!mMultiCdnEnable) urls.resize(1);
  std::ranges::move(urls, std::back_inserter(mCdnUrls));
  for (size_t i = 0; i < mCdnUrls.size(); ++i)
    kSimpleLog.log(LOG_INFO, "----url[%zu]: %s", i, mCdnUrls[i].c_str());
  mCurCdnUrlIndex = 0;
  getHttpDnsResult(false);
}

void CMVSimpleController::nextCdnUrl() {
  kSimpleLog.report(LOG_INFO, mId, "---use nextCdnUrl: %zu", mCurCdnUrlIndex + 1);
  if (++mCurCdnUrlIndex >= mCdnUrls.size()) mCurCdnUrlIndex = 0;
  if (mMultiCdnEnable && mCurCdnUrlIndex != 0) notify(MVMessage(MV_NOTICE_CDN_SWITCH));
  getHttpDnsResult(true);
}

// Gets the addresses for the current URL. With `reset`, it is the next one's turn.
void CMVSimpleController::getHttpDnsResult(bool reset) {
  if (mCurCdnUrlIndex >= mCdnUrls.size()) return;
  const std::string& url = mCdnUrls[mCurCdnUrlIndex];
  kSimpleLog.log(LOG_INFO, "Current url[%s], index[%zu]", url.c_str(), mCurCdnUrlIndex);
  if (mAddresses.takeHostOf(url)) {
    mChosenAddress.clear();
    mHost.set(mAddresses.host());
    return mHttpDnsResult.set(mAddresses.httpDnsResult());
  }
  mAddresses.refresh();
  if (!reset || mSwitch.running()) return;
  mChosenAddress.clear();
  if (mAddresses.advance()) notify(MVMessage(MV_NOTICE_CDN_SWITCH));
}

void CMVSimpleController::doDownloadReset(const MVMessage& message) {
  if (isStale(message) || (message.contains("seek_off") && isSkipping())) return;
  if (message.int32Or("switch_ip", 0) == 1 && !chooseSwitchTarget()) return mSwitch.cancel();
  notifyInfo(MV_INFO_DOWNLOAD_FAILED);
  stopDownload();
  // What the old transfer has still posted must not pass for news of the next server.
  ++mTimestamp;
  DL_ResetCurlHandle(mCurrentNode.get());
  if (message.int32Or("reset_download_change_cdn", 1) == 0) return;

  mIsResettingDownload = true;
  kSimpleLog.log(LOG_INFO, "hhhh debug, mIsResettingDownload = 1");
  nextCdnUrl();
  if (message.contains("seek_off")) onSeek(message);
}

// A server that ignores the range sends all that lies before it, and would begin anew with that.
bool CMVSimpleController::isSkipping() const {
  double speed = 0;
  return isDownloading() && mWriteoff == mTransferOffset &&
         DL_GetDownloadSpeed(mCurrentNode.get(), &speed) == DL_OK && speed > 0;
}

// False when there is no better address.
bool CMVSimpleController::chooseSwitchTarget() {
  const TransferMeter::Figures figures = mMeter.figures();
  const double speed = mUseCurrentSpeed ? figures.speed : figures.addressSpeed;
  const bool fromProxy = currUrlType() == MV_URL_P2P;
  const std::string address = fromProxy ? kP2pAddress : mChosenAddress;
  if (fromProxy) {
    mNeedChangeUrlFromP2pToCdn = true;
  } else {
    kSimpleLog.log(LOG_INFO,
                   "switch_ip_log_tag, CMVSimpleController::doDownloadReset, updateIpListContext "
                   "ip(%s)\n",
                   address.c_str());
  }
  mSwitch.setBefore(address == kLocalDnsAddress ? address + '(' + mDownloadIp.get() + ')' : address,
                    speed);
  const std::optional<std::string> target = mAddresses.replace(address, speed);
  if (target) mSwitch.setAfter(*target);
  return target.has_value();
}
