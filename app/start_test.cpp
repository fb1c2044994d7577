#include <gtest/gtest.h>

#include <csignal>

#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "tests/support/child_process.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace {

using support::ChildProcess;

std::string contentOf(ProductFolder folder, const char* name) {
  return ReadWholeFile(FolderPath(folder) / name).value_or("");
}

bool hasLaunched(const ChildProcess& program) {
  return support::waitUntil([&] {
    return std::ranges::any_of(program.lines(), [](const std::string& line) {
      return line.ends_with("applicationDidFinishLaunching:");
    });
  });
}

TEST(Start, ASecondOneBringsItsFileToTheFirst) {
  const support::TempHome home;
  const support::TempFolder elsewhere;
  // The graphics driver keeps a few bytes, and is unloaded before a suppression could name it.
  const support::ScopedVariable leaks("LSAN_OPTIONS", "detect_leaks=0");
  ChildProcess first({MIRVO_PROGRAM}, home.path());
  ASSERT_TRUE(hasLaunched(first));
  EXPECT_EQ(ChildProcess({MIRVO_PROGRAM, "50% a b.mkv"}, elsewhere.path()).wait(), 0);

  const std::string entry = elsewhere.path().filename() / "50%25%20a%20b.mkv";
  EXPECT_TRUE(support::waitUntil([&] {
    return contentOf(ProductFolder::kWorking, "recordDataFile.plist").find(entry) !=
           std::string::npos;
  }));
  EXPECT_EQ(contentOf(ProductFolder::kWorking, "pid"), std::to_string(first.pid()));
  kill(first.pid(), SIGTERM);
  EXPECT_EQ(first.wait(), 0);
  EXPECT_EQ(std::system("grep -q applicationWillTerminate \"$MIRVO_HOME\"/log/*.log"), 0);
}

TEST(Start, LoadsNoLibraryThatOnlyPagesOrFilmsNeed) {
  const support::TempHome home;
  ChildProcess program({MIRVO_PROGRAM}, home.path());
  ASSERT_TRUE(hasLaunched(program));
  const auto libraries = ReadWholeFile("/proc/" + std::to_string(program.pid()) + "/maps");
  ASSERT_TRUE(libraries && libraries->find("libQt6Widgets") != std::string::npos);
  for (const char* late : {"WebEngine", "libavfilter", "libmpv", "libSDL2"})
    EXPECT_EQ(libraries->find(late), std::string::npos) << late;
}

TEST(Start, OnlyTheThirdAfterTwoKillsHasANewDatabase) {
  for (const int signal : {SIGKILL, SIGTERM}) {
    const support::TempHome home;
    const std::filesystem::path database = FolderPath(ProductFolder::kData) / "default.realm";
    for (int start = 1; start <= 3; ++start) {
      ChildProcess program({MIRVO_PROGRAM, "film.mp4"}, home.path());
      ASSERT_TRUE(hasLaunched(program));
      kill(program.pid(), signal);
      ASSERT_TRUE(program.wait());
      if (start == 1) std::filesystem::create_hard_link(database, home / "first");
      EXPECT_EQ(std::filesystem::equivalent(database, home / "first"),
                start < 3 || signal == SIGTERM);
    }
  }
}

}  // namespace
