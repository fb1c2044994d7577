#pragma once

#include <boost/asio/io_service.hpp>
#include <cstdint>
#include <string>
#include <vector>

#include "common/xo/runtime/io_service_pool.h"
#include "common/xo/runtime/module.h"
#include "daemon/channels/command_registry.h"

namespace mxget {

/// A module that takes commands on a port of 127.0.0.1, in debug mode only. Its socket and its
/// commands belong to the pool's thread.
class loopback_channel : public xo::common::Module {
 public:
  /// Neither is owned. To be set before init.
  void pool(npcommon::iosm* pool) { mPool = pool; }
  void registry(command_registry* registry) { mRegistry = registry; }

  using Module::init;
  virtual int init(std::vector<std::string>& options);
  /// Takes the first free port from the configured one upward. -1 when there is none.
  int start() override;
  int stop(int flags) override;
  /// After the pool has stopped, and before its own.
  int fini() override;

 protected:
  explicit loopback_channel(const char* name) : mName(name) {}

  /// Binds the port and begins to serve it. False when it can't be had.
  virtual bool open(boost::asio::io_service& service, uint16_t port) = 0;
  /// Destroys the socket, if there is one.
  virtual void close() = 0;

  command_registry& registry() const { return *mRegistry; }
  /// Any local user can reach the port, so it refuses a URL that chooses the server or the folder.
  void run_command(const std::string& line, std::ostringstream& out) const;

 private:
  bool open_free_port(uint16_t first);

  const char* const mName;
  npcommon::iosm* mPool = nullptr;
  command_registry* mRegistry = nullptr;
  bool mOpen = false;
};

}  // namespace mxget
