/*
 * Starts the real program, and the local service by itself, as child processes and judges them
 * from outside: by their output, exit status, files and entries in /proc. Each test makes its own
 * temporary home, and programs started within one home meet each other there. A child gets the
 * environment as it is at its start, so a variable set between two starts reaches only the second.
 * Most steps first wait for a line of output, since a signal sent too early would test another
 * moment of the start.
 */
#include <gtest/gtest.h>

#include <csignal>
#include <fstream>

#include "app/DB/page_records.h"
#include "app/DB/realm_fetcher.h"
#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "tests/support/child_process.h"
#include "tests/support/media_file.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace {

using support::ChildProcess;

// A missing file reads as empty, so a caller can poll for one that is yet to be written.
std::string contentOf(ProductFolder folder, const char* name) {
  return ReadWholeFile(FolderPath(folder) / name).value_or("");
}

// Waits for a line that contains the words, and is false if none comes in time.
bool says(const ChildProcess& program, const char* words) {
  return support::waitUntil([&] {
    return std::ranges::any_of(program.lines(), [&](const std::string& line) {
      return line.find(words) != std::string::npos;
    });
  });
}

bool hasLaunched(const ChildProcess& program) {
  return says(program, "applicationDidFinishLaunching:");
}

TEST(Start, ASecondOneBringsTheFirstFilmOfItsFolderToTheFirst) {
  const support::TempHome home;
  const support::TempFolder elsewhere;
  // The graphics driver keeps a few bytes, and is unloaded before a suppression could name it.
  const support::ScopedVariable leaks("LSAN_OPTIONS", "detect_leaks=0");
  // Like one of root's, unless root runs this.
  const std::filesystem::path lock = FolderPath(ProductFolder::kData) / "running.lock";
  std::ofstream(lock) << "elsewhere";
  // The lock file is there before the first start and can't be written by its owner, yet the
  // program has to launch.
  permissions(lock, std::filesystem::perms::owner_read);
  ChildProcess first({MIRVO_PROGRAM}, home.path());
  ASSERT_TRUE(hasLaunched(first));
  create_directories(elsewhere / "50% a b/VIDEO_TS");
  // Of these four names, the entry looked for below is VTS_01_1.VOB, so the folder must not be
  // opened at the file that sorts first.
  for (const char* name : {"VIDEO_TS.VOB", "VTS_01_0.VOB", "VTS_01_1.VOB", "VTS_01_2.VOB"})
    std::ofstream(elsewhere / "50% a b/VIDEO_TS" / name) << "no film";
  std::ofstream(elsewhere / "later.mkv") << "no film";
  // With another runtime folder, the second start has to find the first without the help of that
  // variable.
  const support::ScopedVariable otherSession("XDG_RUNTIME_DIR", elsewhere.path());
  EXPECT_EQ(ChildProcess({MIRVO_PROGRAM, "50% a b", "later.mkv"}, elsewhere.path()).wait(), 0);

  // The names are relative to the folder in which the second was started, not the first. In the
  // record "50% a b" is escaped: the percent sign becomes %25 and each space %20.
  const std::string entry = elsewhere.path().filename() / "50%25%20a%20b/VIDEO_TS/VTS_01_1.VOB";
  EXPECT_TRUE(support::waitUntil([&] {
    return contentOf(ProductFolder::kWorking, "recordDataFile.plist").find(entry) !=
           std::string::npos;
  }));
  const std::string id = std::to_string(first.pid());
  // The second start must not have put its own number here.
  EXPECT_EQ(contentOf(ProductFolder::kWorking, "pid"), id);
  EXPECT_NE(std::filesystem::read_symlink("/proc/" + id + "/cwd"), home.path())
      << "keeps the drive from which it was started";
  kill(first.pid(), SIGTERM);
  EXPECT_EQ(first.wait(), 0);
  // SIGTERM has to lead through the orderly end, which leaves this word in the log.
  EXPECT_EQ(std::system("grep -q applicationWillTerminate \"$MIRVO_HOME\"/log/*.log"), 0);
}

TEST(Start, WithAnotherServiceTakesThePlaceOfAnIdleOne) {
  const support::TempHome home;
  ChildProcess first({MIRVO_PROGRAM}, home.path());
  ASSERT_TRUE(hasLaunched(first));
  const support::ScopedVariable service("MIRVO_SERVICE", "http://127.0.0.1:9");
  ChildProcess second({MIRVO_PROGRAM}, home.path());
  // Nobody signals the first: it has to leave by itself, and with success.
  EXPECT_EQ(first.wait(), 0);
  EXPECT_TRUE(hasLaunched(second));
}

TEST(Start, WithAnotherServiceEndsNoFilmUnasked) {
  const support::TempHome home;
  ChildProcess first({MIRVO_PROGRAM, support::mediaFile({.seconds = 60})}, home.path());
  // Once this is said the film is on, which makes the difference from the idle program above.
  ASSERT_TRUE(says(first, "startRender"));
  const support::ScopedVariable service("MIRVO_SERVICE", "http://127.0.0.1:9");
  ChildProcess second({MIRVO_PROGRAM}, home.path());
  EXPECT_TRUE(says(second, "asks whether to end"));
  kill(first.pid(), SIGTERM);
  EXPECT_EQ(first.wait(), 0);
  // With the first gone, the second goes on without an answer to its question.
  EXPECT_TRUE(hasLaunched(second));
}

// The first that it has started.
std::filesystem::path childOf(const ChildProcess& program) {
  // The kernel lists the children of the main thread, parted by spaces: "412 415 " gives
  // /proc/412. The program must still run, as the list goes with it.
  const std::string id = std::to_string(program.pid());
  const std::string children = ReadWholeFile("/proc/" + id + "/task/" + id + "/children").value();
  return "/proc/" + children.substr(0, children.find(' '));
}

TEST(Start, BringsALocalServiceThatComesBackUnderItsAddress) {
  // Without the variable the program brings its own service.
  const support::ScopedVariable service("MIRVO_SERVICE", std::nullopt);
  const support::TempHome home;
  ChildProcess program({MIRVO_PROGRAM}, home.path());
  ASSERT_TRUE(hasLaunched(program));
  const std::filesystem::path killed = childOf(program);
  kill(std::stoi(killed.filename()), SIGKILL);
  EXPECT_TRUE(support::waitUntil([&] {
    const std::string id = std::to_string(program.pid());
    // -P keeps to the children of this program, so a service of another test or user can't match;
    // -f compares the whole command line, where the option stands.
    return std::system(("pgrep -P " + id + " -f 'mirvo_service --port' >/dev/null").c_str()) == 0;
  }));
}

TEST(Start, TheLocalServiceTakesItsLastAddressAgainUnlessThatIsTaken) {
  const support::TempHome home;
  const std::string program = std::filesystem::path(MIRVO_PROGRAM).parent_path() / "mirvo_service";
  const auto addressOf = [](const ChildProcess& service) {
    return says(service, "http://") ? service.lines().front() : "";
  };
  std::string last;
  {
    const ChildProcess service({program}, home.path());
    last = addressOf(service);
  }
  const ChildProcess service({program}, home.path());
  EXPECT_EQ(addressOf(service), last);
  const ChildProcess another({program}, home.path());
  // The second still holds the address here. This also fails if no service names an address, as
  // all of them would then be empty.
  EXPECT_NE(addressOf(another), last);
}

TEST(Start, BringsTheLocalServiceAndEndsItHoweverItEnds) {
  const support::ScopedVariable service("MIRVO_SERVICE", std::nullopt);
  // SIGKILL leaves the program no chance to end its child itself, so the service must go without
  // its help.
  for (const int signal : {SIGTERM, SIGKILL}) {
    const support::TempHome home;
    ChildProcess program({MIRVO_PROGRAM}, home.path());
    ASSERT_TRUE(hasLaunched(program));
    // Looked up before the signal, while the parent can still be asked.
    const std::filesystem::path child = childOf(program);
    EXPECT_EQ(ReadWholeFile(child / "comm"), "mirvo_service\n");
    kill(program.pid(), signal);
    // A dead process that nobody has waited for keeps its folder in /proc, but its exe no longer
    // leads anywhere.
    EXPECT_TRUE(support::waitUntil([&] { return !exists(child / "exe"); }));
  }
}

TEST(Start, RefusesInAWordWhatCannotWork) {
  const support::TempHome home;
  // A plain name, a file's URL and a folder, each without a film to play.
  for (const std::string mistyped : {"flim.mp4", "file:///flim.mp4", "."}) {
    ChildProcess program({MIRVO_PROGRAM, mistyped}, home.path());
    EXPECT_EQ(program.wait(), 1);
    EXPECT_TRUE(says(program, "there is no file")) << mistyped;
  }
  const support::ScopedVariable display("DISPLAY", std::nullopt);
  ChildProcess blind({MIRVO_PROGRAM}, home.path());
  EXPECT_EQ(blind.wait(), 1);
  // One line in all, so no further output may surround the reason.
  EXPECT_EQ(blind.lines().size(), 1u);
}

TEST(Start, LoadsNoLibraryThatOnlyPagesOrFilmsNeed) {
  const support::TempHome home;
  ChildProcess program({MIRVO_PROGRAM}, home.path());
  ASSERT_TRUE(hasLaunched(program));
  const auto libraries = ReadWholeFile("/proc/" + std::to_string(program.pid()) + "/maps");
  // A library that is surely loaded has to be found first; otherwise an unreadable or empty list
  // would pass the checks below.
  ASSERT_TRUE(libraries && libraries->find("libQt6Widgets") != std::string::npos);
  for (const char* late : {"WebEngine", "libavfilter", "libmpv", "libSDL2", "libqwebp", "libtiff"})
    EXPECT_EQ(libraries->find(late), std::string::npos) << late;
}

TEST(Start, TheThirdAfterTwoKillsDropsTheStoredPagesAndKeepsTheRest) {
  NUVRealmFetcher* const films = NUVRealmFetcher::sharedInstance();
  for (const int signal : {SIGKILL, SIGTERM}) {
    const support::TempHome home;
    // The file must exist, or the start would be refused; its content does not matter.
    std::ofstream(home / "film.mp4") << "no film";
    for (int start = 1; start <= 3; ++start) {
      ChildProcess program({MIRVO_PROGRAM, "film.mp4"}, home.path());
      ASSERT_TRUE(hasLaunched(program));
      kill(program.pid(), signal);
      ASSERT_TRUE(program.wait());
      // Stored by the test itself after the first run has ended, so the second and third start
      // find both records.
      if (start == 1) {
        db::savePageRecord({"page", "{}", 1, 1});
        films->addOrUpdateLocalFilePlayWithTitle("film", "film.srt");
      }
      // With SIGKILL the page outlasts the second start and is gone after the third; with SIGTERM
      // it is there after all three. The subtitle path stays in either case.
      EXPECT_EQ(db::hasPageRecord("page"), start < 3 || signal == SIGTERM);
      EXPECT_EQ(films->subtitlesPathForFileTitle("film"), "film.srt");
    }
  }
}

}  // namespace
