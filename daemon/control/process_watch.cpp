#include "daemon/control/process_watch.h"

#include <unistd.h>

#include <boost/asio/io_context.hpp>
#include <csignal>
#include <fstream>
#include <mutex>
#include <string>

#include "common/osal/number_text.h"
#include "common/osal/whole_file.h"

namespace mxget {
namespace {

using namespace std::chrono_literals;

pid_t gParent = 0;  // 0 names our own process group, which is there for as long as we are

void check_after(std::chrono::seconds delay, boost::asio::steady_timer& timer) {
  timer.expires_after(delay);
  timer.async_wait([&timer](const boost::system::error_code& error) { exitTimer(error, timer); });
}

}  // namespace

// As a whole: the application takes an empty file for a daemon that has died.
void writeChildPid() {
  static std::once_flag once;
  std::call_once(once,
                 [] { std::ignore = WriteShortLivedFile("childPid", std::to_string(getpid())); });
}

void readPidFile() {
  char line[20] = "";
  std::ifstream("pid").get(line, sizeof(line));
  if (*line) gParent = LeadingInt32(line);
}

void startExitTimerThread() {
  writeChildPid();
  readPidFile();
  boost::asio::io_context loop;
  boost::asio::steady_timer timer(loop);
  check_after(1s, timer);
  loop.run();
}

void exitTimer(const boost::system::error_code& error, boost::asio::steady_timer& timer) {
  if (error) return;
  // Without the destructors of exit, which the other threads would run into.
  if (kill(gParent, 0) != 0) _exit(0);
  check_after(3s, timer);
}

}  // namespace mxget
