#include "daemon/control/console_commander.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <boost/asio/post.hpp>
#include <cerrno>
#include <utility>

#include "common/xo/runtime/log_manager.h"
#include "common/xo/util/process.h"
#include "daemon/config/config.h"
#include "daemon/control/command_render.h"

namespace mxget {
namespace {

using namespace xo::common;

constexpr int kPauseMilliseconds = 5;

bool wants_window() { return Singleton<config>::instance()->consoleWindow > 0; }

}  // namespace

int console_commander::init(std::vector<std::string>&) {
  if (state() != FINISHED) return -1;
  state(INITIALIZING);
  name("console");
  mStopEvent = eventfd(0, EFD_CLOEXEC);
  if (mStopEvent < 0) return -1;
  if (wants_window()) xo::utils::open_console_window();
  mWelcome = text_welcome;
  state(INITIALIZED);
  return 0;
}

int console_commander::start() {
  if (state() != INITIALIZED) return 0;
  state(STARTED);
  mShellPool.init(1, 1, 1, "mpm_shell");
  mShellPool.start();
  boost::asio::post(*mShellPool.get_io_service(), [this] { run(); });
  return 0;
}

int console_commander::stop(int) {
  if (state() == RUNNING) state(STOPPING);
  eventfd_write(mStopEvent, 1);
  mShellPool.stop(npcommon::iosm::WAIT);
  state(STOPPED);
  return 0;
}

int console_commander::fini() {
  state(FINISHING);
  mShellPool.fini();
  if (mStopEvent >= 0) close(std::exchange(mStopEvent, -1));
  if (wants_window()) xo::utils::close_console_window();
  state(FINISHED);
  return 0;
}

int console_commander::run() {
  if (state() != STARTED) return -1;
  state(RUNNING);
  logger().log(LM_INFO, "%s", mWelcome.c_str());
  size_t searched = 0;
  for (Input input; (input = read_input()) != Input::stopped; searched = mPending.size()) {
    if (input == Input::more) {
      handle_lines(searched);
    } else {
      // A terminal or a named pipe may have more to say later.
      handle_line(std::exchange(mPending, {}), /*inputEnded=*/true);
    }
  }
  state(STOPPED);
  return 0;
}

console_commander::Input console_commander::read_input() {
  pollfd watched[] = {{mStopEvent, POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
  if (poll(watched, std::size(watched), -1) < 0) return errno == EINTR ? Input::more : Input::ended;
  if (watched[0].revents) return Input::stopped;

  char bytes[16384];
  const ssize_t count = read(STDIN_FILENO, bytes, sizeof(bytes));
  if (count < 0 && (errno == EINTR || errno == EAGAIN)) return Input::more;
  if (count <= 0) return Input::ended;
  mPending.append(bytes, static_cast<size_t>(count));
  return Input::more;
}

bool console_commander::stopped_within(int milliseconds) const {
  pollfd stop{mStopEvent, POLLIN, 0};
  return poll(&stop, 1, milliseconds) > 0;
}

void console_commander::handle_lines(size_t searched) {
  size_t begin = 0;
  for (size_t end; state() == RUNNING && (end = mPending.find('\n', searched)) != mPending.npos;) {
    handle_line(mPending.substr(begin, end - begin), /*inputEnded=*/false);
    begin = searched = end + 1;
  }
  mPending.erase(0, begin);
}

void console_commander::handle_line(const std::string& line, bool inputEnded) {
  if (line.empty() && stopped_within(kPauseMilliseconds)) return;
  command_render& registry = *Singleton<command_render>::instance();
  try {
    std::ostringstream out;
    if (registry.handle(line, out) >= 0 || !inputEnded) registry.handle_result(out);
  } catch (const std::exception& error) {
    logger().log(LM_ERROR, "console_commander::run: a command failed: %s\n", error.what());
  }
}

}  // namespace mxget
