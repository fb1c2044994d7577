#pragma once

#include <cstddef>
#include <string>

namespace upnp {

// The stack's result codes. A positive result is a device's own UPnP error code.
enum Error : int {
  kSuccess = 0,
  kInvalidHandle = -100,
  kInvalidParameter = -101,
  kOutOfMemory = -104,
  kAlreadyStarted = -105,
  kInvalidDescription = -107,
  kInvalidUrl = -108,
  kInvalidSubscription = -109,
  kBadResponse = -113,
  kInvalidAction = -115,
  kNotStarted = -116,
  kBadHttpMessage = -119,
  kAlreadyRegistered = -120,
  kInvalidInterface = -121,
  kSocketWrite = -201,
  kSocketRead = -202,
  kSocketBind = -203,
  kSocketConnect = -204,  // only when no connection came about: it costs a renderer its place
  kTimedOut = -207,
  kCanceled = -210,
  kSubscribeUnaccepted = -301,
  kUnsubscribeUnaccepted = -302,
  kTooLarge = -502,
};

// Called on any thread, with no lock of the stack held. The detail may be null.
using ErrorCallback = void (*)(const char* tag, const char* detail);

// The one slot that the stack and the control point report through. Returns 0.
int SetErrorCallback(ErrorCallback callback);

// Does nothing while the slot is empty.
void ReportErrorVerbatim(const char* tag, const char* detail);
void ReportError(const char* tag, const std::string& detail, size_t longest = 255);

}  // namespace upnp
