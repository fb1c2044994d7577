/*
 * Turns the service's JSON answers into typed results. The shared read() sorts out failures and
 * hands just the "data" of a successful answer to the virtual mergeFromJSON; responses with their
 * own wording override setErrorWithCode. The two lists of viewers' comments are filled by a second
 * merge that takes the whole answer and its request. It looks at the error that read() left, so it
 * has to run after it. The report-action answer goes round read() altogether.
 */
#include "app/PlayCenter/barrage_service/responses.h"

#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/PlayCenter/barrage_models/barrage_clock.h"
#include "app/PlayCenter/barrage_models/watching_settings.h"
#include "app/PlayCenter/barrage_service/requests.h"

using namespace barrage_codes;

namespace {

using Limits = MVBarrageWatchingSettings;

// Both ends count as inside. The numeric test comes first, so a value that is no number is outside
// whatever the limits are.
bool liesWithin(const QVariant& value, float least, float most) {
  return hasNumericValue(value) && least <= MVHD_asFloat(value) && MVHD_asFloat(value) <= most;
}

// Starts from two settings that are there in any case and adds the others one by one. A value out
// of range is left out, not clamped, so a missing key means that the service gave nothing usable.
QVariantMap watchingSettingsIn(const QVariant& data) {
  using namespace settings_keys;
  const QVariant type = MVHD_objectForKey(data, "dtShow");
  QVariantMap settings{{isBarrageSwitchOn, true},
                       {kMVBarrageWatchingType,
                        hasNumericValue(type) ? MVHD_asInt(type) : Limits::kOrdinaryWatchingType}};
  const QVariantMap given = mvbarrage_dictionaryForKey(data, "properties").toMap();
  // The limits apply to the velocity as it was sent; what is stored is the duration worked out
  // from it.
  if (liesWithin(given["speed"], Limits::minimumVelocity(), Limits::maximumVelocity()))
    settings[showDuration] = Limits::durationValueFromVelocity(MVHD_asFloat(given["speed"]));
  if (liesWithin(given["alpha"], Limits::minimumTransparency(), Limits::maximumTransparency()))
    settings[viewingAlpha] = given["alpha"];
  if (liesWithin(given["displayArea"], Limits::minimumDensity(), Limits::maximumDensity()))
    settings[displayArea] = given["displayArea"];
  // Without a number here the three filter keys stay absent, which is not the same as false.
  if (!hasNumericValue(given["hidden"])) return settings;
  // One bit for each filter. With 5, the top (5 & 1) and colour (5 & 4) filters are on and the
  // bottom one (5 & 2) is off.
  const int64_t hidden = MVHD_asLongLong(given["hidden"]);
  settings[isFilteringTopBarrage] = (hidden & 1) != 0;
  settings[isFilteringBottomBarrage] = (hidden & 2) != 0;
  settings[isFilteringColorBarrage] = (hidden & 4) != 0;
  return settings;
}

QVariant commentsIn(const QVariant& answer) {
  return mvbarrage_arrayForKey(mvbarrage_dictionaryForKey(answer, "data"), "result");
}

}  // namespace

// The stock text replaces a null message; one that is empty but not null is kept.
http::Error MVBarrageBaseResponse::errorWithCode(int code, const QString& message) {
  return {code, message.isNull() ? "系统错误！" : message, kMVBarrageErrorDomain};
}

void MVBarrageBaseResponse::setErrorWithCode(int code, const QString& message) {
  error = errorWithCode(code, message);
}

void MVBarrageBaseResponse::read(const QVariant& answer, const BarrageError& incoming) {
  // An incoming error wins over whatever the answer holds. Both cases set the error directly, so
  // the overrides of setErrorWithCode don't reword them.
  if (incoming || !isDictionary(answer)) {
    error = incoming.value_or(errorWithCode(kBadData, "数据异常，请稍后重试！"));
    return;
  }
  const QVariant given = MVHD_objectForKey(answer, "code");
  const int code = hasNumericValue(given) ? MVHD_asInt(given) : kNoCode;
  if (code == kSuccess) return mergeFromJSON(mvbarrage_dictionaryForKey(answer, "data"));
  setErrorWithCode(code, MVHD_asString(MVHD_objectForKey(answer, "message")));
}

void MVBarrageProfileResponse::mergeFromJSON(const QVariant& data) {
  profile = MVVideoBarrageProfile::buildFromJsonDict(data);
  // Without this test, data that is no dictionary would still yield the two basic settings, as if
  // the service had sent them.
  if (isDictionary(data)) defaultWatchingSettings = watchingSettingsIn(data);
}

void MVUserBarrageListResponse::mergeFromJSON(const QVariant& answer,
                                              const MVUserBarrageListRequest& request) {
  const QVariant comments = commentsIn(answer);
  // Returning before the groups are made keeps the minutes of a failed request from being marked
  // as loaded.
  if (error || !comments.isValid()) return;
  // Each minute asked for gets its group, also when no comment falls into it, so that a quiet
  // minute counts as loaded too.
  for (int64_t i = 0; i < request.minuteCount; ++i)
    barrages.emplaceBack(request.minuteAt + i).isLoadedFromBackend = true;
  for (const QVariant& json : comments.toList()) {
    MVUserBarrageInfo comment;
    comment.mergeFromJSON(json);
    comment.decorateWithBarrageProfile(request.profile, request.currentUid);
    // With minuteAt 3 and two minutes asked for, a comment at 250 s is in minute 4 and goes to
    // slot 1. One at 300 s gives slot 2 and is dropped, as is one from before minute 3.
    const int64_t slot = comment.playAtSecond / kSecondsPerMinute - request.minuteAt;
    if (slot >= 0 && slot < barrages.size()) barrages[slot].addBarrage(comment);
  }
}

void MVUserBarrageSendResponse::setErrorWithCode(int code, const QString& message) {
  // Here the service's own message is kept; for the other codes a fixed text replaces it, though
  // the code itself stays.
  if (code == kNeedsRealName) return MVBarrageBaseResponse::setErrorWithCode(code, message);
  error = errorWithCode(code, code == kNotSignedIn ? "请登录后重试" : "弹幕发送失败");
}

void MVSystemBarrageListResponse::mergeFromJSON(const QVariant& data) {
  for (const QVariant& json : mvbarrage_arrayForKey(data, "results").toList())
    barrages.emplaceBack().mergeFromJSON(json);
}

void MVSystemBarrageRecordResponse::setErrorWithCode(int code, const QString&) {
  error = errorWithCode(code, code == kNotRecorded ? "上报记录失败" : "参数无效");
}

void MVStarBarrageListResponse::mergeFromJSON(const QVariant& answer,
                                              const MVStarBarrageListRequest& request) {
  if (error) return;
  // An answer without comments just leaves the list empty. No minutes are marked here, so that
  // needs no case of its own.
  for (const QVariant& json : commentsIn(answer).toList()) {
    MVUserBarrageInfo& comment = barrages.emplaceBack();
    comment.isLive = true;
    comment.mergeFromJSON(json);
    comment.decorateWithStarInfo(request.eventsInfo.starInfo);
  }
}

void MVBarrageStarEventsResponse::mergeFromJSON(const QVariant& data) {
  info = MVBarrageStarEventsInfo::buildFromJsonDict(data);
  serverTime = MVBarrageClock::timeFromServerData(MVHD_objectForKey(data, "serverTime"));
}

void MVBarrageCosplayResponse::mergeFromJSON(const QVariant& data) {
  cosplayInfo = MVBarrageCosplayInfo::buildFromJsonDict(data);
}

void MVBarrageFetchUserRolesResponse::mergeFromJSON(const QVariant& data) {
  // Here "results" is a dictionary, while the system comments have an array under the same key.
  const QVariant results = mvbarrage_dictionaryForKey(data, "results");
  fetchInterval = MVBarrageClock::timeFromServerData(MVHD_objectForKey(results, "fetchInterval"));
  for (const QVariant& json : mvbarrage_arrayForKey(results, "taskRoles").toList()) {
    // Entries that can't be built are skipped, and a later entry with the same "taskid" replaces
    // the earlier one.
    if (const auto roles = MVBarrageTaskRoles::buildFromJsonDict(json))
      taskRolesDict[mvbarrage_integerForKey(json, "taskid")] = *roles;
  }
}

std::optional<MVBarrageOfflineFileConfigs> MVBarrageOfflineFileConfigs::buildFromJsonDict(
    const QVariant& json) {
  // Nothing but a non-dictionary is refused here; a dictionary that lacks some of the keys still
  // gives a value.
  if (!isDictionary(json)) return std::nullopt;
  return MVBarrageOfflineFileConfigs{
      .videoId = mvbarrage_stringForKey(json, "vid"),
      .fileUrl = mvbarrage_stringForKey(json, "file"),
      .originalFileSize = mvbarrage_longLongForKey(json, "originSize"),
      .fileSize = mvbarrage_longLongForKey(json, "fileSize"),
      .tag = mvbarrage_stringForKey(json, "tag")};
}

void MVBarrageGetDanmuFileResponse::mergeFromJSON(const QVariant& data) {
  fileConfigs = MVBarrageOfflineFileConfigs::buildFromJsonDict(data);
}

MVBarrageReportActionResponse MVBarrageReportActionResponse::buildFromJsonDict(
    const QVariant& answer, const BarrageError& error) {
  MVBarrageReportActionResponse response;
  response.error = error;
  const QString description = mvbarrage_stringForKey(answer, "desc");
  // The result stays a null string after an error and also when the description is empty.
  if (!error && !description.isEmpty()) response.result = description;
  return response;
}
