#include "app/PlayCenter/cast_support/client_object.h"

#include "app/ComponentCenter/network/service_call.h"

namespace {

QString orElse(const QString& text, const QString& fallback = "") {
  return text.isNull() ? fallback : text;
}

}  // namespace

MXCoreMultiScreenDevice MXCoreMultiScreenDevice::createDevice(const ClientObject& client) {
  MXCoreMultiScreenDevice device{client};
  device.port = 0;
  return device;
}

MXCoreMultiScreenDevice MXCoreMultiScreenDevice::copyWithZone() const {
  const ClientObject client{.type = type,
                            .name = name,
                            .uuid = uuid,
                            .manufacturer = manufacturer,
                            .model = model,
                            .ip = ip};
  return {client, deviceFullName, devicePwd, devicePort, {}, {}};
}

bool MXCoreMultiScreenDevice::isRCSDev() const {
  const QString prefix = serviceKey(service_keys::kRcsManufacturerPrefix);
  return !prefix.isEmpty() && manufacturer.startsWith(prefix);
}

QVariantMap MXCoreMultiScreenDevice::toDictionary() const {
  return {{"type", type == kAirPlay ? "airplay" : "dlna"},
          {"name", orElse(name)},
          {"fullName", orElse(deviceFullName, orElse(name))},
          {"ip", orElse(ip)},
          {"uuid", orElse(uuid)},
          {"manufacturer", orElse(manufacturer)},
          {"model", orElse(model)},
          {"rcsPort", orElse(rcsPort, "13510")},
          {"rcs", type == kDlna && isRCSDev() ? "on" : "off"},
          {"desUrl", orElse(devDesUrl)},
          {"status", orElse(deviceStatus, "online")}};
}

QVariantMap MXCoreMultiScreenDevice::toZTDictionary() const {
  return {{"tvdev_type", type == kAirPlay ? "2" : "1"},
          {"tvdev_name", orElse(name, "-1")},
          {"tvdev_ip", orElse(ip, "-1")},
          {"tvdev_uuid", orElse(uuid, "-1")},
          {"tvdev_manufacture", orElse(manufacturer, "-1")},
          {"tvdev_model", orElse(model, "-1")},
          {"tvdev_modelversion", orElse(modelVersion, "-1")},
          {"tvdev_port", orElse(dlnaPort, "-1")},
          {"tvdev_from", QString::number(deviceFrm)}};
}
