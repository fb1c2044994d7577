#pragma once

// The items of a message as values; nothing for one that is missing or of another type.

#include <optional>
#include <string>
#include <string_view>

#include "common/foundation/a_message.h"

inline std::optional<int32_t> FindInt32(const AMessage& items, std::string_view name) {
  int32_t value = 0;
  return items.findInt32(name, &value) ? std::optional(value) : std::nullopt;
}

inline std::optional<int64_t> FindInt64(const AMessage& items, std::string_view name) {
  int64_t value = 0;
  return items.findInt64(name, &value) ? std::optional(value) : std::nullopt;
}

inline std::optional<float> FindFloat(const AMessage& items, std::string_view name) {
  float value = 0;
  return items.findFloat(name, &value) ? std::optional(value) : std::nullopt;
}

inline std::optional<std::string> FindString(const AMessage& items, std::string_view name) {
  AString value;
  return items.findString(name, &value) ? std::optional<std::string>(value) : std::nullopt;
}

// Whether the item is there and not 0.
inline bool IsSet(const AMessage& items, std::string_view name) {
  return FindInt32(items, name).value_or(0) != 0;
}
