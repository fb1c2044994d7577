/*
 * Supplies the parts of the device list panel: the record of one renderer, the clickable row and
 * the title strip. A row with a device reports a click to the list's delegate or, when the device
 * is offline, asks the title strip for a new search; a row without one acts as a link. The strip
 * starts searches on the shared MXCoreWirelessPlayer and swaps its refresh button for a notice. A
 * timer or the engine's notification that the search has ended, whichever comes first, brings the
 * button back.
 */
#include "app/PlayCenter/cast_player/device_list_parts.h"

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/PlayCenter/cast_player/wireless_player.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/kit/images.h"
#include "app/kit/pin_layout.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr int kFontSize = 12;
constexpr int kRowPadding = 20;
constexpr char kOfflineMark[] = "（不在范围内）";
constexpr QColor kLinkColor(0xa9, 0xa9, 0xa9);
constexpr QColor kSelectedColor(0x36, 0xc2, 0xff);
constexpr QColor kHoverColor(255, 255, 255, 51);
constexpr QColor kStatusColor(255, 255, 255, 153);

// The title strip's frames count from its bottom.
constexpr int kRightWidth = 110;
// The notice and the button overlap, at x 0 to 97 and 46 to 77 of the right-hand container, so
// only one of them may be visible at a time.
constexpr QRect kStatusLabel(0, 12, 98, 16);
constexpr QRect kRefreshButton(46, 5, 32, 32);
constexpr std::chrono::seconds kSearchShownFor{5};

}  // namespace

// A missing key reads as an invalid QVariant, so a device without a status counts as online. The
// whole map is kept because a click on the row hands it on.
MVWirelessDevice::MVWirelessDevice(const QVariantMap& info)
    : isOffline(info["status"] == "offline"),
      deviceInfo(info),
      name(textOf(info["name"])),
      type(textOf(info["type"])),
      uuid(textOf(info["uuid"])),
      manufacturer(textOf(info["manufacturer"])),
      model(textOf(info["model"])) {}

// Types must be equal first, then the uuid decides for "dlna" and the name for "airplay". Any
// other type gives false, even one that merely starts with "dlna", and so does an empty `current`.
bool MVWirelessDevice::checkSelected(const QVariantMap& current) const {
  if (current["type"] != type) return false;
  return (type == "dlna" && current["uuid"] == uuid) ||
         (type == "airplay" && current["name"] == name);
}

MultiScreeItemView::MultiScreeItemView(QWidget* parent)
    : MVView(parent), itemButton(new MVImageButton(this)) {
  (new kit::PinLayout(this))->pin(itemButton).fill();
  itemButton->setFont(mv_systemFontOfSize(kFontSize));
  itemButton->setContentsMargins(kRowPadding, 0, kRowPadding, 0);
  connect(itemButton, &QAbstractButton::clicked, this, [this] { onHandleClickAction(); });
  highLightChanged();
}

void MultiScreeItemView::setDeviceItem(const MVWirelessDevice& device) {
  devItem = device;
  showName();
  highLightChanged();
}

// A long name leaves room for what follows it.
void MultiScreeItemView::showName() {
  QString title = devItem->name;
  if (devItem->isOffline) {
    // For example, a row 363 wide with a mark 83 wide leaves 363 - 40 - 83 = 240 pixels for the
    // name.
    const QFontMetrics metrics = itemButton->fontMetrics();
    const int room = width() - 2 * kRowPadding - metrics.horizontalAdvance(kOfflineMark);
    title = metrics.elidedText(title, Qt::ElideRight, room) + kOfflineMark;
  }
  itemButton->setTitle(title);
  itemButton->setShortcut({});  // an "&" in the name has made one
}

// The room for an offline name depends on the width, and setDeviceItem() may run before the row
// has its final one. A link has no device, and showName() must not run without one.
void MultiScreeItemView::resizeEvent(QResizeEvent* event) {
  MVView::resizeEvent(event);
  if (devItem) showName();
}

void MultiScreeItemView::setLink(const QString& title, const QString& url) {
  webUrl = presentText(url);
  itemButton->setTitle(title);
  highLightChanged();
}

// Works out both colours afresh from highLighted, devItem and webUrl, so it must follow a change
// to any of them. The link colour depends on webUrl being non-null, not on it being non-empty.
void MultiScreeItemView::highLightChanged() {
  setBackgroundColor(highLighted ? kHoverColor : QColor());
  const QColor deviceColor = devItem && devItem->isSelected ? kSelectedColor : Qt::white;
  itemButton->setNormalTitleColor(webUrl.isNull() ? deviceColor : kLinkColor);
}

void MultiScreeItemView::enterEvent(QEnterEvent*) {
  highLighted = true;
  highLightChanged();
}

void MultiScreeItemView::leaveEvent(QEvent*) {
  highLighted = false;
  highLightChanged();
}

// An offline device is not handed to the list's delegate: the click only starts a search. A link
// with an empty address opens nothing, yet still reports std::nullopt so that the panel closes.
void MultiScreeItemView::onHandleClickAction() {
  if (!devItem) {
    if (!webUrl.isEmpty()) UserManager::goMirvoUrl(webUrl, true);
    if (delegate) delegate->multiScreenDeviceSelected(std::nullopt);
  } else if (devItem->isOffline) {
    if (titleViewDelegate) titleViewDelegate->startSearchDevice("offlineDevice");
  } else if (delegate) {
    delegate->multiScreenDeviceSelected(devItem->deviceInfo);
  }
}

MVWirelessDeviceListTitleView::MVWirelessDeviceListTitleView(const QRect& frame, QWidget* parent)
    : QWidget(parent),
      titleLabel(new MVTextField(this)),
      topRightContainerView(new QWidget(this)),
      statusLabel(new MVTextField("正在搜索设备...", topRightContainerView)),
      refreshButton(new MVImageButton(topRightContainerView)) {
  initSubViews(frame);
  kit::Notifications::observe(
      kMXWirelessPlayerEventNotification, this,
      [this](const QVariant& event) { onHandleWirelessPlayerNotification(event); });
}

void MVWirelessDeviceListTitleView::initSubViews(const QRect& frame) {
  setGeometry(frame);
  // This frame runs on beneath the right-hand container, which starts at x 253 in a strip 363
  // wide. The container is created later, so it lies on top and its button gets the clicks.
  titleLabel->setGeometry(kit::flipped(QRect(20, 12, width() - 24, 16), height()));
  titleLabel->setFont(mv_systemFontOfSize(kFontSize));
  titleLabel->setTextColor(Qt::white);

  topRightContainerView->setGeometry(width() - kRightWidth, 0, kRightWidth, height());
  statusLabel->setGeometry(kit::flipped(kStatusLabel, height()));
  statusLabel->setFont(mv_systemFontOfSize(kFontSize));
  statusLabel->setTextColor(kStatusColor);
  refreshButton->setGeometry(kit::flipped(kRefreshButton, height()));
  refreshButton->setAccessibleName("刷新");
  refreshButton->setNormalImage(kit::image("device_refresh"));
  refreshButton->setNormalHighImage(kit::image("device_refresh_high"));
  connect(refreshButton, &QAbstractButton::clicked, this, [this] { onHandleRefreshAction(); });
  resetDeviceListStatusView();
}

// The trigger has no effect here. An offline row can call this while the button is hidden, so a
// search may begin before the previous notice has gone.
void MVWirelessDeviceListTitleView::startSearchDevice(const QString&) {
  MXCoreWirelessPlayer::shardeInstance()->beginSearchDevices();
  statusLabel->show();
  refreshButton->hide();
  // Only the notice ends after five seconds; the search itself is not stopped. With `this` as
  // context, the call is dropped if the strip is destroyed first.
  QTimer::singleShot(kSearchShownFor, this, [this] { resetDeviceListStatusView(); });
}

void MVWirelessDeviceListTitleView::resetDeviceListStatusView() {
  statusLabel->hide();
  refreshButton->show();
}

// The event may come before or after the timer: resetting twice changes nothing.
void MVWirelessDeviceListTitleView::onHandleWirelessPlayerNotification(const QVariant& event) {
  if (MVHD_stringValueForKey(event, "opType") == "endDeviceSearch") resetDeviceListStatusView();
}
