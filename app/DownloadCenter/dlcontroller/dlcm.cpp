#include "app/DownloadCenter/dlcontroller/dlcm.h"

#include "common/xo/runtime/log_manager.h"

namespace xo::svc::dlcontroller {
namespace {

constexpr int kKeepAliveMilliseconds = 5000;

}  // namespace

int dlcm::init(int, char**) {
  if (state() != FINISHED) return -1;
  state(INITIALIZING);
  name("vizudir");
  if (mPool.init(1, 1, 1, "mpm-dlcm-thread") != 0) {
    common::logger().log(common::LM_ERROR, "Vizudir::init: init mpm error\n");
    return -1;
  }
  state(INITIALIZED);
  return 0;
}

int dlcm::start() {
  if (state() != INITIALIZED) return -1;
  state(STARTING);
  if (mPool.start() != 0) {
    common::logger().log(common::LM_ERROR, "Vizudir::start: init mpm error\n");
    return -1;
  }
  mKeepAlive = std::make_unique<boost::asio::steady_timer>(*mPool.get_io_service());
  keepAlive(kKeepAliveMilliseconds);
  state(STARTED);
  return 0;
}

void dlcm::keepAlive(int milliseconds) {
  mKeepAlive->expires_after(std::chrono::milliseconds(milliseconds));
  mKeepAlive->async_wait([this, milliseconds](const boost::system::error_code& error) {
    handle_timeout(milliseconds, error);
  });
}

int dlcm::handle_timeout(int milliseconds, const boost::system::error_code& error) {
  if (error) return 0;
  if (state() > RUNNING) return -1;
  if (milliseconds > 0 && mKeepAlive) keepAlive(milliseconds);
  return 0;
}

int dlcm::stop(int) {
  state(STOPPING);
  mPool.stop(common::Mpm::WAIT | common::Mpm::WAIT_A_SECOND);
  mKeepAlive.reset();  // only now: it was the pool's thread's
  state(STOPPED);
  return 0;
}

int dlcm::fini() {
  if (state() != STOPPED) return -1;
  state(FINISHING);
  mPool.fini();
  state(FINISHED);
  return 0;
}

}  // namespace xo::svc::dlcontroller
