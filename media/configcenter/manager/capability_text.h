#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "media/configcenter/manager/item_list.h"

class IConfigManagerCenter;

// The items of a stored capability, such as "enable:1,width:1920,height:1080". White space doesn't
// count anywhere, and of several items with one name the last valid one holds.
class CapabilityText {
 public:
  explicit CapabilityText(std::string_view text);
  // The persistent setting `key`; nothing when it is absent or no text.
  static std::optional<CapabilityText> load(IConfigManagerCenter& manager, const std::string& key);

  std::optional<std::string> text(std::string_view name) const;
  // An optional sign and digits; an item with anything else is ignored.
  std::optional<int32_t> number(std::string_view name) const;
  // 0 or 1.
  std::optional<int32_t> enable() const;
  // Whether the limit of that name is at least `wanted`. A missing limit is a generous one.
  bool allows(std::string_view name, int32_t wanted) const;

 private:
  std::vector<ConfigItem> mItems;  // without white space
};
