/*
 * Reports what happens to a pop-up in two ways: an event for the statistics, and for showing and
 * clicking also a request that the campaign service must confirm. confirmScene() fills in the
 * device and viewer and reduces the outcome to yes or no. campaignCodeOf() reads the service's
 * verdict, in which 0 means accepted.
 */
#include "app/MainCenter/top_cover/report_log.h"

#include "app/ComponentCenter/network/json_client.h"
#include "app/UserCenter/session/user_manager.h"
#include "common/xo/util/support_helpers.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/url_encode.h"

PrismoReportLog* PrismoReportLog::shareInstance() {
  static auto* log = new PrismoReportLog;
  return log;
}

void PrismoReportLog::bpRecordScenePV(int scene, const QString& activeID) {
  static constexpr const char* kSuffixes[] = {"_pop_", "_click_", "_close_", "_login_", "_unknow_"};
  // Keeps the index below inside the array. Scenes count from 1, so kClick takes entry 1 and
  // activity "4" is reported as "mvmacbp_click_4".
  if (scene < kPop || scene > kUnknown) return;
  MVJsonClient::sharedInstance()->reportPV(QString("mvmacbp") + kSuffixes[scene - kPop] + activeID);
}

void PrismoReportLog::bpRecordScene(int scene, const QString& activityid, const QString& peerid,
                                    const QString& uid, Success success, ServiceFailure failure) {
  bpRecordScenePV(scene, activityid);
  // For the other scenes neither callback runs, so a caller must not wait for one.
  if (scene != kPop && scene != kClick) return;
  QString url =
      campaignUrl() + (scene == kPop ? "?action=exposureconfirm" : "?action=receiveconfirm") +
      "&activityid=" + escape(activityid) + "&peerid=" + escape(peerid) + "&uid=" + escape(uid);
  const QString version = QString::fromStdString(SystemInfor::appVersion());
  if (!version.isEmpty()) url += "&ver=" + escape(version);
  // The JSON may arrive labelled as plain text, hence the accepted type.
  http::send(
      {.url = url, .acceptedContentTypes = {"text/plain"}, .decodesJson = true},
      [success](const http::Response& response) {
        if (success) success(response.json);
      },
      [failure](const http::Error& error, const http::Response&) {
        if (failure) failure(error);
      });
}

QString campaignUrl() { return serviceUrl(services::kCampaign, "/forcibly_screen"); }

std::optional<int64_t> campaignCodeOf(const QVariant& answer) {
  const QVariant code = MVHD_safeObjectForKey(MVHD_safeObjectForKey(answer, "e"), "code");
  return isNumber(code) ? std::optional(MVHD_asLongLong(code)) : std::nullopt;
}

bool isViewerKnown() { return !UserManager::sharedInstance()->access_my_info.userid.isEmpty(); }

void confirmScene(int scene, const QString& activityid, std::function<void(bool)> done) {
  PrismoReportLog::shareInstance()->bpRecordScene(
      scene, activityid, QString::fromStdString(SystemInfor::peerid()),
      UserManager::sharedInstance()->user_info.mxid,
      [done](const QVariant& answer) { done(campaignCodeOf(answer) == 0); },
      [done](const ServiceError& error) {
        logFailure("bpRecordScene", error);
        done(false);
      });
}
