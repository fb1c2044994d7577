/*
 * Finds the chip, platform and product number by looking for known names inside system properties.
 * Each getter first tries its own remembered answer, then reads the property and searches a table
 * through FindRow. The answers sit in function-local atomics, so threads may call at once and at
 * worst repeat the lookup. The getters differ in which failures they remember.
 */
#include "media/rezav/utils/device_info.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "common/osal/zud_log.h"

namespace {

// Lies outside the answers in the table, because 0 is a real platform and could not mean "not
// asked".
constexpr int32_t kNotAskedYet = -1;

struct Chip {
  const char* name;
  ChipType type;
};

// The order matters, since the first name contained in the value wins. Put a longer, more specific
// name before a short one such as "rk", which can turn up inside other words.
constexpr Chip kChips[] = {
    {"softwinner", CHIP_SOFTWINNER},
    {"softwiner", CHIP_SOFTWINNER},
    {"sun6i", CHIP_SOFTWINNER},
    {"sun8i", CHIP_SOFTWINNER},
    {"MBX", CHIP_AMLOGIC},
    {"amlogic", CHIP_AMLOGIC},
    {"mstar", CHIP_MSTAR},
    {"tn8", CHIP_TN8},
    {"mt5882", CHIP_MT5882},
    {"mt868", CHIP_MT868},
    {"monet", CHIP_MONET},
    {"messi", CHIP_MONET},
    {"maserati", CHIP_MASERATI},
    {"madison", CHIP_MADISON},
    {"rtd294x", CHIP_RTD},
    {"rtd298x", CHIP_RTD},
    {"rk", CHIP_RK},
    {"bigfish", CHIP_BIGFISH},
};

struct Product {
  const char* name;
  int32_t platform;
  int32_t number;
};

constexpr Product kProducts[] = {{"softwinner", 0, 1}, {"softwiner", 0, 1}, {"sun6i", 0, 1}};

// The first row whose name the property's value contains, or null.
template <class Row, size_t size>
const Row* FindRow(const Row (&table)[size], const char* property, const std::string& value) {
  ZudLogPrint(LOG_INFO, kNoTag, "Get %s:%s", property, value.c_str());
  // Case is ignored and the name may stand anywhere in the value, so "box-MT8685" finds "mt868".
  const auto row = std::ranges::find_if(
      table, [&](const Row& candidate) { return strcasestr(value.c_str(), candidate.name); });
  if (row != std::end(table)) return row;
  ZudLogPrint(LOG_WARNING, kNoTag, "Get unknow %s:%s", property, value.c_str());
  return nullptr;
}

constexpr const char* kHardwareProperty = "ro.hardware";
constexpr const char* kProductProperty = "ro.build.product";

}  // namespace

ChipType GetChipType() {
  static std::atomic<ChipType> known{CHIP_NONE};
  if (known != CHIP_NONE) return known;
  const auto hardware = ZudGetProperty(kHardwareProperty);
  if (!hardware) {
    ZudLogPrint(LOG_WARNING, kNoTag, "property_get 'ro_hardware' failed!!! ");
    return CHIP_NONE;
  }
  const Chip* chip = FindRow(kChips, kHardwareProperty, *hardware);
  // An unlisted chip is remembered as CHIP_UNKNOWN and not searched again. A missing property
  // returned earlier with nothing stored, so the next call asks anew.
  known = chip ? chip->type : CHIP_UNKNOWN;
  ZudLogPrint(LOG_INFO, kNoTag, "GetChipType chip(%d)", known.load());
  return known;
}

int32_t GetPlatformType() {
  static std::atomic<int32_t> known{kNotAskedYet};
  if (known != kNotAskedYet) return known;
  const auto name = ZudGetProperty(kProductProperty);
  // Also the platform of the listed products, so 0 alone does not tell the caller whether the
  // property exists.
  if (!name) return 0;
  const Product* product = FindRow(kProducts, kProductProperty, *name);
  known = product ? product->platform : kUnknownPlatform;
  ZudLogPrint(LOG_INFO, kNoTag, "GetPlatformType platform(%d)", known.load());
  return known;
}

int32_t getProductNameType() {
  static std::atomic<int32_t> known{kNotAskedYet};
  if (known != kNotAskedYet) return known;
  const auto name = ZudGetProperty(kProductProperty);
  const Product* product = name ? FindRow(kProducts, kProductProperty, *name) : nullptr;
  // Unlike GetPlatformType, this does not remember an unlisted product: each further call reads
  // the property and searches again.
  if (!product) return 0;
  known = product->number;
  ZudLogPrint(LOG_INFO, kNoTag, "getProductNameType product(%d)", known.load());
  return known;
}
