#include "app/UserCenter/login_windows/user_card.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDialog>

#include "app/ComponentCenter/containers/round_avatar.h"
#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/controls/qr_code_generator.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/NUVNotification/commands.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/kit/images.h"

namespace {

constexpr int kCardWidth = 208;
constexpr QMargins kCardMargins(6, 20, 6, 12);
constexpr int kAvatarSize = 64;
constexpr QSize kBadgeSize(32, 18);
constexpr QMargins kNameMargins(10, 0, 10, 0);
constexpr int kButtonHeight = 32;

constexpr QSize kCodeWindowSize(480, 360);
constexpr int kCodeSize = 240;
constexpr int kCodePixels = 1600;

QString levelName(const QString& mmid) {
  static const QHash<QString, QString> names = {
      {"100004", "白银"}, {"100002", "黄金"}, {"100006", "Lumo"}};
  return names.value(mmid);
}

}  // namespace

QPixmap memberBadge(const QImage& picture) {
  if (picture.isNull()) return {};
  QPixmap badge = QPixmap::fromImage(picture.scaled(kBadgeSize * qApp->devicePixelRatio(),
                                                    Qt::KeepAspectRatio, Qt::SmoothTransformation));
  badge.setDevicePixelRatio(qApp->devicePixelRatio());
  return badge;
}

UserInfoViewController::UserInfoViewController(QWidget* parent) : MVView(parent) {
  const UserManager* user = UserManager::sharedInstance();
  setBackgroundColor({});
  auto* exptimeLabel = new QLabel(expiryText(user->mmid, user->vipExptime), this);
  exptimeLabel->setAlignment(Qt::AlignCenter);
  exptimeLabel->setFont(NUVFontManeger::sharedInstance()->fontPingfangRegular12());
  exptimeLabel->setHidden(exptimeLabel->text().isEmpty());

  auto* column = new QVBoxLayout(this);
  column->setContentsMargins(kCardMargins);
  column->setSpacing(8);
  column->addWidget(makeAvatar(), 0, Qt::AlignHCenter);
  column->addLayout(makeNameLine());
  column->addWidget(exptimeLabel);
  column->addLayout(makeButtons());
  setFixedSize(kCardWidth, column->sizeHint().height());
}

QWidget* UserInfoViewController::makeAvatar() {
  auto* avatorImg = new QLabel(this);
  avatorImg->setPixmap(kit::image("userPlaceholder"));
  const auto show = [avatorImg](const QImage& picture, const QByteArray&) {
    if (!picture.isNull()) avatorImg->setPixmap(roundAvatar(picture, kAvatarSize));
  };
  const QUrl avatar(UserManager::sharedInstance()->access_my_info.avatar_large);
  show(kit::recentImage(avatar), {});
  kit::loadImage(avatar, avatorImg, show);
  return avatorImg;
}

QLayout* UserInfoViewController::makeNameLine() {
  const UserManager* user = UserManager::sharedInstance();
  const QUrl badgeUrl(user->vipIconURLString);
  auto* userNameLabel = new MVTextField(user->access_my_info.name, this);
  setPlainToolTip(userNameLabel, user->access_my_info.name);
  userNameLabel->setFont(NUVFontManeger::sharedInstance()->fontPingfangRegular15());
  userNameLabel->setTextColor(badgeUrl.isValid()
                                  ? colorWithString(u"e62d2d")
                                  : MVColorManager::sharedManager()->moduleTitleColor());
  auto* vipSiginImage = new QLabel(this);
  vipSiginImage->setFixedSize(kBadgeSize);
  vipSiginImage->setVisible(badgeUrl.isValid());
  kit::loadImage(badgeUrl, vipSiginImage, [vipSiginImage](const QImage& badge, const QByteArray&) {
    vipSiginImage->setPixmap(memberBadge(badge));
  });

  auto* line = new QHBoxLayout;
  line->setContentsMargins(kNameMargins);
  line->addStretch();
  line->addWidget(userNameLabel);
  line->addWidget(vipSiginImage);
  line->addStretch();
  return line;
}

QLayout* UserInfoViewController::makeButtons() {
  const std::pair<const char*, void (*)()> actions[] = {
      {"个人中心", PersonCenterClick}, {"会员中心", VipCenterClick}, {"退出登录", LoginOutClick}};
  auto* row = new QHBoxLayout;
  for (const auto& [title, action] : actions) {
    auto* button = new MVButton(this);
    button->setNormalColor(MVColorManager::sharedManager()->moduleSubtitleColor());
    button->setTitle(title);
    button->setHoverColor(MVColorManager::sharedManager()->channelSelectedTitleColor());
    button->setOverCursor(QCursor(Qt::PointingHandCursor));
    button->setFixedHeight(kButtonHeight);
    connect(button, &QAbstractButton::clicked, this, action);
    row->addWidget(button);
  }
  return row;
}

QString UserInfoViewController::expiryText(const QString& mmid, const QString& vipExptime) {
  const QDateTime expiry = QDateTime::fromString(vipExptime, "yyyy-MM-dd HH:mm:ss");
  if (!expiry.isValid()) return {};
  const QString stressed =
      "<font color='" + QColor::fromRgbF(1, 0.4f, 0.07f).name() + "'>%1</font>";
  return QString("您的%1会员%2到期")
      .arg(stressed.arg(levelName(mmid)), stressed.arg(expiry.toString("yyyy-MM-dd")));
}

void UserInfoViewController::PersonCenterClick() {
  const QString& link = UserManager::sharedInstance()->access_my_info.link;
  if (!link.isEmpty()) UserManager::goMirvoUrl(link, true);
}

void UserInfoViewController::VipCenterClick() {
  NUVNotification::asyncPostNotify(commands::kShowVipCenter,
                                   "spm=a2h03.12092128.mac_usercard.vip_btn");
}

void UserInfoViewController::LoginOutClick() {
  UserManager::reSet();
  NUVNotification::syncPostNotify(commands::kLogout);
  MVJsonClient::sharedInstance()->reportPV("mvmac_logout");
}

VipMemberWndControl::VipMemberWndControl()
    : WindowController("会员", kCodeWindowSize),
      mCodeImageView(new QLabel),
      mShowTextLabel(new MVTextField) {
  mCodeImageView->setFixedSize(kCodeSize, kCodeSize);
  mCodeImageView->setStyleSheet("background: white");
  mCodeImageView->setScaledContents(true);
  mShowTextLabel->setAlignment(Qt::AlignCenter);
  mShowTextLabel->setWordWrap(true);
  auto* column = new QVBoxLayout(window());
  column->addStretch();
  column->addWidget(mCodeImageView, 0, Qt::AlignHCenter);
  column->addSpacing(12);
  column->addWidget(mShowTextLabel);
  column->addStretch();
}

void VipMemberWndControl::showWindow() {
  mCodeImageView->setPixmap(QRCodeGenerator::qrImageForString(url, kCodePixels));
  mShowTextLabel->setText(showText);
  runModal();
}
