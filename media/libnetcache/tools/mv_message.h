#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <variant>

#include "media/libnetcache/tools/mv_ref.h"

// A command, event, setting or query of the network cache: a code and named, typed entries.
// One thread fills it and then hands it over; whoever shares one guards it.
class MVMessage : public MVRefBase {
 public:
  // In the order of Value's alternatives.
  enum EntryType : int32_t { kNone, kInt32, kInt64, kDouble, kPointer, kString, kObject };
  using Value = std::variant<int32_t, int64_t, double, void*, std::string, MVRefPtr<MVRefBase>>;
  using Entries = std::map<std::string, Value, std::less<>>;

  static constexpr int32_t kNoCode = -1;

  explicit MVMessage(int32_t code = kNoCode) : msgCode(code) {}
  // For a queue.
  static MVRefPtr<MVMessage> create(int32_t code) { return std::make_shared<MVMessage>(code); }

  // A key keeps the type it got first: a value of another type is ignored, and so is a null one.
  void setInt32(std::string_view key, int32_t value) { store(key, value); }
  void setInt64(std::string_view key, int64_t value) { store(key, value); }
  void setDouble(std::string_view key, double value) { store(key, value); }
  void setString(std::string_view key, std::string_view text) { store(key, std::string(text)); }
  void setString(std::string_view key, const char* text);
  // The message doesn't own what it points to.
  void setPointer(std::string_view key, void* pointer);
  // The message holds a reference.
  void setObject(std::string_view key, MVRefPtr<MVRefBase> object);

  // False, with `out` untouched, without such an entry. Only the width of a number counts: 64-bit
  // integers, doubles and pointers answer for one another, bit for bit.
  bool findInt32(std::string_view key, int32_t* out) const;
  bool findInt64(std::string_view key, int64_t* out) const;
  bool findDouble(std::string_view key, double* out) const;
  bool findPointer(std::string_view key, void** out) const;
  bool findString(std::string_view key, std::string* out) const;
  // Null without such an entry.
  template <class T>
  MVRefPtr<T> findObject(std::string_view key) const {
    const auto* object = get<MVRefPtr<MVRefBase>>(key);
    return object ? std::dynamic_pointer_cast<T>(*object) : nullptr;
  }

  // What the find of that type gives, else `fallback`.
  int32_t int32Or(std::string_view key, int32_t fallback) const;
  int64_t int64Or(std::string_view key, int64_t fallback) const;
  double doubleOr(std::string_view key, double fallback) const;
  std::string stringOr(std::string_view key, std::string fallback = {}) const;

  // Sets every entry of `other` here. Returns 0.
  int32_t append(const MVMessage& other);
  // Sets those that this message has a key for. -1 when there was none, else 0.
  int32_t fillFrom(const MVMessage& other);

  bool contains(std::string_view key) const { return mEntries.contains(key); }
  int32_t countEntries() const { return static_cast<int32_t>(mEntries.size()); }
  EntryType getEntryType(std::string_view key) const;
  const Entries& entries() const { return mEntries; }
  // Writes the code and the keys to the log.
  void dump() const;

  int32_t msgCode;
  bool replyExpected = false;  // set by MVMessageQueue::sendMsg: the receiver must reply

 private:
  void store(std::string_view key, Value value);
  template <class T>
  bool findWide(std::string_view key, T* out) const;

  template <class T>
  const T* get(std::string_view key) const {
    const auto entry = mEntries.find(key);
    return entry == mEntries.end() ? nullptr : std::get_if<T>(&entry->second);
  }

  Entries mEntries;
};

using MVMessageRef = MVRefPtr<MVMessage>;
