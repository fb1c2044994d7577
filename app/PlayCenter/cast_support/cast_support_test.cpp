#include <gtest/gtest.h>

#include "app/PlayCenter/cast_support/wifi_dev_manager.h"
#include "app/PlayCenter/cast_support/wireless_utility.h"
#include "tests/support/temp_folder.h"

namespace {

MXCoreMultiScreenDevice renderer(const QString& uuid, const QString& url) {
  return MXCoreMultiScreenDevice::createDevice({.uuid = uuid, .devDesUrl = url});
}

QString uuidsOf(const QVariantList& devices) {
  QString uuids;
  for (const QVariant& device : devices) uuids += device.toMap()["uuid"].toString();
  return uuids;
}

TEST(RendererHistory, KeepsTheNewestTenOfFiveNetworksBetweenLaunches) {
  const support::TempHome home;
  MXWirelessWifiDevManager history;
  history.updateWifiSSID("home");
  for (const QChar uuid : QString("abcdefghijk")) history.trySaveWifiDevice(renderer(uuid, uuid));
  history.trySaveWifiDevice(renderer("c", "c"));
  history.trySaveWifiDevice(renderer("d", "moved"));
  for (const QChar network : QString("vwxyz")) {
    history.updateWifiSSID(network);
    history.trySaveWifiDevice(renderer("a", "a"));
  }

  MXWirelessWifiDevManager next;
  next.updateWifiSSID("home");
  EXPECT_EQ(next.allWifiDevDic.size(), 5);
  const QVariantList offline =
      next.offlineWifiHistoryDeviceInfoArr({renderer("k", "").toDictionary()});
  EXPECT_EQ(uuidsOf(offline), "djihgfecb");
  EXPECT_EQ(offline.value(0).toMap()["type"], "dlna_off");
}

TEST(WirelessUtility, AManufacturerIsEncodedForAUrl) {
  EXPECT_EQ(MXCoreWirelessUtility::URLEncodedString("A-b_c.~ /&视\t"),
            "A-b_c.~%20%2F%26%E8%A7%86\t");
}

}  // namespace
