/*
 * Answers whether a codec can be decoded: its description decides if there is one, otherwise the
 * family's Boolean default does.
 */
#include "media/configcenter/manager/decoder_family.h"

#include <algorithm>

#include "media/configcenter/manager/capability_text.h"
#include "media/configcenter/manager/config_manager_center_interface.h"

bool DecoderFamily::canDecode(IConfigManagerCenter& manager, int32_t codecIndex, bool software,
                              const std::function<bool(const CapabilityText&)>& suffices) const {
  // Stays as it is when the default is not set, since getKeyValue then writes nothing; std::get
  // needs the Boolean put here.
  ConfigValue fallback = software;
  manager.getKeyValue(software ? softwareDefault : hardwareDefault, ConfigType::kBool, software,
                      &fallback);

  const auto keys = std::ranges::find(codecs, codecIndex, &DecoderKeys::codecIndex);
  if (keys == codecs.end()) return std::get<bool>(fallback);
  const auto decoder = CapabilityText::load(manager, software ? keys->software : keys->hardware);
  if (!decoder) return std::get<bool>(fallback);
  // A description without enable counts as enabled.
  return decoder->enable().value_or(1) != 0 && suffices(*decoder);
}
