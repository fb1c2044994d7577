#pragma once

#include <boost/system/error_code.hpp>
#include <string>
#include <type_traits>

namespace mxget {

/// The daemon's own network errors. They convert to error codes and compare with them.
enum mxget_error {
  ok = 1000,  // for reports; as an error code it would count as a failure
  could_not_resolve = 2000,
  could_not_connect = 2001,
  conn_timeout = 2002,
  conn_idle_timeout = 2003,
  invalid_response = 2004,
  conn_broken = 2005,  // also for reports: any other failure on the way
};

}  // namespace mxget

template <>
struct boost::system::is_error_code_enum<mxget::mxget_error> : std::true_type {};

namespace mxget {

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wnon-virtual-dtor"  // the base's is protected, and GCC objects
class mxget_error_category final : public boost::system::error_category {
 public:
  const char* name() const noexcept override { return "mvget error"; }
  using error_category::message;
  std::string message(int code) const override;
};
#pragma GCC diagnostic pop

const mxget_error_category& get_mxget_category();

inline boost::system::error_code make_error_code(mxget_error code) {
  return {code, get_mxget_category()};
}

/// For reports.
inline int mxget_error_of(const boost::system::error_code& error) {
  if (!error) return ok;
  return error.category() == get_mxget_category() ? error.value() : conn_broken;
}

}  // namespace mxget
