/*
 * Takes the cover window from a campaign picture to a card for a prize won or missed.
 * configWindowStyle() must come first, as it makes the window that loadUI() fills according to
 * mType. A click on the picture either hands the protocol to CMSH5Protocol or, for a prize
 * protocol, goes through sign-in, confirmation and the award request, whose answer leads to
 * configQbpawardResultStype() and a new card. mIsClaiming keeps further clicks out while a claim
 * is under way.
 */
#include "app/MainCenter/top_cover/cover_controller.h"

#include <QBoxLayout>

#include "app/ComponentCenter/containers/image_views.h"
#include "app/ComponentCenter/controls/views.h"
#include "app/ComponentCenter/network/gateway_interface.h"
#include "app/MainCenter/cms_data/members.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/MainCenter/cms_links/h5_protocol.h"
#include "app/MainCenter/top_cover/report_log.h"
#include "app/UserCenter/login_windows/passport_window.h"
#include "app/UserCenter/session/user_manager.h"

namespace {

constexpr char kPrizeWay[] = "winaward";
constexpr int kWayField = 2;
// The award request reads fields 3 to 6, so seven is the fewest it can work with.
constexpr int kPrizeFields = 7;
constexpr QSize kLargestPicture(640, 440);
constexpr QSize kEmptyPicture(640, 360);
constexpr QMargins kCardMargins(20, 12, 20, 20);
constexpr int kNarrowestCard = 360;

void reportScene(int scene, const QString& activityid) {
  PrismoReportLog::shareInstance()->bpRecordScenePV(scene, activityid);
}

MVTextField* centredLabel(const QFont& font, const QColor& color, const QString& text) {
  MVTextField* label = look::label(nullptr, font, color, text);
  label->setAlignment(Qt::AlignCenter);
  return label;
}

QLabel* makeCoupon(const Qbpawardresult& prize) {
  auto* coupon = new QLabel;
  const QString name = prize.couponImageName();
  coupon->setPixmap(kit::image(name.isNull() ? "kaquanbg_1" : name));
  // The size is in device-independent pixels: a picture of 600 by 200 pixels at ratio 2 takes 300
  // by 100.
  coupon->setFixedSize(coupon->pixmap().deviceIndependentSize().toSize());
  auto* lines = new QVBoxLayout(coupon);
  lines->setAlignment(Qt::AlignVCenter);
  lines->addWidget(centredLabel(look::fonts().fontYaheiBold20(), Qt::white, prize.name));
  if (!prize.validity().isEmpty())
    lines->addWidget(
        centredLabel(look::fonts().fontPingfangRegular12(), Qt::white, prize.validity()));
  return coupon;
}

}  // namespace

// To be called once for a controller: callOnTimeout() adds a connection at each call, and a second
// one would make a tick count twice. A timeout of zero or less means no countdown.
void TopCoverWindowController::configWindowStyle(const QString& protocol, const QString& picurl,
                                                 int timeout, const QString& activityid,
                                                 QWidget* baseWindow) {
  mProtocol = protocol;
  mPicurl = picurl;
  mTimeout = std::max(0, timeout);
  mActivityid = activityid;
  mWindow = std::make_unique<TopCoverWindow>(baseWindow);
  mTimer.callOnTimeout(this, &TopCoverWindowController::timeFireMethod);
  loadUI();
}

void TopCoverWindowController::configQbpawardResultStype(
    const std::optional<Qbpawardresult>& prize) {
  mQbpawardresultObj = prize;
  // kWon goes with a prize that is present, which makeWiningView() relies on when it dereferences
  // it.
  mType = prize ? kWon : kNotWon;
  loadUI();
}

void TopCoverWindowController::loadUI() {
  // The campaign's countdown must not go on to close a result card.
  mTimer.stop();
  mWindow->showCard(mType == kCampaign ? makeActivityView()
                    : mType == kWon    ? makeWiningView()
                                       : makeNotWiningView());
  if (mType == kCampaign && mTimeout > 0) mTimer.start(std::chrono::seconds(1));
}

// Returns the column so that callers can add to it; they reach the card itself through
// parentWidget().
QBoxLayout* TopCoverWindowController::makeCard(const QString& heading) {
  auto* card = new MVView(mWindow.get());
  card->setBackgroundColor(look::colors().searchBackgroundColor());
  card->setBorder(kHairlineColor, 1);
  card->setCornerRadius(mWindow->testAttribute(Qt::WA_TranslucentBackground) ? 8 : 0);
  card->setMinimumWidth(kNarrowestCard);
  auto* close = new NSImageViewWithClick;
  close->setPixmap(kit::image("topCoverClose"));
  close->addTaget(this, [this](auto*) { closeBtnClick(); });

  auto* top = new QHBoxLayout;
  top->addWidget(look::label(card, look::fonts().fontYaheiBold16(),
                             look::colors().moduleTitleColor(), heading));
  top->addStretch();
  // The same test as in loadUI(), so the countdown labels exist when the timer runs.
  if (mType == kCampaign && mTimeout > 0) {
    mTextField = look::label(card, look::fonts().fontPingfangRegular14(), look::kGrey, "自动关闭");
    mTimeoutField = look::label(card, look::fonts().fontYaheiBold14(), look::kAccent,
                                QString("%1s").arg(mTimeout));
    top->addWidget(mTextField);
    top->addWidget(mTimeoutField);
  }
  top->addWidget(close);
  auto* column = new QVBoxLayout(card);
  column->setContentsMargins(kCardMargins);
  column->setSpacing(12);
  column->addLayout(top);
  return column;
}

QWidget* TopCoverWindowController::makeActivityView() {
  QBoxLayout* column = makeCard("活动");
  QWidget* card = column->parentWidget();
  auto* picture = new NSImageViewWithClick;
  picture->setFixedSize(kEmptyPicture);
  picture->addTaget(this, [this](auto*) { imageClick(); });
  column->addWidget(picture, 0, Qt::AlignHCenter);
  kit::loadImage(QUrl(mPicurl), this, [=, this](const QImage& image, auto&) {
    // By now a result may have replaced the campaign card, so picture and card are touched only
    // while mType is still kCampaign. A failed load leaves the empty picture, which can still be
    // clicked.
    if (image.isNull() || mType != kCampaign) return;
    // Small pictures are enlarged too: 320 by 160 becomes 640 by 320, while 800 by 800 becomes 440
    // by 440.
    picture->setFixedSize(image.size().scaled(kLargestPicture, Qt::KeepAspectRatio));
    picture->setScaledContents(true);
    picture->setPixmap(QPixmap::fromImage(image));
    mWindow->showCard(card);
  });
  return card;
}

QWidget* TopCoverWindowController::makeWiningView() {
  QBoxLayout* column = makeCard("恭喜中奖");
  column->addWidget(makeCoupon(*mQbpawardresultObj), 0, Qt::AlignHCenter);
  if (const int count = mQbpawardresultObj->award_count; count > 0) {
    column->addWidget(centredLabel(look::fonts().fontPingfangRegular14(),
                                   look::colors().moduleSubtitleColor(),
                                   QString("共获得奖品%1个").arg(count)));
  }
  return column->parentWidget();
}

QWidget* TopCoverWindowController::makeNotWiningView() {
  QBoxLayout* column = makeCard("很遗憾");
  MVTextField* text = centredLabel(look::fonts().fontPingfangRegular15(),
                                   look::colors().moduleSubtitleColor(), "这次没有中奖，谢谢参与");
  text->setMinimumHeight(80);
  column->addWidget(text);
  return column->parentWidget();
}

void TopCoverWindowController::timeFireMethod() {
  if (!mTimeoutField) return;
  // A timeout of 3 goes to 2s, 1s and 0s, and the window closes at 0s. Unlike closeBtnClick(),
  // this reports no close.
  mTimeoutField->setText(QString("%1s").arg(--mTimeout));
  if (mTimeout > 0) return;
  mTimer.stop();
  mWindow->close();
}

void TopCoverWindowController::closeBtnClick() {
  mTimer.stop();
  if (mType == kCampaign) reportScene(PrismoReportLog::kClose, mActivityid);
  mWindow->close();
}

void TopCoverWindowController::imageClick() {
  if (mIsClaiming) return;
  // The viewer has acted, so the cover must no longer close by itself, whatever follows from the
  // click.
  mTimer.stop();
  for (QWidget* countdown : {mTextField, mTimeoutField}) {
    if (countdown) countdown->hide();
  }
  if (mProtocol.isNull() || mActivityid.isNull())
    return reportScene(PrismoReportLog::kUnknown, mActivityid.isNull() ? "unknow" : mActivityid);
  const QStringList fields = mProtocol.split('|');
  if (fields.size() <= kWayField) return;
  // "a|b|winaward|c|d|e|f" has the prize way in field 2 and goes on to the claim. With another
  // word there, the cover closes and the protocol is handed on.
  if (fields[kWayField] != kPrizeWay) {
    mWindow->close();
    CMSH5Protocol::parseH5Protocol(mActivityid, mProtocol);
    return reportScene(PrismoReportLog::kClick, mActivityid);
  }
  // The claim names the viewer by the tokens alone. What else is told of the account comes later.
  if (UserManager::sharedInstance()->isLogin() || signIn()) claim();
}

bool TopCoverWindowController::signIn() {
  reportScene(PrismoReportLog::kLogin, mActivityid);
  // The modal login runs an event loop in which this controller may be deleted, so self is checked
  // before a member is touched again.
  const QPointer self(this);
  PSPLoginWndController login;
  login.center();
  login.runModal();
  if (!self) return false;
  if (login.loginSuccess() != PSPLoginWndController::kClosed)
    return UserManager::sharedInstance()->isLogin();
  // Closing the login counts as closing the cover and is reported the same way.
  closeBtnClick();
  return false;
}

void TopCoverWindowController::claim() {
  mIsClaiming = true;
  confirmScene(PrismoReportLog::kClick, mActivityid, [self = QPointer(this)](bool accepted) {
    if (!self) return;
    // Cleared before going on: requestWinaward() sets it again once its fields are checked, and if
    // it returns early the picture can be clicked again.
    self->mIsClaiming = false;
    accepted ? self->requestWinaward() : self->configQbpawardResultStype(std::nullopt);
  });
}

void TopCoverWindowController::requestWinaward() {
  const QStringList fields = mProtocol.split('|');
  if (fields.size() < kPrizeFields || fields[kWayField] != kPrizeWay) return;
  mIsClaiming = true;
  mCb = new KgateExtRequestCallback(this);
  mCb->installCallbackAction([this](const QVariant& answer) { takeAward(answer); },
                             [this](const QVariant&) {
                               // The campaign card stays, and a new click can start the claim
                               // again.
                               mIsClaiming = false;
                               qWarning("requestWinaward failure");
                             });
  KgateSDKInterface::sharedClient()->KgateSecurySet(fields[3], fields[4], fields[5], fields[6],
                                                    mCb);
}

void TopCoverWindowController::takeAward(const QVariant& answer) {
  mIsClaiming = false;
  const Members data = Members{answer}["data"];
  const QVariant code = data.map("e").value("code");
  // The code is read from "e" inside "data". Without a text there the present card stays; a text
  // other than "SUCCESS" brings the card for no prize.
  if (!isText(code)) return;
  configQbpawardResultStype(code == "SUCCESS" ? Qbpawardresult::buildQbpawardresult(
                                                    data.map("data"), data.list("ext_data"))
                                              : std::nullopt);
}
