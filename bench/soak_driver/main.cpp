// soak_driver MINUTES SEED [ERRANDS], on an empty display. bench/soak tells what it does.

#include <algorithm>
#include <cmath>
#include <csignal>
#include <fstream>
#include <iostream>
#include <span>
#include <sstream>
#include <thread>

#include "bench/soak_driver/rough_user.h"
#include "common/osal/number_text.h"
#include "common/osal/whole_file.h"
#include "tests/support/wait_until.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using desktop::Stage;

// The driver reads this name in its working directory, while the client is given the absolute
// path, so it may run in another folder.
constexpr char kHeapFigure[] = "soak_heap_in_use";
constexpr auto kBetweenActions = 120ms;
// A main thread that is silent for longer, less its wait for a processor, counts as a stand.
// Silence beyond kHang ends the run.
constexpr auto kLongestStand = 1s;
constexpr auto kHang = 60s;
// Five phases make a round of 75 s, and each round ends with one measurement.
constexpr auto kPhase = 15s;
constexpr auto kUntilItRests = 5s;
constexpr int kMostTries = 10;
constexpr double kAllowedGrowth = 1.1;  // from the third quarter of the run to the last

std::string procFile(pid_t process, const char* name) {
  return ReadWholeFile("/proc/" + std::to_string(process) + "/" + name).value_or("");
}

// How long the main thread has been ready to run while others had the processors.
std::chrono::nanoseconds waitForProcessors(pid_t process) {
  // The file begins with the nanoseconds spent running and those spent waiting in a run queue. If
  // it can't be read, both stay 0.
  std::istringstream figures(procFile(process, "schedstat"));
  int64_t ran = 0, waited = 0;
  figures >> ran >> waited;
  return std::chrono::nanoseconds(waited);
}

std::string stackOfMainThread(pid_t process) {
  // Here -1 limits the output to one thread, the one whose id equals that of the process, which is
  // the main thread.
  support::ChildProcess reader({"eu-stack", "-1", "-p", std::to_string(process)}, ".");
  reader.wait();
  std::string stack;
  for (const std::string& line : reader.lines()) stack += "  " + line.substr(0, 160) + '\n';
  return stack;
}

void slowService(Stage& stage) {
  for (const char* interface : {"/ups/get.json", "/media/", "/picture/", "/columnbus",
                                "mirvo.video.info.nuv", "mirvo.show.video.list.nuv"}) {
    stage.service().script(interface, {.delay = 3s});
  }
}

void killDaemon(Stage& stage) {
  for (const pid_t process : stage.processes()) {
    // The kernel ends this name with a newline. A process that has gone meanwhile reads as empty
    // and is passed over.
    if (procFile(process, "comm") == "mxget\n") kill(process, SIGKILL);
  }
}

// The order matters: the service that the third entry stops is started again by the fourth. The
// first entry changes nothing, and a calm run stays with it.
constexpr struct {
  const char* name;
  void (*begin)(Stage&);
} kPhases[] = {
    {"all is well", [](Stage&) {}},
    {"the service is slow", slowService},
    {"the service is down", [](Stage& stage) { stage.stopService(); }},
    {"the service is back", [](Stage& stage) { stage.startService(); }},
    {"mxget is killed", killDaemon},
};

struct Use {
  double threads, descriptors, megabytes;
};

Use useOf(pid_t process, double heap) {
  const auto entries = [&](const char* folder) {
    // The kernel keeps one entry for each thread in task and one for each open descriptor in fd,
    // so counting the entries is enough.
    const fs::directory_iterator all("/proc/" + std::to_string(process) + "/" + folder);
    return static_cast<double>(std::distance(begin(all), end(all)));
  };
  return {entries("task"), entries("fd"), std::round(heap / (1 << 20))};
}

// Compares the sum of the last quarter with that of the quarter before. Of 16 measurements these
// are numbers 12 to 15 and 8 to 11, counted from 0; if the earlier four add up to 162 threads, the
// later may reach 178.2. Fewer than eight measurements, that is a run of less than ten minutes,
// pass as level.
bool levelsOff(std::span<const Use> uses, double Use::*figure) {
  const size_t quarter = uses.size() / 4;
  if (quarter < 2) return true;  // too short to tell
  const auto sum = [&](std::span<const Use> part) {
    double all = 0;
    for (const Use& use : part) all += use.*figure;
    return all;
  };
  return sum(uses.last(quarter)) <= kAllowedGrowth * sum(uses.last(2 * quarter).first(quarter));
}

// Lets a random user loose on the client: run goes through the phases, step does one action and
// looks after the client, and measure takes the figures once a round. A crash, a hang or a
// sanitizer's report leaves as an exception, while growth and stands only make run answer false at
// the end.
class Soak {
 public:
  Soak(Stage& stage, unsigned seed, const std::string& partOfErrands)
      : mStage(stage), mUser(stage, seed, partOfErrands), mIsCalm(!partOfErrands.empty()) {}

  // Throws when the client crashes or hangs.
  bool run(std::chrono::minutes length) {
    mStage.startClient();
    if (!support::waitUntil([&] { return !mStage.screen().windows().empty(); }, kHang)) {
      throw std::runtime_error("no window opens");
    }
    // Each adds once to what the client keeps. And a download that can be played stands first in
    // the list, whatever else is tried: a guest gets no paid film.
    for (const char* errand : {"download a film", "visit every channel"}) mUser.finish(errand);
    // The division yields whole phases: 10 minutes make 40 of them, thus 8 rounds and 8
    // measurements.
    for (int phase = 0; phase < length / kPhase; ++phase) {
      // Phase 7, for instance, takes entry 2, where the service is down.
      const auto& [name, begin] = kPhases[mIsCalm ? 0 : phase % std::size(kPhases)];
      mJournal << name << std::endl;
      begin(mStage);
      for (const auto end = Clock::now() + kPhase; Clock::now() < end;) step();
      if ((phase + 1) % std::size(kPhases) == 0) measure((phase + 1) * kPhase);
    }
    const bool isLevel = levelsOff(mUses, &Use::threads) && levelsOff(mUses, &Use::descriptors) &&
                         levelsOff(mUses, &Use::megabytes);
    std::cout << mActions << " actions; the main thread stood " << mStands << " times; "
              << (isLevel ? "no growth seen" : "something keeps growing") << '\n'
              << "errands that came to their end:\n"
              << mUser.describeErrands() << std::flush;
    // The client has to treat this signal as a request to quit: checkEnd accepts no status but 0.
    kill(mStage.client().pid(), SIGTERM);
    checkEnd();
    return isLevel && mStands == 0;
  }

 private:
  // A film that happens to play would count as growth, and so would the posters of a larger window.
  void measure(std::chrono::seconds after) {
    // A film that was clicked before may open late.
    int tries = 0;
    // Goes home, rests and looks again, since a late window would spoil the figures. Ten tries are
    // allowed before it throws.
    do {
      if (++tries > kMostTries) throw std::runtime_error("the main window can't be had alone");
      mUser.startAtHome();
      std::this_thread::sleep_for(kUntilItRests);
    } while (!mUser.isAtHome());
    const Use use = mUses.emplace_back(useOf(mStage.client().pid(), heapInUse()));
    std::cout << after.count() << " s: " << use.threads << " threads, " << use.descriptors
              << " descriptors, " << use.megabytes << " MB of heap" << std::endl;
  }

  // The preloaded library renames a finished file into place, so a half-written number is not
  // read. Without a file the figure is 0.
  double heapInUse() const { return std::stod(ReadWholeFile(kHeapFigure).value_or("0")); }

  void step() {
    const std::string action = mUser.act();
    // The flush puts each action on disk at once, so the journal is complete up to the last one
    // however the run ends.
    mJournal << action << std::endl;
    ++mActions;
    std::this_thread::sleep_for(kBetweenActions);
    watchMainThread(action);
    // An action may have hit the menu's quit. That is fine if the client ended with 0; it is then
    // started again and the run goes on.
    if (mStage.clientRuns()) return;
    checkEnd();
    std::cout << "quit from the menu, after " << action << std::endl;
    mStage.startClient();
    std::ignore = support::waitUntil([&] { return !mStage.screen().windows().empty(); }, kHang);
  }

  // Pings the first window until it answers and adds up the waiting; each ping that fails after
  // half a second adds a stack. An answer after 1300 ms thus comes at the third ping, with two
  // stacks. If the thread waited 200 ms of that for a processor, 1100 ms remain, which is a stand.
  // Reading the stacks is not part of the sum.
  void watchMainThread(const std::string& action) {
    const auto shown = mStage.screen().windows();
    if (shown.empty()) return;
    const pid_t client = mStage.client().pid();
    const auto waitBefore = waitForProcessors(client);
    std::chrono::milliseconds took{};
    std::string stacks;
    while (true) {
      const auto start = Clock::now();
      const bool answered = mStage.screen().ping(shown[0], kLongestStand / 2).has_value();
      took += duration_cast<std::chrono::milliseconds>(Clock::now() - start);
      // A window without a width is taken as closed; it will not answer any more, and that is no
      // hang.
      if (answered || mStage.screen().frame(shown[0]).width == 0) break;
      if (took > kHang) throw std::runtime_error("the main thread hangs after " + action + stacks);
      stacks += stackOfMainThread(client);
    }
    if (took <= kLongestStand) return;
    const auto waited = round<std::chrono::milliseconds>(waitForProcessors(client) - waitBefore);
    // A delay that the busy machine explains is still printed below, but does not make the run
    // fail.
    if (took - waited > kLongestStand) ++mStands;
    std::cout << "the main thread stood for " << (took - waited).count()
              << " ms, and waited for the machine for " << waited.count() << " ms, after " << action
              << '\n'
              << stacks << std::flush;
  }

  void checkEnd() {
    // If no status can be had, -1 takes its place and fails the run too.
    const int status = mStage.client().wait().value_or(-1);
    if (status != 0) throw std::runtime_error("the client ends with " + std::to_string(status));
    if (!mStage.sanitizerReports().empty()) throw std::runtime_error("a sanitizer complains");
  }

  Stage& mStage;
  soak::RoughUser mUser;
  const bool mIsCalm;  // The service and mxget are left alone.
  std::ofstream mJournal{"soak_actions.log"};
  std::vector<Use> mUses;  // one for each round of phases
  int mActions = 0;
  int mStands = 0;
};

}  // namespace

int main(int argc, char** argv) {
  // Both numbers are required, so a missing or unreadable one leads to the usage text and exit
  // code 2; a failed run gives 1.
  const auto minutes = argc >= 3 ? ParseInteger(argv[1]) : std::nullopt;
  const auto seed = argc >= 3 ? ParseInteger(argv[2]) : std::nullopt;
  if (!minutes || !seed) {
    std::cerr << "soak_driver MINUTES SEED [ERRANDS]\n";
    return 2;
  }
  std::cout << "seed " << *seed << "; the actions go to " << fs::absolute("soak_actions.log")
            << std::endl;
  // Lives outside the try block, so that the handler can still describe what the stage shows after
  // a failure.
  Stage stage;
  // Both variables have to be set before run starts the client, and they outlast the Soak, so a
  // client that is started again loads the library too.
  const support::ScopedVariable library("LD_PRELOAD", HEAP_IN_USE_LIBRARY);
  const support::ScopedVariable figure("HEAP_IN_USE", fs::absolute(kHeapFigure));
  try {
    Soak soak(stage, static_cast<unsigned>(*seed), argc > 3 ? argv[3] : "");
    return soak.run(std::chrono::minutes(*minutes)) ? 0 : 1;
  } catch (const std::exception& error) {
    std::cout << "FAILED: " << error.what() << std::endl;
    stage.describeFailure("soak_failure.png");
    return 1;
  }
}
