#pragma once

#include <sys/types.h>

#include <filesystem>
#include <list>
#include <optional>
#include <string>
#include <vector>

#include "service/local_service.h"
#include "tests/desktop/screen.h"
#include "tests/renderer/scripted_renderer.h"
#include "tests/support/child_process.h"
#include "tests/support/temp_folder.h"

namespace desktop {

// A new user's desktop on the environment's display, which must be an empty one: a window manager,
// a bus with a keyring, the local service, a television, and the built client. The service has the
// samples and a show whose episodes are the clock films 1 and 2.
//
// Make it on the main thread, before any other: it sets the environment. Failures throw.
class Stage {
 public:
  static constexpr char kShow[] = "Journey";

  Stage();

  const Screen& screen() const { return mScreen; }
  support::ScriptedRenderer& television() { return *mTelevision; }
  // All that the programs write lies below it; MIRVO_HOME is "mirvo" there.
  std::filesystem::path home() const { return mFolder / "home"; }
  // The user's, which the service follows.
  std::filesystem::path films() const { return mFolder / "films"; }

  // It comes back at the same address and with what viewers have left there.
  void startService();
  void stopService() { mService.reset(); }
  service::LocalService& service() { return mService.value(); }

  void startClient(const std::vector<std::string>& arguments = {});
  // The one that was started last.
  support::ChildProcess& client() { return mClients.back(); }
  bool clientRuns() const;
  // The client's, and all that it has started, for as long as they run.
  std::vector<pid_t> processes() const;
  // A further start, which hands its arguments to the running client.
  support::ChildProcess startAgain(const std::vector<std::string>& arguments = {}) const;

  // What all clients have printed.
  std::vector<std::string> output() const;
  // Of the clients and their daemons.
  std::string sanitizerReports() const;
  // Prints those and the end of the output, and saves the screen.
  void describeFailure(const std::filesystem::path& screenshot) const;

 private:
  void setEnvironment();
  void startSession();
  void addShow() const;
  void startTelevision();

  const support::TempFolder mFolder;
  std::list<support::ScopedVariable> mVariables;
  const Screen mScreen;
  std::list<support::ChildProcess> mSession;
  uint16_t mServicePort = 0;
  std::optional<service::LocalService> mService;
  const support::PrivateNetwork mNetwork;
  std::optional<support::ScriptedRenderer> mTelevision;
  std::list<support::ChildProcess> mClients;
};

}  // namespace desktop
