#include "common/xo/util/process.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <charconv>
#include <chrono>
#include <csignal>
#include <random>
#include <thread>

#include "common/osal/clock_time.h"

namespace xo::utils {
namespace {

std::function<void()> gStop;

// Safe in a signal handler.
void Say(std::string_view text) {
  [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, text.data(), text.size());
}

void OnStopSignal(int signal) {
  const int interruptedErrno = errno;
  char number[12];
  Say("\n -- linux signal captured [ ");
  Say({number, std::to_chars(number, std::end(number), signal).ptr});
  Say(" ] stop program\n\n");
  if (gStop) gStop();
  errno = interruptedErrno;
}

}  // namespace

uint64_t get_tick_count() { return WallMs(); }

int get_random_int_between(int low, int high) {
  if (high <= low) return low;
  std::minstd_rand generator(std::chrono::steady_clock::now().time_since_epoch().count());
  return std::uniform_int_distribution(low, high)(generator);
}

void thread_sleep(int milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

int run_program_until_stop(const std::function<int()>& run, std::function<void()> stop) {
  gStop = std::move(stop);
  struct sigaction action {};
  action.sa_handler = OnStopSignal;
  action.sa_flags = SA_RESTART;
  for (const int signal : {SIGINT, SIGQUIT, SIGTERM}) sigaction(signal, &action, nullptr);
  Say("\n -- The Control Handler is installed.");
  Say("\n -- Now Ctrl+C or linux logging off or shutdown are captured\n\n");
  return run();
}

int run_program(const std::string& program, const std::string& argument) {
  char* const words[] = {const_cast<char*>(program.c_str()), const_cast<char*>(argument.c_str()),
                         nullptr};
  pid_t child = 0;
  if (posix_spawn(&child, words[0], nullptr, nullptr, words, environ) != 0) return -1;
  std::thread([child] { waitpid(child, nullptr, 0); }).detach();  // or it stays a zombie
  return 0;
}

}  // namespace xo::utils
