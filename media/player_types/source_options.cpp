/*
 * Keeps text options in a sorted map and lets callers reach them by key or by place in the key
 * order. Places are found by walking from the first entry, so access by index takes longer the
 * further in it lies.
 */
#include "media/player_types/source_options.h"

#include <iterator>

#include "common/osal/number_text.h"
#include "media/player_types/player_codes.h"

int32_t SourceOptions::add(std::string_view key, std::string_view value) {
  // Adding "a" to a list that holds "b" answers 0 and moves "b" to 1, so indexes kept from before
  // may be off.
  const auto entry = mEntries.insert_or_assign(std::string(key), std::string(value)).first;
  return static_cast<int32_t>(std::distance(mEntries.begin(), entry));
}

const char* SourceOptions::keyAt(int32_t index) const {
  if (index < 0 || index >= size()) return nullptr;
  return std::next(mEntries.begin(), index)->first.c_str();
}

const char* SourceOptions::valueAt(int32_t index) const {
  if (index < 0 || index >= size()) return nullptr;
  return std::next(mEntries.begin(), index)->second.c_str();
}

int32_t SourceOptions::indexOfKey(std::string_view key) const {
  const auto entry = mEntries.find(key);
  if (entry == mEntries.end()) return PLAYER_NOT_FOUND;
  return static_cast<int32_t>(std::distance(mEntries.begin(), entry));
}

const char* SourceOptions::valueOf(std::string_view key) const {
  const auto entry = mEntries.find(key);
  return entry == mEntries.end() ? nullptr : entry->second.c_str();
}

int32_t SourceOptions::int32Of(std::string_view key, int32_t absent) const {
  const char* value = valueOf(key);
  // `absent` stands in only for a missing key, not for a value without a number.
  return value ? LeadingInt32(value) : absent;
}

SourceOptionMap SourceOptionsCopy(const SourceOptions* options) {
  return options ? options->entries() : SourceOptionMap();
}
