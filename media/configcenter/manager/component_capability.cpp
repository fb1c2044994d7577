/*
 * Looks the caller's `id` up in a fixed table, loads the capability text stored under that row's
 * key and copies the items it finds into the object's fields. An unknown `id` or an absent setting
 * answers false before a field is written.
 */
#include "media/configcenter/manager/component_capability.h"

#include <algorithm>

#include "media/configcenter/manager/capability_text.h"

namespace {
struct Component {
  int32_t id;
  const char* key;
  const char* displayName;
};
constexpr Component kComponents[] = {
    {CComponentCapability::kSurround, "component_surround", "Audio Surround Component"},
    {CComponentCapability::kScreenshot, "component_screenshot", "Video ScreenShot Component"},
};
}  // namespace

bool CComponentCapability::Query(IConfigManagerCenter& manager, void* /*argument*/) {
  const auto component = std::ranges::find(kComponents, id, &Component::id);
  if (component == std::end(kComponents)) return false;
  const std::optional<CapabilityText> items = CapabilityText::load(manager, component->key);
  if (!items) return false;

  displayName = component->displayName;
  enable = items->enable().value_or(enable);
  const std::optional<std::string> typeName = items->text("type");
  // A missing item is an empty optional, which equals neither word, so `type` then stays as it
  // was.
  if (typeName == "video") type = kVideo;
  if (typeName == "audio") type = kAudio;
  index = items->number("index").value_or(index);
  param = items->text("param").value_or(param);
  return true;
}
