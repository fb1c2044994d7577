#include "app/PlayCenter/popovers/report_view.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QPainter>
#include <QRadioButton>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/network/gateway_interface.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/PlayCenter/views/play_look.h"
#include "app/kit/pin_layout.h"
#include "common/xo/util/support_helpers.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

using namespace play_look;

namespace {

constexpr QSize kSize(300, 182);  // fits the smallest window
constexpr int kFromRight = 5;
constexpr int kFromTop = 40;
constexpr int kPadding = 20;
constexpr int kThanksMs = 2000;
constexpr char kThanks[] = "感谢您的举报，我们会尽快处理";
constexpr char kNotSent[] = "举报失败，请稍后重试";

constexpr struct {
  const char* identifier;
  const char* caption;
} kReasons[] = {
    {"impeachillegal", "违法违规"}, {"impeachterror", "恐怖极端"},
    {"impeachviolent", "血腥暴力"}, {"impeachpornographic", "色情低俗"},
    {"impeachtrash", "垃圾广告"},   {"impeachunderage", "危害未成年人"},
};

constexpr char kReasonLook[] = R"(
  QRadioButton { color: #d9d9d9; }
  QRadioButton::indicator { width: 10px; height: 10px; border: 2px solid #777; border-radius: 7px; }
  QRadioButton::indicator:checked { border-color: #148aff; background: #148aff; }
)";

}  // namespace

void ReportVideoView::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  kit::Layer{.background = kPanelGrey, .cornerRadius = kPopUpRadius}.paint(
      painter, rect().adjusted(3, 3, -3, -3));
}

ReportVideoViewController::ReportVideoViewController(QWidget* parent)
    : ReportVideoView(parent),
      mFirstView(new QWidget(this)),
      mSecondView(makeLabel(this, "", 14)),
      mVideoTitleLabel(makeLabel(mFirstView, "", 12, white(0.5))),
      mCommitBtn(makeFilledButton(mFirstView, "提交", kHighlightBlue, [this] { commitReport(); })),
      mReasons(new QButtonGroup(this)) {
  setFixedSize(kSize);
  hide();
  buildFirstView();
  mSecondView->setAlignment(Qt::AlignCenter);
  auto* pins = new kit::PinLayout(this);
  pins->pin(mFirstView).fill();
  pins->pin(mSecondView).fill();
  pins->pin(makeImageButton(this, "panel_close", "关闭", [this] { closeBtn(); }))
      .top(kPadding - 4)
      .right(kPadding - 4);
  connect(mReasons, &QButtonGroup::buttonClicked, this, &ReportVideoViewController::checkBtn);
  setUpOneShot(mCloseTimer, kThanksMs, [this] { SeekTimeOut(); });
  reset();
}

void ReportVideoViewController::buildFirstView() {
  mFirstView->setStyleSheet(kReasonLook);
  auto* grid = new QGridLayout(mFirstView);
  grid->setContentsMargins(kPadding, kPadding - 8, kPadding, kPadding - 8);
  grid->setVerticalSpacing(2);
  grid->addWidget(makeLabel(mFirstView, "举报视频", 15), 0, 0, 1, 2);
  grid->addWidget(mVideoTitleLabel, 1, 0, 1, 2);
  grid->setRowMinimumHeight(1, 24);
  for (int i = 0; i < std::ssize(kReasons); ++i) {
    auto* button = new QRadioButton(kReasons[i].caption);
    button->setFont(mv_pingfangRegularFontWithSize(13));
    button->setFocusPolicy(Qt::TabFocus);
    mReasons->addButton(button, i);
    grid->addWidget(button, 2 + i / 2, i % 2, Qt::AlignLeft);  // A click counts on the text.
  }
  const int lastRow = grid->rowCount();
  grid->addWidget(mCommitBtn, lastRow, 0, 1, 2, Qt::AlignHCenter | Qt::AlignBottom);
  grid->setRowStretch(lastRow, 1);
}

void ReportVideoViewController::reportVideo(const QVariantMap& param) {
  mParam = param;
  if (MVHD_boolValueForKey(param, "isLocal")) {
    showAlertWithMessageText("仅支持举报在线视频", superView());
  } else if (!MVHD_boolValueForKey(param, "isLogin")) {
    showAlertWithMessageText("请先登录", superView());
  } else if (!isHidden()) {
    hide();
    reset();
  } else {
    showAlertWithMessageText("", "您确定要举报当前视频么？", "取消", "去举报", superView(), nullptr,
                             [self = QPointer(this)] {
                               if (self) self->reportVideo();
                             });
  }
}

void ReportVideoViewController::reportVideo() {
  QWidget* view = superView();
  if (!view) return;
  auto* pins =
      view->layout() ? dynamic_cast<kit::PinLayout*>(view->layout()) : new kit::PinLayout(view);
  pins->pin(this).top(kFromTop).right(kFromRight).width(kSize.width()).height(kSize.height());
  mVideoTitleLabel->setText(MVHD_stringValueForKey(mParam, "title"));
  raise();
  show();
  setFocus();  // Tab goes on in it.
}

QWidget* ReportVideoViewController::superView() const {
  return mParam.value("superView").value<QWidget*>();
}

void ReportVideoViewController::checkBtn() { mCommitBtn->setEnabled(mReasons->checkedButton()); }

void ReportVideoViewController::commitReport() {
  if (!mReasons->checkedButton()) return;
  mCommitBtn->setEnabled(false);
  feedback();
  MVJsonClient::sharedInstance()->reportPV("play_complain_submit");
}

// After a refusal the reasons come back, with the viewer's choice.
void ReportVideoViewController::showOutcome(bool accepted) {
  mSecondView->setText(accepted ? kThanks : kNotSent);
  mFirstView->hide();
  mSecondView->show();
  mWasAccepted = accepted;
  mCloseTimer.start();
}

void ReportVideoViewController::feedback() {
  const QString appInfo =
      QString::fromStdString(SystemInfor::appVersion() + ':' + SystemInfor::osVersion() + ':' +
                             SystemInfor::deviceType()) +
      "::::::::" + ZTDevice::ztdid() + ':';
  const QVariantMap extra{{"vid", presentText(MVHD_stringValueForKey(mParam, "vid"))},
                          {"mxid", presentText(MVHD_stringValueForKey(mParam, "mxid"))},
                          {"playid", ""}};
  const QVariantMap parameters{
      {"apptype", "mirvo_mac"},
      {"content", ""},
      {"contact", ""},
      {"appInfo", appInfo},
      {"fromUser", ""},
      {"outterUserNick", ""},
      {"ztdid", ZTDevice::ztdid()},
      {"imageAddrs", "[]"},
      {"bizIdentifiersLevel1", "[]"},
      {"bizIdentifiers", QString(R"(["%1"])").arg(kReasons[mReasons->checkedId()].identifier)},
      {"fromPage", "nuv_pc_mac_举报"},
      {"extra", toString(extra)},
  };
  const auto isWanted = [self = QPointer(this), resets = mResets] {
    return self && self->mResets == resets;
  };
  KgateSDKInterface::sharedClient()->requestWithApiName(
      "kgate.corvana.abird.user.feedback", {}, {}, parameters, 1,
      [isWanted, this](const QString&, const KgateError&) {
        if (isWanted()) showOutcome(true);
      },
      [isWanted, this](const ServiceError& error) {
        logFailure("feedback", error);
        if (isWanted()) showOutcome(false);
      });
}

void ReportVideoViewController::SeekTimeOut() {
  if (!mWasAccepted) {
    mSecondView->hide();
    mFirstView->show();
    return checkBtn();
  }
  hide();
  reset();
}

void ReportVideoViewController::reset() {
  ++mResets;
  mParam.clear();
  mCloseTimer.stop();
  mSecondView->hide();
  mFirstView->show();
  mReasons->setExclusive(false);  // or the last one could not be turned off
  for (QAbstractButton* button : mReasons->buttons()) button->setChecked(false);
  mReasons->setExclusive(true);
  checkBtn();
}
