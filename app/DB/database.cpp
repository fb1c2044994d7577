#include "app/DB/database.h"

#include <QFileInfo>
#include <QMap>
#include <QSqlError>
#include <QSqlQuery>
#include <QSqlRecord>

#include <map>
#include <optional>

#include "app/ComponentCenter/settings/file_helper.h"
#include "app/kit/local_database.h"
#include "common/osal/whole_file.h"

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

// A folder, or a file of another user, such as one that a start as root has left.
bool isForeign(const QString& path) {
  const QFileInfo file(path);
  return file.exists() && (file.isDir() || !file.isWritable());
}

// Only while no connection is open. Gives the new name, or nothing.
QString setAside(const QString& path) {
  const QString aside = QString::fromStdString(SetAside(path.toStdString()));
  if (aside.isEmpty()) return {};
  QFile::rename(path + "-wal", aside + "-wal");  // It may hold the last changes.
  QFile::remove(path + "-shm");
  return aside;
}

QStringList columnsOf(const QString& table) {
  QStringList names;
  for (const QVariantList& column : select("PRAGMA main.table_info(" + table + ")"))
    names << column[1].toString();
  return names;
}

using Rows = QMap<qlonglong, QVariantList>;

// Reads from both ends, and so up to a damaged place from either side. A file of another version
// may have fewer columns or more; new ones are added at the end.
Rows earlierRows(const QString& table) {
  const qsizetype columns = columnsOf(table).size();
  Rows rows;
  for (const char* order : {"", " DESC"}) {
    for (QVariantList& row :
         select("SELECT rowid, * FROM earlier." + table + " ORDER BY rowid" + order)) {
      const qlonglong id = row.takeFirst().toLongLong();
      row.resize(columns);
      rows.insert(id, std::move(row));
    }
  }
  return rows;
}

// What the viewer has left there. The stored pages come again from the service.
void takeOver(const QString& earlier) {
  std::map<QString, Rows> tables;
  write("PRAGMA writable_schema = ON", {});  // Else a file without its end would not be read.
  if (write("ATTACH ? AS earlier", {earlier})) {
    for (const char* table : {"NUVLocalPlayRecord", "NUVLocalFilePlayRecord", "NUVFilmTrackRecord"})
      tables[table] = earlierRows(table);
    write("DETACH earlier", {});
  }
  write("PRAGMA writable_schema = OFF", {});
  transaction([&] {
    for (const auto& [table, rows] : tables) {
      for (const QVariantList& row : rows) insert(table, row);
    }
    return true;
  });
}

}  // namespace

void setUp() {
  const QString path = filePath();  // Asking for it makes the folder.
  kit::DatabaseError error;
  QString earlier;
  if (isForeign(path)) {
    connection(error).close();  // It is open where stored pages had to go first.
    earlier = setAside(path);
  }
  if (!connection(error).isOpen()) {
    qInfo("数据库初始化错误: %s", qUtf8Printable(error.text));
    if (error.damaged) earlier = setAside(path);
    // A file that is only busy is kept.
    if (!QFile::exists(path) && !connection(error).isOpen()) {
      qInfo("数据库创建错误: %s", qUtf8Printable(error.text));
    }
  }
  if (!earlier.isEmpty()) takeOver(earlier);
  qInfo("初始化数据库, schema version: %lld", qlonglong(kSchema.size()));
}

QList<QVariantList> select(const QString& statement, const QVariantList& values) {
  return run(statement, values).value_or(QList<QVariantList>());
}

bool write(const QString& statement, const QVariantList& values) {
  return run(statement, values).has_value();
}

bool insert(const QString& table, const QVariantList& values) {
  const QString columns = columnsOf(table).mid(0, values.size()).join(',');
  const QString marks = QStringList(values.size(), "?").join(',');
  return write("REPLACE INTO " + table + " (" + columns + ") VALUES (" + marks + ")", values);
}

bool transaction(const std::function<bool()>& writes) {
  if (!write("BEGIN IMMEDIATE", {})) return false;
  if (writes() && write("COMMIT", {})) return true;
  write("ROLLBACK", {});
  return false;
}

QString text(const QVariant& value) { return value.isNull() ? QString() : value.toString(); }

}  // namespace db
