#include "common/xo/util/process.h"

#include <gtest/gtest.h>

#include <csignal>

#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

using namespace xo::utils;

TEST(ProcessDeathTest, ASignalAsksTheProgramToStop) {
  static volatile sig_atomic_t status = 1;
  const auto run = [] {
    std::raise(SIGTERM);
    return status;
  };
  EXPECT_EXIT(_exit(run_program_until_stop(run, [] { status = 7; })), testing::ExitedWithCode(7),
              "linux signal captured \\[ 15 \\] stop program");
}

TEST(Process, AProgramGetsItsArgumentAsItIs) {
  const support::TempFolder temp;
  const auto path = temp / "two words; $HOME";
  ASSERT_EQ(run_program("/usr/bin/touch", path), 0);
  EXPECT_TRUE(support::waitUntil([&] { return std::filesystem::exists(path); }));
  EXPECT_EQ(run_program((temp / "missing").string(), "x"), -1);
}
