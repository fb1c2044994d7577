/*
 * Receives the application's commands and hands each to the manager that carries it out. The
 * constructor registers the observers and makes the download manager; the main window and player
 * managers are made when a command first needs them. Account commands also reload the play history
 * and update the account in the statistics. At the end, destructor() stops command handling and
 * shuts the managers down, and releaseManagers() then deletes them.
 */
#include "app/NotificationHub/notification_hub.h"

#include <QUrl>

#include "app/DownloadCenter/download_manager/download_manager.h"
#include "app/MainCenter/main_window/main_window.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/manager/player_manager.h"
#include "app/PlayCenter/play_record/play_record_manage.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/ZlogExt/app_log/app_log.h"
#include "sdk/tracking/tracking.h"
#include "sdk/values/safe_value.h"

using namespace command_keys;

namespace {

constexpr char kClassName[] = "NUVNotificationCenter";

}  // namespace

NUVNotificationCenter* NUVNotificationCenter::sharedInstance() {
  static auto* hub = new NUVNotificationCenter;
  return hub;
}

NUVNotificationCenter::NUVNotificationCenter()
    : mDownloadManager(std::make_unique<DownloadManager>()) {
  using Self = NUVNotificationCenter;
  // A new command needs a row here and a method of this signature; the loop below adds the check
  // for quitting.
  const std::pair<const char*, void (Self::*)(const QVariant&)> handlers[] = {
      {commands::kShowMainWindow, &Self::showMainWindowNotificationAction},
      {commands::kShowWindow, &Self::showWindowNotificationAction},
      {commands::kPlayVideo, &Self::playVideoNotificationAction},
      {commands::kPlayLocalVideo, &Self::playLoaclVideoNotificationAction},
      {commands::kDownloadVideo, &Self::downloadVideoNotificationAction},
      {commands::kGoWebBrowser, &Self::goWebBrowserNotificationAction},
      {commands::kLogin, &Self::loginNotificationAction},
      {commands::kUserStatusRefresh, &Self::userStatusDidRefresh},
      {commands::kLogout, &Self::logoutNotificationAction}};
  for (const auto& [name, action] : handlers) {
    // The method pointer is copied into the lambda, as the table is gone once the constructor
    // returns.
    kit::Notifications::observe(name, this, [this, handler = action](const QVariant& param) {
      if (!mQuitting) (this->*handler)(param);
    });
  }
  // Just keeps the number for isBusy().
  kit::Notifications::observe(commands::kShowDownloadTaskNum, this, [this](const QVariant& param) {
    mDownloads = MVHD_intValueForKey(param, kNum);
  });
  // The main view and its pages answer these, and after a start with a file there is none yet.
  for (const char* name :
       {commands::kShowLogin, commands::kShowVipCenter, commands::kDownloadVideosArray}) {
    kit::Notifications::observe(name, this, [this, name](const QVariant& param) {
      // With a main window manager in place its pages answer, and the hub stays out. This also
      // ends the cycle: the command posted again below comes back here and is ignored.
      if (mQuitting || mMainwindowManager) return;
      mMainwindowManager = std::make_unique<MainWindowManager>();
      // Builds the main view, so that its observers exist before the command is delivered again.
      mMainwindowManager->mainWC();
      // Queued rather than sent at once, so the second delivery starts after this one is over.
      NUVNotification::asyncPostNotify(name, param);
    });
  }
}

NUVNotificationCenter::~NUVNotificationCenter() = default;

void NUVNotificationCenter::recordPlace() {
  // Without a player manager nothing has been played, and there is no place to record.
  if (mPlayerManager) mPlayerManager->addPlayonlineRecord();
}

// Shuts the managers down but leaves them alive, so pointers to them hold until releaseManagers().
void NUVNotificationCenter::destructor() {
  // Comes first: a command posted while the managers shut down must not reach them or create a new
  // one.
  mQuitting = true;
  if (mMainwindowManager) mMainwindowManager->destructor();
  if (mPlayerManager) mPlayerManager->destructor();
  if (mDownloadManager) mDownloadManager->destructor();
}

// Call destructor() before this. Without mQuitting set, a late command to play or to show the main
// window would build a new manager.
void NUVNotificationCenter::releaseManagers() {
  mDownloadManager.reset();
  mPlayerManager.reset();
  mMainwindowManager.reset();
}

// Busy means that the last reported number of downloads is above zero, that a player exists, or
// that a film plays wirelessly.
bool NUVNotificationCenter::isBusy() const {
  return mDownloads > 0 ||
         (mPlayerManager && (mPlayerManager->player() || mPlayerManager->isWirelessPlaying));
}

void NUVNotificationCenter::showMainWindowNotificationAction(const QVariant&) {
  if (!mMainwindowManager) mMainwindowManager = std::make_unique<MainWindowManager>();
  mMainwindowManager->showWindow();
}

void NUVNotificationCenter::showWindowNotificationAction(const QVariant& param) {
  // Falls through to the main window when there is no player manager or it has no window to show.
  if (mPlayerManager && mPlayerManager->showPlayWindow()) return qInfo("show play window");
  showMainWindowNotificationAction(param);
}

// Works on a copy of the request. One that names its source passes unchanged; otherwise the source
// becomes the main window's current page, or "mac_other" when there is no main window manager, and
// kSpmCnt is overwritten.
QVariantMap NUVNotificationCenter::vvSource(QVariantMap request) const {
  if (isPresent(request.value(kVvSource))) return request;
  MVHD_safeSetObject(request, mMainwindowManager ? mMainwindowManager->currenPage() : "mac_other",
                     kVvSource);
  request[kSpmCnt] = "a2h68.playpage";
  return request;
}

void NUVNotificationCenter::playVideoNotificationAction(const QVariant& param) {
  playerManager()->openNetFile(vvSource(param.toMap()));
}

void NUVNotificationCenter::playLoaclVideoNotificationAction(const QVariant& param) {
  // A command without a parameter names no film, so no player manager is made for it.
  if (!param.isValid()) return;
  playerManager()->openLocal(param.toMap());
  const QString path = MVHD_stringValueForKey(param, kFilepath);
  if (!path.startsWith('/')) return;  // A film's address is no file, and may hold a password.
  // Queued, so the record is updated after openLocal() has returned and this handler is done.
  NUVNotification::asyncPostNotify(commands::kUpdateLocalPlayRecord,
                                   QVariantMap{{kFilepathUrl, QUrl::fromLocalFile(path)}});
}

void NUVNotificationCenter::downloadVideoNotificationAction(const QVariant& param) {
  // The manager is null after releaseManagers().
  if (mDownloadManager) mDownloadManager->downloadVideo(param.toMap());
}

void NUVNotificationCenter::goWebBrowserNotificationAction(const QVariant& param) {
  const QString url = MVHD_stringValueForKey(param, kUrl);
  // Stops at a null text but lets an empty one through.
  if (!url.isNull()) UserManager::goMirvoUrl(url, true);
}

// The refresh comes only once the service has told all about the account. Until then a film would
// start anew, and replace the place that the service keeps.
void NUVNotificationCenter::loginNotificationAction(const QVariant&) {
  PlayRecordManage::sharedInstance()->loadRecordHistory();
}

void NUVNotificationCenter::userStatusDidRefresh(const QVariant& param) {
  PlayRecordManage::sharedInstance()->loadRecordHistory();
  // A refresh without details leaves the account in the statistics as it was.
  if (!param.toMap().isEmpty()) {
    ZTAnalytics::getInstance()->updateUserAccount(MVHD_stringValueForKey(param, kNick),
                                                  MVHD_stringValueForKey(param, kUserId));
  }
  AppLog::step(kClassName, "userStatusDidRefresh:");
}

// A web page posts the command without signing out. The hub is its first observer, so the others
// find a guest.
void NUVNotificationCenter::logoutNotificationAction(const QVariant&) {
  // When the session has already been cleared, it is not reset a second time.
  if (UserManager::sharedInstance()->is_login) UserManager::reSet();
  // A guest's places are kept in the local database, so the history is read from there instead of
  // the service.
  PlayRecordManage::sharedInstance()->loadRecordHistoryFromLocal();
  ZTAnalytics::getInstance()->updateUserAccount({}, {});
  AppLog::step(kClassName, "logoutNotificationAction:");
}

// The one place that creates the player manager. Methods that merely ask about playback test the
// member instead, so that asking does not create it.
PlayerManager* NUVNotificationCenter::playerManager() {
  if (!mPlayerManager) mPlayerManager = std::make_unique<PlayerManager>();
  return mPlayerManager.get();
}
