#pragma once

#include <boost/system/error_code.hpp>
#include <cstdint>
#include <string>
#include <tuple>

namespace mxget {

/// Scheme, user information, host (an IPv6 address keeps its brackets), port, and the rest from the
/// first "/" on, which may be empty.
using url_parts = std::tuple<std::string, std::string, std::string, uint16_t, std::string>;

/// Checks no more than it needs to find the parts. A failure sets `error` to "invalid argument"
/// and leaves what was not understood in the rest; success does not touch `error`.
url_parts parse_url(const std::string& url, boost::system::error_code& error);

/// What a reference, such as "/film" or "?again", means in an answer from `base`. An address that
/// is whole stays as it is; empty when it has no meaning.
std::string resolve_url(const std::string& base, const std::string& reference);

/// Without the characters of `set` at both ends.
std::string trim(const std::string& text, const std::string& set);

}  // namespace mxget
