// Bullet comments in the play window: their band over the picture, and the send bar.

#include "app/ComponentCenter/network/configuration.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/PlayCenter/barrage_models/sdk_configs.h"
#include "app/PlayCenter/barrage_models/user_model.h"
#include "app/PlayCenter/barrage_player/barrage_manager.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/play_window/root_view.h"
#include "app/PlayCenter/views/small_views.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/kit/pin_layout.h"
#include "common/osal/service_settings.h"

namespace {

constexpr int kBandHeight = 180;
constexpr int kBandTop = TitleViewController::kHeight;

void report(const QString& event) { MVJsonClient::sharedInstance()->reportPV(event); }

// Called before each manager is constructed, so that the SDK has its settings by then.
void setupBarrageConfig() {
  MVBarrageSDK::setAppConfigs(
      {.appId = "10002",
       .appSecret = QString::fromStdString(ValueOf(service_keys::kBarrageAppSecret)),
       .httpUserAgent = MVConfiguration::sharedInstance()->httpRequestUserAgent});
}

MVBarrageUser setupBarrageUser() {
  const UserManager* users = UserManager::sharedInstance();
  return {.Uid = users->access_my_info.userid, .isVip = users->isPowerVip()};
}

}  // namespace

// Switching off keeps the manager, the band and the send bar, so switching on again for the same
// video only displays them. The first time, the manager must come before the band, which it
// supplies.
void RootLayerViewController::showBarrageView(bool on) {
  MVBarrageUserModel::sharedInstance()->userProfile.setIsBarrageSwitchOn(on);
  if (!on) {
    if (mBarrageManager) mBarrageManager->setIsDisplayDM(false);
    disableControlDM();
    return BSHide(true);
  }
  if (!mIsSetupBarrageView) {
    createBarrage();
    setupBarrage();
    setupBarrageSendView();
  }
  mBarrageManager->setIsDisplayDM(true);
  enableControlDM();
  // Comments switched on during a pause must stand still too. This works only after
  // setIsDisplayDM(true), as followPlayState() ignores comments that are not displayed.
  followPlayState(controlBarPlayState());
}

void RootLayerViewController::createBarrage() {
  if (!mBarrageManager) {
    setupBarrageConfig();
    mBarrageManager = std::make_unique<MVBarrageManager>(setupBarrageUser());
    mBarrageManager->onUnsent = [this](const QString& text) {
      // The bar can be gone while the manager still lives, as clearBarrage() deletes it first; the
      // text is then dropped.
      if (mBsVC) mBsVC->bsView->takeBack(text);
    };
  }
  mBarrageManager->createDMWithVid(delegate ? delegate->currentVid() : QString(), {}, false);
}

void RootLayerViewController::setupBarrage() {
  if (!mBarrageManager || isDisplayDM()) return;
  mIsSetupBarrageView = true;
  QWidget* band = mBarrageManager->barrageDisplayView();
  mPins->pin(band).left().right().top(kBandTop).height(kBandHeight);
  updateDmRowNum();
  band->stackUnder(mPlayStartVC);  // which lies right under the title bar, and hides the film
  mBarrageManager->setIsDisplayDM(true);
  // Has to follow setIsDisplayDM(true), because leaveRoomForList() skips a band that is not
  // displayed, and an open media list would then overlap it.
  leaveRoomForList();
  mBarrageManager->startBarrage();
}

void RootLayerViewController::updateDmRowNum() {
  // Gives the band the full window width by hand before the comments start; room for the list is
  // taken off afterwards.
  if (mBarrageManager) mBarrageManager->barrageDisplayView()->resize(width(), kBandHeight);
}

void RootLayerViewController::setupBarrageSendView() {
  mBsVC = new BarrageSendViewController(this);
  mBsVC->delegate = this;
  mBsVC->hide();
  mPins->pin(mBsVC)
      .centerX()
      .bottom(ControllerBarViewController::kHeight)
      .width(mBsVC->width())
      .height(mBsVC->height());
}

// Toggles by the state before the call: from hidden, opens is true, BSHide(false) shows the bar,
// editing starts and the event ends in "_on". Nothing happens until comments have been switched on
// for this video.
void RootLayerViewController::barrageSendView() {
  if (!mBsVC) return;
  const bool opens = !isBSendViewShow();
  BSHide(!opens);
  if (opens) mBsVC->activeBarrageEditing();
  report(QString("mvmac_barrage_send_switch") + (opens ? "_on" : "_off"));
}

void RootLayerViewController::clearBarrage() {
  if (!mBarrageManager) return;
  // Deleting the bar empties the QPointer, so the height told next no longer includes it. The flag
  // below makes the next showBarrageView(true) build everything again.
  delete mBsVC;
  tellCoveredHeight();
  mIsSetupBarrageView = false;
  mBarrageManager->setIsDisplayControl(false);
  mBarrageManager->setIsDisplayDM(false);
  mBarrageManager->destroyDM();
  mBarrageManager.reset();
}

void RootLayerViewController::displayBarrageAtSecond(double second) {
  if (mBarrageManager) mBarrageManager->displayDMAtSecond(second);
}

void RootLayerViewController::followPlayState(PlayState state) {
  // Stopped neither pauses nor resumes; Paused pauses, and any other state resumes.
  if (isDisplayDM() && state != PlayState::Stopped) barragePause(state == PlayState::Paused);
}

void RootLayerViewController::pauseDM() {
  if (mBarrageManager) mBarrageManager->pauseBarrage();
}

void RootLayerViewController::resumeDM() {
  if (mBarrageManager) mBarrageManager->resumeBarrage();
}

void RootLayerViewController::enableControlDM() {
  if (mBarrageManager) mBarrageManager->enableControl();
}

void RootLayerViewController::disableControlDM() {
  if (mBarrageManager) mBarrageManager->disableControl();
}

bool RootLayerViewController::isDisplayDM() const {
  return mBarrageManager && mBarrageManager->isDisplayDM();
}

// The height is told after the change, since it is computed from the bar's new visibility.
void RootLayerViewController::BSHide(bool hide) {
  if (mBsVC) mBsVC->setHidden(hide);
  tellCoveredHeight();
}

void RootLayerViewController::BSEnter() {
  if (mBsVC) mBsVC->sendBarrage();
}

// The manager is first moved to the time shown on the control bar, then given the text, so that
// the comment belongs to the place the user chose and not to the last time reported by the player.
// Without a manager nothing is sent or counted.
void RootLayerViewController::sendBarrage(const QString& text, qint64 pos, qint64 color) {
  if (!mBarrageManager) return;
  // After a click on the bar, the film is still on its way there.
  displayBarrageAtSecond(mControllerBarVC->currentTime());
  mBarrageManager->submitDM(text, {{"pos", pos}, {"color", color}, {"alpha", 1}, {"size", 1}}, {});
  report("mvmac_barrage_send");
}
