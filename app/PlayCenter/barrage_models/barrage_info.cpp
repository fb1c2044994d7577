/*
 * Reads comments from JSON and then fits them to the video and the viewer. The shared fields are
 * merged first, because the rich text and the star's like are worked out from the properties and
 * contents found there. Decorating comes after merging, as it compares the uid and looks up the
 * role and the star. Several steps set the comment's type, and the last one that applies wins.
 */
#include "app/PlayCenter/barrage_models/barrage_info.h"

#include "app/PlayCenter/barrage_models/barrage_clock.h"
#include "app/PlayCenter/barrage_models/barrage_util.h"
#include "app/PlayCenter/barrage_models/small_records.h"

namespace {

// A number that is present counts even if it is 0; only an absent or non-numeric one gives way to
// the default.
double floatOr(const QVariant& json, const QString& key, double otherwise) {
  return hasNumericValue(MVHD_objectForKey(json, key)) ? mvbarrage_floatForKey(json, key)
                                                       : otherwise;
}

// Numbers that the caller doesn't list fall back: a position of 6 is Bottom, but 5 becomes
// Scrolling.
template <class Enum>
Enum oneOf(const QVariant& value, std::initializer_list<Enum> known, Enum otherwise) {
  const auto read = static_cast<Enum>(MVHD_asInt(value));
  return std::ranges::count(known, read) ? read : otherwise;
}

}  // namespace

void MVBaseBarrageInfo::mergeFromJSON(const QVariant& json) {
  if (!isDictionary(json)) return;
  dmID = mvbarrage_numberForKey(json, "id");
  contents = mvbarrage_safeStringForKey(json, "content");
  uid = mvbarrage_safeStringForKey(json, "uid");
  mxid = mvbarrage_numberForKey(json, "uid2");
  properties = MVBarrageUtil::parseDictFromJsonString(MVHD_objectForKey(json, "propertis"));
  // Without properties the position, opacity, size and colour keep the values they had.
  if (!properties.isValid()) return;
  positionType = parsePositionTypeWithStr(MVHD_objectForKey(properties, "pos"));
  alpha = floatOr(properties, "alpha", 1);
  fontSize = floatOr(properties, "size", kUsualFontSize);
  textColorValue = mvbarrage_colorValueForKey(properties, "color");
}

BarragePosition MVBaseBarrageInfo::parsePositionTypeWithStr(const QVariant& value) {
  return oneOf(value, {BarragePosition::Top, BarragePosition::Bottom}, BarragePosition::Scrolling);
}

void MVUserBarrageInfo::mergeFromJSON(const QVariant& json) {
  // Checked here as well as in the base, which doesn't report that it gave up; the fields below
  // would otherwise be overwritten.
  if (!isDictionary(json)) return;
  MVBaseBarrageInfo::mergeFromJSON(json);
  status = parseBarrageStatus(MVHD_objectForKey(json, "status"));
  // Milliseconds become whole seconds, rounded down: 125999 gives 125.
  playAtSecond = mvbarrage_unsignedIntegerForKey(json, "playat") / 1000;
  videoId = mvbarrage_safeStringForKey(json, "iid");
  deviceId = mvbarrage_safeStringForKey(json, "deviceId");
  parseRichTextProperties();
  parseStarLikeInfo();
}

MVUserBarrageInfo::Status MVUserBarrageInfo::parseBarrageStatus(const QVariant& value) {
  return oneOf(value, {Status::Unknown, Status::Normal}, Status::Other);
}

MVUserBarrageInfo::RichText MVUserBarrageInfo::parseRichTextType(const QVariant& value) {
  return oneOf(value, {RichText::TextLink, RichText::Highlighted}, RichText::Plain);
}

// A text link gets an action and an icon but keeps its type, while a highlighted comment changes
// its type and is forced to show.
void MVUserBarrageInfo::parseRichTextProperties() {
  const RichText flag = parseRichTextType(MVHD_objectForKey(properties, "dmflag"));
  if (flag == RichText::TextLink)
    return parseTextLinkDescriptionFrom(mvbarrage_dictionaryForKey(properties, "emjson"));
  if (flag != RichText::Highlighted) return;
  barrageType = BarrageType::Highlighted;
  forcedToShow = true;
}

void MVUserBarrageInfo::parseTextLinkDescriptionFrom(const QVariant& description) {
  if (!isDictionary(description)) return;
  actionModel = MVBarrageUserActionModel::buildFromJsonDict(description);
  clickIconUrl = mvbarrage_stringForKey(description, "iconurl");
}

void MVUserBarrageInfo::parseStarLikeInfo() {
  starLikeInfo =
      MVBarrageStarLikeInfo::buildFromJsonDict(MVHD_objectForKey(properties, "starRead"));
  if (starLikeInfo) starLikeInfo->buildFormattedStringWithContents(contents);
}

// The star comes after the role, so a star who plays a role ends up with the type Star and still
// has the role. Without a current uid the method stops early, or a comment with an empty uid would
// count as the viewer's own.
void MVUserBarrageInfo::decorateWithBarrageProfile(
    const std::optional<MVVideoBarrageProfile>& profile, const QString& currentUid) {
  decorateCosplayInfoWithProfile(profile, properties, false);
  if (profile) decorateWithStarInfo(profile->starInfo);
  if (currentUid.isEmpty()) return;
  isSentBySelf = uid == currentUid;
  // True only if the viewer is the star who gave the like.
  isLiked = starLikeInfo && starLikeInfo->starUid == currentUid;
}

// Nothing changes unless the profile knows the role. If it does, the type is replaced, even
// Highlighted, but forcedToShow stays set.
void MVUserBarrageInfo::decorateCosplayInfoWithProfile(
    const std::optional<MVVideoBarrageProfile>& profile, const QVariant& commentProperties,
    bool isLocalDM) {
  const auto roleId = mvbarrage_numberForKey(commentProperties, "cosplayRoleId");
  if (!profile || !profile->cosplayInfo || !roleId) return;
  const auto role = profile->cosplayInfo->cosplayRoleById(*roleId);
  if (!role) return;
  barrageType = isLocalDM ? BarrageType::OwnCosplay : BarrageType::User;
  cosplayRole = role;
}

void MVUserBarrageInfo::decorateWithStarInfo(const QList<MVBarrageStarInfo>& stars) {
  const auto star =
      std::ranges::find_if(stars, [this](const auto& one) { return isSameUid(one.uid, uid); });
  if (star == stars.end()) return;
  nickname = star->name;
  avatarUrl = star->imageUrl;
  barrageType = BarrageType::Star;
}

// With an action a comment can always be clicked. Without one, a star's comment can be only while
// it has no icon URL.
bool MVUserBarrageInfo::isClickable() const {
  return actionModel || (barrageType == BarrageType::Star && clickIconUrl.isEmpty()) ||
         barrageType == BarrageType::Highlighted;
}

// Highlighted wins over the rest. The text about a star's like is for other viewers; the star who
// gave it gets the plain contents after a space, as does a comment with a role.
QString MVUserBarrageInfo::beautifiedContents() const {
  if (barrageType == BarrageType::Highlighted) return ' ' + contents + "       ";
  if (!isLiked && starLikeInfo && !starLikeInfo->formattedString.isEmpty())
    return ' ' + starLikeInfo->formattedString;
  return isLiked || cosplayRole ? ' ' + contents : contents;
}

QVariantMap MVUserBarrageInfo::toJsonDict() const {
  QVariantMap json;
  // The cast is needed where int64_t is long, a type that QVariant has no constructor for.
  if (dmID) json["id"] = qint64(*dmID);
  MVHD_setObject(json, uid, "uid");
  MVHD_setObject(json, contents, "content");
  return json;
}

MVSystemBarrageInfo::MVSystemBarrageInfo() {
  barrageType = BarrageType::System;
  forcedToShow = true;
}

void MVSystemBarrageInfo::mergeFromJSON(const QVariant& json) {
  if (!isDictionary(json)) return;
  MVBaseBarrageInfo::mergeFromJSON(json);
  remainingImpressions = mvbarrage_unsignedIntegerForKey(json, "remainingImpressions");
  intervals = mvbarrage_unsignedIntegerForKey(json, "intervals");
  offsetTime = mvbarrage_integerForKey(json, "offsetTime");
  effetiveBeginTime = mvbarrage_doubleForKey(json, "effetiveBeginTime") / 1000;
  effetiveEndTime = mvbarrage_doubleForKey(json, "effetiveEndTime") / 1000;
  nickname = mvbarrage_stringForKey(json, "nickName");
  // Only a null name is replaced; one that is empty but not null stays.
  if (nickname.isNull()) nickname = "Mirvo弹幕";
  avatarUrl = mvbarrage_safeStringForKey(json, "userImg");
  actionModel = MVBarrageUserActionModel::buildFromJsonDict(json);
}

// Both ends of the period count as inside, and the time is the device's, not the service's.
bool MVSystemBarrageInfo::isValidCurrently() const {
  const double now = MVBarrageClock::timeForUserDeviceBySecond();
  return remainingImpressions > 0 && effetiveBeginTime <= now && now <= effetiveEndTime;
}
