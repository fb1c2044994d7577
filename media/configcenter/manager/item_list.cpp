/*
 * Cuts comma-separated lists into items and joins them again with each text unchanged, so a round
 * trip loses only empty items.
 */
#include "media/configcenter/manager/item_list.h"

#include <ranges>

// Later colons belong to the value: "a:1:2" gives "1:2".
std::string ConfigItem::value() const {
  const size_t colon = text.find(':');
  return colon == std::string::npos ? "" : text.substr(colon + 1);
}

std::vector<ConfigItem> splitItems(std::string_view list) {
  std::vector<ConfigItem> items;
  for (const auto piece : std::views::split(list, ',')) {
    if (!piece.empty()) items.push_back({std::string(piece.begin(), piece.end())});
  }
  return items;
}

std::string joinItems(const std::vector<ConfigItem>& items) {
  std::string list;
  for (const ConfigItem& item : items) {
    if (!list.empty()) list += ',';
    list += item.text;
  }
  return list;
}
