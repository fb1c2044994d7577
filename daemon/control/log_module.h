#pragma once

#include <sstream>
#include <string>
#include <vector>

#include "common/xo/runtime/io_service_pool.h"
#include "common/xo/runtime/module.h"
#include "daemon/net/dns_resolver.h"

namespace xo::common {
class Message_Block;
}

namespace mxget {

/// Sets the process's logger up from the daemon's settings.
class log_manager : public xo::common::Module {
 public:
  /// Its thread writes the log; not owned. To be set before init.
  void pool(npcommon::iosm* pool) { m_pool = pool; }

  using Module::init;
  /// -1 without a pool. Log level and sinks both 0 keep the process silent, replies included.
  virtual int init(std::vector<std::string>& options);
  /// To be called before the pool's.
  int fini() override { return m_resolver.fini(); }

  int handle_command(const std::vector<std::string>&, std::ostringstream&) { return 0; }
  int generate_feedback_info(const std::string&, xo::common::Message_Block&) { return 0; }

 private:
  npcommon::iosm* m_pool = nullptr;
  dns_resolver m_resolver;  // only listed among the modules so far
};

}  // namespace mxget
