#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

class Parcel;

// The typed list that crosses the player's interface in both directions. A value: it owns its texts
// and records, and copies share them. One thread at a time, also for reading, which moves a cursor.
class Param {
 public:
  static constexpr int32_t kCapacity = 40;
  enum Type : int32_t { kNone, kInt32, kInt64, kFloat, kDouble, kPointer, kString };

  // False when the list is full.
  bool addInt32(int32_t value);
  bool addInt64(int64_t value);
  bool addFloat(float value);
  bool addDouble(double value);
  // A plain address, whose target the caller keeps alive.
  bool addPointer(const void* value);
  // Null stays null.
  bool addString(const char* text);
  bool addString(const std::string& text) { return addString(text.c_str()); }
  // A pointer item whose target the list holds: a subtitle style, a matrix as std::array.
  template <typename T>
  bool addRecord(T record) {
    auto held = std::make_shared<const T>(std::move(record));
    return addHeld(kPointer, held.get(), held);
  }

  // A negative index reads at the cursor, which every successful read moves by one. Past the end
  // they answer 0 or null. A number of another type comes back as its bits, a text or pointer of
  // another type as null. A text lives as long as the list or a copy of it.
  int32_t getInt32(int32_t index = -1) const;
  int64_t getInt64(int32_t index = -1) const;
  float getFloat(int32_t index = -1) const;
  double getDouble(int32_t index = -1) const;
  void* getPointer(int32_t index = -1) const;
  const char* getString(int32_t index = -1) const;

  int32_t getCount() const { return static_cast<int32_t>(mItems.size()); }
  // These two leave the cursor alone.
  int32_t getType(int32_t index) const;
  uint64_t getRawValue(int32_t index) const;

  void reset();
  void dump() const;

 private:
  struct Item {
    Type type = kNone;
    uint64_t bits = 0;
    std::shared_ptr<const void> held;  // what `bits` points to, when the list owns it
  };

  bool add(Item item);
  bool addHeld(Type type, const void* address, std::shared_ptr<const void> held);
  const Item* itemAt(int32_t index) const;
  uint64_t read(int32_t index, Type type) const;

  std::vector<Item> mItems;
  mutable int32_t mGetIndex = 0;
};

// Appends the values; a null text becomes "null". Records travel as addresses, so `param` must
// outlive the reading.
void ParamWriteToParcel(const Param& param, Parcel* parcel);
