/*
 * Fills the casting switches from three tables, each row pairing a key with a pointer to the field
 * it sets. updateConfigVantorValue walks the tables, looks each key up and stores the answer; it
 * runs once on construction and again on each configuration notification. A further number, flag
 * or list needs a field in the class and a row here.
 */
#include "app/PlayCenter/cast_support/vantor_manager.h"

#include <algorithm>

#include "sdk/kit/notifications.h"

namespace {

using Switches = MXWirelessVantorManager;

// The values stand in the order default, most, least. The look-up is given `most`, while `least`
// is applied afterwards in updateConfigVantorValue.
constexpr struct {
  const char* key;
  uint64_t Switches::*field;
  uint64_t byDefault;
  uint64_t most;
  uint64_t least;
} kNumbers[] = {
    {"proj_retry_count", &Switches::mProjRetryCount, 1, 3, 0},
    {"proj_timeout", &Switches::mProjTimeout, 10, 60, 0},
    {"tp_succ_timeout", &Switches::mProjReqSuccTimeout, 20, 10000, 10},
    {"tp_alive_timeout", &Switches::mProjAliveTimeout, 30, 10000, 20},
    {"upnp_connect_timeout", &Switches::mUpnpConnectTimeout, 10, 100, 5},
};

// These defaults are the ones that count; the `false` in the header is overwritten during
// construction.
constexpr struct {
  const char* key;
  bool Switches::*field;
  bool byDefault;
} kFlags[] = {
    {"show_nowbar", &Switches::mShowNowbar, true},
    {"nowbar_disable_adv", &Switches::mNowbarDisableAdv, false},
    {"metadata_has_url", &Switches::mMetaDataHasURL, true},
    {"proj_ostrel_by_vid", &Switches::mPlayByVid, false},
    {"dev_alive_detect", &Switches::mEnableDevAliveDetect, true},
    {"add_tag_to_proj_url", &Switches::mAddURLTag, false},
    {"save_history_dev", &Switches::mEnableHistoryDev, false},
    {"http_dns", &Switches::mEnableHttpDNS, true},
    {"upnp_unblock_connect", &Switches::mEnableUpnpUnblockConnect, true},
    {"get_kgate_device", &Switches::mEnableGetKgateDevice, false},
    {"get_history_device", &Switches::mEnableGetHistoryDevice, true},
    {"samsung_dlna_tag", &Switches::mAddSamsungDlnaTag, true},
    {"no_ad_for_continuous_proj", &Switches::mContinueProjDisableAdv, false},
    {"filter_kgate_device_by_gateway", &Switches::mFilterKgateDeviceByGateway, true},
    {"process_miniserver_error", &Switches::mProcessMiniServerError, false},
    {"display_history_device", &Switches::mDisplayHistoryDevice, true},
    {"auto_detect_wifi", &Switches::mAutoDetectWifi, true},
};

constexpr struct {
  const char* key;
  QStringList Switches::*field;
} kLists[] = {
    {"proj_by_mp4_manufacturers", &Switches::mOneSegManufactureArr},
    {"add_dlnaopt_manufacturers", &Switches::mDlnaOptManufactureArr},
    {"disable_k_mirvo_url_manufacturers", &Switches::mDisableKMirvoUrlManufactureList},
};

}  // namespace

MXWirelessVantorManager* MXWirelessVantorManager::sharedInstance() {
  static auto* manager = new MXWirelessVantorManager;
  return manager;
}

MXWirelessVantorManager::MXWirelessVantorManager() {
  // Capturing `this` relies on the one manager staying alive, as sharedInstance does not destroy
  // it.
  kit::Notifications::observe(kConfigNotification, this,
                              [this](const QVariant&) { onHandleMultiscreenConfigUpdate(); });
  updateConfigVantorValue();
}

void MXWirelessVantorManager::updateConfigVantorValue() {
  for (const auto& [key, field, byDefault, most, least] : kNumbers) {
    // For tp_alive_timeout the default 30 stays, being above the least value 20; a look-up that
    // gave 5 would be raised to 20.
    this->*field = std::max(checkIntegerValue(key, byDefault, most), least);
  }
  for (const auto& [key, field, byDefault] : kFlags) this->*field = checkBoolValue(key, byDefault);
  // Must follow the loop, which has just set this field from its row.
  mEnableDevAliveDetect = true;  // without it, renderers that were switched off stay listed
  for (const auto& [key, field] : kLists) this->*field = fetchManufactureListByName(key);
  mUpnpVantorData = checkStrValue("upnp_vantor_data", "");
}
