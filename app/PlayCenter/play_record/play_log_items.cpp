/*
 * Turns the video now playing into a history entry, and an entry into the keys that are uploaded.
 * `initWithPlayModel` takes all it needs from the model, so `dictionaryForUpload` works from the
 * entry alone. The position is held twice, in seconds and as a text in milliseconds, and the
 * upload takes the text.
 */
#include "app/PlayCenter/play_record/play_log_items.h"

#include <QDateTime>

#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/models/player_model.h"
#include "app/PlayCenter/video_tools/quality_tool.h"
#include "sdk/values/safe_value.h"

QString historyIdOf(const PlayerModel& model) {
  const QString asked = MVHD_stringValueForKey(model.playParam, command_keys::kVid);
  // An id that is not among the answer's languages gives way to the answer's own id.
  return model.upsMediaInfo.langDicByVid.contains(asked) ? asked : model.upsMediaInfo.encodeid;
}

QStringList listedVideos(const QVariantMap& playInformation) {
  QStringList ids;
  for (const QVariant& video :
       MVHD_arrayValueForKey(playInformation.value("videos"), "list").toList())
    ids << MVHD_stringValueForKey(video, "encodevid");
  return ids;
}

NUVPlayLogItemModel initWithPlayModel(const PlayerModel& model, int64_t playTime) {
  const UpsMediaInfoModel& media = model.upsMediaInfo;
  NUVPlayLogItemModel item;
  // At 90 seconds this is "90000", while `point` below stays 90.
  item.currentTime = QString::number(playTime * kMillisecondsPerSecond);
  item.showid = model.videoShowid();
  item.img = media.img;
  item.videoid = historyIdOf(model);
  item.albumid = model.videoAlbumid();
  // Despite its name the field holds a code, which the upload turns into an id.
  item.langName = VideoLangTool::sharedInstance()->langCodeForLang(model.currentLang());
  item.quality = model.currentQuality;
  item.point = playTime;
  item.duration = MVHD_asInt(media.duration);
  item.showName = textOf(model.videoShowTitle());
  item.videoTitle = model.videoTitle();
  // The check avoids a division by zero. 30 of 120 seconds give 25.
  item.playpercent =
      media.duration == 0 ? 0 : MVHD_asLongLong(double(playTime) * 100 / media.duration);
  item.cg = model.videoShowCategory();
  item.totolEpisode = MVHD_asInt(model.videoShowTotal());
  item.showSeq = model.videoSeq();
  item.tp = MVHD_asLongLong(model.videoShowVideoType());
  item.showVidoeStage = model.totalUpdatedSeqCount();
  item.showKind = model.videoShowkind();
  item.lastUpdateTimestamp = QDateTime::currentSecsSinceEpoch();
  item.playParam = model.playParam;
  // Only a null album id counts as no album; the upload draws the line in the same way.
  if (item.albumid.isNull()) item.episodes = listedVideos(model.upsDic);
  return item;
}

QVariantMap dictionaryForUpload(const NUVPlayLogItemModel& item) {
  // `tp` is narrowed here: an entry with 3 goes up as "0".
  QVariantMap upload{
      {"playpercent", item.watchPercentage()},
      {"hd", QString::number(VideoQualityTool::qualityParam2Index(item.quality))},
      {"tp", item.tp == 1 ? "1" : "0"},
  };
  MVHD_setObject(upload, item.videoid, "v");
  MVHD_setObject(upload, item.currentTime, "po");
  MVHD_setObject(upload, VideoLangTool::transLangCode2Id(item.langName), "lang");
  if (!item.albumid.isNull()) upload.insert({{"fid", item.albumid}, {"fob", "1"}, {"fpo", "0"}});
  MVHD_setObject(upload, item.showid, "shid");
  MVHD_setObject(upload, item.cg, "cg");
  // Kinds "a" and "b" become "a,b". An entry without kinds gets no key, while an empty list gives
  // an empty text.
  if (item.showKind) upload["showKind"] = item.showKind->join(',');
  MVHD_setObject(upload, item.videoTitle, "title");
  return upload;
}
