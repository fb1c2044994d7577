#include "app/PlayCenter/cast_player/wireless_player_view.h"

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/PlayCenter/cast_support/base_wireless_player.h"
#include "app/kit/images.h"
#include "app/kit/pin_layout.h"
#include "sdk/kit/notifications.h"

namespace {

constexpr QSize kContainer(800, 100);
constexpr QRect kStateLine(0, -4, 800, 36);  // 28 high, and room for what hangs below the line
constexpr int kLeastMargin = 12;
constexpr QRect kAlert(272, 2, 24, 24);
constexpr QRect kCentredButton(348, 66, 103, 32);
constexpr int kButtonShift = 71;  // to either side, when there are two
constexpr int kStateFontSize = 24;
constexpr int kButtonFontSize = 16;

constexpr QColor kTeal(69, 201, 162, 204);
constexpr QColor kSoftWhite(255, 255, 255, 204);
constexpr QColor kButtonTitle(255, 255, 255, 153);

MVImageButton* makeButton(QWidget* parent, const QString& title) {
  auto* button = new MVImageButton(parent);
  button->setNormalImage(kit::image("round_bordered"));
  button->setNormalHighImage(kit::image("round_bordered_high"));
  button->setFont(mv_systemFontOfSize(kButtonFontSize));
  button->setNormalTitleColor(kButtonTitle);
  button->setHighTitleColor(Qt::white);
  button->setTitle(title);
  return button;
}

}  // namespace

MXCoreWirelessPlayerView::MXCoreWirelessPlayerView(const QString& device, int64_t playerType)
    : containerView(new QWidget(this)),
      projStateTextField(new MVTextField(containerView)),
      alertImageView(new QLabel(containerView)),
      stopButton(makeButton(containerView, "退出投屏")),
      retryButton(makeButton(containerView, "重试")),
      mDevice(device) {
  setBackgroundColor(Qt::black);
  createWidget(playerType);
}

MXCoreWirelessPlayerView::MXCoreWirelessPlayerView(const QString& device)
    : MXCoreWirelessPlayerView(device, 1) {
  setBackgroundColor({});
}

void MXCoreWirelessPlayerView::createWidget(int64_t playerType) {
  auto* pins = new kit::PinLayout(this);
  pins->pin(containerView).center().width(kContainer.width()).height(kContainer.height());

  projStateTextField->setGeometry(kStateLine);
  projStateTextField->setFont(mv_systemFontOfSize(kStateFontSize));
  projStateTextField->setAlignment(Qt::AlignCenter);
  projStateTextField->setTextColor(kTeal);
  alertImageView->setGeometry(kAlert);
  alertImageView->setPixmap(kit::image("alert_icon"));
  alertImageView->hide();

  connect(stopButton, &QAbstractButton::clicked, this, [this] { stopButtonClick(); });
  connect(retryButton, &QAbstractButton::clicked, this, [this] { retryButtonClick(); });
  placeButtons();
  setCurPlayerType(playerType);

  kit::Notifications::observe(kMXWirelessPlayerEventNotification, this, [this](const QVariant& e) {
    const QVariantMap event = e.toMap();
    if (event["opType"] == "showToast") showAlertWithMessageText(event["toast"].toString(), this);
  });
}

void MXCoreWirelessPlayerView::leaveRoom(int atRight) {
  setContentsMargins(0, 0, atRight, 0);
  fitStateLine();
}

// A long name of a renderer is shortened, not cut off at both ends of a small window.
void MXCoreWirelessPlayerView::fitStateLine() {
  const int room = contentsRect().width() - 2 * kLeastMargin;
  const int hidden = std::max(0, kContainer.width() - room) / 2;
  projStateTextField->setGeometry(kStateLine.adjusted(hidden, 0, -hidden, 0));
}

void MXCoreWirelessPlayerView::placeButtons() {
  const int shift = mCurViewMode == kFailed ? kButtonShift : 0;
  stopButton->setGeometry(kCentredButton.translated(shift, 0));
  retryButton->setGeometry(kCentredButton.translated(-shift, 0));
  retryButton->setVisible(mCurViewMode == kFailed);
}

void MXCoreWirelessPlayerView::changeViewMode(Mode mode) {
  if (std::exchange(mCurViewMode, mode) == mode) return;
  placeButtons();
  alertImageView->setVisible(mode == kFailed);
  if (mode == kConnecting) showState("连接中...", kTeal);
  if (mode == kCasting) showDevice();
  if (mode == kFailed) showState("  投屏失败，请重试", kSoftWhite);
}

void MXCoreWirelessPlayerView::showState(const QString& text, const QColor& color) {
  projStateTextField->setText(text);
  projStateTextField->setTextColor(color);
}

void MXCoreWirelessPlayerView::showDevice() {
  if (!mDevice.isNull()) showState("正在投屏到设备:" + mDevice, kSoftWhite);
}

void MXCoreWirelessPlayerView::setDeviceName(const QString& name) {
  mDevice = name;
  showDevice();
}

void MXCoreWirelessPlayerView::setCurPlayerType(int64_t playerType) {
  nowPlayerType = playerType;
  changeViewMode(kConnecting);
}

void MXCoreWirelessPlayerView::setCurPageName(const QString& pageName, const QString& videoId) {
  isNeedHideQualityButton = pageName == "liveplayer" || videoId.isEmpty();
}

void MXCoreWirelessPlayerView::changeVolume(double volume, bool sendToTV) {
  if (sendToTV && delegate) delegate->wirelessChangeVolume(volume);
}

void MXCoreWirelessPlayerView::stopButtonClick() {
  if (delegate) delegate->wirelessStopPlay();
}

void MXCoreWirelessPlayerView::retryButtonClick() {
  if (delegate) delegate->wirelessRetryPlay();
}
