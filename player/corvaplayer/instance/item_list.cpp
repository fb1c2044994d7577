/*
 * Moves values between the named items of an AMessage and the unnamed, ordered fields of a Parcel,
 * led by a list that gives each field's type and name. WriteItems() fills a parcel from a message,
 * ReadItems() a message from a parcel, and both return the values as text. Since no names go into
 * the parcel, the order and types in the list are the layout and must match what the other side
 * writes or reads.
 */
#include "player/corvaplayer/instance/item_list.h"

#include "common/osal/number_text.h"
#include "media/pipeline/engine/message_items.h"
#include "media/player_types/parcel.h"
#include "media/player_types/player_log.h"

namespace corvaplayer {
namespace {

// A missing number is written as its fallback, so that the fields after it keep their places. An
// int32 without a name always writes its fallback, as a constant in the layout.
std::string WriteItem(const Item& item, const AMessage& from, Parcel& to) {
  switch (item.type) {
    case Item::kInt32: {
      const int32_t value =
          item.name ? FindInt32(from, item.name).value_or(item.fallback) : item.fallback;
      to.writeInt32(value);
      return std::to_string(value);
    }
    case Item::kInt64: {
      const int64_t value = FindInt64(from, item.name).value_or(item.fallback);
      to.writeInt64(value);
      return std::to_string(value);
    }
    case Item::kFloat: {
      const float value = FindFloat(from, item.name).value_or(item.fallback);
      to.writeFloat(value);
      return FixedText(value);
    }
    case Item::kDouble: {
      double value = item.fallback;
      from.findDouble(item.name, &value);
      to.writeDouble(value);
      return FixedText(value);
    }
    default: {
      std::string text = FindString(from, item.name).value_or("");
      // The count is in bytes, without the ending zero: "abc" gives 3 and an absent text 0.
      if (item.type == Item::kCountedText) to.writeInt32(static_cast<int32_t>(text.size()));
      to.writeCString(text.c_str());
      return text;
    }
  }
}

std::string ReadItem(const Item& item, Parcel& from, AMessage& to) {
  switch (item.type) {
    case Item::kInt32: {
      const int32_t value = from.readInt32();
      // A field without a name is read all the same, to move on to the next one, and then dropped.
      if (item.name) to.setInt32(item.name, value);
      return std::to_string(value);
    }
    case Item::kInt64: {
      const int64_t value = from.readInt64();
      to.setInt64(item.name, value);
      return std::to_string(value);
    }
    case Item::kFloat: {
      const float value = from.readFloat();
      to.setFloat(item.name, value);
      return FixedText(value);
    }
    case Item::kDouble:
    case Item::kFloatAsDouble: {
      const double value = item.type == Item::kDouble ? from.readDouble() : from.readFloat();
      to.setDouble(item.name, value);
      return FixedText(value);
    }
    case Item::kMatrix:
      // Only the address is stored, so the floats must stay valid as long as the message is used.
      to.setPointer(item.name, static_cast<const float*>(from.readPointer()));
      return {};
    case Item::kData:
      to.setPointer(item.name, from.readPointer());
      return {};
    default: {
      const char* text = from.readCString();
      if (text && item.type == Item::kPath && text == std::string_view("null")) text = nullptr;
      to.setString(item.name, text);
      return TextOrNull(text);
    }
  }
}

}  // namespace

std::vector<std::string> WriteItems(const ItemList& items, const AMessage& from, Parcel& to) {
  std::vector<std::string> values;
  for (const Item& item : items) {
    std::string value = WriteItem(item, from, to);
    // Nameless constants are left out, so an index here counts named items only, while ReadItems()
    // returns one text for each item.
    if (item.name) values.push_back(std::move(value));
  }
  return values;
}

std::vector<std::string> ReadItems(const ItemList& items, Parcel& from, AMessage& to) {
  std::vector<std::string> values;
  for (const Item& item : items) values.push_back(ReadItem(item, from, to));
  return values;
}

void WriteCountedText(const std::string& text, Parcel& to) {
  to.writeInt32(static_cast<int32_t>(text.size()));
  to.writeCString(text.c_str());
}

}  // namespace corvaplayer
