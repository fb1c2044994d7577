/*
 * Reads settings written as name:value items separated by commas, and compares them with what a
 * caller wants. The text is split once on construction, and the lookups then search from the back,
 * so a later item overrides an earlier one of the same name.
 */
#include "media/configcenter/manager/capability_text.h"

#include <ranges>

#include "common/osal/number_text.h"
#include "media/configcenter/manager/config_manager_center_interface.h"

namespace {
constexpr size_t kMaxValueLength = 255;
constexpr size_t kMaxDigits = 32;
constexpr int32_t kMissingLimit = (1 << 24) - 1;

std::string withoutWhiteSpace(std::string_view text) {
  std::string result(text);
  std::erase_if(result, [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; });
  return result;
}

// Accepts an optional sign and digits only, so +2 gives 2 while 19x and a lone minus give nothing.
// Digits after the 32nd are cut off first.
std::optional<int32_t> parseNumber(std::string_view text) {
  const size_t signLength = text.starts_with('+') || text.starts_with('-') ? 1 : 0;
  text = text.substr(0, signLength + kMaxDigits);
  const std::string_view digits = text.substr(signLength);
  if (digits.empty() || digits.find_first_not_of("0123456789") != digits.npos) return std::nullopt;
  return LeadingInt32(text);
}
}  // namespace

CapabilityText::CapabilityText(std::string_view text)
    : mItems(splitItems(withoutWhiteSpace(text))) {}

std::optional<CapabilityText> CapabilityText::load(IConfigManagerCenter& manager,
                                                   const std::string& key) {
  ConfigValue value;
  manager.getKeyValue(key, ConfigType::kText, {}, &value);
  const std::string* const text = std::get_if<std::string>(&value);
  // A setting stored as a number or a truth value is not a text, and the caller gets nothing.
  if (!text) return std::nullopt;
  return CapabilityText(*text);
}

std::optional<std::string> CapabilityText::text(std::string_view name) const {
  for (const ConfigItem& item : std::views::reverse(mItems)) {
    if (item.name() == name) return item.value().substr(0, kMaxValueLength);
  }
  return std::nullopt;
}

std::optional<int32_t> CapabilityText::number(std::string_view name) const {
  for (const ConfigItem& item : std::views::reverse(mItems)) {
    if (item.name() != name) continue;
    // An item that is no number is passed over, not taken as the answer: width:1920,width:19x
    // gives 1920.
    if (const std::optional<int32_t> value = parseNumber(item.value())) return value;
  }
  return std::nullopt;
}

std::optional<int32_t> CapabilityText::enable() const {
  const std::optional<int32_t> value = number("enable");
  if (!value) return std::nullopt;
  return *value != 0 ? 1 : 0;
}

bool CapabilityText::allows(std::string_view name, int32_t wanted) const {
  // A name without a usable number counts as 16777215, so ordinary requests pass and 16777216 is
  // refused.
  return number(name).value_or(kMissingLimit) >= wanted;
}
