#pragma once

#include <optional>

#include "app/DB/records.h"

// The stored pages of the content channels, one record for each. Any thread may call.
namespace db {

std::optional<RLMCMSData> pageRecord(const QString& channel);
bool hasPageRecord(const QString& channel);
// Replaces the channel's record, or adds one.
void savePageRecord(const RLMCMSData& record);
// False, and nothing is written, when the channel has no record.
bool updatePageRecord(const RLMCMSData& record);
void removeAllPageRecords();

}  // namespace db
