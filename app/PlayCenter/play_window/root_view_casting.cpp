// The list of renderers and the casting overlay.

#include "app/PlayCenter/barrage_player/barrage_manager.h"
#include "app/PlayCenter/cast_player/device_list_view.h"
#include "app/PlayCenter/cast_player/wireless_player.h"
#include "app/PlayCenter/error_page/error_page.h"
#include "app/PlayCenter/play_window/root_view.h"
#include "app/kit/pin_layout.h"

void RootLayerViewController::titleViewTvVideo() {
  if (titleViewTvViewShow()) return dropDeviceList();
  if (!mDeviceListView) mDeviceListView = new MultiScreenDeviceListView(this, this);
  centreDeviceList();
  mDeviceListView->raise();
  mDeviceListView->show();
  mDeviceListView->setFocus();  // Tab goes on in it.
  MXCoreWirelessPlayer::shardeInstance()->notifyShowDeviceListEvent();
}

bool RootLayerViewController::titleViewTvViewShow() {
  return mDeviceListView && !mDeviceListView->isHidden();
}

// Not pinned: when renderers come, its rows must stay where the viewer is about to click.
void RootLayerViewController::centreDeviceList() {
  if (!mDeviceListView) return;
  const QSize room = (size() - mDeviceListView->size()) / 2;
  mDeviceListView->move(room.width(), std::max(room.height(), 0));
}

void RootLayerViewController::dropDeviceList() {
  if (!mDeviceListView) return;
  mDeviceListView->hide();
  std::exchange(mDeviceListView, nullptr)->deleteLater();
}

bool RootLayerViewController::multiScreenDeviceSelected(
    const std::optional<QVariantMap>& deviceInfo) {
  if (deviceInfo && delegate) delegate->rlProjCurrentVideo(*deviceInfo);
  dropDeviceList();
  return true;
}

void RootLayerViewController::wirelessModel(bool casting) {
  mWirelessMode = casting;
  showControlViews();
  if (casting) showCastingOverlay();
}

// Over the picture and its comments, but under the bars, which control the cast, and under the
// error page of a next video that fails.
void RootLayerViewController::showCastingOverlay() {
  endLoading();
  MXCoreWirelessPlayerView* overlay = MXCoreWirelessPlayer::shardeInstance()->view();
  if (!overlay) return;
  mPins->pin(overlay).fill();
  overlay->setGeometry(rect());
  overlay->stackUnder(mPlayErrorVC);
  if (isDisplayDM()) mBarrageManager->barrageDisplayView()->stackUnder(overlay);
  overlay->show();
  leaveRoomForList();
}
