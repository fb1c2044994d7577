/*
 * Stands in place of the picture with one of three panels: an error, a payment offer or the end of
 * the video. showErrorView first resets the page and then picks the panel by the error's code; for
 * a payment it asks the user manager and shows the panel when the answer arrives. Each reset
 * raises mResets, and late offers and avatars compare that count to see whether they still belong
 * to the page. The buttons pass their wishes to the delegate, to notifications or to the user
 * manager.
 */
#include "app/PlayCenter/error_page/error_page.h"

#include <QBoxLayout>
#include <QLineEdit>
#include <QUrl>

#include "app/ComponentCenter/containers/round_avatar.h"
#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/network/op_error.h"
#include "app/ConfigCenter/prismo/online_config.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/error_page/error_texts.h"
#include "app/PlayCenter/views/play_look.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/kit/images.h"
#include "sdk/kit/notifications.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/url_encode.h"

using namespace play_look;

namespace {

constexpr QColor kBackground(14, 14, 16);
constexpr QColor kQuietButton(58, 59, 63);
constexpr int kPanelWidth = 520;
constexpr int kSpacing = 12;
constexpr int kMessageFontSize = 16;
constexpr int kAvatarSize = 56;
constexpr QSize kPasswordSize(200, 34);
// Applied at the top as well as at the bottom, so the panels keep clear of the lower edge and
// still stay centred in the view.
constexpr int kAboveControlBar = 56;
constexpr char kPasswordLook[] =
    "QLineEdit { color: white; background: #2b2c30; border: 1px solid #4a4c52;"
    "border-radius: 17px; padding: 0 14px } QLineEdit:focus { border-color: #148aff }";

constexpr double kTimeout = 30;
constexpr char kOfferFailed[] = "接受我的膝盖，原谅我的伤害，请您重试";

// A hidden widget takes no room in a box layout. The offer buttons can therefore share one row,
// and whichever is shown stays in the middle together with the home button.
QHBoxLayout* centredRow(std::initializer_list<QWidget*> widgets) {
  auto* row = new QHBoxLayout;
  row->setContentsMargins({});
  row->setSpacing(kSpacing);
  row->addStretch();
  for (QWidget* widget : widgets) row->addWidget(widget);
  row->addStretch();
  return row;
}

QVBoxLayout* columnIn(QWidget* panel) {
  panel->setFixedWidth(kPanelWidth);
  auto* column = new QVBoxLayout(panel);
  column->setSpacing(kSpacing);
  return column;
}

MVTextField* makeLine(QWidget* parent, const QString& text, int fontSize, qreal alpha) {
  MVTextField* label = makeLabel(parent, text, fontSize, white(alpha));
  label->setAlignment(Qt::AlignCenter);
  return label;
}

}  // namespace

// Members are initialised in the order of their declaration, not of this list. The three panels
// and passwordView must therefore be declared before the widgets that take them as parents.
MediaErrorViewController::MediaErrorViewController(QWidget* parent)
    : BlockMouseEventView(parent),
      errorView(new QWidget(this)),
      errorViewTextField(makeLine(errorView, "", kMessageFontSize, 1)),
      errorViewErrorCodeTextField(makeLine(errorView, "", 12, 0.45)),
      retryPlayBtn(makeFilledButton(errorView, "重新播放", kHighlightBlue, [this] { rePlay(); })),
      passwordView(new QWidget(errorView)),
      passwordTextField(new QLineEdit(passwordView)),
      vipView(new QWidget(this)),
      userIconBtn(makeImageButton(vipView, "errorPagelogin", {}, [this] { login(); })),
      userLogoView(makeLine(vipView, "已是会员？点击头像登录", 12, 0.6)),
      userNameTextField(makeLine(vipView, "", 13, 0.8)),
      vipViewTextField(makeLine(vipView, "", kMessageFontSize, 1)),
      openVipBtn(makeFilledButton(vipView, "开通会员", kMembershipGold, [this] { openVip(); })),
      buyVideoBtn(makeFilledButton(vipView, "购买本片", kMembershipGold, [this] { buyOnce(); })),
      useTicketBtn(
          makeFilledButton(vipView, "使用观影券", kMembershipGold, [this] { userTicket(); })),
      endView(new QWidget(this)),
      ztdidTextField(makeLine(errorView, "", 12, 0.5)) {
  setBackgroundColor(kBackground);
  buildErrorView();
  buildVipView();
  buildEndView();
  auto* column = new QVBoxLayout(this);
  column->setContentsMargins(0, kAboveControlBar, 0, kAboveControlBar);
  column->addStretch();
  for (QWidget* panel : {errorView, vipView, endView})
    column->addWidget(panel, 0, Qt::AlignHCenter);
  column->addStretch();

  // Brings the freshly built page into its empty state, with all three panels hidden until
  // showErrorView is called.
  reset();
  // Reads the configuration that is there already; the observer below takes care of later
  // refreshes.
  refreshPrismoConfigSetting();
  kit::Notifications::observe(commands::kPrismoRefresh, this,
                              [this](const QVariant&) { refreshPrismoConfigSetting(); });
}

// Makes a new button on each call, since a widget can lie in just one layout. It starts as a child
// of the page, and adding its row to a panel's layout moves it into that panel, so it hides
// together with it.
MVImageButton* MediaErrorViewController::makeHomeButton() {
  return makeFilledButton(this, "返回首页", kQuietButton, [this] { goHomepage(); });
}

void MediaErrorViewController::buildErrorView() {
  passwordTextField->setFixedSize(kPasswordSize);
  passwordTextField->setFont(mv_pingfangRegularFontWithSize(13));
  passwordTextField->setStyleSheet(kPasswordLook);
  passwordTextField->setEchoMode(QLineEdit::Password);
  passwordTextField->setPlaceholderText("观看密码");
  connect(passwordTextField, &QLineEdit::returnPressed, this, &MediaErrorViewController::enterPlay);
  passwordView->setLayout(
      centredRow({passwordTextField, makeFilledButton(passwordView, "确定", kHighlightBlue,
                                                      [this] { enterPlay(); })}));

  errorViewTextField->setWordWrap(true);
  QVBoxLayout* column = columnIn(errorView);
  column->addWidget(errorViewTextField);
  column->addWidget(errorViewErrorCodeTextField);
  column->addWidget(passwordView);
  column->addLayout(centredRow({retryPlayBtn, makeHomeButton()}));
  column->addWidget(ztdidTextField);
}

void MediaErrorViewController::buildVipView() {
  userIconBtn->setFixedSize(kAvatarSize, kAvatarSize);
  userIconBtn->setAccessibleName("登录");
  QVBoxLayout* column = columnIn(vipView);
  column->addLayout(centredRow({userIconBtn}));
  for (QWidget* line : {userLogoView, userNameTextField, vipViewTextField}) column->addWidget(line);
  column->addLayout(centredRow({openVipBtn, buyVideoBtn, useTicketBtn, makeHomeButton()}));
}

void MediaErrorViewController::buildEndView() {
  QVBoxLayout* column = columnIn(endView);
  column->addWidget(makeLine(endView, "播放结束", kMessageFontSize + 4, 1));
  column->addSpacing(kSpacing);
  column->addLayout(
      centredRow({makeFilledButton(endView, "重新播放", kHighlightBlue, [this] { rePlay(); }),
                  makeHomeButton()}));
}

// Shows the given panel and hides the others. A null pointer matches none of them, so it hides all
// three.
void MediaErrorViewController::showPanel(QWidget* panel) {
  for (QWidget* each : {errorView, vipView, endView}) each->setVisible(each == panel);
}

void MediaErrorViewController::reset() {
  // Makes answers still under way out of date: their callbacks compare the count they captured
  // with this one.
  ++mResets;
  showPanel(nullptr);
  for (QLabel* label : {errorViewTextField, errorViewErrorCodeTextField, vipViewTextField})
    label->clear();
  // The offer code shows the one button it needs and does not hide the others, so a button left
  // visible here would appear beside the next offer.
  for (QWidget* view : std::initializer_list<QWidget*>{
           passwordView, userLogoView, userNameTextField, openVipBtn, buyVideoBtn, useTicketBtn})
    view->hide();
  passwordTextField->clear();
  passwordTextField->clearFocus();  // Hidden, it would still take a Return.
  // updateErrorCodeUI disables the button for some errors, and the other panels do not touch it.
  retryPlayBtn->setEnabled(true);
  mBuyLink = "";
}

// Reset comes first because the panels fill in just their own parts and rely on the rest being
// cleared. A code outside the cases below would leave the page without a panel but would still be
// reported.
void MediaErrorViewController::showErrorView(const OPError& error, const QString& vid) {
  using namespace page_codes;
  reset();
  ztdidTextField->setText(ZTDevice::ztdid());
  switch (error.code) {
    case kFinished:
      // Returns early, so the normal end of a video is not reported as an error.
      return showPanel(endView);
    case kNetwork:
    case kGeneral:
    case kSubscribersOnly:
    case kChannelMembersOnly:
    case kAccount:
    case kNoRights:
      updateErrorCodeUI(error);
      break;
    case kPayment:
      // The answer comes through a callback. Until it does, reset has left all panels hidden.
      updateVipPayOrTicketUI(vid);
      break;
  }
  reportRealTimeErrorLog(error, vid);
}

void MediaErrorViewController::refreshPrismoConfigSetting() {
  const QVariantMap config =
      PrismoOnlineConfig::shareInstance()->configWithKey("mvmac_playerror_cfg").toMap();
  // An empty configuration keeps the list from an earlier refresh instead of wiping it.
  if (!config.isEmpty()) mPlayerrorCfgArray = MVHD_arrayValueForKey(config, "err").toList();
}

// Looks for the first entry whose err_code list has the player's code, and compares as text. With
// one entry for 70 and 80 followed by another for 80, the code 80 gets the text of the first. No
// match gives a null string, on which the caller falls back.
QString MediaErrorViewController::errorDescriptionByPrismo(const QString& playerCode) const {
  for (const QVariant& entry : mPlayerrorCfgArray) {
    for (const QVariant& code : MVHD_arrayValueForKey(entry, "err_code").toList()) {
      if (MVHD_asString(code) == playerCode) return MVHD_stringValueForKey(entry, "err_txt");
    }
  }
  return {};
}

void MediaErrorViewController::updateErrorCodeUI(const OPError& error) {
  // The text from the online configuration wins, then the one the error brings, then the built-in
  // one. An entry with an empty err_txt falls through in the same way as a missing entry.
  QString message = errorDescriptionByPrismo(QString::number(error.playerCode));
  if (message.isEmpty()) message = error.message;
  if (message.isEmpty()) message = getDetailErrorMsg(error.playerCode, error.level2ErrorCode);
  showErrorPanel(message, QString("%1-%2").arg(error.playerCode).arg(error.level2ErrorCode));

  // The player's code decides on the controls, whereas the page code in showErrorView decided on
  // the panel. For a password error the retry button is disabled and the password row takes over.
  const ErrorPanel panel = errorPanelFor(error.playerCode);
  retryPlayBtn->setEnabled(panel == ErrorPanel::WithRetry);
  if (panel != ErrorPanel::Password) return;
  passwordView->show();
  passwordTextField->setFocus();
}

void MediaErrorViewController::showErrorPanel(const QString& message, const QString& code) {
  errorViewTextField->setText(message);
  errorViewErrorCodeTextField->setText("编码：" + code);
  showPanel(errorView);
}

// Asks for the offer that fits this video. The panel depends on the answer, so both callbacks
// check first whether the page still wants it.
void MediaErrorViewController::updateVipPayOrTicketUI(const QString& vid) {
  // Guards against two cases: the page may be gone, which must be tested before mResets is read,
  // or it may have been reset. A request sent at count 4 is dropped once the next error has raised
  // the count to 5.
  const auto isWanted = [self = QPointer(this), resets = mResets] {
    return self && self->mResets == resets;
  };
  UserManager::sharedInstance()->updateVipPayOrTicketUI(
      vid,
      [=, this](const QVariantMap& answer) {
        if (isWanted()) takePayOffer(answer);
      },
      [=, this](const ServiceError& error) {
        if (isWanted()) showErrorPanel(kOfferFailed, QString::number(error ? error->code : 0));
      });
}

// Picks the offer by display_template: 1 and 4 lead to membership, 2 to a ticket, 3 and 5 to a
// purchase. Another value adds neither a text nor an offer button, and the panel still has its
// home button.
void MediaErrorViewController::takePayOffer(const QVariantMap& answer) {
  const QVariantMap offer = answer.value("result").toMap();
  // An answer without a result counts as a failure. Its error text, if there is one, goes into the
  // line for the code, not into the message.
  if (offer.isEmpty())
    return showErrorPanel(
        kOfferFailed, isText(answer.value("error")) ? answer.value("error").toString() : "1000");

  const QString link = MVHD_asString(offer.value("buy_link"));
  const int kind = MVHD_intValueForKey(offer, "display_template");
  if (kind == 1 || kind == 4) updatePaymentNeedLoginUI();
  if (kind == 2) updatePaymentWithTictet(link);
  if (kind == 3 || kind == 5) updatePaymentWithoutTictet(link);
  showPanel(vipView);
}

// Offers membership whether or not the user is logged in; openVip checks the login when the button
// is clicked. It needs no link, unlike the two offers below.
void MediaErrorViewController::updatePaymentNeedLoginUI() {
  showOffer("开通VIP会员可以继续观看完整内容", openVipBtn);
}

// Keeps the link in mBuyLink because the button's handler gets no argument and needs it later, at
// the click.
void MediaErrorViewController::updatePaymentWithTictet(const QString& link) {
  mBuyLink = link;
  showOffer("使用观影券观看完整版", useTicketBtn);
}

void MediaErrorViewController::updatePaymentWithoutTictet(const QString& link) {
  mBuyLink = link;
  showOffer("应版权方要求，本片需要购买观看完整版", buyVideoBtn);
}

// Shows a single button and depends on reset having hidden the others.
void MediaErrorViewController::showOffer(const QString& text, MVImageButton* button) {
  updateUserBlock();
  vipViewTextField->setText(text);
  button->show();
}

// Logged out, the user sees the hint to log in; logged in, the name, if it is not empty. The icon
// is set at once and gives way to the avatar when that has loaded.
void MediaErrorViewController::updateUserBlock() {
  const UserManager* user = UserManager::sharedInstance();
  const MyInfo& info = user->access_my_info;
  userLogoView->setHidden(user->is_login);
  userNameTextField->setText(info.name);
  userNameTextField->setVisible(user->is_login && !info.name.isEmpty());
  userIconBtn->setNormalImage(kit::image(user->is_login ? "userPlaceholder" : "errorPagelogin"));
  if (!user->is_login || info.avatar_large.isEmpty()) return;
  kit::loadImage(QUrl(info.avatar_large), this,
                 [this, resets = mResets](const QImage& image, const QByteArray&) {
                   // A reset since the request, or an image that failed to load, leaves the icon
                   // as it is.
                   if (resets == mResets && !image.isNull())
                     userIconBtn->setNormalImage(roundAvatar(image, kAvatarSize));
                 });
}

// isHidden tells whether the row itself was hidden, not whether it can be seen, so the state of
// the panel around it does not matter. As reset enables the retry button, this also holds on the
// end and payment panels.
bool MediaErrorViewController::canPlayAgain() const {
  return retryPlayBtn->isEnabled() || !passwordView->isHidden();
}

// Serves the retry button and the one on the end panel. The password goes along while its row is
// shown; otherwise the delegate gets an empty map.
void MediaErrorViewController::rePlay() {
  QVariantMap extra;
  if (!passwordView->isHidden()) extra["password"] = presentText(passwordTextField->text());
  if (delegate) delegate->evReplay(extra);
}

void MediaErrorViewController::goHomepage() {
  if (delegate) delegate->evGohome();
}

void MediaErrorViewController::login() {
  if (delegate) delegate->evLogin();
}

void MediaErrorViewController::openVip() {
  // Login goes through the delegate here, while buyOnce posts a notification for it. In both, the
  // user has to click the button again after logging in.
  if (!UserManager::sharedInstance()->is_login) return login();
  NUVNotification::asyncPostNotify(commands::kShowVipCenter);
}

void MediaErrorViewController::buyOnce() {
  if (!UserManager::sharedInstance()->is_login)
    return NUVNotification::asyncPostNotify(commands::kShowLogin);
  if (mBuyLink.isNull()) return alertLostLink();
  UserManager::goMirvoUrl(mBuyLink, false);
}

// Spends the ticket through the saved link and then asks for the video to be played again.
void MediaErrorViewController::userTicket() {
  if (mBuyLink.isNull()) return alertLostLink();
  // The page may be destroyed before the reply comes. The user's tickets are updated even then, as
  // that does not need the page; the replay does.
  const auto used = [self = QPointer(this)](const QVariant&) {
    UserManager::sharedInstance()->updateTicket();
    qInfo("use success");
    if (self && self->delegate) self->delegate->evReplay({});
  };
  MVJsonClient::sharedInstance()->useTicketByLink(
      mBuyLink, kTimeout, used, [self = QPointer(this)](const ServiceError& error) {
        // A refused ticket and a missing link give the user the same alert; the log keeps the
        // actual error.
        if (self) self->alertLostLink();
        logFailure("useTicketByLink", error);
      });
}

void MediaErrorViewController::alertLostLink() {
  showAlertWithMessageText("亲~小维走丢了，请重新登录会员账号后重试", this);
}

// Sends the error's codes and the video to the server and ignores the outcome, as both callbacks
// are null.
void MediaErrorViewController::reportRealTimeErrorLog(const OPError& error, const QString& vid) {
  const QString code = QString::number(error.playerCode);
  const QString level2 = QString::number(error.level2ErrorCode);
  // All three values go in with one call, which replaces the markers in a single pass, so a
  // percent sign with a digit inside vid is not taken for a marker.
  const QString ext = QString("errcode=%1&level2ErrorCode=%2&vid=%3").arg(code, level2, vid);
  // ext is itself a list such as errcode=80&level2ErrorCode=3&vid=abc. Encoding it keeps its
  // separators from mixing with those of the request around it.
  const QVariantMap info{{"maintype", "play"}, {"subtype", "play"},
                         {"key", "playerror"}, {"errcode", code},
                         {"details", level2},  {"ext", UrlEncode::encodeString(ext)}};
  MVJsonClient::sharedInstance()->reportPlayInfo(info, kTimeout, nullptr, nullptr);
}
