#pragma once

#include <boost/asio/buffer.hpp>
#include <string>

namespace mxget {

enum class http_status_code_t : int {
  ok = 200,
  created = 201,
  accepted = 202,
  no_content = 204,
  multiple_choices = 300,
  moved_permanently = 301,
  moved_temporarily = 302,
  not_modified = 304,
  bad_request = 400,
  unauthorized = 401,
  forbidden = 403,
  not_found = 404,
  internal_server_error = 500,
  not_implemented = 501,
  bad_gateway = 502,
  service_unavailable = 503,
  gateway_timeout = 504,
};

/// Whether the server, or the one behind it, is away for a while.
constexpr bool is_outage(int status) {
  const auto code = static_cast<http_status_code_t>(status);
  return code == http_status_code_t::bad_gateway ||
         code == http_status_code_t::service_unavailable ||
         code == http_status_code_t::gateway_timeout;
}

/// The status line with its line end; that of 500 for a code that has none.
boost::asio::const_buffer http_status_code_to_buffer(http_status_code_t code);
std::string http_status_code_to_string(http_status_code_t code);

}  // namespace mxget
