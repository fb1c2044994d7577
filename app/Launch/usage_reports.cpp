#include "app/Launch/usage_reports.h"

#include <QFileInfo>
#include <QGuiApplication>
#include <QPointer>
#include <QScreen>

#include "app/ComponentCenter/analytics/analytics.h"
#include "app/ComponentCenter/network/configuration.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/network/open_api_params.h"
#include "app/ComponentCenter/settings/file_helper.h"
#include "app/ConfigCenter/prismo/online_config.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/support/device.h"

namespace {

constexpr char kStartRecord[] = "1000000";
constexpr char kNewDayRecord[] = "1010000";
constexpr std::chrono::minutes kCheckInterval{10};
constexpr double kTimeout = 30;

QString orDash(const QString& text) { return text.isEmpty() ? "-" : text; }

QVariantMap dailyRecord(const char* logType) {
  const QScreen* screen = QGuiApplication::primaryScreen();
  const QSizeF size = screen ? screen->size() : QSize(0, 0);
  return {{"cid", "mac_mirvo"},
          {"pid", OpenapiSecret::clientPid()},
          {"peerid", SystemInfor::UUID().c_str()},
          {"ztdid", ZTDevice::ztdid()},
          {"ver", SystemInfor::appVersion().c_str()},
          {"log_type", logType},
          {"hw_w", QString::number(size.width(), 'f')},
          {"hw_h", QString::number(size.height(), 'f')},
          {"hw_mac", SystemInfor::address().c_str()},
          {"sw_os", SystemInfor::sysVersion().c_str()},
          {"sw_browser", MVConfiguration::sharedInstance()->nativeUserAgent},
          {"start_reason", "start"},
          {"caller", "mvmac"},
          {"hw_cpu", "0"},
          {"hw_mem", "0"},
          {"sw_os_bit", "64"},
          {"ext_2", "0"},
          {"ext_3", "0"},
          {"ext_4", "corvahttp"}};
}

// Who stays signed in over midnight counts for the new day too.
void reportLoginsOfNewDay() {
  const UserManager* user = UserManager::sharedInstance();
  MVJsonClient* client = MVJsonClient::sharedInstance();
  if (user->is_login) client->reportPV("mac_logins_supplement");
  if (!user->mmid.isEmpty()) client->reportPV("mac_loginVip_supplement_" + user->mmid);
}

}  // namespace

void NUVInitLogLaunchItem::launcherItem() {
  sharedInstance()->startUploadDAU();
  upsCrashReoprt();
}

NUVInitLogLaunchItem* NUVInitLogLaunchItem::sharedInstance() {
  static auto* item = new NUVInitLogLaunchItem;
  return item;
}

void NUVInitLogLaunchItem::startUploadDAU() {
  uploadDAU(Occasion::kStart);
  if (mUploadDAUTimer.isActive()) return;
  mUploadDAUTimer.callOnTimeout(this, [this] { uploadDAU(Occasion::kCheck); });
  mUploadDAUTimer.start(kCheckInterval);
}

void NUVInitLogLaunchItem::uploadDAU(Occasion occasion) {
  userOnlinePulse();
  if (occasion == Occasion::kCheck && mUploadDate.date().day() == now().date().day()) return;
  mUploadDate = now();
  sendRecord(dailyRecord(occasion == Occasion::kStart ? kStartRecord : kNewDayRecord));
  MirvoMacAnalytics::sharedInstance()->reportStart();
}

void NUVInitLogLaunchItem::sendRecord(const QVariantMap& record) {
  MVJsonClient::sharedInstance()->uploadDAU(
      record, kTimeout,
      [isNewDay = record["log_type"] == kNewDayRecord](const QVariant&) {
        if (isNewDay) reportLoginsOfNewDay();
      },
      [self = QPointer(this), record](const ServiceError&) {
        if (self)
          QTimer::singleShot(self->retryDelay, self, [self, record] { self->sendRecord(record); });
      });
}

void NUVInitLogLaunchItem::userOnlinePulse() {
  const QDateTime time = now();
  if (!mFirstPulse.isValid()) mFirstPulse = mPreviousPulse = time;
  const PrismoOnlineConfig* config = PrismoOnlineConfig::shareInstance();
  const QVariantMap pulse = {{"peer_id", SystemInfor::UUID().c_str()},
                             {"ztdid", ZTDevice::ztdid()},
                             {"login_flag", "1"},
                             {"asn", orDash(config->priAsn)},
                             {"location", orDash(config->priLoc)},
                             {"os_name", SystemInfor::sysVersion().c_str()},
                             {"os_bit", "64"},
                             {"product", "mvmac"},
                             {"version", SystemInfor::appVersion().c_str()},
                             {"start_reason", "start"},
                             {"uid", orDash(UserManager::sharedInstance()->access_my_info.userid)},
                             {"client_local_time", time.toString("yyyy-MM-dd HH:mm:ss")},
                             {"last_report_interval", mPreviousPulse.msecsTo(time) / 1000.0},
                             {"total_interval", mFirstPulse.msecsTo(time) / 1000.0},
                             {"versions", SystemInfor::appVersion().c_str()}};
  mPreviousPulse = time;
  MVJsonClient::sharedInstance()->userOnlinePulse(pulse, kTimeout, nullptr, nullptr);
}

void NUVInitLogLaunchItem::upsCrashReoprt() {
  if (!QFileInfo::exists(NUVFileHelper::applicationSupportFileAppendingFilename("UCSF"))) return;
  MVJsonClient::sharedInstance()->reportPlaylog("ckey_crash", kTimeout, nullptr, nullptr);
}
