/*
 * Starts a program with pipes on its standard streams and gathers its output line by line on a
 * thread of its own. The constructor spawns the child and then starts the collector, which fills
 * the lines under the lock until the pipe ends. wait() reaps the child and joins the collector,
 * which is why the lines are complete afterwards. kill() and the destructor go through wait() as
 * well.
 */
#include "tests/support/child_process.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <system_error>
#include <utility>

#include "tests/support/wait_until.h"

namespace support {

ChildProcess::ChildProcess(const std::vector<std::string>& command,
                           const std::filesystem::path& folder) {
  int input[2], output[2];
  // The child keeps just the copies made by dup2, which lose the close-on-exec flag. If it
  // inherited the writing end of its own input, it would not see that input end after
  // closeInput().
  if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0) {
    throw std::system_error(errno, std::generic_category(), "pipe2");
  }
  std::signal(SIGPIPE, SIG_IGN);  // writing to a child that has died is the test's to notice
  std::vector<char*> words;
  for (const std::string& word : command) words.push_back(const_cast<char*>(word.c_str()));
  words.push_back(nullptr);

  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, input[0], STDIN_FILENO);
  posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&actions, output[1], STDERR_FILENO);
  posix_spawn_file_actions_addchdir_np(&actions, folder.c_str());
  const int error = posix_spawnp(&mPid, words[0], &actions, nullptr, words.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  close(input[0]);
  // While this process held a writing end, read() in collect() would not report the end of the
  // output.
  close(output[1]);
  if (error) {
    close(input[1]);
    close(output[0]);
    throw std::system_error(error, std::generic_category(), command[0]);
  }
  mInput = input[1];
  mCollector = std::thread(&ChildProcess::collect, this, output[0]);
}

ChildProcess::~ChildProcess() {
  kill();
  closeInput();
}

void ChildProcess::collect(int output) {
  std::string line;
  char bytes[16384];
  for (ssize_t count; (count = read(output, bytes, sizeof(bytes))) > 0;) {
    const std::scoped_lock lock(mLock);
    for (const char c : std::string_view(bytes, count)) {
      if (c == '\n') {
        // A read may stop in the middle of a line, so the piece stays in `line` until its newline
        // arrives with a later one.
        mLines.push_back(std::exchange(line, {}));
      } else {
        line += c;
      }
    }
  }
  close(output);
}

void ChildProcess::write(const std::string& bytes) const {
  std::ignore = ::write(mInput, bytes.data(), bytes.size());
}

void ChildProcess::closeInput() {
  if (mInput >= 0) close(std::exchange(mInput, -1));
}

std::vector<std::string> ChildProcess::lines() const {
  const std::scoped_lock lock(mLock);
  return mLines;
}

std::optional<int> ChildProcess::wait() {
  int status = 0;
  if (!mStatus && waitUntil([&] { return waitpid(mPid, &status, WNOHANG) == mPid; })) {
    // exit(3) gives 3, and SIGKILL gives 128 + 9 = 137. The status is kept because a child can be
    // reaped only once.
    mStatus = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    mCollector.join();
  }
  return mStatus;
}

void ChildProcess::kill() {
  // Once the child is reaped, its pid may belong to another process, so no signal is sent then.
  if (!mStatus) ::kill(mPid, SIGKILL);
  wait();
}

}  // namespace support
