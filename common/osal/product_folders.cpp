#include "common/osal/product_folders.h"

#include <pwd.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <fstream>
#include <string>

namespace fs = std::filesystem;

namespace {

fs::path PathFromEnvironment(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

// Before main, while no thread reads the environment: a relative path would name another folder for
// the daemon, which is started in the working folder.
[[gnu::constructor]] void AnchorMirvoHome() {
  const fs::path home = PathFromEnvironment("MIRVO_HOME");
  if (home.empty() || home.is_absolute()) return;
  std::error_code error;
  const fs::path anchored = fs::absolute(home, error);
  if (!error) setenv("MIRVO_HOME", anchored.c_str(), 1);
}

fs::path UserHome() {
  if (fs::path home = PathFromEnvironment("HOME"); home.is_absolute()) return home;
  passwd entry{};
  passwd* found = nullptr;
  std::array<char, 4096> texts{};
  getpwuid_r(getuid(), &entry, texts.data(), texts.size(), &found);
  return found ? found->pw_dir : "/";
}

// XDG has relative paths ignored.
fs::path XdgFolder(const char* variable, const char* belowHome) {
  const fs::path folder = PathFromEnvironment(variable);
  return folder.is_absolute() ? folder : UserHome() / belowHome;
}

fs::path XdgConfig() { return XdgFolder("XDG_CONFIG_HOME", ".config"); }
fs::path XdgData() { return XdgFolder("XDG_DATA_HOME", ".local/share"); }

// The desktop names it in the user's language, in a line such as XDG_VIDEOS_DIR="$HOME/Filme".
fs::path UserMovies() {
  constexpr std::string_view kKey = "XDG_VIDEOS_DIR=\"";
  constexpr std::string_view kHome = "$HOME/";
  std::ifstream file(XdgConfig() / "user-dirs.dirs");
  for (std::string line; std::getline(file, line);) {
    if (!line.starts_with(kKey)) continue;
    const std::string value = line.substr(kKey.size(), line.rfind('"') - kKey.size());
    if (value == kHome) break;  // So the desktop writes that there is none.
    if (value.starts_with(kHome)) return UserHome() / value.substr(kHome.size());
    if (value.starts_with('/')) return value;
  }
  return UserHome() / "Videos";
}

struct Place {
  const char* belowMirvoHome;
  fs::path (*usual)();
};

// In the order of ProductFolder.
constexpr Place kPlaces[] = {
    {"data", [] { return XdgData() / "mirvo"; }},
    {"config", [] { return XdgConfig() / "mirvo"; }},
    {"cache", [] { return XdgFolder("XDG_CACHE_HOME", ".cache") / "mirvo"; }},
    {"log", [] { return XdgFolder("XDG_STATE_HOME", ".local/state") / "mirvo/log"; }},
    {"movies", UserMovies},
    {"work", [] { return XdgData() / "mirvo/work"; }},
};

}  // namespace

fs::path FolderName(ProductFolder folder) {
  const Place& place = kPlaces[static_cast<size_t>(folder)];
  const fs::path home = PathFromEnvironment("MIRVO_HOME");
  std::error_code ignored;
  return home.empty() ? place.usual() : fs::absolute(home, ignored) / place.belowMirvoHome;
}

fs::path FolderPath(ProductFolder folder) {
  fs::path path = FolderName(folder);
  std::error_code ignored;
  fs::create_directories(path, ignored);
  return path;
}
