#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// Numbers of up to eight bytes, the most significant first. The caller has checked the room.

inline uint64_t GetBE(const void* bytes, size_t width) {
  uint64_t value = 0;
  for (size_t i = 0; i < width; ++i) value = value << 8 | static_cast<const uint8_t*>(bytes)[i];
  return value;
}

// Stores the low `width` bytes of the value.
inline void PutBE(void* bytes, size_t width, uint64_t value) {
  for (size_t i = width; i > 0; --i, value >>= 8) {
    static_cast<uint8_t*>(bytes)[i - 1] = static_cast<uint8_t>(value);
  }
}

inline void AppendBE(std::string& out, size_t width, uint64_t value) {
  out.resize(out.size() + width);
  PutBE(out.data() + out.size() - width, width, value);
}
