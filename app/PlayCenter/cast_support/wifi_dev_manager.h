#pragma once

#include "app/PlayCenter/cast_support/client_object.h"

// The renderers that were seen in each of the last few networks, kept between launches. They are
// device dictionaries, newest first. Main thread only.
class MXWirelessWifiDevManager {
 public:
  static MXWirelessWifiDevManager* sharedInstance();

  MXWirelessWifiDevManager();

  void updateWifiSSID(const QString& name) { curWifiSSID = name; }
  void trySaveWifiDevice(const MXCoreMultiScreenDevice& device);
  // Those of the current network.
  QVariantList wifiHistoryDeviceInfoArr() const;
  // Those of them that are not online, with the status "offline" and the type "dlna_off".
  QVariantList offlineWifiHistoryDeviceInfoArr(const QVariantList& online) const;
  static bool checkExistDevFrom(const QVariantList& devices, const QString& uuid);
  // Their descriptions' addresses as downloadDeviceDesUrls takes them; the null text for none.
  QString wifiDeviceData() const;

  QVariantMap allWifiDevDic;  // by the network's name
  QString curWifiSSID;
};
