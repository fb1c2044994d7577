#pragma once

// Small conversions that all of this folder needs.

#include <cstdint>
#include <string_view>

#include "common/foundation/a_message.h"
#include "common/osal/clock_time.h"
#include "common/osal/saturated.h"

// Towards zero, and without overflow for whatever a file claims.
constexpr int64_t MicrosToTicks(int64_t micros) {
  return micros / 100 * 9 + micros % 100 * 9 / 100;
}

inline int32_t Int32Or(const AMessage& message, std::string_view name, int32_t fallback = 0) {
  message.findInt32(name, &fallback);
  return fallback;
}

// Whether a query holds this item, of whatever type.
inline bool Asks(const AMessage& query, std::string_view name) {
  AMessage::ItemType type;
  for (size_t i = 0; i < query.countEntries(); ++i) {
    if (name == query.getEntryNameAt(i, &type)) return true;
  }
  return false;
}
