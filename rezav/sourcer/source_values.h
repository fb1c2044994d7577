#pragma once

// Small conversions that all of this folder needs.

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "foundation/a_message.h"
#include "osal/clock_time.h"

// Towards zero, and without overflow for whatever a file claims.
constexpr int64_t MicrosToTicks(int64_t micros) {
  return micros / 100 * 9 + micros % 100 * 9 / 100;
}

// The nearest value that fits an int32 item.
constexpr int32_t Saturated(int64_t value) {
  return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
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
