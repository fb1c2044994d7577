/*
 * Gives the daemon's network errors their texts through a Boost error category that searches a
 * small table.
 */
#include "daemon/net/mxget_error.h"

#include <utility>

namespace mxget {
namespace {

constexpr std::pair<int, const char*> mxget_error_msg_table[] = {
    {ok, "'ok'"},
    {could_not_resolve, "'could_not_resolve'"},
    {could_not_connect, "'could_not_connect'"},
    {conn_timeout, "'conn_timeout'"},
    {conn_idle_timeout, "'conn_idle_timeout'"},
    {invalid_response, "'invalid_response'"},
    {conn_broken, "'conn_broken'"},
};

}  // namespace

std::string mxget_error_category::message(int code) const {
  for (const auto& [known, text] : mxget_error_msg_table) {
    if (known == code) return text;
  }
  return "unclassified";
}

// Categories without an id compare by address, so there must be just this one object, or equal
// codes would differ.
const mxget_error_category& get_mxget_category() {
  static const mxget_error_category category;
  return category;
}

}  // namespace mxget
