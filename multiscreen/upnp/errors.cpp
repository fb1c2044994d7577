/*
 * Keeps one process-wide callback and passes error reports to it, cut to a length or whole.
 */
#include "multiscreen/upnp/errors.h"

#include <atomic>

namespace upnp {
namespace {

std::atomic<ErrorCallback> gErrorCallback = nullptr;

}  // namespace

int SetErrorCallback(ErrorCallback callback) {
  gErrorCallback = callback;
  return 0;
}

void ReportErrorVerbatim(const char* tag, const char* detail) {
  // Loaded once, so the slot can be emptied meanwhile without a null call.
  if (const ErrorCallback callback = gErrorCallback) callback(tag, detail);
}

void ReportError(const char* tag, const std::string& detail, size_t longest) {
  ReportErrorVerbatim(tag, detail.substr(0, longest).c_str());
}

}  // namespace upnp
