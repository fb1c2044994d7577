#include "app/PlayCenter/barrage_models/star_info.h"

#include <QRandomGenerator>

#include "app/PlayCenter/barrage_models/barrage_clock.h"
#include "app/PlayCenter/barrage_models/json_values.h"

namespace {

bool isNowWithin(double from, double until) {
  const double now = MVBarrageClock::timeForServerBySecond();
  return from <= now && now < until;
}

}  // namespace

std::optional<MVBarrageStarInfo> MVBarrageStarInfo::buildFromJsonDict(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  return MVBarrageStarInfo{mvbarrage_safeStringForKey(json, "id"),
                           mvbarrage_safeStringForKey(json, "name"),
                           mvbarrage_safeStringForKey(json, "image_big")};
}

std::optional<MVBarrageStarLikeInfo> MVBarrageStarLikeInfo::buildFromJsonDict(
    const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  return MVBarrageStarLikeInfo{mvbarrage_safeStringForKey(json, "starUid"),
                               mvbarrage_safeStringForKey(json, "starNickName"),
                               mvbarrage_safeStringForKey(json, "nickName")};
}

void MVBarrageStarLikeInfo::buildFormattedStringWithContents(const QString& contents) {
  formattedString = starNickname + " 翻牌 " + userNickname + "的：" + contents;
}

std::optional<MVBarrageStarEventsInfo> MVBarrageStarEventsInfo::buildFromJsonDict(
    const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  const auto text = [&](const char* key) { return mvbarrage_safeStringForKey(json, key); };
  const auto time = [&](const char* key) {
    return MVBarrageClock::timeFromServerData(MVHD_objectForKey(json, key));
  };
  int lead = MVHD_asInt(time("preEnterMillionSeconds"));
  if (lead > 0) lead = QRandomGenerator::global()->bounded(lead);
  return MVBarrageStarEventsInfo{
      .videoId = text("vid"),
      .eventsId = mvbarrage_numberForKey(json, "id"),
      .name = text("name"),
      .title = text("title"),
      .details = text("description"),
      .url = text("connectUrl"),
      .picUrl = text("picurl"),
      .sharedPageUrl = text("sharedPageUrl"),
      .beginTime = time("beginTime"),
      .endTime = time("endTime"),
      .timeToConnect = time("beginTime") - lead,
      .listCloseTime = time("listCloseTime"),
      .starInfo = modelsFromJson<MVBarrageStarInfo>(mvbarrage_arrayForKey(json, "members"))};
}

bool MVBarrageStarEventsInfo::isReady() const { return isNowWithin(timeToConnect, endTime); }

bool MVBarrageStarEventsInfo::isUndergoing() const { return isNowWithin(beginTime, endTime); }

bool MVBarrageStarEventsInfo::isOver() const { return isNowWithin(endTime, listCloseTime); }

bool MVBarrageStarEventsInfo::isClosed() const {
  return MVBarrageClock::timeForServerBySecond() >= listCloseTime;
}
