#include "app/DB/database.h"

#include <QDir>
#include <QSqlError>
#include <QSqlQuery>
#include <QSqlRecord>

#include <optional>

#include "app/ComponentCenter/settings/file_helper.h"
#include "app/kit/local_database.h"

namespace db {
namespace {

const QList<kit::SchemaStep> kSchema = {
    {
        R"(CREATE TABLE NUVLocalPlayRecord (
         showName TEXT, showImage TEXT, rcTitle TEXT, showSubtitle TEXT, lang TEXT, showid TEXT,
         videoTitle TEXT, fid TEXT, videoid TEXT, category TEXT, quality TEXT,
         totalEpisode INTEGER NOT NULL, watchPercentage INTEGER NOT NULL,
         playPoint INTEGER NOT NULL, playDuration INTEGER NOT NULL, showSeq INTEGER NOT NULL,
         showVidoeStage INTEGER NOT NULL, lastUpdateTimestamp INTEGER NOT NULL,
         tp INTEGER NOT NULL, playParam BLOB))",
        R"(CREATE TABLE NUVLocalFilePlayRecord (
         fileTitle TEXT, subtitlesPath TEXT, lastUpdateTimestamp INTEGER NOT NULL,
         subtitleOffsetTime INTEGER NOT NULL))",
        R"(CREATE TABLE RLMCMSData (
         channel TEXT, jsonData BLOB, updateTimeStamp INTEGER NOT NULL,
         savedPage INTEGER NOT NULL))",
    },
    {
        R"(CREATE TABLE NUVFilmTrackRecord (
         film TEXT PRIMARY KEY, soundTrack INTEGER NOT NULL, subtitleTrack INTEGER NOT NULL,
         subtitlesOff INTEGER NOT NULL, subtitleOffsetTime INTEGER NOT NULL))",
    },
    {
        "ALTER TABLE NUVFilmTrackRecord ADD COLUMN offeredSubtitles TEXT",
    },
};

QString filePath() {
  return NUVFileHelper::applicationSupportFileAppendingFilename("default.realm");
}

// Closed on failure.
QSqlDatabase connection(kit::DatabaseError& error) {
  const QString path = filePath();
  if (!path.isNull()) return kit::openDatabase(path, kSchema, &error);
  error = {"there is no data folder"};
  return {};
}

std::optional<QList<QVariantList>> run(const QString& statement, const QVariantList& values) {
  const auto failed = [&](const QString& reason) {
    qWarning("database: %s: %s", qUtf8Printable(statement.section(' ', 0, 2)),
             qUtf8Printable(reason));
    return std::nullopt;
  };
  kit::DatabaseError error;
  const QSqlDatabase database = connection(error);
  if (!database.isOpen()) return failed(error.text);

  QSqlQuery query(database);
  query.setForwardOnly(true);
  if (!query.prepare(statement)) return failed(query.lastError().text());
  for (const QVariant& value : values) query.addBindValue(value);
  if (!query.exec()) return failed(query.lastError().text());

  QList<QVariantList> rows;
  const int columns = query.record().count();
  while (query.next()) {
    QVariantList& row = rows.emplace_back();
    for (int column = 0; column < columns; ++column) row.append(query.value(column));
  }
  return rows;
}

// Only while no connection is open.
void removeDatabaseFiles() {
  const QString path = filePath();
  if (path.isNull()) return;
  for (const char* ending : {"", "-wal", "-shm"}) QFile::remove(path + ending);
}

}  // namespace

void setUp() {
  kit::DatabaseError error;
  if (!connection(error).isOpen()) {
    qInfo("数据库初始化错误: %s", qUtf8Printable(error.text));
    if (error.damaged) removeDatabaseFiles();
    // A file that is only busy, or of a newer version, is kept. Asking for its path makes the
    // folder.
    if (!QFile::exists(filePath()) && !connection(error).isOpen()) {
      qInfo("数据库创建错误: %s", qUtf8Printable(error.text));
    }
  }
  qInfo("初始化数据库, schema version: %lld", qlonglong(kSchema.size()));
}

QList<QVariantList> select(const QString& statement, const QVariantList& values) {
  return run(statement, values).value_or(QList<QVariantList>());
}

bool write(const QString& statement, const QVariantList& values) {
  return run(statement, values).has_value();
}

bool transaction(const std::function<bool()>& writes) {
  if (!write("BEGIN IMMEDIATE", {})) return false;
  if (writes() && write("COMMIT", {})) return true;
  write("ROLLBACK", {});
  return false;
}

QString text(const QVariant& value) { return value.isNull() ? QString() : value.toString(); }

}  // namespace db
