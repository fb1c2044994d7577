/*
 * Lays out the panel for choosing a renderer: title strip, scrolling rows, a bottom block with two
 * links, and a close button. When the engine reports a changed list, the panel rebuilds deviceArr
 * from the shared player, derives its own height from the number of rows, and has the table make
 * its row views anew. Clicks on rows and links go straight to the delegate and do not pass through
 * the panel.
 */
#include "app/PlayCenter/cast_player/device_list_view.h"

#include <QPainter>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/network/service_call.h"
#include "app/PlayCenter/cast_player/wireless_player.h"
#include "app/PlayCenter/views/play_look.h"
#include "app/kit/images.h"
#include "app/kit/pin_layout.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr int kWidth = 363;
constexpr int kTitleHeight = 47;
constexpr int kRowHeight = 42;
constexpr int kMostRowsShown = 6;
constexpr int kEmptyTableHeight = -10;
constexpr int kBottomHeight = 130;
// The strip starts 10 pixels in and its title another 20, so the text begins at x 30, clear of the
// close button, which ends at 22.
constexpr QRect kTitleStrip(10, 0, kWidth, kTitleHeight);
constexpr QRect kCloseButton(10, 10, 12, 12);

// These count from the bottom block's lower edge.
constexpr QRect kSeparator(20, 115, 323, 1);
constexpr QRect kTipRow(0, 56, kWidth, kRowHeight);
constexpr QRect kFeedbackRow(0, 14, kWidth, kRowHeight);

constexpr QColor kSeparatorColor(0x66, 0x66, 0x66);
constexpr kit::Layer kGround{.background = play_look::kPanelGrey,
                             .cornerRadius = play_look::kPopUpRadius};

}  // namespace

// Members are built in the order of their declaration: bottomView must precede the two links that
// take it as parent. The close button comes last and so lies above the title strip, which covers
// the same spot.
MultiScreenDeviceListView::MultiScreenDeviceListView(
    kit::Weak<MultiScreenDeviceListDelegate> listDelegate, QWidget* parent)
    : FlippedView(parent),
      delegate(std::move(listDelegate)),
      bottomView(new QWidget(this)),
      tipItem(new MultiScreeItemView(bottomView)),
      feedbackItem(new MultiScreeItemView(bottomView)),
      listTitleView(new MVWirelessDeviceListTitleView(kTitleStrip, this)),
      tableView(new kit::RowsView(
          {.numberOfRows = [this] { return numberOfRowsInTableView(); },
           .heightOfRow = [](int) { return kRowHeight; },
           .viewForRow = [this](int row) { return tableViewViewForTableColumn(row); }},
          this)),
      closeButton(new MVImageButton(this)) {
  setAttribute(Qt::WA_NoMousePropagation);  // a click on the panel must not pause the film
  listTitleView->titleLabel->setText("选择投屏设备");
  setUpTable();
  setUpBottomBlock();
  setUpCloseButton();
  // Reading the engine's list also starts the search. Renderers found later arrive through the
  // notification observed below.
  updateWirelessDeviceList();
  kit::Notifications::observe(
      kMXWirelessPlayerEventNotification, this,
      [this](const QVariant& event) { onHandleWirelessPlayerNotification(event); });
}

void MultiScreenDeviceListView::setUpTable() {
  tableView->setFocusPolicy(Qt::NoFocus);
  tableView->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  tableView->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  // Viewport and content both stay unfilled so that the ground painted by the panel shows through.
  tableView->viewport()->setAutoFillBackground(false);
  tableView->widget()->setAutoFillBackground(false);
}

void MultiScreenDeviceListView::setUpBottomBlock() {
  auto* separator = new MVView(bottomView);
  separator->setBackgroundColor(kSeparatorColor);
  // The frames are flipped with the constant because bottomView gets its size only later, in
  // updateWirelessDeviceList(). The tip row, for example, lands at 130 - 56 - 42 = 32 from the
  // top.
  separator->setGeometry(kit::flipped(kSeparator, kBottomHeight));

  tipItem->setGeometry(kit::flipped(kTipRow, kBottomHeight));
  tipItem->setLink("想去大屏看视频？学习投屏小帖士",
                   serviceUrl(services::kHelpPage, "/help/tp-mac"));
  feedbackItem->setGeometry(kit::flipped(kFeedbackRow, kBottomHeight));
  feedbackItem->setLink("有问题，提交反馈",
                        serviceUrl(services::kFeedback, "/feedback-web/web/subtype_170/"));
  // The links need no titleViewDelegate: without a device a click never reaches the offline
  // branch.
  tipItem->delegate = feedbackItem->delegate = delegate;
}

void MultiScreenDeviceListView::setUpCloseButton() {
  closeButton->setGeometry(kCloseButton);
  closeButton->setAccessibleName("关闭");
  closeButton->setNormalImage(kit::image("closeNormal"));
  closeButton->setNormalHighImage(kit::image("closeHighlight"));
  connect(closeButton, &QAbstractButton::clicked, this, [this] { onCloseWindow(); });
}

// Keeps the engine's order but drops types that don't start with "dlna", so an AirPlay renderer
// gets no row even while it is the current one. Without an overlay `current` is empty and no row
// is marked.
QList<MVWirelessDevice> MultiScreenDeviceListView::generateWirelessItemList() {
  const MXCoreWirelessPlayer* player = MXCoreWirelessPlayer::shardeInstance();
  // The engine remembers the renderer of a cast that has ended. The overlay is gone by then.
  const QVariantMap current = player->view() ? player->currentPlayDeviceInfo() : QVariantMap();
  QList<MVWirelessDevice> rows;
  for (const QVariant& info : player->deviceInfoList()) {
    MVWirelessDevice device(info.toMap());
    device.isSelected = device.checkSelected(current);
    if (device.isDlnaType()) rows.append(device);
  }
  return rows;
}

// Two rows give 84; nine give 6 * 42 = 252, and the rest is reached by scrolling.
int MultiScreenDeviceListView::calcTableHeight() const {
  if (deviceArr.isEmpty()) return kEmptyTableHeight;
  return kRowHeight * std::min(numberOfRowsInTableView(), kMostRowsShown);
}

// deviceArr must be replaced first, since the height and the table's callbacks read it. With two
// rows the panel is 47 + 84 + 130 = 261 high and the bottom block starts at 131; with none it is
// 167 high and the block starts at 37. Only the table's own height is held at zero or more.
void MultiScreenDeviceListView::updateWirelessDeviceList() {
  deviceArr = generateWirelessItemList();
  const int tableHeight = calcTableHeight();
  resize(kWidth, kTitleHeight + tableHeight + kBottomHeight);
  tableView->setGeometry(0, kTitleHeight, kWidth, std::max(tableHeight, 0));
  bottomView->setGeometry(0, kTitleHeight + tableHeight, kWidth, kBottomHeight);
  tableView->reloadData();
}

// `row` must be a valid index into deviceArr. The view keeps its own copy of the device, so
// replacing deviceArr does not alter a row already made.
QWidget* MultiScreenDeviceListView::tableViewViewForTableColumn(int row) const {
  auto* view = new MultiScreeItemView;
  view->delegate = delegate;
  view->titleViewDelegate = listTitleView;
  view->setDeviceItem(deviceArr[row]);
  return view;
}

// The title strip observes the same notification separately and reacts to another opType.
void MultiScreenDeviceListView::onHandleWirelessPlayerNotification(const QVariant& event) {
  if (MVHD_stringValueForKey(event, "opType") == "updateDeviceList") updateWirelessDeviceList();
}

void MultiScreenDeviceListView::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  kGround.paint(painter, rect());
}
