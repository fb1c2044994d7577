#pragma once

#include <string_view>
#include <variant>

#include "multiscreen/core/callbacks.h"
#include "multiscreen/dlna/action_context.h"

namespace multiscreen {

// Carries the caller's callback through the control point and back.
struct CallParamNew : dlna::RequestCookie {
  using Payload = std::variant<Callback<>, Callback<bool>, Callback<int>, Callback<int64_t>,
                               Callback<std::string>>;

  explicit CallParamNew(Payload callback, std::string_view wanted = {})
      : payload(std::move(callback)), tag(wanted) {}

  const Payload payload;
  const std::string_view tag;  // a constant: which field of the answer is wanted
};

}  // namespace multiscreen
