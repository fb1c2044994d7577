#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "common/xo/util/io.h"

/// A blocking GET that notes the server's clock. For one thread at a time.
class WinInet_Http {
 public:
  using WriteFunction = size_t (*)(const char* data, size_t size, size_t count, void* target);

  /// Both return 0, also for an error status, or libcurl's code negated.
  int Download(const std::wstring& url, xo::common::Memory_Io& target, int unused);
  int _Download(const std::string& url, WriteFunction write, void* target);

  /// libcurl's callbacks. `target` is a Memory_Io, `object` a WinInet_Http.
  static size_t curl_write_buff(const char* data, size_t size, size_t count, void* target);
  static size_t header_callback(const char* data, size_t size, size_t count, void* object);

  std::string date_text;    // of the last "Date:" header, with its line end
  int64_t server_time = 0;  // seconds since 1970; 0 while none was understood
  int connect_timeout = 0;  // seconds; not positive: libcurl's default
  int timeout = 0;          // seconds for all; not positive: 30
};

namespace xo::utils {

/// Seconds by which the service's clock is ahead of ours, modulo 2^32; 0 when it doesn't tell.
uint32_t get_timeoffset_bysever();

}  // namespace xo::utils
