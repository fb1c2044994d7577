#include "app/Launch/launch_items.h"

#include <QCoreApplication>
#include <QPlainTextEdit>
#include <QThread>

#include "app/ComponentCenter/network/configuration.h"
#include "app/ComponentCenter/network/gateway_interface.h"
#include "app/ComponentCenter/network/open_api_params.h"
#include "app/ComponentCenter/network/open_api_plugin.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/web/web_view.h"
#include "app/ConfigCenter/prismo/network_state.h"
#include "app/ConfigCenter/prismo/online_config.h"
#include "app/Launch/safe_mode.h"
#include "app/Launch/usage_reports.h"
#include "app/MainCenter/prompts/upgrade_window.h"
#include "app/NUVNotification/commands.h"
#include "app/NotificationHub/notification_hub.h"
#include "app/PlayCenter/cast_player/wireless_player.h"
#include "app/PlayCenter/play_record/play_record_manage.h"
#include "app/UserCenter/session/gateway_login.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/ZlogExt/app_log/app_log.h"
#include "app/ZlogExt/play_log/play_log.h"
#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "player/playercore/support/host.h"
#include "sdk/kit/notifications.h"
#include "sdk/support/crash_report.h"
#include "sdk/support/device.h"
#include "sdk/tracking/tracking.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr std::chrono::seconds kNextTry{5};
constexpr std::chrono::seconds kUpgradeDelay{20};
constexpr unsigned long kCrashLoopPauseSeconds = 3;

QString text(const std::string& value) { return QString::fromStdString(value); }

void shareOnlineConfig() {
  PrismoOnlineConfig* config = PrismoOnlineConfig::shareInstance();
  OnlineConfigSource* source = OnlineConfigSource::sharedInstance();
  source->configWithKey = [config](const QString& key) { return config->configWithKey(key); };
  source->priAsn = [config] { return config->priAsn.isNull() ? QVariant() : config->priAsn; };
  source->priLoc = [config] { return config->priLoc.isNull() ? QVariant() : config->priLoc; };

  PlayerHost::change([](PlayerHost& host) {
    host.getConfigByGroupName = [](const QString& group, const QString& key,
                                   const QString& byDefault) {
      return Vantor::getConfigByGroupName(group, key, byDefault);
    };
    host.getGroupConfigByGroupName = [](const QString& group) {
      const auto switches = Vantor::getGroupConfigByGroupName(group);
      return switches ? QVariant(*switches) : QVariant();
    };
    host.makeCastingPlayer = [] { return std::make_shared<MXCoreWirelessPlayer>(); };
  });
}

}  // namespace

QHash<QString, DQZAppLauncher::Launch> launchItemClasses() {
  const std::pair<const char*, void (*)()> items[] = {
      {"NUVInitCrashLaunchItem", NUVInitCrashLaunchItem::launcherItem},
      {"NUVInitLogLaunchItem", NUVInitLogLaunchItem::launcherItem},
      {"NUVInitDebugLaunchItem", NUVInitDebugLaunchItem::launcherItem},
      {"NUVInitNotificationLaunchItem", NUVInitNotificationLaunchItem::launcherItem},
      {"NUVInitMVConfigLaunchItem", NUVInitMVConfigLaunchItem::launcherItem},
      {"NUVInitNetworkLaunchItem", NUVInitNetworkLaunchItem::launcherItem},
      {"NUVInitNetworkStatusLaunchItem", NUVInitNetworkStatusLaunchItem::launcherItem},
      {"NUVInitKGateLaunchItem", NUVInitKGateLaunchItem::launcherItem},
      {"NUVInitZTLaunchItem", NUVInitZTLaunchItem::launcherItem},
      {"NUVInitOnlineConfigLaunchItem", NUVInitOnlineConfigLaunchItem::launcherItem},
      {"NUVInitLocalPlayRecordLaunchItem", NUVInitLocalPlayRecordLaunchItem::launcherItem},
      {"NUVInitDownloadLaunchItem", NUVInitDownloadLaunchItem::launcherItem}};
  QHash<QString, DQZAppLauncher::Launch> classes;
  for (const auto& item : items) {
    classes[item.first] = [item](const DQZLaunchItem&, DQZAppConfigurationProtocol*) {
      item.second();
      AppLog::step(item.first, "launcherItem:launchWithConfiguration:");
    };
  }
  return classes;
}

QString NUVInitCrashLaunchItem::initLoggers() {
  const auto file = std::make_shared<RollingFileLogger>(
      RollingFileLogger::Options{.folder = text(FolderPath(ProductFolder::kLog))});
  AppLog::addLogger(std::make_shared<SystemLogger>());
  AppLog::addLogger(std::make_shared<ConsoleLogger>());
  AppLog::addLogger(file);
  return file->sortedLogFilePaths().value(0, "");
}

void NUVInitCrashLaunchItem::initCrashReporter(const QString& logPath) {
  TRDManagerService* playLog = TRDManagerService::shareInstance();
  PlayerHost::change([playLog](PlayerHost& host) {
    host.log = [playLog](const auto&... line) { playLog->log(line...); };
  });
  CrashReportInterface4OC::initCrashReport({{"appName", QCoreApplication::applicationName()},
                                            {"appKey", serviceKey(service_keys::kApplicationKey)},
                                            {"appVer", text(SystemInfor::appVersion())},
                                            {"sysVer", text(SystemInfor::sysVersion())},
                                            {"macAdress", text(SystemInfor::address())},
                                            {"ZTDID", ZTDevice::ztdid()},
                                            {"product", "mvmac.app"},
                                            {"proc", "mvmac.app"},
                                            {"processName", "Mirvo"},
                                            {"channelID", OpenapiSecret::clientPid()},
                                            {"abortLogFilePath", presentText(logPath)},
                                            {"playlogFilePath", playLog->lastPlaylogPath()}});
  if (NUVSafeModeHelper::sharedInstance()->continuousCrashed())
    QThread::sleep(kCrashLoopPauseSeconds);
  qInfo("ver:%s_%s,sys:%s,mac:%s,id:%s\n", SystemInfor::appVersion().c_str(),
        SystemInfor::appCFBundleVersion().c_str(), SystemInfor::sysVersion().c_str(),
        SystemInfor::address().c_str(), qUtf8Printable(ZTDevice::ztdid()));
}

void NUVInitNotificationLaunchItem::launcherItem() { NUVNotificationCenter::sharedInstance(); }

void NUVInitMVConfigLaunchItem::launcherItem() {
  MVConfiguration::webViewUserAgent = MVWebView::engineUserAgent;
  MVConfiguration::sharedInstance();
  shareOnlineConfig();
}

void NUVInitNetworkLaunchItem::launcherItem() {
  const CorvaNetStateImp* provider = CorvaNetStateImp::sharedInstance();
  VNManager* requests = VNManager::sharedInstance();
  kit::Notifications::observe(CorvaNotificationNetStateChange, requests, [=](const QVariant&) {
    requests->reachabilityDidChanged(provider->currentNetState());
  });
  requests->registerPlugin(std::make_shared<VNAFNetworking2Plugin>(),
                           VNAFNetworking2Plugin::kRequestType);
}

void NUVInitNetworkStatusLaunchItem::launcherItem() {
  NUVNetworkStatusService::sharedInstance()->startMonitor();
}

void NUVInitKGateLaunchItem::launcherItem() {
  KgateSDKInterface::sharedClient()->loginModule = KGateLogin::sharedInstantce();
  KgateSDKInterface::sharedClient()->initConfig();
}

void NUVInitZTLaunchItem::initUsertrack() {
  ZTAnalytics* analytics = ZTAnalytics::getInstance();
  const QString debugKey =
      textOf(THDataManager::sharedManager()->exportWithObjectForKey(settings_keys::DebugKey));
  if (!debugKey.isEmpty()) {
    ZTTeamWork::turnOnRealTimeDebug(
        {{"debug_api_url", serviceUrl(services::kUserTracking, "/upload_records_from_client")},
         {"debug_key", debugKey},
         {"debug_sampling_option", "true"}});
    analytics->turnOnDebug();
  }
  ZTTeamWork::setHttpUploadUrl(serviceUrl(services::kUserTracking, "/upload"));
  analytics->setAppVersion(text(SystemInfor::appVersion()));
  analytics->setChannel(OpenapiSecret::clientPid());
  analytics->setAppKey(serviceKey(service_keys::kApplicationKey),
                       serviceKey(service_keys::kAnalyticsSecret));
}

void NUVInitOnlineConfigLaunchItem::launcherItem() {
  const auto loaded = [](const QVariant&) {
    startUpgrade();
    UserManager::autoLogin();
  };
  PrismoInterface::initializePrismo(1, loaded, [](const ServiceError&) { launchAgainSoon(); });
}

// The service may be back at any moment. At once when a page has come from it, or the viewer asks
// for one.
void NUVInitOnlineConfigLaunchItem::launchAgainSoon() {
  auto* const nextTry = new QTimer(qApp);
  nextTry->setSingleShot(true);
  nextTry->callOnTimeout([nextTry] {
    nextTry->deleteLater();
    launcherItem();
  });
  for (const char* occasion : {commands::kCMSLoadFinish, commands::kRefreshCurrentPage})
    kit::Notifications::observe(occasion, nextTry, [nextTry](auto&) { nextTry->start(0); });
  nextTry->start(kNextTry);
}

void NUVInitOnlineConfigLaunchItem::startUpgrade() {
  QTimer::singleShot(kUpgradeDelay, qApp, upgradeAPP);
}

void NUVInitOnlineConfigLaunchItem::upgradeAPP() {
  const QVariantMap offer =
      PrismoOnlineConfig::shareInstance()->configWithKey("mvmac_upgrade").toMap();
  if (!isText(offer["destver"]) || !isNumber(offer["appleStore"]) || !isText(offer["description"]))
    return;
  UpgradeWndController prompt;
  prompt.setAppleStoreShow(MVHD_asInt(offer["appleStore"]) != 0);
  prompt.setVersion(offer["destver"].toString());
  prompt.setDownloadUrl(MVHD_asString(offer["dmgUrl"]));
  prompt.upgradeInfo->setPlainText(offer["description"].toString());
  prompt.showWindow();
}

void NUVInitLocalPlayRecordLaunchItem::launcherItem() {
  NUVNotification::syncPostNotify(commands::kInitLocalPlayRecord);
}

void NUVInitDownloadLaunchItem::launcherItem() {
  writePid();
  // The database is set up after this stage.
  QTimer::singleShot(0, [] { PlayRecordManage::sharedInstance()->loadRecordHistoryFromLocal(); });
}

void NUVInitDownloadLaunchItem::writePid() {
  std::ignore = WriteShortLivedFile(FolderPath(ProductFolder::kWorking) / "pid",
                                    std::to_string(QCoreApplication::applicationPid()));
}
