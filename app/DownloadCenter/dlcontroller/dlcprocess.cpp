#include "app/DownloadCenter/dlcontroller/dlcprocess.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/write.hpp>
#include <csignal>
#include <deque>
#include <thread>
#include <utility>

#include "app/DownloadCenter/dlcontroller/dlcm.h"
#include "common/xo/util/paths.h"
#include "common/xo/util/unicode.h"

namespace xo::svc::dlcontroller {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;

constexpr auto kWatchInterval = 200ms;
constexpr auto kWaitStep = 100ms;
constexpr auto kStartPause = 20ms;
constexpr int kCannotExecute = 255;
constexpr int kEndedBySignal = 1;

struct Pipe {
  explicit Pipe(asio::io_context& loop) : readEnd(loop), writeEnd(loop) {}

  bool open() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return false;
    boost::system::error_code readError, writeError;
    readEnd.assign(ends[0], readError);
    writeEnd.assign(ends[1], writeError);
    return !readError && !writeError;
  }

  void close() {
    boost::system::error_code ignored;
    readEnd.close(ignored);
    writeEnd.close(ignored);
  }

  asio::posix::stream_descriptor readEnd;
  asio::posix::stream_descriptor writeEnd;
};

// Another thread may have held any lock at the fork, so the child makes only system calls.
pid_t spawn(std::vector<std::string> command, const char* folder, int input, int output) {
  std::vector<char*> argv;
  for (std::string& argument : command) argv.push_back(argument.data());
  argv.push_back(nullptr);

  const pid_t child = fork();
  if (child != 0) return child;
  // The daemon looks for us by the file "pid", for which there may have been no room.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (dup2(input, STDIN_FILENO) >= 0 && dup2(output, STDOUT_FILENO) >= 0 &&
      dup2(output, STDERR_FILENO) >= 0 && chdir(folder) == 0) {
    close_range(STDERR_FILENO + 1, ~0U, 0);
    execv(argv[0], argv.data());
  }
  _exit(kCannotExecute);
}

}  // namespace

std::wstring get_daemon_path() {
  std::string folder = utils::get_executable_image_path();
  if (const size_t bundle = folder.rfind("MacOS"); bundle != folder.npos) {
    folder = folder.substr(0, bundle) + "Resources/";
  }
  return utils::utf8_to_unicode(utils::combine_path_name(folder, "mxget/mxget"));
}

// All that belongs to one child; after the start only the module's thread touches it. We keep the
// child's ends open too, so that a write after its death raises no SIGPIPE.
struct dlcprocess::Pipes {
  explicit Pipes(asio::io_context& service)
      : loop(service), mstdinpipe(service), mstdoutpipe(service), timer(service) {}

  asio::io_context& loop;
  Pipe mstdinpipe;
  Pipe mstdoutpipe;
  asio::steady_timer timer;
  std::array<char, 8192> buffer;
  std::string line;                // what has come since the last line end
  std::deque<std::string> writes;  // the first is being written
};

dlcprocess::~dlcprocess() {
  killProcess();
  cleanProcessResource();
}

void dlcprocess::addArgument(const std::wstring& argument) {
  mArguments.push_back(utils::unicode_to_utf8(argument));
}

void dlcprocess::setCallBack(CallBack* callback) {
  const std::scoped_lock lock(mCallBackLock);
  mcb = callback;
}

pid_t dlcprocess::childId() const {
  const std::scoped_lock lock(mLock);
  return mChild;
}

dlcprocess::PipesPtr dlcprocess::pipes() const {
  const std::scoped_lock lock(mLock);
  return mPipes;
}

// A handler that keeps the pipes, but not the runner.
template <class Step>
auto dlcprocess::whileAlive(Step step, const PipesPtr& pipes) {
  return [weak = weak_from_this(), step, pipes](const auto&... results) {
    if (const auto self = weak.lock()) std::invoke(step, *self, pipes, results...);
  };
}

int dlcprocess::startProcess() {
  killProcess();
  cleanProcessResource();
  mState = State::kStarting;
  asio::io_context* const loop = dlcm::pool_io_service();
  if (!loop || mArguments.empty()) return -1;
  const auto made = std::make_shared<Pipes>(*loop);
  if (!made->mstdinpipe.open() || !made->mstdoutpipe.open()) return -1;
  const pid_t child = spawn(mArguments, mFolder.c_str(), made->mstdinpipe.readEnd.native_handle(),
                            made->mstdoutpipe.writeEnd.native_handle());
  if (child < 0) return child;
  {
    const std::scoped_lock lock(mLock);
    mChild = child;
    mPipes = made;
  }
  mWatching = true;
  mState = State::kRunning;
  asio::post(*loop, whileAlive(&dlcprocess::watch, made));
  asio::post(*loop, whileAlive(&dlcprocess::read, made));
  std::this_thread::sleep_for(kStartPause);
  return 0;
}

std::optional<int> dlcprocess::reap(int options) {
  const std::scoped_lock lock(mLock);
  int status = 0;
  if (mChild <= 0 || TEMP_FAILURE_RETRY(waitpid(mChild, &status, options)) == 0) return {};
  mChild = -1;
  mState = State::kStopped;
  return WIFSIGNALED(status) ? kEndedBySignal : WEXITSTATUS(status);
}

void dlcprocess::watch(const PipesPtr& pipes) {
  pipes->timer.expires_after(kWatchInterval);
  pipes->timer.async_wait(whileAlive(&dlcprocess::checkProcess, pipes));
}

void dlcprocess::checkProcess(const PipesPtr& pipes, const error_code& error) {
  if (error || !mWatching || !isRunning() || pipes != this->pipes()) return;
  const std::optional<int> code = reap(WNOHANG);
  if (!code) return watch(pipes);
  const std::scoped_lock lock(mCallBackLock);
  if (mcb) mcb->onExit(*code);
}

void dlcprocess::read(const PipesPtr& pipes) {
  pipes->mstdoutpipe.readEnd.async_read_some(
      asio::buffer(pipes->buffer), whileAlive(&dlcprocess::handle_read_from_stdout, pipes));
}

void dlcprocess::handle_read_from_stdout(const PipesPtr& pipes, const error_code& error,
                                         size_t size) {
  if (!isRunning() || pipes != this->pipes()) return;
  if (error) {
    std::printf("handle_read_from_stdout Failed\n%s\n", error.message().c_str());
    return;
  }
  line_parser(pipes->line, {pipes->buffer.data(), size});
  read(pipes);
}

void dlcprocess::line_parser(std::string& line, std::string_view bytes) {
  constexpr std::string_view kLineEnds("\0\n\r", 3);
  const std::scoped_lock lock(mCallBackLock);
  for (size_t end; (end = bytes.find_first_of(kLineEnds)) != bytes.npos;) {
    line += bytes.substr(0, end);
    bytes.remove_prefix(end + 1);
    if (mcb && !line.empty()) mcb->parseLine(line);
    line.clear();
  }
  line += bytes;
}

void dlcprocess::writeToStdin(const std::string& line) {
  const PipesPtr open = pipes();
  if (!open || !isRunning()) return;
  dlc_print("        >>>>>> %s", line.c_str());
  asio::post(open->loop,
             [write = whileAlive(&dlcprocess::doWrite, open), text = line + '\n'] { write(text); });
}

void dlcprocess::doWrite(const PipesPtr& pipes, const std::string& text) {
  pipes->writes.push_back(text);
  if (pipes->writes.size() == 1) writeFront(pipes);
}

void dlcprocess::writeFront(const PipesPtr& pipes) {
  asio::async_write(pipes->mstdinpipe.writeEnd, asio::buffer(pipes->writes.front()),
                    whileAlive(&dlcprocess::handle_write_to_stdin, pipes));
}

// After a failure the text stays in front, and nothing more is written behind half a line.
void dlcprocess::handle_write_to_stdin(const PipesPtr& pipes, const error_code& error, size_t) {
  if (error) return;
  pipes->writes.pop_front();
  if (!pipes->writes.empty()) writeFront(pipes);
}

bool dlcprocess::waitExit(int milliseconds) {
  for (std::chrono::milliseconds left(milliseconds);; left -= kWaitStep) {
    if (reap(WNOHANG) || childId() <= 0) return true;
    if (left <= 0ms) return false;
    std::this_thread::sleep_for(kWaitStep);
  }
}

void dlcprocess::killProcess() {
  if (!isRunning()) return;
  {
    // Once the watch has reaped the child, its id may be another process's.
    const std::scoped_lock lock(mLock);
    if (mChild > 0) kill(mChild, SIGKILL);
  }
  reap(0);
  cleanProcessResource();
}

void dlcprocess::stopWatch() {
  mWatching = false;
  if (const PipesPtr open = pipes()) asio::post(open->loop, [open] { open->timer.cancel(); });
}

void dlcprocess::cleanProcessResource() {
  std::unique_lock lock(mLock);
  const PipesPtr open = std::exchange(mPipes, nullptr);
  lock.unlock();
  if (!open) return;
  asio::post(open->loop, [open] {
    open->timer.cancel();
    open->mstdinpipe.close();
    open->mstdoutpipe.close();
  });
}

}  // namespace xo::svc::dlcontroller
