#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <thread>

#include "common/osal/process_end.h"
#include "common/osal/service_settings.h"
#include "common/xo/runtime/log_manager.h"
#include "common/xo/runtime/system_info.h"
#include "common/xo/util/curl_handle.h"
#include "common/xo/util/host_identity.h"
#include "common/xo/util/paths.h"
#include "daemon/channels/udp_command_sink.h"
#include "daemon/control/command_line.h"
#include "daemon/control/mxget_gctx.h"
#include "daemon/control/process_watch.h"
#include "daemon/control/version.h"
#include "daemon/report/crash_interface.h"

namespace {

using namespace mxget;
using namespace xo::common;
using namespace std::chrono_literals;

constexpr int kExceptionStatus = 30000;

void install_crash_reporter() {
  const CrashInterface crashes(
      ValueOf(service_keys::kCrashAppKey), "mxget",
      CrashInterface::clientVersion(xo::utils::get_executable_image_path()),
      xo::utils::get_peerid_or_mac(false), "mxget");
  crashes.initCrashReport();
}

// After a step that fails, the later ones refuse or clean up.
void serve(const startup_request& request) {
  if (request.udpSourcePort != 0) {
    Singleton<udp_command_sink>::instance()->subscribe(
        {boost::asio::ip::address_v4::loopback(), request.udpSourcePort});
  }
  mxget_gctx& context = *Singleton<mxget_gctx>::instance();
  std::vector<std::string> options;
  context.init(options);
  if (request.crash) __builtin_trap();
  logger().log(LM_RAW, "ID_VERSION: %s\n", kVersionNumber);
  context.schedule_download(request.urls, /*keep=*/false);
  context.start();
  context.run();
  context.stop(0);
  // The pools wait for a name's lookup, which can't be interrupted and takes long without a
  // network, while the application gives us a second. Nothing is left to lose by then.
  EndProcessWithin(500ms, 0);
  context.fini();
}

void run(int argc, char** argv) {
  // A closed pipe and a file that may not grow are errors of the one write that meets them.
  std::signal(SIGPIPE, SIG_IGN);
  std::signal(SIGXFSZ, SIG_IGN);
  curl_global_init(CURL_GLOBAL_ALL);
  Module::mm_ = Singleton<Module_Manager>::instance();
  install_crash_reporter();
  config& settings = *Singleton<config>::instance();
  std::thread(startExitTimerThread).detach();

  const startup_request request = parse_command_line(argc, argv, settings);
  if (request.help) {
    std::fputs(usage_text().c_str(), stdout);
  } else if (!request.urls.empty() || settings.idle) {
    serve(request);
  }
  writeChildPid();  // an early end would leave the watcher's file half-written
}

int complain(const std::string& what) {
  std::fprintf(stderr, "[erro %s] mvget exited,%s\n",
               xo::time::time_to_string(std::time(nullptr)).c_str(), what.c_str());
  return kExceptionStatus;
}

}  // namespace

int main(int argc, char** argv) {
  std::printf("build date %s %s\n", __DATE__, __TIME__);
  std::fflush(stdout);
  int status = 0;
  try {
    run(argc, argv);
  } catch (const std::exception& error) {
    status = complain(std::string("Error: ") + error.what());
  } catch (...) {
    status = complain("Exception of unknown type!");
  }
  // Requests for play information and reports may still be under way, and are not waited for. They
  // must not meet the destructors of exit, neither ours nor the TLS library's.
  EndProcess(status);
}
