#include "daemon/channels/loopback_channel.h"

#include <boost/asio/post.hpp>
#include <utility>

#include "common/xo/runtime/singleton.h"
#include "daemon/config/config.h"

namespace mxget {

int loopback_channel::init(std::vector<std::string>&) {
  if (state() != FINISHED) return -1;
  state(INITIALIZING);
  name(mName);
  state(INITIALIZED);
  return 0;
}

int loopback_channel::start() {
  if (state() != INITIALIZED) return 0;
  state(STARTING);
  const config& settings = *xo::common::Singleton<config>::instance();
  mOpen = settings.debug && open_free_port(settings.commandPort);
  if (settings.debug && !mOpen) return -1;
  state(STARTED);
  return 0;
}

bool loopback_channel::open_free_port(uint16_t first) {
  boost::asio::io_service* const service = mPool ? mPool->get_io_service() : nullptr;
  if (!service || !mRegistry) return false;
  for (uint16_t port = first; port != 0; ++port) {
    if (open(*service, port)) return true;
  }
  return false;
}

int loopback_channel::stop(int) {
  if (std::exchange(mOpen, false)) boost::asio::post(*mPool->get_io_service(), [this] { close(); });
  state(STOPPED);
  return 0;
}

int loopback_channel::fini() {
  state(FINISHING);
  close();  // the pool may have stopped before it came to that
  state(FINISHED);
  return 0;
}

}  // namespace mxget
