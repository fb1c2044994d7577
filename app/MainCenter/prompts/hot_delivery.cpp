#include "app/MainCenter/prompts/hot_delivery.h"

#include <QRandomGenerator>

#include "app/ComponentCenter/network/json_client.h"
#include "app/ConfigCenter/prismo/online_config.h"
#include "app/NUVNotification/commands.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/values/safe_value.h"

using namespace command_keys;

namespace {

constexpr char kPlayType[] = "videoplay";
constexpr char kBuiltInPageType[] = "webbuildin";
constexpr char kBrowserType[] = "webjump";
constexpr char kDownloadKey[] = "ulr";  // as the download page spells it
// So that not all clients come back in the same second.
constexpr int kSpreadSeconds = 60;

kit::UserNotificationCenter& center() {
  return *kit::UserNotificationCenter::defaultUserNotificationCenter();
}

void schedule(const QVariant& strategy) {
  const auto text = [&](const char* key) { return MVHD_stringValueForKey(strategy, key); };
  const QVariantMap param = MVHD_dictionaryValueForKey(strategy, "param").toMap();
  const QDateTime due = QDateTime::fromString(text("id"), "yyyy-MM-dd HH:mm:ss");
  const qint64 serverNow =
      QDateTime::currentSecsSinceEpoch() + MVJsonClient::serviceTimeStampOffset();
  if (param.isEmpty() || !due.isValid() || due.toSecsSinceEpoch() < serverNow) return;

  QVariantMap info = {{kUrl, ""}, {kVid, ""}};
  const char* target = text(kType) == kPlayType ? kVid : kUrl;
  MVHD_safeSetObject(info, MVHD_stringValueForKey(param, target), target);
  MVHD_safeSetObject(info, text(kType), kType);
  center().scheduleNotification(
      {.title = text("title"),
       .subtitle = text("subtitle"),
       .informativeText = text("informativeText"),
       .actionButtonTitle = "确定",
       .otherButtonTitle = "取消",
       .deliveryDate = due.addSecs(QRandomGenerator::global()->bounded(kSpreadSeconds)),
       .userInfo = info});
}

void report(int kind, const QVariantMap& info) {
  const QVariant param = info[info[kType] == kBuiltInPageType ? kUrl : kVid];
  if (!isText(info[kType]) || !isText(param)) return;
  HotDeliveryCenter::reportLocalPushPV(kind, info[kType].toString(), param.toString());
}

void carryOut(const QVariantMap& info) {
  if (info.contains(kDownloadKey)) {
    NUVNotification::syncPostNotify(commands::kDownloadExcute,
                                    QVariantMap{{kUrl, info[kDownloadKey]}});
  }
  const QString type = info[kType].toString();
  if (type == kBrowserType && info.contains(kUrl)) {
    UserManager::goMirvoUrl(info[kUrl].toString(), true);
  } else if (type == kBuiltInPageType && info.contains(kUrl)) {
    NUVNotification::syncPostNotify(commands::kBuildinWebView, QVariantMap{{kUrl, info[kUrl]}});
  } else if (type == kPlayType && info.contains(kVid)) {
    const QString place = "a2h69.pop.hotdeliver." + info[kVid].toString();
    NUVNotification::syncPostNotify(
        commands::kPlayVideo,
        QVariantMap{
            {kVid, info[kVid]}, {kSpmUrl, place}, {kScm, place}, {kPageName, "page_resource_pop"}});
  }
}

}  // namespace

HotDeliveryCenter::HotDeliveryCenter(QObject* parent) : QObject(parent) {
  center().delegate = this;
  kit::Notifications::observe(commands::kPrismoRefresh, this,
                              [this](const QVariant&) { refreshPrismoConfigSetting(); });
  // After a start by file the configuration has come long before.
  refreshPrismoConfigSetting();
}

void HotDeliveryCenter::clearHotDeliveryNotify() {
  center().removeScheduledNotifications(
      [](const kit::UserNotification& notice) { return notice.userInfo.contains(kType); });
}

void HotDeliveryCenter::refreshPrismoConfigSetting() {
  clearHotDeliveryNotify();
  const QVariant push = PrismoOnlineConfig::shareInstance()->configWithKey("mvmac_info_localpush");
  for (const QVariant& strategy : MVHD_arrayValueForKey(push, "pushstrategies").toList())
    schedule(strategy);
}

void HotDeliveryCenter::userNotificationCenterDidDeliverNotification(
    const kit::UserNotification& notice) {
  report(kShown, notice.userInfo);
}

void HotDeliveryCenter::userNotificationCenterDidActivateNotification(
    const kit::UserNotification& notice) {
  if (notice.userInfo.isEmpty()) return;
  carryOut(notice.userInfo);
  center().removeDeliveredNotification(notice);
  report(kClicked, notice.userInfo);
}

void HotDeliveryCenter::reportLocalPushPV(int kind, const QString& action, const QString& param) {
  QString event = "mvmac_local_push";
  if (kind == kShown) event += QString("_show_%1_%2").arg(action, param);
  if (kind == kClicked) event += QString("_action_%1_%2").arg(action, param);
  MVJsonClient::sharedInstance()->reportPV(event);
}
