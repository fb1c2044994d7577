#pragma once

// What our demuxers leave for the report of a failed open. One of each for the process; any thread.

#include <cstdint>

void extend_set_http_error_code(int32_t code);
int32_t extend_get_http_error_code();
void extend_set_upload_cdn_ip(int32_t address);
int32_t extend_get_upload_cdn_ip();
// A negative index is ignored.
void extend_set_cur_slice_index(int32_t index);
int32_t extend_get_cur_slice_index();
