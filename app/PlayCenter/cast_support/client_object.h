#pragma once

#include <QVariantMap>

#include <cstdint>

// A renderer as the application sees it.
struct ClientObject {
  enum Type : uint64_t { kOther = 0, kDlna = 1, kAirPlay = 2 };

  static Type typeObjectFrom(int64_t coreType) {
    return coreType == kDlna || coreType == kAirPlay ? static_cast<Type>(coreType) : kOther;
  }
  static int32_t typeOf(uint64_t type) { return typeObjectFrom(static_cast<int64_t>(type)); }

  int32_t port = 0;
  int32_t deviceFrm = 0;  // 0: discovered; 1 or 2: from a downloaded list of descriptions
  uint64_t type = kOther;
  QString name = {};
  QString uuid = {};
  QString manufacturer = {};
  QString model = {};
  QString ip = {};
  QString rcsPort = {};
  QString modelVersion = {};
  QString dlnaPort = {};
  QString devDesUrl = {};
};

// A renderer in the casting engine's list.
struct MXCoreMultiScreenDevice : ClientObject {
  static MXCoreMultiScreenDevice createDevice(const ClientObject& client);

  // Who it is, without its ports, description, origin and status.
  MXCoreMultiScreenDevice copyWithZone() const;
  // Whether it has the remote-control service.
  bool isRCSDev() const;
  bool isOnline() const { return deviceStatus != "offline"; }
  // For the device lists and the history.
  QVariantMap toDictionary() const;
  // For the statistics.
  QVariantMap toZTDictionary() const;

  QString deviceFullName = {};
  QString devicePwd = {};
  int64_t devicePort = 0;
  QString encodeManufacture = {};  // filled when it is first needed
  QString deviceStatus = "online";
};
