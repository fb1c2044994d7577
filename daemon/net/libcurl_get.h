#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <string>

#include "daemon/net/mxget_error.h"

namespace mxget {

/// The longest answer that is taken whole; the rest of the product has the same limit.
inline constexpr int64_t kMaxWholeAnswer = 64 << 20;

/// What a request tells beside its answer.
struct get_facts {
  std::string peer;      // the server's IP address, once there is a connection
  int status = 0;        // of the answer; 0 without one
  bool refused = false;  // no server listens at the address
};

/// Fetches an http or https URL, following redirections, and appends the answer to `body`, whatever
/// its status. Blocks; any thread may call. Gives up after 10 s of connecting or `silence` without
/// data. Returns 0, else libcurl's code or -1, with a line on standard error and a text in `error`.
int libcurl_get(const char* url, std::string& body, std::string& error,
                std::chrono::seconds silence = std::chrono::seconds(30),
                get_facts* facts = nullptr);

/// Whether a result of `libcurl_get` means that no server has answered.
bool is_unanswered(int result);
/// The same failure among the daemon's own errors, for reports.
mxget_error mxget_error_of(int result);

/// libcurl's write callback. Refuses what makes the body too long.
size_t writer(const char* data, size_t size, size_t count, std::string* body);

}  // namespace mxget
