// What the manager asks of the comment service. Only a failed send is told to the viewer.

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/PlayCenter/barrage_models/barrage_clock.h"
#include "app/PlayCenter/barrage_models/watching_settings.h"
#include "app/PlayCenter/barrage_player/barrage_manager.h"

namespace {

constexpr unsigned kProfileRetries = 2;
constexpr int kMinutesPerRequest = 2;
constexpr double kReportTimeout = 30;
constexpr char kProfileFailure[] = "弹幕配置加载异常";
constexpr char kSendFailure[] = "弹幕发送异常";

QString textOr(const http::Error& error, const QString& otherwise) {
  return error.text.isEmpty() ? otherwise : error.text;
}

void reportError(const QString& event, const BarrageError& error, const QString& otherwise) {
  QVariantMap params;
  // A profile can be missing without an error; the event is then reported without this field.
  if (error) params["ext1"] = textOr(*error, otherwise);
  MVJsonClient::sharedInstance()->reportPV(event, params, kReportTimeout, nullptr, nullptr);
}

}  // namespace

void MVBarrageManager::queryDMConfigsInfo() {
  // Counts 0, 1 and 2 still let a request out, so the third failure ends the asking.
  // destoryVODData resets the count.
  if (mCurrentVid.isEmpty() || mRetryData.profileRetryTimes > kProfileRetries) return;
  MVBarrageProfileRequest request;
  request.videoId = mCurrentVid;
  dmService().requestDMProfileInfo(
      request, [this](const auto& profile, const QVariantMap& settings, const BarrageError& error) {
        // Done before the profile is looked at, so settings that come with a failed answer are
        // used too.
        updateDefaultWatchingSettings(settings);
        if (profile && !error) {
          mProfile = profile;
          return;
        }
        qWarning("%s", kProfileFailure);
        ++mRetryData.profileRetryTimes;
        reportError("mvmac_barrage_profile_error", error, kProfileFailure);
      });
}

void MVBarrageManager::updateDefaultWatchingSettings(const QVariantMap& settings) {
  if (!settings.isEmpty() && !mIsLocalVideo)
    MVBarrageWatchingSettings::sharedInstance()->setDefaultSettings(settings);
}

void MVBarrageManager::queryDMListInfoAtMinute(int64_t minute, const QString& adsId) {
  // The video's own comments are asked for only at minutes the profile lists, so nothing is
  // fetched before it arrives. A request with an adsId skips that test.
  if (mCurrentVid.isEmpty() || (adsId.isNull() && !hasDmDataAtMinute(minute))) return;
  // The completion keeps its own copy of the key, so a late answer is stored under the video it
  // was asked for, even if mCurrentVid has changed since.
  const QString storeKey = adsId.isNull() ? mCurrentVid : adsId;
  const auto stored = dmDataInCacheAtMinute(minute, storeKey);
  // Finding a group is not enough: sendDMWithContents also puts the viewer's comments in the
  // store, without any fetch.
  if (stored && stored->isLoadedFromBackend) return;

  MVUserBarrageListRequest request;
  request.videoId = mCurrentVid;
  request.adsId = adsId;
  request.minuteAt = minute;
  request.minuteCount = kMinutesPerRequest;
  request.profile = mProfile;
  request.currentUid = currentUid();
  dmService().requestDMListInfo(
      request, [this, storeKey](const auto& groups, const BarrageError& error) {
        qDebug("requestDM");
        // Nothing is stored on failure, so a later second that falls to this minute asks again.
        if (error) return reportError("mvmac_barrage_query_error", error, "弹幕请求异常");
        // One request covers more than one minute, so each group goes under its own minute and not
        // under the one asked for.
        for (const MVUserBarrageGroupData& group : groups)
          mDmDataStore.addUserBarrages(group, group.minuteAt(), storeKey);
      });
}

bool MVBarrageManager::hasDmDataAtMinute(int64_t minute) const {
  return mProfile && mProfile->hasBarrageInfoAt(minute);
}

std::optional<MVUserBarrageGroupData> MVBarrageManager::dmDataInCacheAtMinute(
    int64_t minute, const QString& videoId) {
  return mDmDataStore.userBarragesAtMinute(minute, videoId);
}

void MVBarrageManager::submitDM(const QString& contents, const QVariantMap& properties,
                                const QString& dmfid) {
  sendDMWithContents(contents, properties, dmfid, {});
}

void MVBarrageManager::sendDMWithContents(const QString& contents, const QVariantMap& properties,
                                          const QString& dmfid, const QString& errorMsg) {
  if (mCurrentVid.isEmpty()) return;
  // A ban goes before the caller's message.
  const QString refusal = mProfile && mProfile->userShutUp ? "您已被禁言。" : errorMsg;
  // Null is what lets a comment through, as submitDM passes it; an empty message that is not null
  // would still stop the sending.
  if (!refusal.isNull()) {
    showAlertWithMessageText(refusal);
    return;
  }
  MVUserBarrageInfo echo = localBarrageInfoBySelfWithContents(contents, properties);
  // Goes before the increment, so the service gets the second the viewer was at: a comment written
  // at 80 is sent with 80 and drawn here at 81.
  submitDmInfoAtSecond(echo.playAtSecond, contents, properties, dmfid);
  ++echo.playAtSecond;  // The present second has been drawn already.
  // Does not wait for the answer, so the viewer sees the comment at once, and also when the
  // sending fails later.
  mDmDataStore.addUserBarrage(echo, mCurrentVid);
}

MVUserBarrageInfo MVBarrageManager::localBarrageInfoBySelfWithContents(
    const QString& contents, const QVariantMap& properties) const {
  MVUserBarrageInfo echo;
  echo.contents = contents;
  echo.videoId = mCurrentVid;
  echo.playAtSecond = mCurSecondAt;
  echo.positionType = MVUserBarrageInfo::parsePositionTypeWithStr(properties["pos"]);
  echo.uid = currentUid();
  echo.textColorValue = mvbarrage_colorValueForKey(properties, "color");
  echo.properties = properties;
  // isSentBySelf exempts the comment from the limit in renderBarrages, even when there is no user
  // id to compare.
  echo.isSentBySelf = echo.forcedToShow = true;
  echo.decorateCosplayInfoWithProfile(mProfile, properties, true);
  return echo;
}

void MVBarrageManager::submitDmInfoAtSecond(int64_t second, const QString& contents,
                                            const QVariantMap& properties, const QString& dmfid) {
  MVUserBarrageSendRequest request;
  request.videoId = mCurrentVid;
  request.playAt = second;
  request.contents = contents;
  request.dmfid = dmfid;
  request.properties =
      properties.isEmpty() ? "" : MVBarrageUtil::jsonStringFromDictionary(properties);
  const int64_t sentTime = MVBarrageClock::timeForUserDeviceByMillisecond();
  dmService().sendDMInfo(request, [this, sentTime, contents](const BarrageError& error) {
    if (error) reportError("mvmac_barrage_send_error", error, kSendFailure);
    // The text is handed back before didSendDMWithResult brings up the alert.
    if (error && onUnsent) onUnsent(contents);
    didSendDMWithResult(error, sentTime);
    qDebug("sendDMInfo");
  });
}

void MVBarrageManager::didSendDMWithResult(const BarrageError& error, int64_t /*sentTime*/) {
  if (!error) return;
  // Only the code for a missing real name has its own wording; other errors show the text they
  // carry, or the general one if it is empty.
  const QString text = error->code == barrage_codes::kNeedsRealName ? "亲~请先进行实名认证哦~"
                                                                    : textOr(*error, kSendFailure);
  qWarning("%s", qUtf8Printable(text));
  showAlertWithMessageText(text);
}
