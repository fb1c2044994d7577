#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Values without their types, each at a multiple of 4 bytes: writer and reader agree on the order.
// It never leaves the process. Writes answer 0 or PLAYER_NO_MEMORY; a read that finds too little
// answers 0, null or an empty text and does not move. One thread at a time.
class Parcel {
 public:
  size_t dataSize() const;
  // Bytes that are left to read.
  size_t dataAvail() const;
  void setDataPosition(size_t offset) { mPosition = offset; }
  void clear();

  int32_t writeInt32(int32_t value) { return writeValue(value); }
  int32_t writeInt64(int64_t value) { return writeValue(value); }
  int32_t writeFloat(float value) { return writeValue(value); }
  int32_t writeDouble(double value) { return writeValue(value); }
  int32_t writePointer(const void* value) { return writeValue(value); }
  int32_t writeCString(const char* text);
  int32_t writeString8(std::string_view text);
  // Null is written as the length -1.
  int32_t writeString16(const char16_t* text, size_t length);
  // Where to put `length` bytes; good until the next write.
  void* writeSpace(size_t length);

  int32_t readInt32() { return readValue<int32_t>(); }
  // 0, or PLAYER_NOT_ENOUGH_DATA.
  int32_t readInt32(int32_t* value);
  int64_t readInt64() { return readValue<int64_t>(); }
  float readFloat() { return readValue<float>(); }
  double readDouble() { return readValue<double>(); }
  void* readPointer() { return readValue<void*>(); }
  // These two point into the buffer until it is written or cleared.
  const char* readCString();
  const void* readSpace(size_t length);
  std::string readString8();
  std::u16string readString16();

 private:
  template <typename T>
  int32_t writeValue(T value) {
    return writeBytes(&value, sizeof value, sizeof value);
  }
  template <typename T>
  T readValue() {
    T value{};
    readBytes(&value, sizeof value);
    return value;
  }
  // Takes `space` bytes, of which those after `length` are zero.
  int32_t writeBytes(const void* bytes, size_t length, size_t space);
  bool readBytes(void* bytes, size_t length);
  int32_t continueWrite(size_t desired);

  std::vector<char> mBuffer;
  size_t mPosition = 0;
};
