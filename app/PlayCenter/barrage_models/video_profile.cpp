#include "app/PlayCenter/barrage_models/video_profile.h"

std::optional<MVVideoBarrageProfile> MVVideoBarrageProfile::buildFromJsonDict(
    const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  MVVideoBarrageProfile profile;
  profile.dmPoints = mvbarrage_safeStringForKey(json, "m_points");
  profile.userShutUp = mvbarrage_boolForKey(json, "user_shut_up");
  profile.userType = mvbarrage_integerForKey(json, "abtest");
  profile.parseLiveActivityInfo(mvbarrage_dictionaryForKey(json, "liveActivity"));
  profile.starInfo =
      modelsFromJson<MVBarrageStarInfo>(mvbarrage_arrayForKey(json, "style_uidcodes"));
  profile.cosplayIsOn = mvbarrage_boolForKey(
      mvbarrage_dictionaryForKey(mvbarrage_dictionaryForKey(json, "hd"), "cosplay"), "status");
  return profile;
}

void MVVideoBarrageProfile::parseLiveActivityInfo(const QVariant& liveActivity) {
  if (mvbarrage_boolForKey(liveActivity, "hasLiveActivity"))
    activityId = mvbarrage_numberForKey(liveActivity, "activityid");
}

bool MVVideoBarrageProfile::hasBarrageInfoAt(int64_t minute) const {
  return minute >= 0 && minute < dmPoints.size() && dmPoints[minute] != '0';
}
