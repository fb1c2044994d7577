#include "app/AppDelegate/app_delegate.h"

#include <sys/eventfd.h>

#include <QApplication>
#include <QSocketNotifier>
#include <QTimer>

#include <csignal>
#include <utility>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/network/open_api_params.h"
#include "app/ComponentCenter/settings/credential_store.h"
#include "app/ConfigCenter/prismo/online_config.h"
#include "app/DB/page_records.h"
#include "app/DB/realm_fetcher.h"
#include "app/Launch/launch_items.h"
#include "app/Launch/safe_mode.h"
#include "app/MainCenter/cms_data/channel_list.h"
#include "app/MainCenter/cms_modules/ui_cache.h"
#include "app/MainCenter/cms_view_models/page_cache.h"
#include "app/MainCenter/menu/app_menu.h"
#include "app/NUVNotification/commands.h"
#include "app/NotificationHub/notification_hub.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/ZlogExt/app_log/app_log.h"
#include "app/kit/desktop.h"
#include "common/osal/process_end.h"
#include "sdk/http/http_client.h"
#include "sdk/kit/file_text.h"
#include "sdk/kit/plist.h"
#include "sdk/kit/serial_queue.h"
#include "sdk/support/crash_report.h"
#include "sdk/support/device.h"
#include "sdk/support/trace_file.h"
#include "sdk/values/safe_value.h"

using namespace std::chrono_literals;

namespace {

constexpr char kClassName[] = "AppDelegate";
constexpr char kOpenFileEntrance[] = "openFile";
constexpr char kNoAnswerText[] = "Mirvo 已在运行，但没有响应。请结束它后再试。";
constexpr char kSuccessorTitle[] = "另一个 Mirvo 要启动";
constexpr char kSuccessorQuestion[] = "要结束当前的播放和下载吗？";
constexpr auto kLongestQuitDelay = 3000ms;
constexpr auto kLongestCleanUp = 3s;
// For a service that is slow to take the place where the viewer has stopped.
constexpr auto kPatienceWithService = 2s;
// A start that has lasted this long was no part of a crash loop, however it ends.
constexpr auto kProvenRun = 30s;

// A handler may do next to nothing, so it only wakes the event loop.
void onEndingSignals(QObject* context, std::function<void()> action) {
  static const int wakeUp = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  auto* notifier = new QSocketNotifier(wakeUp, QSocketNotifier::Read, context);
  QObject::connect(notifier, &QSocketNotifier::activated, context, [notifier, action] {
    notifier->setEnabled(false);
    action();
  });
  struct sigaction handling = {};
  handling.sa_handler = [](int) { eventfd_write(wakeUp, 1); };
  handling.sa_flags = SA_RESTART | SA_RESETHAND;  // A second one ends a process that hangs.
  for (const int signal : {SIGTERM, SIGINT}) sigaction(signal, &handling, nullptr);
  // Comes when the terminal is closed. "nohup" has it ignored.
  struct sigaction hangUp = {};
  sigaction(SIGHUP, nullptr, &hangUp);
  if (hangUp.sa_handler != SIG_IGN) sigaction(SIGHUP, &handling, nullptr);
}

// While Qt and the local service are whole, and before the next start may read what this one
// writes.
void finishWriting() {
  kit::finishTasks();
  http::finishChanges(kPatienceWithService);
  CredentialStore::sharedInstance()->finishChanges();
}

QtMessageHandler usualHandler = nullptr;

// The display may go before its programs at the end of a session. Qt says so on the main thread,
// and calls exit(), which would destroy what the threads of a film still use. No window works any
// more.
void endWithDisplay(QtMsgType type, const QMessageLogContext& context, const QString& text) {
  usualHandler(type, context, text);
  if (!text.startsWith("The X11 connection broke")) return;
  NUVNotificationCenter::sharedInstance()->recordPlace();
  finishWriting();
  EndProcess(EXIT_FAILURE);
}

}  // namespace

int AppDelegate::run(const QStringList& files) {
  const auto receive = [this](const QStringList& brought) {
    kit::noteCallFromOutside();
    if (brought.isEmpty()) applicationShouldHandleReopen();
    for (const QString& file : brought) applicationOpenFile(file);
  };
  const auto outcome =
      mInstance.claim(files, receive, [this](const auto& reply) { makeRoom(reply); });
  if (outcome == SingleInstance::Outcome::kHandedOver) return EXIT_SUCCESS;
  if (outcome == SingleInstance::Outcome::kNoAnswer) {
    qWarning("Mirvo runs already, but does not answer");
    showAlertWithMessageText(kNoAnswerText);  // A start from the menu has no terminal.
    QApplication::exec();
    return EXIT_FAILURE;
  }

  mService.start();
  listenToDesktop();
  AppMenuDelegate::sharedInstance();
  applicationWillFinishLaunching();
  for (const QString& file : files) applicationOpenFile(file);
  applicationDidFinishLaunching();
  usualHandler = qInstallMessageHandler(nullptr);  // first, as other threads log meanwhile
  qInstallMessageHandler(endWithDisplay);
  const int status = QApplication::exec();
  applicationWillTerminate();
  // Qt and libmpv wait for their look-ups of names. Nothing is left to lose by then.
  EndProcessWithin(kLongestCleanUp, status);
  return status;
}

void AppDelegate::listenToDesktop() {
  QApplication::setQuitOnLastWindowClosed(false);
  qApp->installEventFilter(this);
  onEndingSignals(this, [this] { terminate(); });
  connect(qApp, &QApplication::applicationStateChanged, this, [this](Qt::ApplicationState state) {
    if (state == Qt::ApplicationActive) applicationWillBecomeActive();
  });
}

bool AppDelegate::eventFilter(QObject* object, QEvent* event) {
  if (object != qApp || event->type() != QEvent::Quit) return false;
  terminate();
  return true;
}

void AppDelegate::applicationDidFinishLaunching() {
  NUVSafeModeHelper* guard = NUVSafeModeHelper::sharedInstance();
  guard->addRecord();
  if (guard->continuousCrashed()) removeDBFile();
  CorvaHAAdapter::initWithAppKey(serviceKey(service_keys::kApplicationKey),
                                 QString::fromStdString(SystemInfor::appVersion()),
                                 OpenapiSecret::clientPid(), {}, {});
  safe_applicationForLauncher();
  dbSetup();
  if (appEntrance == kOpenFileEntrance) {
    qInfo("start:%s", kOpenFileEntrance);
    // Without the main window no idle stage comes to clear the records.
    QTimer::singleShot(kProvenRun, this, [guard] { guard->cleanAllRecords(); });
  } else {
    prebuildUI();  // A film would only wait for it.
    NUVNotification::syncPostNotify(commands::kShowMainWindow);
  }
  AppLog::step(kClassName, "applicationDidFinishLaunching:");
}

void AppDelegate::safe_applicationForLauncher() {
  DQZAppLauncher* launcher = DQZAppLauncher::sharedInstance();
  launcher->itemClasses = launchItemClasses();
  launcher->setAppConfiguration(std::make_unique<DQZAppConfiguration>(), {});
  launcher->setLaunchItemsConfig(kit::readPlist(":/LaunchConfig.plist").toMap());
  launcher->completionBlock = [] { NUVSafeModeHelper::sharedInstance()->cleanAllRecords(); };
  launcher->appDidFinishLaunching();
}

void AppDelegate::dbSetup() {
  NUVRealmFetcher::sharedInstance()->setup();
  NUVRealmFetcher::sharedInstance()->cleanInvalidLocalRecords();
}

void AppDelegate::prebuildUI() {
  const auto first = CMSChannelViewModel().channelItemModel(0, 0);
  if (!first) return;
  if (const auto page =
          CMSCacheDataFetcher::sharedInstance()->cacheDataForChannel(first->channelId)) {
    CMSUICache::sharedCache()->saveUICacheForChannel(first->channelId, page->viewModels);
  }
}

// A stored page can make every start crash. The history beside it can't, and is all that a guest
// has.
void AppDelegate::removeDBFile() { db::removeAllPageRecords(); }

void AppDelegate::applicationOpenFile(const QString& file) {
  appEntrance = kOpenFileEntrance;
  const QString path = file.startsWith("file://") ? kit::pathOfUrl(QUrl(file)) : file;
  NUVNotification::asyncPostNotify(commands::kPlayLocalVideo,
                                   QVariantMap{{command_keys::kFilepath, path}});
}

void AppDelegate::applicationShouldHandleReopen() {
  NUVNotification::asyncPostNotify(commands::kShowWindow);
  AppLog::step(kClassName, "applicationShouldHandleReopen:hasVisibleWindows:");
}

void AppDelegate::applicationWillBecomeActive() {
  UserManager::sharedInstance()->refreshToken();
  qInfo("applicationWillBecomeActive");
}

void AppDelegate::terminate() {
  if (std::exchange(mTerminating, true)) return;
  const std::chrono::milliseconds delay = applicationShouldTerminate();
  QTimer::singleShot(delay, this, [delay] {
    if (delay > 0ms)
      qInfo("%s：applicationShouldTerminate: %d", kClassName, static_cast<int>(delay.count()));
    QApplication::exit();
  });
}

void AppDelegate::makeRoom(const std::function<void(SingleInstance::Reply)>& reply) {
  const auto leave = [this, reply] {
    reply(SingleInstance::Reply::kLeaves);
    terminate();
  };
  if (!NUVNotificationCenter::sharedInstance()->isBusy()) return leave();
  reply(SingleInstance::Reply::kAsks);
  kit::noteCallFromOutside();
  NUVNotification::syncPostNotify(commands::kShowWindow);
  showAlertWithMessageText(
      kSuccessorTitle, kSuccessorQuestion, "取消", "确定", nullptr,
      [reply] { reply(SingleInstance::Reply::kStays); }, leave);
}

std::chrono::milliseconds AppDelegate::applicationShouldTerminate() {
  mInstance.stopListening();
  NUVSafeModeHelper::sharedInstance()->cleanAllRecords();
  NUVNotificationCenter::sharedInstance()->destructor();
  CrashReportInterface4OC::uninstallCrashReport();
  AppLog::step(kClassName, "applicationShouldTerminate:");
  const QVariant switches = PrismoOnlineConfig::shareInstance()->configWithKey("mvmac_interface");
  return std::clamp(MVHD_intValueForKey(switches, "terminateDelayTime") * 1ms, 0ms,
                    kLongestQuitDelay);
}

void AppDelegate::applicationWillTerminate() {
  // The pages must go before the web engine, which goes with the application object.
  NUVNotificationCenter::sharedInstance()->releaseManagers();
  finishWriting();
  AppLog::step(kClassName, "applicationWillTerminate:");
}
