#pragma once

#include "app/ComponentCenter/controls/views.h"
#include "app/PlayCenter/cast_player/device_list_delegates.h"
#include "sdk/kit/weak.h"

class MVImageButton;
class MVTextField;

// One renderer of the device list.
struct MVWirelessDevice {
  explicit MVWirelessDevice(const QVariantMap& info);

  // Whether it is the device that `current` describes.
  bool checkSelected(const QVariantMap& current) const;
  // The remembered ones too.
  bool isDlnaType() const { return type.startsWith("dlna"); }

  bool isOffline;
  bool isSelected = false;
  QVariantMap deviceInfo;
  QString name;
  QString type;
  QString uuid;
  QString manufacturer;
  QString model;
};

// A row of the device list: a renderer, or a link to a web page.
class MultiScreeItemView : public MVView {
 public:
  explicit MultiScreeItemView(QWidget* parent = nullptr);

  void setDeviceItem(const MVWirelessDevice& device);
  void setLink(const QString& title, const QString& url);
  void onHandleClickAction();
  void highLightChanged();

  MVImageButton* const itemButton;
  kit::Weak<MultiScreenDeviceListDelegate> delegate;
  kit::Weak<DeviceListTitleViewDelegate> titleViewDelegate;
  std::optional<MVWirelessDevice> devItem;
  QString webUrl;
  bool highLighted = false;

 protected:
  void enterEvent(QEnterEvent*) override;
  void leaveEvent(QEvent*) override;
  void mousePressEvent(QMouseEvent*) override {}
  void resizeEvent(QResizeEvent* event) override;

 private:
  void showName();
};

// The device list's title, with the refresh button, or for a while after a click on it a notice.
class MVWirelessDeviceListTitleView : public QWidget, public DeviceListTitleViewDelegate {
 public:
  MVWirelessDeviceListTitleView(const QRect& frame, QWidget* parent);

  void onHandleRefreshAction() { startSearchDevice("refreshButton"); }
  void startSearchDevice(const QString& trigger) override;
  void resetDeviceListStatusView();
  void onHandleWirelessPlayerNotification(const QVariant& event);

  MVTextField* const titleLabel;
  QWidget* const topRightContainerView;
  MVTextField* const statusLabel;
  MVImageButton* const refreshButton;

 private:
  void initSubViews(const QRect& frame);
};
