#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <memory>
#include <string_view>
#include <typeindex>
#include <variant>
#include <vector>

#include "common/foundation/a_string.h"

// A counted pointer: the object goes with the last one, on whatever thread that is.
template <class T>
using sp = std::shared_ptr<T>;

// Names of message items. Equal names have one address, which stays valid.
class ANameTable {
 public:
  static const char* Intern(std::string_view name);
};

// Up to 64 named and typed items. Copies share nested messages; duplicate() shares nothing.
class AMessage {
 public:
  enum ItemType : int32_t {
    kTypeInt32,
    kTypeInt64,
    kTypeSize,
    kTypeFloat,
    kTypeDouble,
    kTypePointer,
    kTypeString,
    kTypeObject,
    kTypeMessage,
    kTypeRect,
    kTypeBuffer,
  };

  explicit AMessage(uint32_t what = 0, int32_t target = 0) : mWhat(what), mTarget(target) {}

  uint32_t what() const { return mWhat; }
  void setWhat(uint32_t what) { mWhat = what; }

  // Setting a name again replaces its value and its type.
  void setInt32(std::string_view name, int32_t value) { Set<kTypeInt32>(name, value); }
  void setInt64(std::string_view name, int64_t value) { Set<kTypeInt64>(name, value); }
  void setSize(std::string_view name, size_t value) { Set<kTypeSize>(name, value); }
  void setFloat(std::string_view name, float value) { Set<kTypeFloat>(name, value); }
  void setDouble(std::string_view name, double value) { Set<kTypeDouble>(name, value); }
  // A negative length means the whole text. Does nothing without a text.
  void setString(std::string_view name, const char* text, ssize_t length = -1);
  void setString(std::string_view name, const AString& text) { Set<kTypeString>(name, text); }
  void setMessage(std::string_view name, sp<AMessage> value) {
    Set<kTypeMessage>(name, std::move(value));
  }
  void setRect(std::string_view name, int32_t left, int32_t top, int32_t right, int32_t bottom) {
    Set<kTypeRect>(name, Rect{left, top, right, bottom});
  }
  // The message does not own what the pointer names. It is found only as the type that was set:
  // framework objects travel as IObject*.
  template <class T>
  void setPointer(std::string_view name, T* value) {
    Set<kTypePointer>(name, Pointer{std::bit_cast<void*>(value), typeid(T*)});
  }

  // True, with the value stored, when the item exists with exactly this type; else `value` stays as
  // it is.
  bool findInt32(std::string_view name, int32_t* value) const {
    return Get<kTypeInt32>(name, value);
  }
  bool findInt64(std::string_view name, int64_t* value) const {
    return Get<kTypeInt64>(name, value);
  }
  bool findSize(std::string_view name, size_t* value) const { return Get<kTypeSize>(name, value); }
  bool findFloat(std::string_view name, float* value) const { return Get<kTypeFloat>(name, value); }
  bool findDouble(std::string_view name, double* value) const {
    return Get<kTypeDouble>(name, value);
  }
  bool findString(std::string_view name, AString* value) const {
    return Get<kTypeString>(name, value);
  }
  bool findMessage(std::string_view name, sp<AMessage>* value) const {
    return Get<kTypeMessage>(name, value);
  }
  bool findRect(std::string_view name, int32_t* left, int32_t* top, int32_t* right,
                int32_t* bottom) const;
  template <class T>
  bool findPointer(std::string_view name, T** value) const {
    const Pointer* found = Find<kTypePointer>(name);
    if (!found || !IsPointee(*found, typeid(T*))) return false;
    *value = std::bit_cast<T*>(found->address);
    return true;
  }
  bool findReplyID(int32_t* id) const { return findInt32("replyID", id); }

  size_t countEntries() const { return mItems.size(); }
  // Null and type 0 when there is no such item.
  const char* getEntryNameAt(size_t index, ItemType* type) const;
  void clear() { mItems.clear(); }

  sp<AMessage> duplicate() const;
  AString debugString(int32_t indent = 0) const;

 private:
  using Rect = std::array<int32_t, 4>;
  using Buffer = std::vector<uint8_t>;
  struct Pointer {
    void* address;
    std::type_index type;
  };
  // In the order of ItemType.
  using Value = std::variant<int32_t, int64_t, size_t, float, double, Pointer, AString, sp<void>,
                             sp<AMessage>, Rect, sp<Buffer>>;
  struct Item {
    const char* name;
    Value value;
  };
  struct Line;

  static bool IsPointee(const Pointer& pointer, std::type_index type);
  const Item* FindItem(std::string_view name) const;
  void SetItem(std::string_view name, Value value);

  template <ItemType type, class T>
  void Set(std::string_view name, T value) {
    SetItem(name, Value(std::in_place_index<type>, std::move(value)));
  }
  template <ItemType type>
  const std::variant_alternative_t<type, Value>* Find(std::string_view name) const {
    const Item* item = FindItem(name);
    return item ? std::get_if<type>(&item->value) : nullptr;
  }
  template <ItemType type, class T>
  bool Get(std::string_view name, T* value) const {
    const auto* found = Find<type>(name);
    if (found) *value = *found;
    return found != nullptr;
  }

  uint32_t mWhat;
  int32_t mTarget;
  std::vector<Item> mItems;
};
