#pragma once

#include <functional>
#include <string>

#include "media/configcenter/store/switch_table.h"
#include "player/session/tuning/session_settings.h"

namespace MirvoPlayerNS {

struct TimeOfDay {
  static TimeOfDay now();
  auto operator<=>(const TimeOfDay&) const = default;

  int hour = 0;
  int minute = 0;
};

// Sets a property of the network cache.
using PropertySetter = std::function<void(int property, const std::string& value)>;

// A property of the configuration store. A name that the store doesn't have does not compile.
struct Property {
  constexpr Property() = default;
  consteval Property(const char* name) : number(propertyNumber(name)) {}

  int number = -1;
};

// The configuration store's text; empty when there is none.
std::string configText(Property property);

// Applies the store to the settings, to the network cache and to the playlist parser's switches.
void applyConfigStore(SessionSettings& settings, const PropertySetter& setProperty, TimeOfDay now);

}  // namespace MirvoPlayerNS
