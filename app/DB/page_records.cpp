/*
 * Stores, finds and clears the pages by channel; the table has no primary key, so keeping to one
 * row for each channel is the work of savePageRecord.
 */
#include "app/DB/page_records.h"

#include "app/DB/database.h"

namespace db {

std::optional<RLMCMSData> pageRecord(const QString& channel) {
  const auto rows = select(
      "SELECT jsonData, updateTimeStamp, savedPage FROM RLMCMSData WHERE channel = ?", {channel});
  if (rows.isEmpty()) return std::nullopt;
  const QVariantList& row = rows.first();
  return RLMCMSData{channel, row[0].toByteArray(), row[1].toLongLong(), row[2].toInt()};
}

bool hasPageRecord(const QString& channel) {
  return !select("SELECT 1 FROM RLMCMSData WHERE channel = ?", {channel}).isEmpty();
}

void savePageRecord(const RLMCMSData& record) {
  transaction([&] {
    // IS also matches a null channel, where "=" would match nothing and each save would add
    // another row. If the delete fails, the insert is skipped and the transaction rolled back.
    return write("DELETE FROM RLMCMSData WHERE channel IS ?", {record.channel}) &&
           insert("RLMCMSData", {record.channel, record.jsonData, qlonglong(record.updateTimeStamp),
                                 record.savedPage});
  });
}

bool updatePageRecord(const RLMCMSData& record) {
  if (!hasPageRecord(record.channel)) return false;
  savePageRecord(record);
  return true;
}

void removeAllPageRecords() { write("DELETE FROM RLMCMSData", {}); }

}  // namespace db
