// CMVGeneralLoadController: going on at another address.

#include <utility>

#include "media/libnetcache/general/controller_log.h"
#include "media/libnetcache/general/mv_general_load_controller.h"

namespace {
// No further switch to the proxy once more than these were made.
constexpr int32_t kMostProxySwitches = 10;
}  // namespace

void CMVGeneralLoadController::switchAddress(const MVMessage& command) {
  if (!mSwitch.underWay.exchange(true) && beginSwitch(command))
    kSliceLog.log(LOG_INFO, "switch_ip_log_tag, switch ip **start**\n");
}

void CMVGeneralLoadController::switchToProxy(const MVMessage& command) {
  const MVSliceRef head = headTask();
  if (!head || mv_get_url_type(head->url.get()) == MV_URL_P2P) return;
  if (mSwitch.toProxyCount > kMostProxySwitches || mSwitch.toProxy.exchange(true)) return;
  mSwitch.underWay = true;
  if (!beginSwitch(command)) return;
  kSliceLog.log(LOG_INFO, "switch_ip_log_tag, switch cdn to p2p ##start##\n");
  ++mSwitch.toProxyCount;
}

// False when the best address is the one in use.
bool CMVGeneralLoadController::beginSwitch(const MVMessage& command) {
  mSwitch.startUs = mv_steady_us();
  mSwitch.downloadIp = command.int32Or("download_ip", mSwitch.downloadIp);
  mSwitch.waterLevel = command.int32Or("dl_water_level_switch_ip", mSwitch.waterLevel);

  const MVSliceRef head = headTask();
  const bool loading = head && head->status == MVSliceUnit::kDownloading;
  const std::string current = loading ? head->candidateIp.get() : "";
  DL_Strings addresses;
  int32_t timeout = 0;
  if (mActionsClient) mActionsClient->GetIpList(mHost.get(), 1, 0, &addresses, &timeout);
  if (!addresses.empty() && addresses.front() == current) return false;

  MVMessage entries;
  if (!addresses.empty()) entries.setString("candidate_ip", addresses.front());
  entries.setInt32("switch_ip", 1);
  post(MV_LOAD_SLICE_RESET, std::move(entries));
  return true;
}

void CMVGeneralLoadController::onResetDownload(const MVMessage& message) {
  notifyInfo(MV_INFO_DOWNLOAD_FAILED);
  mIsResettingDownload = true;
  kSliceLog.log(LOG_INFO, "hhhh debug, mIsResettingDownload = 1");
  if (const MVSliceRef head = headTask()) {
    if (head->status == MVSliceUnit::kDownloading) {
      recycleHandle(*head);
      head->status = MVSliceUnit::kWaiting;
    }
    if (std::string address; message.findString("candidate_ip", &address))
      head->candidateIp.set(std::move(address));
  }
  if (mState == kAwaitingHandle) mState = kWorking;
  leavePending();
}

// The address before, and the speeds before and after, are not measured.
void CMVGeneralLoadController::endSwitch(const MVSliceUnit& unit, bool success) {
  if (!mSwitch.underWay) return;
  const std::pair<const char*, std::string> facts[] = {
      {"isSuccess", success ? "1" : "0"},
      {"beforeIP", ""},
      {"afterIP", success ? mConnectIp : ""},
      {"realUseIp", std::to_string(mSwitch.downloadIp)},
      {"bufferState", std::to_string(mSwitch.waterLevel)},
      {"sliceID", std::to_string(mLastReportedSliceId)},
      {"slicePos", std::to_string(unit.payload.progress().downloaded)},
      {"switchTime", std::to_string(mv_steady_us() - mSwitch.startUs)},
      {"beforeSwitchSpeed", "-1"},
      {"afterSwitchSpeed", "-1"},
  };
  std::string report;
  for (const auto& [key, value] : facts) report += key + ("=" + value) + ";";
  if (!success) mSwitch.downloadIp = 0;
  mSwitch.underWay = false;

  MVMessage entries;
  entries.setString("switch_ip_slice_info", report);
  notifyInfo(MV_INFO_SWITCH_IP, std::move(entries));
}
