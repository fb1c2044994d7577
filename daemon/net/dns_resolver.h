#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/xo/runtime/io_service_pool.h"
#include "common/xo/runtime/module.h"

namespace mxget {

/// Looks up the addresses of hosts.
class dns_resolver : public xo::common::Module {
 public:
  using tcp = boost::asio::ip::tcp;
  /// After an error there are no results.
  using Callback =
      std::function<void(const boost::system::error_code&, tcp::resolver::results_type)>;

  /// Where callbacks run; not owned. To be set before init.
  void pool(npcommon::iosm* pool) { m_pool = pool; }

  using Module::init;
  /// -1 without a pool.
  virtual int init(std::vector<std::string>& options);
  int start() override;
  /// Cancels the look-ups. New ones may begin.
  int stop(int flags) override;
  /// Ends all look-ups. To be called before the pool's.
  int fini() override;

  /// Any thread may call. Asks for addresses of every family, whether or not this machine has one.
  /// Calls back once; never when it returns -1, which it does for an empty host and outside of
  /// init and fini.
  int resolve(const std::string& host, uint16_t port, Callback callback);

 private:
  npcommon::iosm* m_pool = nullptr;
  std::mutex m_lock;  // guards the resolver, which takes one call at a time
  std::optional<tcp::resolver> m_resolver;
};

}  // namespace mxget
