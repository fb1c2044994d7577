/*
 * Builds play history items from the client's stored records or from a service's answer, both with
 * the position in seconds. An item can then find its entry in a history and tell where to resume.
 * An answer's list is checked as a whole before its entries are mapped one by one.
 */
#include "app/DB/play_log_item_model.h"

#include <QJsonDocument>

#include <algorithm>

#include "app/DB/records.h"
#include "sdk/values/safe_value.h"

namespace {

// Some services give it in milliseconds, as the client itself tells them. No film stops so far
// beyond its end.
int64_t secondsOf(int64_t point, int32_t duration) {
  constexpr int64_t kSlack = 10;
  // With a duration of 3600, a point of 1800000 exceeds 3610 and becomes 1800, while 3605 stays.
  // Without a duration there is nothing to compare with, and the point is left alone.
  return duration > 0 && point > duration + kSlack ? point / 1000 : point;
}

}  // namespace

NUVPlayLogItemModel NUVPlayLogItemModel::initWithLocalPlayRecord(const NUVLocalPlayRecord& record) {
  NUVPlayLogItemModel item;
  item.showName = record.showName;
  item.videoTitle = record.videoTitle;
  item.img = record.showImage;
  item.subtitle = record.showSubtitle;
  item.rcTitle = record.rcTitle;
  item.videoid = record.videoid;
  item.showid = record.showid;
  item.albumid = record.fid;
  item.langName = record.lang;
  // The record counts this in milliseconds but its duration in seconds: 95500 becomes 95.
  item.point = record.playPoint / 1000;
  item.totolEpisode = record.totalEpisode;
  item.duration = record.playDuration;
  item.showSeq = record.showSeq;
  item.showVidoeStage = record.showVidoeStage;
  item.lastUpdateTimestamp = record.lastUpdateTimestamp;
  item.tp = record.tp;
  item.cg = record.category;
  item.playpercent = record.watchPercentage;
  // Bytes that hold no JSON object give an empty map.
  item.playParam = QJsonDocument::fromJson(record.playParam).toVariant().toMap();
  return item;
}

NUVPlayLogItemModel NUVPlayLogItemModel::initWithDictionary(const QVariantMap& entry) {
  const auto text = [&](const char* key) { return textOf(entry.value(key)); };
  NUVPlayLogItemModel item;
  item.showName = text("show_name");
  item.videoTitle = text("title");
  item.img = text("img");
  item.subtitle = text("subtitle");
  item.rcTitle = text("rcTitle");
  item.videoid = text("videoid");
  item.showid = text("showid");
  item.albumid = text("albumid");
  item.langName = text("lang_name");
  item.currentTime = text("currentTime");
  item.totolEpisode = MVHD_asInt(entry["totolEpisode"]);
  item.duration = MVHD_asInt(entry["duration"]);
  // Needs the duration, which must therefore be read first.
  item.point = secondsOf(MVHD_asLongLong(entry["point"]), item.duration);
  item.showSeq = MVHD_asInt(entry["show_videoseq"]);
  item.showVidoeStage = MVHD_asInt(entry["show_videostage"]);
  item.lastUpdateTimestamp = MVHD_asLongLong(entry["lastupdate"]);
  item.quality = text("quality");
  if (isArray(entry["showKind"])) item.showKind = entry["showKind"].toStringList();
  item.tp = MVHD_asLongLong(entry["tp"]);
  item.cg = text("cg");
  item.playpercent = MVHD_asLongLong(entry["playpercent"]);
  item.playParam = entry["playParam"].toMap();
  return item;
}

// Gives the index of the first match, or -1. The same video wins over all else. Failing that, an
// item whose `tp` is 1 and which has a show id looks for an entry of that show, then for one whose
// video is among its own episodes; both must have a `tp` of 1 too.
qsizetype NUVPlayLogItemModel::entryIn(const QList<NUVPlayLogItemModel>& history) const {
  const auto indexOf = [&](auto isSame) {
    const auto found = std::ranges::find_if(history, isSame);
    return found == history.end() ? -1 : found - history.begin();
  };
  const qsizetype ofVideo = indexOf([this](const NUVPlayLogItemModel& entry) {
    return !videoid.isEmpty() && entry.videoid == videoid;
  });
  if (ofVideo >= 0 || tp != 1 || showid.isEmpty()) return ofVideo;
  const qsizetype ofShow =
      indexOf([this](const auto& entry) { return entry.showid == showid && entry.tp == 1; });
  return ofShow >= 0 ? ofShow : indexOf([this](const auto& entry) {
    return entry.tp == 1 && episodes.contains(entry.videoid);
  });
}

int64_t NUVPlayLogItemModel::resumePoint() const {
  // The last second counts as the end: with a duration of 3600, 3599 starts again from 0 and 3598
  // is resumed. An unknown duration leaves the decision to the percentage.
  const bool finished = playpercent >= 100 || (duration > 0 && point >= duration - 1);
  return finished ? 0 : std::clamp<int64_t>(point, 0, INT32_MAX);
}

int32_t NUVPlayLogItemModel::watchPercentage() const {
  // The current time is a text in milliseconds: "1800000" of 3600 seconds gives 1800 * 100 / 3600
  // = 50. Multiplying before the division keeps the integer result from falling to 0.
  return duration == 0 ? 0 : int32_t(MVHD_asLongLong(currentTime) / 1000 * 100 / duration);
}

std::optional<NUVPlayLogDataModel> NUVPlayLogDataModel::initWithDictionary(
    const QVariantMap& answer, QString* mappingError) {
  const QVariant results = MVHD_safeObjectForKey(answer, "results");
  const QVariantList entries = isArray(results) ? results.toList() : QVariantList();
  // Absent results make an empty list and are no error, but a single entry that is not an object
  // fails the whole answer.
  if ((isPresent(results) && !isArray(results)) || !std::ranges::all_of(entries, isDictionary)) {
    if (mappingError) *mappingError = "\"results\" is not a list of objects";
    return std::nullopt;
  }
  NUVPlayLogDataModel model;
  model.error = MVHD_asLongLong(answer["error"]);
  for (const QVariant& entry : entries) {
    model.results.append(NUVPlayLogItemModel::initWithDictionary(entry.toMap()));
  }
  return model;
}
