/*
 * Remembers the renderers met on each Wi-Fi network, newest first, and keeps them in the stored
 * defaults. Everything hangs on curWifiSSID: while it is null nothing is saved and the history
 * reads as empty. trySaveWifiDevice writes the history, and the other methods derive their lists
 * from it without changing it.
 */
#include "app/PlayCenter/cast_support/wifi_dev_manager.h"

#include <algorithm>

#include "app/PlayCenter/cast_support/cast_defaults.h"
#include "app/PlayCenter/cast_support/type_check.h"
#include "app/PlayCenter/cast_support/wireless_utility.h"

namespace {

// Counts the renderer being saved, so a full list of ten keeps at most nine old ones.
constexpr qsizetype kMostDevices = 10;
constexpr qsizetype kMostNetworks = 5;

QString field(const QVariant& device, const QString& key) {
  return TVHTypeCheck::valueForString(device.toMap().value(key));
}

}  // namespace

MXWirelessWifiDevManager* MXWirelessWifiDevManager::sharedInstance() {
  static auto* manager = new MXWirelessWifiDevManager;
  return manager;
}

MXWirelessWifiDevManager::MXWirelessWifiDevManager()
    : allWifiDevDic(cast_defaults::read(cast_defaults::kMXCoreWirelessHistoryDevInfoDic).toMap()) {}

void MXWirelessWifiDevManager::trySaveWifiDevice(const MXCoreMultiScreenDevice& device) {
  if (curWifiSSID.isNull() || device.uuid.isNull() || device.devDesUrl.isNull()) return;
  const QVariantList stored = wifiHistoryDeviceInfoArr();
  QVariantList devices{device.toDictionary()};
  for (const QVariant& known : stored) {
    const QString url = field(known, "desUrl");
    // An address already on the list ends the save, and the order stays as it was.
    if (!url.isNull() && url == device.devDesUrl) return;
    const QString uuid = field(known, "uuid");
    // Dropping the same uuid lets a renderer with a new address replace its old entry and move to
    // the front.
    if (!uuid.isNull() && uuid != device.uuid && devices.size() < kMostDevices) devices += known;
  }
  // Only a network without entries can add a key. With five stored, the last in key order goes,
  // not the oldest, so five remain.
  if (stored.isEmpty() && allWifiDevDic.size() >= kMostNetworks) {
    allWifiDevDic.erase(std::prev(allWifiDevDic.end()));
  }
  allWifiDevDic[curWifiSSID] = devices;
  cast_defaults::write(cast_defaults::kMXCoreWirelessHistoryDevInfoDic, allWifiDevDic);
}

QVariantList MXWirelessWifiDevManager::wifiHistoryDeviceInfoArr() const {
  if (curWifiSSID.isNull()) return {};
  return TVHTypeCheck::valueForArray(allWifiDevDic.value(curWifiSSID)).toList();
}

QVariantList MXWirelessWifiDevManager::offlineWifiHistoryDeviceInfoArr(
    const QVariantList& online) const {
  QVariantList offline;
  for (const QVariant& known : wifiHistoryDeviceInfoArr()) {
    const QString uuid = field(known, "uuid");
    // Entries without a uuid cannot be matched and are left out.
    if (uuid.isNull() || checkExistDevFrom(online, uuid)) continue;
    QVariantMap device = known.toMap();
    device["status"] = "offline";
    device["type"] = "dlna_off";
    offline.append(device);
  }
  return offline;
}

bool MXWirelessWifiDevManager::checkExistDevFrom(const QVariantList& devices, const QString& uuid) {
  return !uuid.isNull() && std::ranges::any_of(devices, [&](const QVariant& device) {
    const QString listed = field(device, "uuid");
    return !listed.isNull() && listed == uuid;
  });
}

QString MXWirelessWifiDevManager::wifiDeviceData() const {
  const QVariantList stored = wifiHistoryDeviceInfoArr();
  if (stored.isEmpty()) return {};
  QVariantList entries;
  for (const QVariant& known : stored) {
    const QString url = field(known, "desUrl");
    if (url.isNull()) continue;
    // Each entry goes in as JSON text, so the outer list holds strings, not objects.
    entries.append(MXCoreWirelessUtility::toJSONString({{"MacAddr", ""}, {"desUrl", url}}));
  }
  return MXCoreWirelessUtility::toJSONString({{"result", entries}});
}
