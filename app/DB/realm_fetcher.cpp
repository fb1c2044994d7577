/*
 * Keeps a guest's play history, the subtitles of local files and the tracks chosen for films in
 * tables of the database. recordOf turns an item into a record, and forEachColumn carries records
 * into rows and rows into records, so one list of members fixes the column order both ways. An add
 * to the history or the local files is a delete and an insert in one db::transaction.
 */
#include "app/DB/realm_fetcher.h"

#include <QDateTime>
#include <QJsonDocument>
#include <QThreadPool>

#include "app/DB/database.h"
#include "app/DB/play_log_item_model.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr qlonglong kHistorySeconds = 30 * 24 * 3600;
constexpr qlonglong kRecentShowSeconds = 7 * 24 * 3600;

qlonglong now() { return QDateTime::currentSecsSinceEpoch(); }

// Calls for each member, in the order of the table's columns.
void forEachColumn(NUVLocalPlayRecord& r, auto visit) {
  // std::tie holds references, so a visitor may fill the members as well as read them. The comma
  // fold runs from left to right, and newestRecords counts its columns by that.
  std::apply([&](auto&... member) { (visit(member), ...); },
             std::tie(r.showName, r.showImage, r.rcTitle, r.showSubtitle, r.lang, r.showid,
                      r.videoTitle, r.fid, r.videoid, r.category, r.quality, r.totalEpisode,
                      r.watchPercentage, r.playPoint, r.playDuration, r.showSeq, r.showVidoeStage,
                      r.lastUpdateTimestamp, r.tp, r.playParam));
}

void assign(QString& member, const QVariant& value) { member = db::text(value); }
void assign(QByteArray& member, const QVariant& value) { member = value.toByteArray(); }
void assign(int32_t& member, const QVariant& value) { member = value.toInt(); }
void assign(int64_t& member, const QVariant& value) { member = value.toLongLong(); }

bool insert(NUVLocalPlayRecord record) {
  QVariantList values;
  forEachColumn(record, [&](const auto& member) { values.append(QVariant::fromValue(member)); });
  return db::insert("NUVLocalPlayRecord", values);
}

// `condition` goes into the statement as it is, so it must be fixed text, with a ? for each of
// `values` in the same order. The limit fills the last ?, where SQLite takes -1 as no limit. Of
// records from the same second the higher rowid comes first.
QList<NUVLocalPlayRecord> newestRecords(int32_t count, const QString& condition,
                                        QVariantList values = {}) {
  values.append(count > 0 ? count : -1);
  const QString statement = "SELECT * FROM NUVLocalPlayRecord WHERE " + condition +
                            " ORDER BY lastUpdateTimestamp DESC, rowid DESC LIMIT ?";
  QList<NUVLocalPlayRecord> records;
  for (const QVariantList& row : db::select(statement, values)) {
    int column = 0;
    // A column that the row lacks gives an invalid QVariant, hence null or 0; columns after the
    // last member are ignored.
    forEachColumn(records.emplace_back(),
                  [&](auto& member) { assign(member, row.value(column++)); });
  }
  return records;
}

// An empty map gives a null array. The password is removed from a copy, so the item keeps it; a
// map with nothing else becomes {}.
QByteArray storedPlayParam(QVariantMap playParam) {
  if (playParam.isEmpty()) return {};
  playParam.remove("password");
  return QJsonDocument::fromVariant(playParam).toJson(QJsonDocument::Compact);
}

NUVLocalPlayRecord recordOf(const NUVPlayLogItemModel& item) {
  return {.showName = item.showName,
          .showImage = item.img,
          .rcTitle = {},
          .showSubtitle = item.subtitle,
          .lang = item.langName,
          .showid = item.showid,
          .videoTitle = item.videoTitle,
          .fid = item.albumid,
          .videoid = item.videoid,
          .category = item.cg,
          .quality = item.quality,
          .totalEpisode = item.totolEpisode,
          .watchPercentage = item.watchPercentage(),
          .playPoint = MVHD_asInt(item.currentTime),
          .playDuration = item.duration,
          .showSeq = item.showSeq,
          .showVidoeStage = item.showVidoeStage,
          .lastUpdateTimestamp = item.lastUpdateTimestamp,
          .tp = int32_t(item.tp),
          .playParam = storedPlayParam(item.playParam)};
}

// rows[i] is the rowid of history[i], so the index from entryIn picks the row. The entries carry
// just these three fields: a rule in entryIn that used another would see its default here. Nothing
// to delete counts as success, so a first play is still inserted.
bool removeEntryOf(const NUVPlayLogItemModel& item) {
  QVariantList rows;
  QList<NUVPlayLogItemModel> history;
  for (const QVariantList& row :
       db::select("SELECT rowid, videoid, showid, tp FROM NUVLocalPlayRecord "
                  "ORDER BY lastUpdateTimestamp DESC, rowid DESC")) {
    rows << row[0];
    NUVPlayLogItemModel& entry = history.emplace_back();
    entry.videoid = db::text(row[1]);
    entry.showid = db::text(row[2]);
    entry.tp = row[3].toLongLong();
  }
  const qsizetype index = item.entryIn(history);
  return index < 0 || db::write("DELETE FROM NUVLocalPlayRecord WHERE rowid = ?", {rows[index]});
}

// `column` is pasted into the statement, so callers pass fixed names. Without a row both value(0)
// calls fall back to empty values, which end as a null text or 0.
QVariant localFileValue(const QString& column, const QString& title) {
  return db::select("SELECT " + column + " FROM NUVLocalFilePlayRecord WHERE fileTitle = ?",
                    {title})
      .value(0)
      .value(0);
}

}  // namespace

NUVRealmFetcher* NUVRealmFetcher::sharedInstance() {
  static auto* fetcher = new NUVRealmFetcher;
  return fetcher;
}

void NUVRealmFetcher::setup() { db::setUp(); }

void NUVRealmFetcher::cleanInvalidLocalRecords() {
  QThreadPool::globalInstance()->start([] {
    // The time is read when the task runs. A record of exactly 30 days stays, as the comparison is
    // strict.
    db::write("DELETE FROM NUVLocalPlayRecord WHERE lastUpdateTimestamp < ? OR videoid IS NULL",
              {now() - kHistorySeconds});
  });
}

NUVLocalPlayRecord NUVRealmFetcher::addOrUpdateLocalPlayerRecordWithPlayLogModel(
    const NUVPlayLogItemModel& item) {
  qInfo("添加播放记录到数据库 showid = %s, vid = %s", qUtf8Printable(item.showid),
        qUtf8Printable(item.videoid));
  const NUVLocalPlayRecord record = recordOf(item);
  // The && skips the insert when the delete fails, which would leave two records of one video. The
  // record is returned whatever the outcome.
  db::transaction([&] { return removeEntryOf(item) && insert(record); });
  return record;
}

void NUVRealmFetcher::deleteLocalPlayerRecordWithPlayLogModel(const NUVPlayLogItemModel& item) {
  db::transaction([&] { return removeEntryOf(item); });
}

QList<NUVLocalPlayRecord> NUVRealmFetcher::localRecordsWithCount(int32_t count) {
  const auto records = newestRecords(count, "showName NOT NULL OR videoTitle NOT NULL");
  qInfo("从数据库获取本地播放记录，总数: %ld", long(records.size()));
  return records;
}

std::optional<QList<NUVLocalPlayRecord>> NUVRealmFetcher::localShowRecordsWithCount(
    int32_t count, const QString& category) {
  // No category gives nullopt, while a category without matches gives an empty list.
  if (category.isEmpty()) return std::nullopt;
  return newestRecords(count,
                       "category = ? AND showName NOT NULL AND showid NOT NULL AND tp = 1 AND "
                       "lastUpdateTimestamp > ?",
                       {category, now() - kRecentShowSeconds});
}

NUVLocalFilePlayRecord NUVRealmFetcher::addOrUpdateLocalFilePlayWithTitle(
    const QString& title, const QString& subtitlePath) {
  const qlonglong time = now();
  db::transaction([&] {
    // IS also matches a null title, for which = would find no row to replace.
    return db::write("DELETE FROM NUVLocalFilePlayRecord WHERE fileTitle IS ?", {title}) &&
           db::insert("NUVLocalFilePlayRecord", {title, subtitlePath, time, 0});
  });
  return {title, subtitlePath, time, 0};
}

void NUVRealmFetcher::updateSubtitleOffset(float offset, const QString& title) {
  db::write(
      "UPDATE NUVLocalFilePlayRecord SET lastUpdateTimestamp = ?, subtitleOffsetTime = ? "
      "WHERE fileTitle = ?",
      {now(), qlonglong(MVHD_asLongLong(offset)), title});
}

QString NUVRealmFetcher::subtitlesPathForFileTitle(const QString& title) {
  return db::text(localFileValue("subtitlesPath", title));
}

int64_t NUVRealmFetcher::subtitleOffsetForFilePath(const QString& title) {
  return localFileValue("subtitleOffsetTime", title).toLongLong();
}

NUVFilmTrackRecord NUVRealmFetcher::tracksOfFilm(const QString& film) {
  const QVariantList row =
      db::select(
          "SELECT soundTrack, subtitleTrack, subtitlesOff, subtitleOffsetTime, "
          "offeredSubtitles FROM NUVFilmTrackRecord WHERE film = ?",
          {film})
          .value(0);
  // Both tracks are then kNone; 0 would mean the first track.
  if (row.isEmpty()) return {};
  return {row[0].toInt(), row[1].toInt(), row[2].toInt(), row[3].toLongLong(), row[4].toString()};
}

void NUVRealmFetcher::saveTracksOfFilm(const QString& film, const NUVFilmTrackRecord& tracks) {
  // No delete comes first: replacing the film's earlier row is left to db::insert and the table.
  db::insert("NUVFilmTrackRecord",
             {film, tracks.soundTrack, tracks.subtitleTrack, tracks.subtitlesOff,
              qlonglong(tracks.subtitleOffsetTime), tracks.offeredSubtitles});
}
