/*
 * Keeps each value as 64 raw bits beside a type tag and turns the bits back into the asked type on
 * reading. The adders end in add, which enforces the capacity. The typed getters pass through
 * read, which picks the item, moves the cursor and compares the types. The dump and the copy into
 * a parcel walk the items without touching the cursor.
 */
#include "media/player_types/param.h"

#include <bit>

#include "media/player_types/parcel.h"
#include "media/player_types/player_log.h"

namespace {

PlayerLog Log() { return PlayerLog::OfThread(kNoTag); }

// Takes the low half, so an int64 that is read as an int32 loses its upper 32 bits.
int32_t AsInt32(uint64_t bits) { return static_cast<int32_t>(bits); }
float AsFloat(uint64_t bits) { return std::bit_cast<float>(static_cast<uint32_t>(bits)); }
double AsDouble(uint64_t bits) { return std::bit_cast<double>(bits); }
void* AsPointer(uint64_t bits) { return reinterpret_cast<void*>(bits); }
const char* AsText(uint64_t bits) { return reinterpret_cast<const char*>(bits); }

}  // namespace

bool Param::add(Item item) {
  // The fortieth item still enters at a count of 39. A refused item is dropped together with its
  // hold on the target.
  if (getCount() >= kCapacity) {
    Log().error("Param is full.");
    return false;
  }
  mItems.push_back(std::move(item));
  return true;
}

// The shared pointer to void remembers how to destroy the real target, so texts and records of
// different types fit in one item type.
bool Param::addHeld(Type type, const void* address, std::shared_ptr<const void> held) {
  return add({type, reinterpret_cast<uintptr_t>(address), std::move(held)});
}

// The cast through uint32_t keeps the sign out of the upper half: -7 is stored as 0xFFFFFFF9, so
// getInt64 answers 4294967289 for it.
bool Param::addInt32(int32_t value) { return add({kInt32, static_cast<uint32_t>(value), {}}); }
bool Param::addInt64(int64_t value) { return add({kInt64, static_cast<uint64_t>(value), {}}); }
bool Param::addFloat(float value) { return add({kFloat, std::bit_cast<uint32_t>(value), {}}); }
bool Param::addDouble(double value) { return add({kDouble, std::bit_cast<uint64_t>(value), {}}); }
bool Param::addPointer(const void* value) { return addHeld(kPointer, value, nullptr); }

bool Param::addString(const char* text) {
  if (!text) return addHeld(kString, nullptr, nullptr);
  // The characters belong to a shared string that never moves, so the stored address survives
  // growth of the list and copies of it. The text ends at its first zero character.
  const auto copy = std::make_shared<const std::string>(text);
  return addHeld(kString, copy->c_str(), copy);
}

const Param::Item* Param::itemAt(int32_t index) const {
  if (index >= 0 && index < getCount()) return &mItems[index];
  Log().error("Get index(%d) outof range.", index);
  return nullptr;
}

uint64_t Param::read(int32_t index, Type type) const {
  // Only here does a negative index mean the cursor; getType and getRawValue treat it as out of
  // range.
  const Item* item = itemAt(index < 0 ? mGetIndex : index);
  if (!item) return 0;
  // Moves on from its old place, also after a read by index or of a wrong type: getInt32(2) on a
  // fresh list leaves the cursor at 1, not 3.
  ++mGetIndex;
  if (item->type == type) return item->bits;
  Log().warning("Get type is wrong(mGetIndex%d)! The param is(%d) but get type(%d)", mGetIndex,
                item->type, type);
  // A number must not become an address that somebody follows, and a pointer need not lead to a
  // text that ends in zero.
  return type == kPointer || type == kString ? 0 : item->bits;
}

int32_t Param::getInt32(int32_t index) const { return AsInt32(read(index, kInt32)); }
int64_t Param::getInt64(int32_t index) const { return static_cast<int64_t>(read(index, kInt64)); }
float Param::getFloat(int32_t index) const { return AsFloat(read(index, kFloat)); }
double Param::getDouble(int32_t index) const { return AsDouble(read(index, kDouble)); }
void* Param::getPointer(int32_t index) const { return AsPointer(read(index, kPointer)); }
const char* Param::getString(int32_t index) const { return AsText(read(index, kString)); }

int32_t Param::getType(int32_t index) const {
  const Item* item = itemAt(index);
  return item ? item->type : kNone;
}

uint64_t Param::getRawValue(int32_t index) const {
  const Item* item = itemAt(index);
  return item ? item->bits : 0;
}

void Param::reset() {
  // Texts and records handed out earlier die here unless a copy of the list still holds them.
  mItems.clear();
  mGetIndex = 0;
}

void Param::dump() const {
  const PlayerLog log = Log();
  log.verbose("Param Dump, count(%d), mbMalloc(%d)", getCount() - 1, 1);
  for (const auto& [type, bits, held] : mItems) {
    switch (type) {
      case kInt32:
        log.verbose("Element: type(%d), value(%d)", type, AsInt32(bits));
        break;
      case kInt64:
        log.verbose("Element: type(%d), value(%lld)", type, static_cast<long long>(bits));
        break;
      case kFloat:
        log.verbose("Element: type(%d), value(%f)", type, AsFloat(bits));
        break;
      case kDouble:
        log.verbose("Element: type(%d), value(%f)", type, AsDouble(bits));
        break;
      case kPointer:
        log.verbose("Element: type(%d), value(%p)", type, AsPointer(bits));
        break;
      case kString:
        log.verbose("Element: type(%d), value(%s)", type, TextOrNull(AsText(bits)));
        break;
      case kNone:
        break;
    }
  }
}

// No types are written, so the reader has to ask for the same types in the same order.
void ParamWriteToParcel(const Param& param, Parcel* parcel) {
  for (int32_t index = 0; index < param.getCount(); ++index) {
    const uint64_t bits = param.getRawValue(index);
    switch (param.getType(index)) {
      case Param::kInt32:
        parcel->writeInt32(AsInt32(bits));
        break;
      case Param::kInt64:
        parcel->writeInt64(static_cast<int64_t>(bits));
        break;
      case Param::kFloat:
        parcel->writeFloat(AsFloat(bits));
        break;
      case Param::kDouble:
        parcel->writeDouble(AsDouble(bits));
        break;
      case Param::kPointer:
        parcel->writePointer(AsPointer(bits));
        break;
      case Param::kString:
        // Passing null on would make writeCString store an empty text instead.
        parcel->writeCString(bits ? AsText(bits) : "null");
        break;
    }
  }
}
