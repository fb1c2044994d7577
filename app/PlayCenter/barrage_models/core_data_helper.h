#pragma once

#include <QSqlDatabase>
#include <QUrl>
#include <QVariant>

// The comment service's store on disk: an entity is a table. Main thread only. Failures are not
// reported: a read finds nothing, and a change is not made.
class MVBarrageCoreDataHelper {
 public:
  struct Record {
    QString table;
    qint64 rowId = 0;
    QVariantMap values;  // empty in a fault
  };
  // Matches the records that hold all of these values.
  using Predicate = QVariantMap;

  static MVBarrageCoreDataHelper* sharedInstance();

  void setupCoreData();
  void loadStore();
  static QUrl storeURL();
  static QString applicationStoresDirectory();
  static QString applicationDocumentsDirectory();

  // End a transaction. Each deletion has one of its own, and ends it.
  void saveContext();
  void backgroundSaveContext() { saveContext(); }

  QList<Record> getRecordsFromTable(const QString& table, bool faulting);
  QList<Record> getRecordsFromTable(const QString& table, const Predicate& predicate,
                                    bool faulting);
  QList<Record> getRecordsFromTable(const QString& table, const QString& column, bool ascending);
  void deleteRecord(const Record& record);
  void deleteAllRecordsInTable(const QString& table) { deleteRecordsInTable(table, {}); }
  void deleteRecordsInTable(const QString& table, const Predicate& predicate);

 private:
  MVBarrageCoreDataHelper() { setupCoreData(); }

  QSqlDatabase mStore;
};
