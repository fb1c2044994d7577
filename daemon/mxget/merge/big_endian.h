#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mxget {

inline uint64_t GetBE(const uint8_t* bytes, size_t width) {
  uint64_t value = 0;
  for (size_t i = 0; i < width; ++i) value = value << 8 | bytes[i];
  return value;
}

inline uint16_t GetBE16(const uint8_t* bytes) { return static_cast<uint16_t>(GetBE(bytes, 2)); }
inline uint32_t GetBE32(const uint8_t* bytes) { return static_cast<uint32_t>(GetBE(bytes, 4)); }
inline uint64_t GetBE64(const uint8_t* bytes) { return GetBE(bytes, 8); }

// Stores the low `width` bytes of the value.
inline void PutBE(uint8_t* bytes, size_t width, uint64_t value) {
  for (size_t i = width; i > 0; --i, value >>= 8) bytes[i - 1] = static_cast<uint8_t>(value);
}

template <size_t kWidth>
std::array<uint8_t, kWidth> ToBE(uint64_t value) {
  std::array<uint8_t, kWidth> bytes{};
  PutBE(bytes.data(), kWidth, value);
  return bytes;
}

}  // namespace mxget
