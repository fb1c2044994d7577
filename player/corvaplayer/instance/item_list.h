#pragma once

// The engine speaks in named items, the facade in parcels. A list of items says which of the one
// stand in the other, and in what order.

#include <initializer_list>
#include <string>
#include <vector>

#include "common/foundation/a_message.h"

class Parcel;

namespace corvaplayer {

struct Item {
  enum Type {
    kInt32,
    kInt64,
    kFloat,
    kDouble,
    kText,
    kCountedText,    // its length as int32, then the text
    kPath,           // a text, of which "null" means none
    kFloatAsDouble,  // a float in the parcel
    kMatrix,         // const float*
    kData,           // void*
  };

  Type type;
  const char* name;  // null: read only for the log, or written as its fallback
  int32_t fallback = 0;
};
using ItemList = std::vector<Item>;

constexpr Item I32(const char* name, int32_t fallback = 0) {
  return {Item::kInt32, name, fallback};
}
constexpr Item I64(const char* name, int32_t fallback = 0) {
  return {Item::kInt64, name, fallback};
}
constexpr Item F32(const char* name, int32_t fallback = 0) {
  return {Item::kFloat, name, fallback};
}
constexpr Item F64(const char* name, int32_t fallback = 0) {
  return {Item::kDouble, name, fallback};
}
constexpr Item Text(const char* name) { return {Item::kText, name}; }
constexpr Item CountedText(const char* name) { return {Item::kCountedText, name}; }
constexpr Item Path(const char* name) { return {Item::kPath, name}; }

// Both answer the values as texts, for the log; that of a nameless item only when it was read.
// An item that is missing, or of another type, is written as its fallback or as an empty text.
std::vector<std::string> WriteItems(const ItemList& items, const AMessage& from, Parcel& to);
// A number that is missing is set as 0; a missing text is left out.
std::vector<std::string> ReadItems(const ItemList& items, Parcel& from, AMessage& to);

void WriteCountedText(const std::string& text, Parcel& to);

// What an instance's GetParameter writes for this key.
ItemList AnswerItems(int32_t key);
// What an instance's event holds; nothing for one that has no more to tell.
const ItemList& EventItems(int32_t event, int32_t what, int32_t extra);
// What kSourceSegment holds besides, by its third item.
const ItemList& SegmentItems(int32_t kind);
// What comes with an info code that says nothing of its own.
const ItemList& RequestItems();

}  // namespace corvaplayer
