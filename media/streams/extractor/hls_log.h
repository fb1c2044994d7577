/*
 * Gives the HLS code its log tag, a guard that logs when a scope is entered and left, and a helper
 * that turns pointers of different kinds into plain addresses for printing.
 */
#pragma once

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"

constexpr const char* kHlsTag = "hlx_adaptive_hls_ex";

// Logs that an operation begins and ends.
class HlsTrace {
 public:
  HlsTrace(const void* object, const char* operation) : mpObject(object), mOperation(operation) {
    ZudLogPrint(LOG_DEBUG, kHlsTag, "obj[%p] enter %s", mpObject, mOperation);
  }
  ~HlsTrace() { ZudLogPrint(LOG_DEBUG, kHlsTag, "obj[%p] leave %s", mpObject, mOperation); }

 private:
  const void* const mpObject;
  // Held as a pointer, so the text must outlive the trace, as `__func__` does.
  const char* const mOperation;
};

// For "%p".
template <class Pointer>
const void* Address(const Pointer& pointer) {
  return std::to_address(pointer);
}
