#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "tests/support/child_process.h"
#include "tests/support/wait_until.h"

namespace mxget {

/// The real program, as the application sees it through its pipes.
class DaemonUnderTest : public support::ChildProcess {
 public:
  explicit DaemonUnderTest(const std::filesystem::path& folder,
                           std::vector<std::string> command = {MXGET, "--edbg=0", "--idle"})
      : ChildProcess(command, folder) {}

  ~DaemonUnderTest() {
    EXPECT_EQ(count("Sanitizer") + count("runtime error"), 0);
    if (!testing::Test::HasFailure()) return;
    for (const std::string& line : lines()) std::puts(line.substr(0, 300).c_str());
  }

  /// Sends a command and returns its reply line.
  std::string ask(const std::string& command) {
    const size_t earlier = matching(kReply).size();
    write(command + "\n");
    return says(kReply, earlier + 1) ? matching(kReply)[earlier] : "no reply";
  }

  std::vector<std::string> matching(const std::string& text) const {
    std::vector<std::string> found = lines();
    std::erase_if(found, [&](const std::string& line) { return line.find(text) == line.npos; });
    return found;
  }
  size_t count(const std::string& text) const { return matching(text).size(); }

  /// Waits until it has written so many lines with this text.
  [[nodiscard]] bool says(const std::string& text, size_t times = 1) const {
    return support::waitUntil([&] { return count(text) >= times; });
  }

  /// Ends it in good order.
  void exit() {
    write("exit\n");
    EXPECT_EQ(wait(), 0);
  }

  /// How a task's line tells its status.
  static std::string status(int task, const std::string& name) {
    return R"({"stn":[{"tid":")" + std::to_string(task) + R"(","st":")" + name + "\"";
  }

 private:
  static constexpr const char* kReply = R"({"resp":)";
};

}  // namespace mxget
