#pragma once

#include <type_traits>

#include "media/player_types/param.h"
#include "player/session/base/session_log.h"

namespace MirvoPlayerNS {

template <typename Value>
void addToParam(Param& param, const Value& value) {
  if constexpr (std::is_same_v<Value, int64_t>) {
    param.addInt64(value);
  } else if constexpr (std::is_integral_v<Value> || std::is_enum_v<Value>) {
    param.addInt32(value);
  } else if constexpr (std::is_same_v<Value, float>) {
    param.addFloat(value);
  } else if constexpr (std::is_same_v<Value, double>) {
    param.addDouble(value);
  } else if constexpr (std::is_same_v<Value, const void*>) {
    param.addPointer(value);
  } else {
    param.addString(value);
  }
}

// Each value's type is its item's type; flags are int32.
template <typename... Values>
Param makeParam(const Values&... values) {
  Param param;
  (addToParam(param, values), ...);
  return param;
}

// The text at the cursor; empty when there is none.
inline std::string nextString(const Param& param) { return orEmpty(param.getString()); }

}  // namespace MirvoPlayerNS
