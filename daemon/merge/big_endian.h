#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "common/osal/big_endian.h"

namespace mxget {

inline uint16_t GetBE16(const uint8_t* bytes) { return static_cast<uint16_t>(GetBE(bytes, 2)); }
inline uint32_t GetBE32(const uint8_t* bytes) { return static_cast<uint32_t>(GetBE(bytes, 4)); }
inline uint64_t GetBE64(const uint8_t* bytes) { return GetBE(bytes, 8); }

template <size_t kWidth>
std::array<uint8_t, kWidth> ToBE(uint64_t value) {
  std::array<uint8_t, kWidth> bytes{};
  PutBE(bytes.data(), kWidth, value);
  return bytes;
}

}  // namespace mxget
