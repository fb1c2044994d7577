/*
 * Reads and deletes rows of an SQLite file through one shared connection, which the constructor
 * opens. Reads and deletions all pass through run, which builds the statement from a table name
 * and a map of column values. A record carries its table and rowid, so one that was read can later
 * be deleted on its own.
 */
#include "app/PlayCenter/barrage_models/core_data_helper.h"

#include <QSqlQuery>
#include <QSqlRecord>

#include "app/PlayCenter/barrage_models/barrage_util.h"
#include "app/kit/local_database.h"

namespace {

using Helper = MVBarrageCoreDataHelper;

// In back quotes, a name that is no column is an error, and not taken for a text.
QString quoted(QString name) { return '`' + name.replace('`', "``") + '`'; }

// The constant condition lets every column follow with AND, and makes an empty predicate match all
// rows. IS, unlike an equals sign, also matches NULL. Names and values are both taken in the map's
// key order, so each value meets its own placeholder.
QSqlQuery run(const QSqlDatabase& store, const QString& verb, const QString& table,
              const Helper::Predicate& predicate) {
  QString statement = verb + " FROM " + quoted(table) + " WHERE 1";
  for (const QString& column : predicate.keys()) statement += " AND " + quoted(column) + " IS ?";
  QSqlQuery query(store);
  // A query that was never executed has no rows, so callers can loop over it without a check.
  if (!store.isOpen() || !query.prepare(statement)) return query;
  for (const QVariant& value : predicate) query.addBindValue(value);
  query.exec();
  return query;
}

}  // namespace

Helper* Helper::sharedInstance() {
  static auto* const instance = new Helper;
  return instance;
}

void Helper::setupCoreData() {
  if (!mStore.isOpen()) loadStore();
}

void Helper::loadStore() { mStore = kit::openDatabase(storeURL().toLocalFile(), {}); }

QUrl Helper::storeURL() { return QUrl::fromLocalFile(applicationStoresDirectory() + "/db.sqlite"); }

// Creates the folder as a side effect, which storeURL relies on: SQLite makes a missing file but
// not a missing folder.
QString Helper::applicationStoresDirectory() {
  const QString path = MVBarrageUtil::subfolderPath("MVBarrage", applicationDocumentsDirectory());
  MVBarrageUtil::createFolderInPath(path);
  return path;
}

QString Helper::applicationDocumentsDirectory() { return MVBarrageUtil::documentsDirectory(); }

void Helper::saveContext() {
  if (mStore.isOpen()) mStore.commit();
}

QList<Helper::Record> Helper::getRecordsFromTable(const QString& table, bool faulting) {
  return getRecordsFromTable(table, Predicate(), faulting);
}

QList<Helper::Record> Helper::getRecordsFromTable(const QString& table, const Predicate& predicate,
                                                  bool faulting) {
  QList<Record> records;
  QSqlQuery query = run(mStore, faulting ? "SELECT rowid" : "SELECT rowid, *", table, predicate);
  while (query.next()) {
    const QSqlRecord row = query.record();
    Record record{table, row.value(0).toLongLong(), {}};
    // Column 0 is the rowid and is skipped; a fault has no other column, so its values stay empty.
    for (int i = 1; i < row.count(); ++i) record.values[row.fieldName(i)] = row.value(i);
    records.append(record);
  }
  return records;
}

QList<Helper::Record> Helper::getRecordsFromTable(const QString& table, const QString& column,
                                                  bool ascending) {
  // Full records are read, since faults have no values to compare. Equal values keep the order in
  // which they were read.
  QList<Record> records = getRecordsFromTable(table, false);
  const auto order = ascending ? QPartialOrdering::Less : QPartialOrdering::Greater;
  std::ranges::stable_sort(records, [&](const Record& one, const Record& other) {
    return QVariant::compare(one.values[column], other.values[column]) == order;
  });
  return records;
}

void Helper::deleteRecord(const Record& record) {
  deleteRecordsInTable(record.table, {{"rowid", record.rowId}});
}

void Helper::deleteRecordsInTable(const QString& table, const Predicate& predicate) {
  if (!mStore.isOpen()) return;
  mStore.transaction();
  run(mStore, "DELETE", table, predicate);
  // Without this commit the deletion would stay in an open transaction.
  backgroundSaveContext();
}
