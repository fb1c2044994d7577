/*
 * Builds a whole desktop session in a temporary folder: environment variables first, then the
 * window manager, bus and keyring, then the films, the service, and a television on its own SSDP
 * port. The order matters, as each child inherits the variables that are set when it starts, and
 * later programs need the earlier ones to answer. Every child is started through tied(), which
 * ends it with this process and puts it in a session of its own. That session number is later used
 * to tell whether the last client runs, and which processes belong to it.
 */
#include "tests/desktop/stage.h"

#include <unistd.h>

#include <cstdlib>
#include <iostream>
#include <ranges>
#include <sstream>

#include "common/osal/number_text.h"
#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "tests/desktop/clock_film.h"
#include "tests/support/wait_until.h"

namespace desktop {
namespace {

namespace fs = std::filesystem;
using Command = std::vector<std::string>;

constexpr size_t kLinesOfAFailure = 40;

// It starts no services of the machine's own desktop.
constexpr char kBusSettings[] = R"(<busconfig>
  <type>session</type> <listen>unix:runtime=yes</listen>
  <policy context="default">
    <allow send_destination="*"/> <allow receive_sender="*"/> <allow own="*"/>
  </policy>
</busconfig>)";

// Turns a failed write into an exception, so the constructor does not go on with a half-made
// desktop.
void write(const fs::path& file, const std::string& content) {
  if (!WriteWholeFile(file, content)) throw std::runtime_error("cannot write " + file.string());
}

// Asks isThere again and again until it holds; when waitUntil gives up, the exception names what
// was awaited.
void await(const std::string& what, const std::function<bool()>& isThere) {
  if (!support::waitUntil(isThere)) throw std::runtime_error(what + " does not start");
}

// It ends with this process, in whatever way that goes, and leads a session that its children join.
Command tied(Command command) {
  // setsid comes first, so the program leads its session and the session number equals its pid.
  // processes() relies on this when it compares the two.
  command.insert(command.begin(), {"setsid", "setpriv", "--pdeathsig", "KILL"});
  return command;
}

Command clientCommand(Command arguments) {
  arguments.insert(arguments.begin(), MIRVO_PROGRAM);
  return tied(arguments);
}

// Nothing for a process that has ended.
std::optional<pid_t> sessionOf(pid_t process) {
  // A process may go at any moment. The text is then empty, rfind gives npos, npos + 1 wraps to 0,
  // and parsing the empty rest fails, which yields nothing.
  const std::string facts =
      ReadWholeFile("/proc/" + std::to_string(process) + "/stat").value_or("");
  // The program's name stands in parentheses and may itself hold spaces or a ')', so fields are
  // counted from the last one. From "12 (a) b) S 1 12 12" this reads state S, parent 1, group 12
  // and session 12.
  std::istringstream fields(facts.substr(facts.rfind(')') + 1));
  char state = 0;
  pid_t parent = 0, group = 0, session = 0;
  // A zombie keeps its entry until its parent waits for it, but it counts as ended here.
  if (!(fields >> state >> parent >> group >> session) || state == 'Z') return std::nullopt;
  return session;
}

// An unset variable reads as empty text, since a std::string must not be made from a null pointer.
std::string variable(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

}  // namespace

Stage::Stage() {
  setEnvironment();
  startSession();
  addShow();
  startService();
  // This is set only once. It stays right after a restart because startService() asks for the same
  // port again.
  mVariables.emplace_back("MIRVO_SERVICE", mService->baseAddress());
  startTelevision();
}

void Stage::setEnvironment() {
  for (const char* folder : {"home", "run", "bin", "reports"}) create_directory(mFolder / folder);
  // The runtime folder must belong to its user alone, and the bus puts its socket there.
  permissions(mFolder / "run", fs::perms::owner_all);
  fs::create_symlink("/bin/true", mFolder / "bin/xdg-open");  // Links open no browser.
  // The sanitizers append the process number to this path, so each process writes its own file
  // into the folder that sanitizerReports() reads. Options that were already set are kept in
  // front.
  const std::string reports = ":log_path=" + (mFolder / "reports/of").string();
  const std::pair<const char*, std::string> variables[] = {
      {"HOME", home()},
      {"MIRVO_HOME", home() / "mirvo"},
      {"XDG_RUNTIME_DIR", mFolder / "run"},
      {"DBUS_SESSION_BUS_ADDRESS", "unix:path=" + (mFolder / "run/bus").string()},
      {"XDG_CURRENT_DESKTOP", "openbox"},
      {"PATH", (mFolder / "bin").string() + ":" + variable("PATH")},
      {"LC_ALL", "C.UTF-8"},
      {"no_proxy", "*"},
      {"SDL_AUDIODRIVER", "dummy"},
      {"ASAN_OPTIONS", variable("ASAN_OPTIONS") + reports},
      {"UBSAN_OPTIONS", variable("UBSAN_OPTIONS") + reports},
      // The graphics driver keeps a few bytes, and is unloaded before a suppression could name it.
      {"LSAN_OPTIONS", "detect_leaks=0"},
  };
  for (const auto& [name, value] : variables) mVariables.emplace_back(name, value);
  for (const char* name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME", "XDG_STATE_HOME",
                           "QT_QPA_PLATFORMTHEME", "QT_SCALE_FACTOR", "QT_IM_MODULE"}) {
    mVariables.emplace_back(name, std::nullopt);
  }
}

void Stage::startSession() {
  mSession.emplace_back(tied({"openbox", "--sm-disable"}), home());

  write(mFolder / "bus.conf", kBusSettings);
  const auto& bus = mSession.emplace_back(
      tied({"dbus-daemon", "--config-file=bus.conf", "--nofork", "--print-address"}),
      mFolder.path());
  // Both are needed: the printed address shows that the daemon is up, and the socket is where
  // DBUS_SESSION_BUS_ADDRESS sends the clients.
  await("the bus", [&] { return !bus.lines().empty() && exists(mFolder / "run/bus"); });

  auto& keyring = mSession.emplace_back(
      tied({"gnome-keyring-daemon", "--foreground", "--unlock", "--components=secrets"}), home());
  // The daemon reads the password up to the end of its input, so the input has to be closed before
  // it can unlock.
  keyring.write("password");
  keyring.closeInput();
  // The ping succeeds only once the keyring owns its name on the bus. The bus settings name no
  // service folders, so the ping cannot start another keyring instead.
  await("the keyring", [] {
    return support::ChildProcess({"dbus-send", "--print-reply", "--dest=org.freedesktop.secrets",
                                  "/", "org.freedesktop.DBus.Peer.Ping"},
                                 ".")
               .wait() == 0;
  });
  await("the window manager", [&] { return mScreen.hasWindowManager(); });
}

void Stage::addShow() const {
  const fs::path show = films() / kShow;
  create_directories(show);
  for (const int episode : {1, 2}) {
    copy_file(clockFilm(episode), show / ("Part " + std::to_string(episode) + ".mp4"));
  }
}

void Stage::startService() {
  // Another program's connection may have the port for a moment.
  await("the service", [this] {
    try {
      // emplace destroys a service that still runs before it makes the new one. If the making
      // throws, mService is empty and await tries again.
      mService.emplace(service::ServiceOptions{
          .films = films(), .port = mServicePort, .data = mFolder / "service"});
    } catch (const std::exception&) {
      return false;
    }
    return true;
  });
  const std::string address = mService->baseAddress();
  // The first start passes port 0 and learns the real one here: an address that ends in ":4321"
  // gives 4321. Later starts pass that number.
  mServicePort = static_cast<uint16_t>(std::stoi(address.substr(address.rfind(':') + 1)));
}

void Stage::startTelevision() {
  mTelevision.emplace(mNetwork.ssdpPort());
  // The port is written as JSON text, not as a number: 5000 becomes "upnp_ssdp_port": "5000". It
  // must be the port that the television was given.
  write(FolderPath(ProductFolder::kConfig) / "services.json",
        R"({"keys": {"upnp_interface": "lo", "upnp_ssdp_port": ")" +
            std::to_string(mNetwork.ssdpPort()) + "\"}}");
}

void Stage::startClient(const Command& arguments) {
  // Else it would inherit the service's socket, and keep the port open when the service stops.
  close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
  mClients.emplace_back(clientCommand(arguments), home());
}

support::ChildProcess Stage::startAgain(const Command& arguments) const {
  // This process is not added to mClients, so client(), output() and processes() still speak of
  // the one before.
  return {clientCommand(arguments), home()};
}

bool Stage::clientRuns() const { return sessionOf(mClients.back().pid()).has_value(); }

std::vector<pid_t> Stage::processes() const {
  std::vector<pid_t> found;
  for (const auto& entry : fs::directory_iterator("/proc")) {
    // A name that is no number becomes 0, which has no entry in /proc, so it matches no session.
    const auto process =
        static_cast<pid_t>(ParseInteger(entry.path().filename().native()).value_or(0));
    if (sessionOf(process) == mClients.back().pid()) found.push_back(process);
  }
  return found;
}

std::vector<std::string> Stage::output() const {
  std::vector<std::string> all;
  // The lines are grouped by client in the order of their start, not merged by time.
  for (const auto& each : mClients) std::ranges::move(each.lines(), std::back_inserter(all));
  return all;
}

std::string Stage::sanitizerReports() const {
  std::string all;
  for (const auto& file : fs::directory_iterator(mFolder / "reports")) {
    all += ReadWholeFile(file).value_or("");
  }
  return all;
}

void Stage::describeFailure(const fs::path& screenshot) const {
  mScreen.look(mScreen.root(), mScreen.frame(mScreen.root())).savePng(screenshot);
  const std::vector<std::string> lines = output();
  // The smaller of the two is subtracted so that the unsigned result cannot wrap: 100 lines drop
  // 60, and 10 lines drop none.
  const size_t earlier = lines.size() - std::min(lines.size(), kLinesOfAFailure);
  for (const std::string& line : lines | std::views::drop(earlier)) {
    std::cout << "  mirvo: " << line.substr(0, 200) << '\n';
  }
  std::cout << sanitizerReports() << "The screen is in " << absolute(screenshot) << std::endl;
}

}  // namespace desktop
