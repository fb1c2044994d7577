#pragma once

#include <boost/asio/steady_timer.hpp>
#include <memory>
#include <set>

#include "common/xo/runtime/io_service_pool.h"
#include "common/xo/runtime/singleton.h"

namespace xo::svc::dlcontroller {

class dlcimpl;

// The daemon client as a module: the one thread on which all runners work, and the controllers
// alive. It is driven through dlcontroller_entry.
class dlcm : public common::Module, public common::Singleton<dlcm> {
 public:
  static constexpr bool kOutlivesExit = true;  // a program may end with its daemon still attached

  // Null before init and after fini.
  static boost::asio::io_service* pool_io_service() { return instance()->mPool.get_io_service(); }

  int init(int argc, char** argv) override;
  int fini() override;
  int start() override;
  int stop(int flags) override;
  virtual int pulse() { return 0; }
  // Renews the keep-alive timer while the module runs.
  virtual int handle_timeout(int milliseconds, const boost::system::error_code& error);

  std::set<dlcimpl*> controllers;

 private:
  void keepAlive(int milliseconds);

  common::Mpm mPool{common::Mpm::VERBOSE};
  std::unique_ptr<boost::asio::steady_timer> mKeepAlive;
};

}  // namespace xo::svc::dlcontroller
