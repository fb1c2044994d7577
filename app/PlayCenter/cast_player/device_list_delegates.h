#pragma once

#include <QVariantMap>

#include <optional>

class MultiScreenDeviceListDelegate {
 public:
  // Without a device the viewer has followed a link, and the panel is only to be closed. The call
  // comes from a row's click: use deleteLater().
  virtual bool multiScreenDeviceSelected(const std::optional<QVariantMap>& deviceInfo) = 0;

 protected:
  ~MultiScreenDeviceListDelegate() = default;
};

class DeviceListTitleViewDelegate {
 public:
  virtual void startSearchDevice(const QString& trigger) = 0;

 protected:
  ~DeviceListTitleViewDelegate() = default;
};
