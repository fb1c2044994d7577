#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <map>
#include <string>
#include <string_view>

using SourceOptionMap = std::map<std::string, std::string, std::less<>>;

// The text options that travel with a data source, sorted by key. A value; one thread at a time.
// An index holds until the next add or clear, a text until its entry is replaced.
class SourceOptions {
 public:
  SourceOptions() = default;
  SourceOptions(std::initializer_list<SourceOptionMap::value_type> entries) : mEntries(entries) {}

  void clear() { mEntries.clear(); }
  int32_t size() const { return static_cast<int32_t>(mEntries.size()); }
  // The entry's index. An existing key gets the new value.
  int32_t add(std::string_view key, std::string_view value);
  // Null for an index that names no entry.
  const char* keyAt(int32_t index) const;
  const char* valueAt(int32_t index) const;
  // PLAYER_NOT_FOUND when the key is absent.
  int32_t indexOfKey(std::string_view key) const;

  // Null when the key is absent.
  const char* valueOf(std::string_view key) const;
  // The value read like atoi.
  int32_t int32Of(std::string_view key, int32_t absent = 0) const;
  const SourceOptionMap& entries() const { return mEntries; }

 private:
  SourceOptionMap mEntries;
};

// Null gives an empty map.
SourceOptionMap SourceOptionsCopy(const SourceOptions* options);
