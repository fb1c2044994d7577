#include "app/PlayCenter/barrage_service/requests.h"

#include <atomic>

#include "app/PlayCenter/barrage_models/barrage_clock.h"
#include "app/PlayCenter/barrage_models/barrage_util.h"
#include "app/PlayCenter/barrage_models/sdk_configs.h"
#include "common/osal/service_settings.h"

namespace {

constexpr double kSendTimeout = 10;
constexpr int kOnVideo = 1;
constexpr int kOnAdvertisement = 100;

std::atomic<uint64_t> gLastSerial = 0;

// Absent values are left out.
QVariantMap with(QVariantMap json, const QVariantMap& entries) {
  for (const auto& [key, value] : entries.asKeyValueRange()) MVHD_setObject(json, value, key);
  return json;
}

int targetOf(const QString& adsId) { return adsId.isNull() ? kOnVideo : kOnAdvertisement; }

QVariant eventsIdOf(const MVBarrageStarEventsInfo& info) {
  return info.eventsId ? qint64(*info.eventsId) : QVariant();
}

}  // namespace

MVBarrageBaseRequest::MVBarrageBaseRequest(const char* className, const QString& apiName)
    : apiPath(apiName),
      sdkVersion(MVBarrageSDKConfigs::sharedInstance()->sdkVersion),
      appId(MVBarrageSDKConfigs::sharedInstance()->appConfigs.appId),
      deviceId(MVBarrageDeviceModel::UDID()),
      mClassName(className),
      mSerial(++gLastSerial) {}

QVariantMap MVBarrageBaseRequest::toJsonDict() const {
  return with(snippet.toJsonDict(),
              {{"sver", serviceVersion},
               {"cver", sdkVersion},
               {"ctype", appId},
               {"ctime", qint64(MVBarrageClock::timeForUserDeviceByMillisecond())},
               {"guid", deviceId},
               {"vid", videoId}});
}

QString MVBarrageBaseRequest::requestId() const { return idWith(videoId); }

MVBarrageProfileRequest::MVBarrageProfileRequest()
    : MVBarrageBaseRequest("MVBarrageProfileRequest", "mopen.mirvo.danmu.profile") {}

MVUserBarrageListRequest::MVUserBarrageListRequest()
    : MVBarrageBaseRequest("MVUserBarrageListRequest", "mopen.mirvo.danmu.list") {
  needToHandleLimitRequestError = true;
}

QVariantMap MVUserBarrageListRequest::toJsonDict() const {
  return with(MVBarrageBaseRequest::toJsonDict(), {{"mcount", qint64(minuteCount)},
                                                   {"mat", qint64(minuteAt)},
                                                   {"adid", adsId},
                                                   {"type", targetOf(adsId)}});
}

QString MVUserBarrageListRequest::requestId() const {
  const QString subject = adsId.isNull() ? videoId : videoId + '-' + adsId;
  return idWith(subject + QString("-%1-%2").arg(minuteAt).arg(minuteCount));
}

MVUserBarrageSendRequest::MVUserBarrageSendRequest()
    : MVBarrageBaseRequest("MVUserBarrageSendRequest", "mopen.mirvo.danmu.send") {
  timeoutInterval = kSendTimeout;
}

QVariantMap MVUserBarrageSendRequest::toJsonDict() const {
  return with(MVBarrageBaseRequest::toJsonDict(), {{"playat", qint64(playAt) * 1000},
                                                   {"content", contents},
                                                   {"propertis", properties},
                                                   {"phoneVerify", true},
                                                   {"adid", adsId},
                                                   {"type", targetOf(adsId)},
                                                   {"dmfid", dmfid}});
}

MVLiveBarrageSendRequest::MVLiveBarrageSendRequest() {
  apiPath = "mopen.mirvo.danmu.sendInstantDm";
}

QVariantMap MVLiveBarrageSendRequest::toJsonDict() const {
  return with(MVUserBarrageSendRequest::toJsonDict(),
              {{"rid", qint64(liveChannelId)}, {"activityid", activityId}});
}

MVSystemBarrageListRequest::MVSystemBarrageListRequest()
    : MVBarrageBaseRequest("MVSystemBarrageListRequest", "mopen.mirvo.danmu.sysdmlist") {}

MVSystemBarrageRecordRequest::MVSystemBarrageRecordRequest(RecordType type)
    : MVBarrageBaseRequest("MVSystemBarrageRecordRequest", type == kShown
                                                               ? "mopen.mirvo.danmu.sysdmview"
                                                               : "mopen.mirvo.danmu.sysdmclick"),
      recordType(type) {}

QVariantMap MVSystemBarrageRecordRequest::toJsonDict() const {
  return with(MVBarrageBaseRequest::toJsonDict(), {{"sysdmid", systemBarrageId}});
}

MVStarBarrageListRequest::MVStarBarrageListRequest()
    : MVBarrageBaseRequest("MVStarBarrageListRequest", "mopen.mirvo.danmu.getStarWordsList") {}

QVariantMap MVStarBarrageListRequest::toJsonDict() const {
  return with(MVBarrageBaseRequest::toJsonDict(), {{"activityid", eventsIdOf(eventsInfo)}});
}

QString MVStarBarrageListRequest::requestId() const {
  return idWith(textOf(eventsIdOf(eventsInfo)));
}

MVBarrageStarEventsRequest::MVBarrageStarEventsRequest()
    : MVBarrageBaseRequest("MVBarrageStarEventsRequest", "mopen.mirvo.danmu.getActivityInfo") {}

QVariantMap MVBarrageStarEventsRequest::toJsonDict() const {
  return with(MVBarrageBaseRequest::toJsonDict(), {{"activityid", activityId}});
}

MVBarrageStarLikeRequest::MVBarrageStarLikeRequest()
    : MVBarrageBaseRequest("MVBarrageStarLikeRequest", "kgate.mirvo.danmu.starLike") {}

QVariantMap MVBarrageStarLikeRequest::toJsonDict() const {
  return with(MVBarrageBaseRequest::toJsonDict(), {{"id", dmID}, {"real", isLiveBarrage}});
}

MVBarrageCosplayRequest::MVBarrageCosplayRequest()
    : MVBarrageBaseRequest("MVBarrageCosplayRequest", "mopen.mirvo.danmu.v2.cosplay") {}

QVariantMap MVBarrageCosplayRequest::toJsonDict() const {
  return with(MVBarrageBaseRequest::toJsonDict(), {{"bid", "cosplay"}});
}

MVBarrageFetchUserRolesRequest::MVBarrageFetchUserRolesRequest()
    : MVBarrageBaseRequest("MVBarrageFetchUserRolesRequest", "mopen.mirvo.danmu.fetchUserRoles") {}

QVariantMap MVBarrageFetchUserRolesRequest::toJsonDict() const {
  return with(MVBarrageBaseRequest::toJsonDict(), {{"bid", "cosplay"}, {"taskid", taskId}});
}

MVBarrageGetDanmuFileRequest::MVBarrageGetDanmuFileRequest()
    : MVBarrageBaseRequest("MVBarrageGetDanmuFileRequest", "mopen.mirvo.danmu.getDanmuFile") {}

MVBarrageReportActionRequest::MVBarrageReportActionRequest()
    : actionTime(MVBarrageClock::timeForUserDeviceByMillisecond()) {}

QString MVBarrageReportActionRequest::genSign() const {
  return MVBarrageUtil::HMacHashWithKeyStr(
      QString::fromStdString(ValueOf(service_keys::kBarrageReportKey)),
      QString::asprintf("actionId=%lld&actionTime=%lld&appId=%lld&userId=%lld", actionId,
                        actionTime, appId, userId));
}

QVariantMap MVBarrageReportActionRequest::toJsonDict() const {
  return with({}, {{"actionTag", actionTag},
                   {"plat", "ios"},
                   {"actionId", actionId},
                   {"actionTime", actionTime},
                   {"appId", appId},
                   {"userId", userId},
                   {"sign", genSign()}});
}

QString MVBarrageReportActionRequest::toJsonString() const {
  const QVariantMap header = with({}, {{"openId", 0},
                                       {"ztdid", MVBarrageDeviceModel::UDID()},
                                       {"osVersion", MVBarrageDeviceModel::systemVersion()}});
  return MVBarrageUtil::jsonStringFromDictionary(
      QVariantMap{{"header", header}, {"model", toJsonDict()}});
}
