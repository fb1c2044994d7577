#pragma once

#include <string>
#include <string_view>
#include <vector>

// One "name:value" of a list such as "enable:1,width:640".
struct ConfigItem {
  std::string text;

  // Up to the first colon; everything when there is none.
  std::string name() const { return text.substr(0, text.find(':')); }
  // After the first colon; empty when there is none.
  std::string value() const;
};

// Empty items are left out.
std::vector<ConfigItem> splitItems(std::string_view list);
std::string joinItems(const std::vector<ConfigItem>& items);
