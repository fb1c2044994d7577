// CMVSimpleController: what the source tells it and asks it.

#include "media/libnetcache/simple/mv_simple_controller.h"
#include "media/libnetcache/simple/simple_log.h"

namespace {
constexpr int32_t kHighestQuality = 5;
constexpr int32_t kMostP2pSwitches = 11;

bool Take(const MVMessage& parameters, const char* key, std::atomic<int32_t>& member) {
  int32_t value = 0;
  if (!parameters.findInt32(key, &value)) return false;
  member = value;
  return true;
}
}  // namespace

void CMVSimpleController::config(const MVMessage& parameters) {
  configFile(parameters);
  configLimits(parameters);
  runCommand(parameters);
}

void CMVSimpleController::configFile(const MVMessage& parameters) {
  if (std::string url; parameters.findString("url", &url)) {
    if (url.find("ts_seg_no") != url.npos) mIsHls = 1;
    // Looking its host up takes time, and the caller may hold the cache manager's lock.
    MVMessageRef message = MVMessage::create(kNewUrlMessage);
    message->setString("url", url);
    postMsg(std::move(message));
  }
  if (std::string id; parameters.findString("fileid", &id)) mFileId.set(std::move(id));
  if (const int64_t size = parameters.int64Or("file_size", 0); size > 0) mFileSize = size;
  if (const int32_t live = parameters.int32Or("is_live", -1); live >= 0) mIsLive = live != 0;
  Take(parameters, "ads", mAds);
  Take(parameters, "importent_level", mImportentLevel);
  Take(parameters, "sliceid", mSliceId);
  Take(parameters, "playerid", mId);
  Take(parameters, "first_slice", mFirstSlice);
  Take(parameters, "is_hls", mIsHls);
}

void CMVSimpleController::configLimits(const MVMessage& parameters) {
  if (Take(parameters, "sourcer_buff_size", mBufferMaxSize))
    kSimpleLog.log(LOG_INFO, "mBufferMaxSize: %d", mBufferMaxSize.load());
  if (int64_t size = 0; parameters.findInt64("preload_size", &size)) {
    mPreloadSize = size;
    kSimpleLog.log(LOG_INFO, "!!! Config Preload Size, id(%d), size(%ld)", mId.load(), size);
  }
  if (const int32_t hd = parameters.int32Or("hd", -1); hd >= 0 && hd <= kHighestQuality)
    setSpeedLimitsByHd(hd);
  Take(parameters, "dl_timeout", mDlTimeout);

  const bool newType = Take(parameters, "limit_speed_type", mLimitSpeedType);
  const bool newSpeed = Take(parameters, "limit_speed", mLimitSpeed);
  if (newType || newSpeed) postMsg(MVMessage::create(MV_LOAD_CONFIG_SPEED));
}

void CMVSimpleController::setSpeedLimitsByHd(int32_t hd) {
  const MVSpeedLimits limits = MVSpeedLimits::forQuality(mContext->config, hd, kSimpleLog);
  const std::scoped_lock lock(mSpeedLimitsLock);
  mSpeedLimits = limits;
}

void CMVSimpleController::runCommand(const MVMessage& command) {
  switch (command.msgCode) {
    case MV_CMD_ABORT:
      return postMsg(MVMessage::create(MV_LOAD_ABORT));
    case MV_CMD_RESUME: {
      MVMessageRef forced = MVMessage::create(MV_LOAD_RESUME);
      forced->setInt32("force start", 1);
      return postMsg(std::move(forced));
    }
    case MV_CMD_SWITCH_IP:
      if (mSwitch.running()) return;
      kSimpleLog.report(LOG_INFO, mId, "switch_ip_log_tag, switch ip **start**\n");
      return beginSwitch(command);
    case MV_CMD_SWITCH_TO_P2P:
      return switchCdnToP2p(command);
    case MV_CMD_SWITCH_DOMAIN:
      if (std::string domain; command.findString("switchDomainName", &domain)) {
        kSimpleLog.log(LOG_INFO, "controller config switchDomainName: %s", domain.c_str());
        mDomainAfterNetChanged.set(std::move(domain));
      }
  }
}

void CMVSimpleController::switchCdnToP2p(const MVMessage& command) {
  if (mDoSwitchCdnToP2p.exchange(true)) return;
  if (currUrlType() == MV_URL_P2P || mP2pSwitches >= kMostP2pSwitches) return;
  ++mP2pSwitches;
  mNeedChangeUrlFromP2pToCdn = false;
  kSimpleLog.report(LOG_INFO, mId, "switch_ip_log_tag, switch cdn to p2p ##start##\n");
  beginSwitch(command);
}

void CMVSimpleController::beginSwitch(const MVMessage& command) {
  mSwitch.begin(command.stringOr("download_ip", mDownloadIp.get()),
                command.int32Or("dl_water_level_switch_ip", -1));
  MVMessageRef message = MVMessage::create(MV_LOAD_SWITCH_ADDRESS);
  message->setInt32("switch_ip", 1);
  postMsg(std::move(message));
}

int32_t CMVSimpleController::getInfo(MVMessage& query) {
  const TransferMeter::Figures figures = mMeter.figures();
  const bool downloading = isDownloading();
  MVMessage answers;
  answers.setDouble("download_speed", downloading ? figures.speed : -1);
  answers.setInt32("download_status", downloading);
  answers.setDouble("download_avg_speed", figures.averageKbps());
  answers.setString("host_name", mHost.get());
  query.fillFrom(answers);
  return 0;
}

int32_t CMVSimpleController::getDownloadStatInfo(MVDownloadStatInfo& info) {
  kSimpleLog.trace("mId[%d], Enter CMVSimpleController::getDownloadStatInfo", mId.load());
  DLCurl* const handle = mCurrentNode.get();
  DL_DebugData debug;
  if (DL_GetDownloadDebugData(handle, &debug) != DL_OK) {
    kSimpleLog.log(LOG_ERROR, "mId[%d], DL_GetDownloadDebugData failed, current handle[%p]",
                   mId.load(), static_cast<void*>(handle));
    return -1;
  }
  if (debug.statusText != mCurrUrl.get()) kSimpleLog.log(LOG_INFO, "download url maybe wrong");

  const TransferMeter::Figures figures = mMeter.figures();
  const int64_t elapsedUs = figures.transferStartUs ? mv_steady_us() - figures.transferStartUs : 0;
  info.error = debug.failurePhase;
  info.urlType = currUrlType();
  info.ip = mDownloadIp.get();
  info.url = debug.statusText;
  info.phase_code = debug.phase;
  info.ktime = info.urlType == MV_URL_SCHEDULER ? elapsedUs : figures.schedulerLegUs;
  info.cdntime = info.urlType == MV_URL_SCHEDULER ? 0 : elapsedUs;
  info.income = figures.transferBytes;
  info.total = figures.totalBytes;
  if (DL_GetDownloadSpeed(handle, &info.speed) != DL_OK) info.speed = -1;
  info.via = mVia.get();
  info.network_error_code = debug.engineCode;
  info.httpdns_list = mHttpDnsResult.get();
  info.use_local_dns = mLocalDnsInUse;
  kSimpleLog.log(LOG_INFO,
                 "CMVSimpleController::getDownloadStatInfo, info->network_error_code = %d",
                 info.network_error_code);
  kSimpleLog.trace("mId[%d], Exit CMVSimpleController::getDownloadStatInfo", mId.load());
  return 0;
}
