#pragma once

// Which set-top box or television this is, told by system properties. A desktop has none of them,
// and all answers are 0. The first answer that a property gives stays for the life of the process.

#include <cstdint>
#include <string>

enum ChipType : int32_t {
  CHIP_NONE,
  CHIP_AMLOGIC,
  CHIP_SOFTWINNER,
  CHIP_MSTAR,
  CHIP_TN8,
  CHIP_MT5882,
  CHIP_MT868,
  CHIP_MADISON,
  CHIP_MONET,
  CHIP_MASERATI,
  CHIP_RTD,
  CHIP_RK,
  CHIP_BIGFISH,
  CHIP_UNKNOWN,
};

constexpr int32_t kUnknownPlatform = 17;

ChipType GetChipType();
int32_t GetPlatformType();
int32_t getProductNameType();
constexpr bool IsType4Or5(int32_t value) { return value == 4 || value == 5; }

// The platform's own store of properties. A desktop has none, so `value` stays as it is.
inline void ReadPlatformProperty(const char* /*name*/, std::string* /*value*/) {}
