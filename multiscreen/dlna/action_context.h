#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "multiscreen/dlna/dmr_device.h"

namespace dlna {

// Whatever the sender of a request wants back with its result derives from this.
class RequestCookie {
 public:
  virtual ~RequestCookie() = default;
};

// Operations take it as `Cookie&&` and move from it only when the request goes out: after a refusal
// it is still the caller's.
using Cookie = std::unique_ptr<RequestCookie>;

// The result of a request that was not handed to the stack, when the stack gave no reason.
constexpr int32_t kNothingSent = 1;

// One request, from its sending to the end of its completion. A delegate may take the cookie out;
// otherwise it ends with the request, also when the answer is withheld or the request dropped.
struct DmrActionContext {
  Cookie cookie = {};  // null in the control point's own requests
  std::string actionName = {};
  std::string manufacturer = {};  // only for "SetAVTransportURI"
  std::optional<DmrDevice> renderer = {};
  // Only for "SetAVTransportURI": whether the renderer has been asked to stop since.
  std::shared_ptr<const std::atomic<bool>> stopAsked = {};
};

// One completion.
struct DmrActionResult {
  int32_t error = 0;  // below 0 the stack's code, above 0 the renderer's
  std::optional<std::string> answerText = {};
  std::string controlUrl = {};
};

}  // namespace dlna
