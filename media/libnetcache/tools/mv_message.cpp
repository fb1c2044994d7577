#include "media/libnetcache/tools/mv_message.h"

#include <bit>
#include <utility>

#include "media/libnetcache/tools/cache_log.h"

void MVMessage::store(std::string_view key, Value value) {
  const auto entry = mEntries.find(key);
  if (entry == mEntries.end()) {
    mEntries.emplace(key, std::move(value));
  } else if (entry->second.index() == value.index()) {
    entry->second = std::move(value);
  }
}

void MVMessage::setString(std::string_view key, const char* text) {
  if (text) store(key, std::string(text));
}

void MVMessage::setPointer(std::string_view key, void* pointer) {
  if (pointer) store(key, pointer);
}

void MVMessage::setObject(std::string_view key, MVRefPtr<MVRefBase> object) {
  if (object) store(key, std::move(object));
}

bool MVMessage::findInt32(std::string_view key, int32_t* out) const {
  const auto* value = get<int32_t>(key);
  if (value) *out = *value;
  return value != nullptr;
}

template <class T>
bool MVMessage::findWide(std::string_view key, T* out) const {
  const auto copy = [out](const auto* value) {
    if (value) *out = std::bit_cast<T>(*value);
    return value != nullptr;
  };
  return copy(get<int64_t>(key)) || copy(get<double>(key)) || copy(get<void*>(key));
}

bool MVMessage::findInt64(std::string_view key, int64_t* out) const { return findWide(key, out); }
bool MVMessage::findDouble(std::string_view key, double* out) const { return findWide(key, out); }
bool MVMessage::findPointer(std::string_view key, void** out) const { return findWide(key, out); }

bool MVMessage::findString(std::string_view key, std::string* out) const {
  const auto* text = get<std::string>(key);
  if (text) *out = *text;
  return text != nullptr;
}

int32_t MVMessage::int32Or(std::string_view key, int32_t fallback) const {
  findInt32(key, &fallback);
  return fallback;
}

int64_t MVMessage::int64Or(std::string_view key, int64_t fallback) const {
  findInt64(key, &fallback);
  return fallback;
}

double MVMessage::doubleOr(std::string_view key, double fallback) const {
  findDouble(key, &fallback);
  return fallback;
}

std::string MVMessage::stringOr(std::string_view key, std::string fallback) const {
  findString(key, &fallback);
  return fallback;
}

int32_t MVMessage::append(const MVMessage& other) {
  for (const auto& [key, value] : other.mEntries) store(key, value);
  return 0;
}

int32_t MVMessage::fillFrom(const MVMessage& other) {
  bool found = false;
  for (const auto& wanted : mEntries) {
    const auto answer = other.mEntries.find(wanted.first);
    if (answer == other.mEntries.end()) continue;
    store(wanted.first, answer->second);
    found = true;
  }
  return found ? 0 : -1;
}

MVMessage::EntryType MVMessage::getEntryType(std::string_view key) const {
  const auto entry = mEntries.find(key);
  return entry == mEntries.end() ? kNone : static_cast<EntryType>(entry->second.index() + 1);
}

void MVMessage::dump() const {
  CacheLog(LOG_INFO, "message msgCode(%d) \n", msgCode);
  CacheLog(LOG_INFO, "message map.size(%d) \n", countEntries());
  CacheLog(LOG_INFO, "message self(%p) \n", static_cast<const void*>(this));
  CacheLog(LOG_INFO, "message keys: ");
  for (const auto& entry : mEntries)
    CacheLog(LOG_INFO, "\t========: %s, [%d]", entry.first.c_str(), getEntryType(entry.first));
}
