#include <gtest/gtest.h>

#include <QHostInfo>

#include "app/PlayCenter/cast_support/cast_source.h"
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

TEST(CastSource, AStreamIsFetchedByTheRendererUnlessItIsOnThisMachine) {
  const QString own = QHostInfo::localHostName();
  const struct {
    QString film, address;
    bool isOnlyHere;
  } cases[] = {
      {"/films/50% a%20b.mp4", "/films/50% a%20b.mp4", true},
      {"file:///films/a%20b.mp4", "/films/a b.mp4", true},
      {"http://nas:8080/电影/1 %20.mp4?key=a%2Bb&c=[1]#t=9",
       "http://nas:8080/%E7%94%B5%E5%BD%B1/1%20%20.mp4?key=a%2Bb&c=[1]", false},
      {"https://films.example/live.m3u8", "https://films.example/live.m3u8", false},
      {"rtsp://192.0.2.1/camera", "rtsp://192.0.2.1/camera", false},
      {"http://localhost.example/1", "http://localhost.example/1", false},
      {"HTTP://LOCALHOST:8080", "http://localhost:8080/", true},
      {"http://127.0.1.1/1", "http://127.0.1.1/1", true},
      {"http://[::1]:8080/1", "http://[::1]:8080/1", true},
      {"http://0.0.0.0:8000/1", "http://0.0.0.0:8000/1", true},
      {"http://" + own + "/1", "http://" + own.toLower() + "/1", true},
      {"rtsp://localhost/camera", "", false},
      {"https://127.0.0.1/1", "", false},
      {"http://viewer:secret@nas/1", "", false},
      {"http://viewer@localhost/1", "", false},
  };
  for (const auto& [film, address, isOnlyHere] : cases) {
    const CastSource source = CastSource::of(film);
    EXPECT_EQ(source.address.toStdString(), address.toStdString());
    EXPECT_EQ(source.isOnlyHere, isOnlyHere) << film.toStdString();
    EXPECT_EQ(source.refusal.isEmpty(), !address.isEmpty()) << film.toStdString();
  }
}

TEST(WirelessUtility, AManufacturerIsEncodedForAUrl) {
  EXPECT_EQ(MXCoreWirelessUtility::URLEncodedString("A-b_c.~ /&视\t"),
            "A-b_c.~%20%2F%26%E8%A7%86\t");
}

}  // namespace
