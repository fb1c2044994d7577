/*
 * Turns a status code into a complete HTTP/1.0 status line by a search in one constant table,
 * which serves both the buffer and the string.
 */
#include "daemon/net/http_status.h"

#include <string_view>
#include <utility>

namespace mxget {
namespace {

using enum http_status_code_t;

// A code added to the enumeration needs a row here too, or it is sent as 500.
constexpr std::pair<http_status_code_t, std::string_view> kStatusLines[] = {
    {ok, "HTTP/1.0 200 OK\r\n"},
    {created, "HTTP/1.0 201 Created\r\n"},
    {accepted, "HTTP/1.0 202 Accepted\r\n"},
    {no_content, "HTTP/1.0 204 No Content\r\n"},
    {multiple_choices, "HTTP/1.0 300 Multiple Choices\r\n"},
    {moved_permanently, "HTTP/1.0 301 Moved Permanently\r\n"},
    {moved_temporarily, "HTTP/1.0 302 Moved Temporarily\r\n"},
    {not_modified, "HTTP/1.0 304 Not Modified\r\n"},
    {bad_request, "HTTP/1.0 400 Bad Request\r\n"},
    {unauthorized, "HTTP/1.0 401 Unauthorized\r\n"},
    {forbidden, "HTTP/1.0 403 Forbidden\r\n"},
    {not_found, "HTTP/1.0 404 Not Found\r\n"},
    {internal_server_error, "HTTP/1.0 500 Internal Server Error\r\n"},
    {not_implemented, "HTTP/1.0 501 Not Implemented\r\n"},
    {bad_gateway, "HTTP/1.0 502 Bad Gateway\r\n"},
    {service_unavailable, "HTTP/1.0 503 Service Unavailable\r\n"},
    {gateway_timeout, "HTTP/1.0 504 Gateway Timeout\r\n"},
};

std::string_view StatusLine(http_status_code_t code) {
  for (const auto& [known, line] : kStatusLines) {
    if (known == code) return line;
  }
  // The recursion ends because 500 has a row; without it, an unknown code would recurse without
  // end.
  return StatusLine(internal_server_error);
}

}  // namespace

// The buffer refers to the literals of the table and copies nothing, so it stays valid for as long
// as the program runs and may be given to an asynchronous write.
boost::asio::const_buffer http_status_code_to_buffer(http_status_code_t code) {
  return boost::asio::buffer(StatusLine(code));
}

std::string http_status_code_to_string(http_status_code_t code) {
  return std::string(StatusLine(code));
}

}  // namespace mxget
