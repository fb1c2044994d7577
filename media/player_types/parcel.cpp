/*
 * Keeps values in one byte buffer with one position that both writes and reads advance, so a
 * writer sets it back before reading. Writes reserve zeroed space and copy into it; reads check
 * what is left before they advance. Both round lengths up to four bytes, which keeps the two sides
 * in step.
 */
#include "media/player_types/parcel.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <limits>

#include "media/player_types/player_codes.h"

namespace {

// Lengths travel as int32.
constexpr size_t kMaxSize = std::numeric_limits<int32_t>::max();

// Rounds up: 5 gives 8, and 8 stays 8. writeSpace and readSpace bound the length first, so the sum
// cannot wrap.
size_t Padded(size_t length) { return (length + 3) & ~size_t{3}; }

}  // namespace

// The position may be set beyond the buffer. Counting it here makes dataAvail 0 instead of letting
// the subtraction wrap.
size_t Parcel::dataSize() const { return std::max(mBuffer.size(), mPosition); }

size_t Parcel::dataAvail() const { return dataSize() - mPosition; }

void Parcel::clear() { *this = Parcel(); }

int32_t Parcel::continueWrite(size_t desired) {
  if (desired > kMaxSize) return PLAYER_NO_MEMORY;
  // Reserves half more than needed, so that a run of small writes does not move the buffer each
  // time.
  if (desired > mBuffer.capacity()) mBuffer.reserve(desired * 3 / 2);
  mBuffer.resize(desired);
  return PLAYER_OK;
}

void* Parcel::writeSpace(size_t length) {
  if (length > kMaxSize || mPosition > kMaxSize) return nullptr;
  const size_t end = mPosition + Padded(length);
  // A write inside the existing data overwrites it in place and never shrinks the buffer.
  if (end > mBuffer.size() && continueWrite(end) != PLAYER_OK) return nullptr;
  // Taken only after the growth, which may have moved the buffer.
  char* space = mBuffer.data() + mPosition;
  std::fill_n(space, Padded(length), '\0');
  mPosition = end;
  return space;
}

// `space` must be at least `length`, and `bytes` must not point into this buffer, which may move
// before the copy.
int32_t Parcel::writeBytes(const void* bytes, size_t length, size_t space) {
  void* target = writeSpace(space);
  if (!target) return PLAYER_NO_MEMORY;
  memcpy(target, bytes, length);
  return PLAYER_OK;
}

int32_t Parcel::writeCString(const char* text) {
  if (!text) text = "";
  const size_t length = strlen(text);
  // The terminator comes from the zeroed space: "abcd" copies 4 bytes, asks for 5 and takes 8.
  return writeBytes(text, length, length + 1);
}

int32_t Parcel::writeString8(std::string_view text) {
  const int32_t result = writeInt32(static_cast<int32_t>(text.size()));
  // An empty text is its length alone, without a terminator; readString8 stops at 0 to match.
  if (result != PLAYER_OK || text.empty()) return result;
  return writeBytes(text.data(), text.size(), text.size() + 1);
}

int32_t Parcel::writeString16(const char16_t* text, size_t length) {
  if (!text) return writeInt32(-1);
  const int32_t result = writeInt32(static_cast<int32_t>(length));
  if (result != PLAYER_OK) return result;
  return writeBytes(text, length * 2, length * 2 + 2);
}

const void* Parcel::readSpace(size_t length) {
  // The position needs its own test, since a length of 0 would pass the last one even beyond the
  // buffer.
  if (length > kMaxSize || mPosition > mBuffer.size() || Padded(length) > dataAvail())
    return nullptr;
  const char* space = mBuffer.data() + mPosition;
  mPosition += Padded(length);
  return space;
}

bool Parcel::readBytes(void* bytes, size_t length) {
  const void* source = readSpace(length);
  if (source) memcpy(bytes, source, length);
  return source != nullptr;
}

int32_t Parcel::readInt32(int32_t* value) {
  return readBytes(value, sizeof *value) ? PLAYER_OK : PLAYER_NOT_ENOUGH_DATA;
}

const char* Parcel::readCString() {
  if (dataAvail() == 0) return nullptr;
  const char* text = mBuffer.data() + mPosition;
  const size_t length = strnlen(text, dataAvail());
  // No terminator in what is left, so there is no text to point to.
  if (length == dataAvail()) return nullptr;
  mPosition += Padded(length + 1);
  return text;
}

std::string Parcel::readString8() {
  const int32_t length = readInt32();
  if (length <= 0) return {};
  const void* text = readSpace(static_cast<size_t>(length) + 1);
  return text ? std::string(static_cast<const char*>(text), length) : std::string();
}

std::u16string Parcel::readString16() {
  const int32_t length = readInt32();
  const void* units = length < 0 ? nullptr : readSpace((static_cast<size_t>(length) + 1) * 2);
  if (!units) {
    printf("[%s] %s\n", "interface_parcel", "Reading a NULL string not supported here.");
    return {};
  }
  std::u16string text(length, u'\0');
  memcpy(text.data(), units, text.size() * 2);
  return text;
}
