/*
 * Keeps three process-wide numbers in atomics, so setting or reading one needs no lock. They are
 * independent: a reader may see a new error code beside an older address.
 */
#include "media/streams/input/extend_values.h"

#include <atomic>

namespace {
std::atomic<int32_t> gHttpErrorCode{0};
std::atomic<int32_t> gUploadCdnIp{0};
std::atomic<int32_t> gSliceIndex{0};
}  // namespace

void extend_set_http_error_code(int32_t code) { gHttpErrorCode = code; }
int32_t extend_get_http_error_code() { return gHttpErrorCode; }
void extend_set_upload_cdn_ip(int32_t address) { gUploadCdnIp = address; }
int32_t extend_get_upload_cdn_ip() { return gUploadCdnIp; }

void extend_set_cur_slice_index(int32_t index) {
  if (index >= 0) gSliceIndex = index;
}
int32_t extend_get_cur_slice_index() { return gSliceIndex; }
