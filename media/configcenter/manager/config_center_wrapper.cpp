/*
 * Stores an object's own settings as one comma-separated text, a local setting of the process's
 * manager named after the owner's address. An update reads the whole text, changes one item and
 * writes it back in a second call to the manager, so two updates at once could lose one of them.
 * The getters fetch and split the text anew, and no copy is held here.
 */
#include "media/configcenter/manager/config_center_wrapper.h"

#include <algorithm>
#include <locale>
#include <sstream>

#include "common/osal/zud_log.h"
#include "media/configcenter/manager/config_manager_center_interface.h"
#include "media/configcenter/manager/item_list.h"

namespace {
std::string entryName(const void* owner) {
  std::ostringstream name;
  name.imbue(std::locale::classic());
  name << "ConfigLocal_" << owner;
  return name.str();
}
}  // namespace

ConfigCenterWrapper::ConfigCenterWrapper(const void* owner) : mEntryName(entryName(owner)) {}

ConfigCenterWrapper::~ConfigCenterWrapper() {
  ZudLogPrint(LOG_VERBOSE, kConfigManagerTag, "ConfigCenterWrapper ~ConfigCenterWrapper");
  // An empty text makes the manager remove the name, so a later owner at the same address starts
  // without these items.
  setLocalText("");
}

int ConfigCenterWrapper::updateConfig(const std::string& item, bool /*persist*/) {
  ZudLogPrint(LOG_VERBOSE, kConfigManagerTag, "ConfigCenterWrapper updateConfig(%s)", item.c_str());
  // The list travels inside a JSON string, which these characters could end early.
  if (item.find_first_of("\"\\") != std::string::npos) return kConfigNotParsed;

  const ConfigItem update{item};
  std::vector<ConfigItem> items = splitItems(localText().value_or(""));
  // Whole names are compared, so "rate" doesn't find "samplerate". A replaced item keeps its place
  // in the list.
  const auto old = std::ranges::find(items, update.name(), &ConfigItem::name);
  if (old == items.end()) {
    items.push_back(update);
  } else {
    *old = update;
  }
  return setLocalText(joinItems(items));
}

template <typename T>
int ConfigCenterWrapper::getLocal(const std::string& name, T* value) const {
  const std::optional<std::string> text = localText();
  if (!text) return 0;
  ZudLogPrint(LOG_VERBOSE, kConfigManagerTag, "ConfigCenterWrapper get localconfig(%s)",
              text->c_str());

  const std::vector<ConfigItem> items = splitItems(*text);
  const auto item = std::ranges::find(items, name, &ConfigItem::name);
  if (item == items.end()) return 0;
  std::istringstream stream(item->value());
  // Keeps the point in "2.5" a decimal point, whatever the global locale says.
  stream.imbue(std::locale::classic());
  // Reads as far as the type allows: "2.5" gives 2 as an integer, and "rate of two" gives the text
  // "rate". A number that can't be read, as from "abc", becomes 0.
  stream >> *value;
  return 0;
}

int ConfigCenterWrapper::getLocalBool(const std::string& name, bool* value) {
  return getLocal(name, value);
}

int ConfigCenterWrapper::getLocalInt(const std::string& name, int32_t* value) {
  return getLocal(name, value);
}

int ConfigCenterWrapper::getLocalInt64(const std::string& name, int64_t* value) {
  return getLocal(name, value);
}

int ConfigCenterWrapper::getLocalFloat(const std::string& name, float* value) {
  return getLocal(name, value);
}

int ConfigCenterWrapper::getLocalString(const std::string& name, std::string* value) {
  return getLocal(name, value);
}

std::optional<std::string> ConfigCenterWrapper::localText() const {
  std::string text;
  if (!IConfigManagerCenter::GetConfigManager()->getValueString(mEntryName, &text)) return {};
  return text;
}

int ConfigCenterWrapper::setLocalText(const std::string& text) {
  // This is an ordinary update of the manager, so its listeners run on a change here and also when
  // the wrapper is destroyed.
  const std::string json = "{\"" + mEntryName + "\":\"" + text + "\"}";
  return IConfigManagerCenter::GetConfigManager()->updateConfig(json, false);
}
