/*
 * Keeps one video's comment session: its id, profile, stored comments and the pause and display
 * flags. createDMWithVid starts it by asking for the profile; destroyDM ends it by stopping the
 * renderer, dropping the service with the stored data, and clearing the flags. The renderer and
 * the service are built on first use. The current user is held by a shared model, not here.
 */
#include "app/PlayCenter/barrage_player/barrage_manager.h"

#include "app/PlayCenter/barrage_engine/barrage_renderer.h"
#include "app/PlayCenter/barrage_models/sdk_configs.h"
#include "app/PlayCenter/barrage_models/user_model.h"
#include "app/PlayCenter/barrage_models/watching_settings.h"

namespace {

MVBarrageUser* currentUser() { return MVBarrageUserModel::sharedInstance()->currentUser(); }

}  // namespace

MVBarrageManager::MVBarrageManager(const std::optional<MVBarrageUser>& currentUser) {
  setCurrentUser(currentUser);
}

MVBarrageManager::~MVBarrageManager() = default;

void MVBarrageManager::setCurrentUser(const std::optional<MVBarrageUser>& user) {
  MVBarrageUserModel::sharedInstance()->setCurrentUser(user);
}

QString MVBarrageManager::currentUid() { return currentUser() ? currentUser()->Uid : QString(); }

void MVBarrageManager::createDMWithVid(const QString& vid, const QList<MVBarrageAdvertisementInfo>&,
                                       bool isLocalVideo) {
  mCurrentVid = vid;
  mIsLocalVideo = isLocalVideo;
  MVBarrageSDKConfigs::sharedInstance()->allowsCellularAccess = !isLocalVideo;
  // The id has to be set by now, since the query gives up on an empty one.
  queryDMConfigsInfo();
}

void MVBarrageManager::startBarrage() { renderer().start(); }

void MVBarrageManager::pauseBarrage() {
  // The exchange yields the old flag, so a second pause in a row does not reach the renderer.
  if (!std::exchange(mIsPaused, true)) renderer().pause();
}

void MVBarrageManager::resumeBarrage() {
  if (std::exchange(mIsPaused, false)) renderer().start();
}

void MVBarrageManager::setIsDisplayDM(bool display) {
  mIsDisplayDM = display;
  // setViewVisible would build a renderer just to hide it, so until there is one only the flag is
  // kept.
  if (mRenderer) setViewVisible(canShowBarrage());
}

void MVBarrageManager::setIsDisplayControl(bool display) {
  mIsDisplayControl = display;
  setViewVisible(display);
}

void MVBarrageManager::destroyDM() {
  if (mRenderer) mRenderer->stop();
  destoryVODData();
  reset();
}

void MVBarrageManager::destoryVODData() {
  mDmService.reset();
  mDmDataStore = {};
  mRetryData.reset();
}

void MVBarrageManager::reset() {
  mIsPaused = mIsLocalVideo = false;
  setIsDisplayDM(false);
  mCurrentVid.clear();
  mProfile.reset();
  if (currentUser()) currentUser()->isStar = false;
  MVBarrageWatchingSettings::sharedInstance()->setDefaultSettings({});
}

void MVBarrageManager::checkUserIdentity() {
  if (!currentUser()) return;
  // Without a profile this gives false, so a mark left from before is cleared.
  currentUser()->isStar = mProfile && std::ranges::any_of(mProfile->starInfo, [](const auto& star) {
                            return isSameUid(currentUid(), star.uid);
                          });
}

MVBarrageManager::Status MVBarrageManager::status() const {
  // Tested first, so a paused session reports Paused whether or not its profile has arrived.
  if (mIsPaused) return Status::Paused;
  return mProfile ? Status::Ready : Status::Idle;
}

bool MVBarrageManager::isBarrageSwitchOn() const {
  return MVBarrageUserModel::sharedInstance()->userProfile.isBarrageSwitchOn();
}

bool MVBarrageManager::isInLiveBarrage() const {
  return mProfile && mProfile->eventsInfo && mProfile->eventsInfo->isPresent();
}

QWidget* MVBarrageManager::gpBarrageView() { return renderer().view(); }

BarrageRenderer& MVBarrageManager::renderer() {
  if (!mRenderer) {
    mRenderer = std::make_unique<BarrageRenderer>();
    // Applies the flag stored before there was a renderer. mRenderer has to be set by now, or
    // setIsDisplayDM would skip the view.
    setIsDisplayDM(mIsDisplayDM);
  }
  return *mRenderer;
}

MVBarrageService& MVBarrageManager::dmService() {
  if (!mDmService) mDmService = std::make_unique<MVBarrageService>();
  return *mDmService;
}

void MVBarrageManager::setViewVisible(bool visible) {
  QWidget* view = gpBarrageView();
  // Without a parent it would open as a window.
  if (view && view->parentWidget()) view->setVisible(visible);
}
