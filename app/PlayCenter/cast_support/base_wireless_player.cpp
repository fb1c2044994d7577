#include "app/PlayCenter/cast_support/base_wireless_player.h"

#include <QDateTime>

#include <algorithm>

#include "app/PlayCenter/cast_support/cast_network.h"
#include "app/PlayCenter/cast_support/vantor_manager.h"
#include "app/PlayCenter/cast_support/wireless_utility.h"
#include "common/osal/truncated.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr std::chrono::seconds kNoDeviceDelay{60};

const MXWirelessVantorManager& switches() { return *MXWirelessVantorManager::sharedInstance(); }

double wallTime() { return static_cast<double>(QDateTime::currentMSecsSinceEpoch()) / 1000; }

QString wholeSeconds(double span) { return QString::number(Truncated(span)); }

}  // namespace

MXCoreBaseWirelessPlayer* MXCoreBaseWirelessPlayer::shardeInstance() {
  static auto* player = new MXCoreBaseWirelessPlayer;
  return player;
}

MXCoreBaseWirelessPlayer::MXCoreBaseWirelessPlayer() {
  mSuccessTimer.setSingleShot(true);
  mSuccessTimer.callOnTimeout(this, [this] { notifyProjSuccTimeout(); });
  mNoDeviceTimer.setSingleShot(true);
  mNoDeviceTimer.callOnTimeout(this, [this] { doNotifyNoDevDetected(); });
}

QString MXCoreBaseWirelessPlayer::getWifiSSID() {
  const QString name = cast_network::wifiName();
  return name.isNull() ? "ethernet" : name;
}

bool MXCoreBaseWirelessPlayer::checkManufacture(const QString& manufacturer,
                                                const QStringList& list) {
  return std::ranges::any_of(list, [&](const QString& entry) {
    return !entry.isEmpty() && manufacturer.toLower().startsWith(entry.toLower());
  });
}

bool MXCoreBaseWirelessPlayer::checkAddDlnaOpt(const QString& manufacturer) {
  return checkManufacture(manufacturer, switches().dlnaOptManufactureList());
}

bool MXCoreBaseWirelessPlayer::checkGetOneSegUrl(const QString& manufacturer) {
  return checkManufacture(manufacturer, switches().oneSegManufactureList());
}

bool MXCoreBaseWirelessPlayer::checkDisableKMirvoUrl(const QString& manufacturer) {
  return checkManufacture(manufacturer, switches().disableKMirvoUrlManufactureList());
}

void MXCoreBaseWirelessPlayer::saveVideoInfo(const QVariantMap& videoInfo) {
  const auto given = [&](const char* key) {
    return isPresent(videoInfo[key]) ? videoInfo[key] : QVariant("");
  };
  videoInfoDic = {{"video_id", given("videoId")},
                  {"video_title", given("title")},
                  {"show_id", given("showId")},
                  {"isPay", isPresent(videoInfo["payInfo"]) ? "true" : "false"},
                  {"isVip", isPresent(videoInfo["vipInfo"]) ? "true" : "false"}};
}

void MXCoreBaseWirelessPlayer::saveProjReqInfo(const QString& reason, int64_t quality) {
  projReqInfoDic = {{"proj_reason", presentText(reason)},
                    {"proj_definition", MXCoreWirelessUtility::convertVideoQualityName(quality)}};
}

void MXCoreBaseWirelessPlayer::addAllCommonZTProperties(QVariantMap& properties) {
  properties.insert(videoInfoDic);
  properties.insert(projReqInfoDic);
  properties.insert(currentZTDeviceInfo);
  if (!curPlayingUrl.isNull()) properties["proj_url"] = curPlayingUrl;
  if (projPage.isNull()) projPage = "detail";
  properties["proj_page"] = projPage;
  properties["proj_live"] = isLivePlaying ? "1" : "0";
  properties["proj_one_seg"] = isOneSeg ? "1" : "0";
}

void MXCoreBaseWirelessPlayer::notifyAboutCast(const QString& event, const QVariantMap& own) {
  QVariantMap properties;
  addAllCommonZTProperties(properties);
  properties.insert(own);
  MXCoreWirelessUtility::notifyCustomEvent(event, properties);
}

// How far the request before came, as bits: sent, answered, seen playing, seen advancing.
int32_t MXCoreBaseWirelessPlayer::requestState() const {
  if (!isEverSendProjReq) return 0;
  return 1 + 2 * isHaveGetPlayReqResult + 4 * !isNeedNotifySuccPlay + 8 * !isNeedNotifyPlayingSuc;
}

void MXCoreBaseWirelessPlayer::notifyProjReqStart(bool isRetry) {
  const double before = std::exchange(tpReqTime, wallTime());
  notifyAboutCast("tp_req", {{"tp_retry", isRetry ? "1" : "0"},
                             {"time_cost", wholeSeconds(tpReqTime - before)},
                             {"tp_req_state", QString::number(requestState())}});
  isEverSendProjReq = true;
  isHaveGetPlayReqResult = false;
}

void MXCoreBaseWirelessPlayer::notifyProjReqResult(int32_t code) {
  isHaveGetPlayReqResult = true;
  tpReqSuccTime = wallTime();
  notifyAboutCast("tp_req_succ", {{"ret_code", QString::number(code)},
                                  {"time_cost", wholeSeconds(tpReqSuccTime - tpReqTime)}});
}

void MXCoreBaseWirelessPlayer::notifyProjSucc() {
  notifyAboutCast("tp_succ", {{"time_cost", wholeSeconds(wallTime() - tpReqTime)}});
}

void MXCoreBaseWirelessPlayer::notifyProjSuccEx(const QString& reason) {
  QVariantMap own{{"time_cost", wholeSeconds(wallTime() - tpReqTime)}};
  if (!reason.isNull()) own["tp_succ_reason"] = reason;
  notifyAboutCast("tp_succ_ex", own);
}

void MXCoreBaseWirelessPlayer::notifyZTNewDev(QVariantMap device) {
  device["dev_cnt"] = QString::number(getTotalDevCount());
  MXCoreWirelessUtility::notifyCustomEvent("tp_new_dev", device);
}

void MXCoreBaseWirelessPlayer::notifyDlnaError(const QString& code, const QString& errorMessage) {
  QVariantMap properties;
  if (!code.isNull()) properties["proj_err_code"] = code;
  if (!errorMessage.isNull()) properties["proj_err_msg"] = errorMessage;
  MXCoreWirelessUtility::notifyCustomEvent("tp_proj_errinfo", properties);
}

void MXCoreBaseWirelessPlayer::notifyNoDevDetected() { mNoDeviceTimer.start(kNoDeviceDelay); }

void MXCoreBaseWirelessPlayer::doNotifyNoDevDetected() {
  if (getDlnaDevCount() == 0) MXCoreWirelessUtility::notifyCustomEvent("tp_no_dev", {});
}

void MXCoreBaseWirelessPlayer::tryNotifyProjSuccTimeout() {
  mSuccessTimer.start(std::chrono::seconds(switches().projReqSuccTimeout()));
}
