// The daemon's life cycle, and what it offers to tasks and sources.

#include "daemon/control/mxget_gctx.h"

#include <poll.h>
#include <unistd.h>

#include <boost/asio/post.hpp>
#include <chrono>
#include <future>

#include "common/xo/runtime/log_manager.h"
#include "daemon/channels/http_command_sink.h"
#include "daemon/channels/udp_command_sink.h"
#include "daemon/config/config.h"
#include "daemon/config/stat_vars.h"
#include "daemon/control/command_render.h"
#include "daemon/control/console_commander.h"
#include "daemon/control/log_module.h"
#include "daemon/control/version.h"
#include "daemon/report/report_engine.h"

namespace mxget {
namespace {

using namespace xo::common;
using namespace std::chrono_literals;
using npcommon::iosm;

template <class T>
T& the() {
  return *Singleton<T>::instance();
}

// In the order in which they stop and finish, behind the resolver.
std::array<Module*, 7> other_modules() {
  return {&the<command_render>(),    &the<udp_command_sink>(), &the<http_command_sink>(),
          &the<console_commander>(), &the<config>(),           &the<log_manager>(),
          &the<stat_vars>()};
}

}  // namespace

const char* mxget_gctx::version() const { return kVersion; }

int mxget_gctx::init(std::vector<std::string>& options) {
  if (the<config>().init(options) < 0 || state() != FINISHED) return -1;
  state(INITIALIZING);
  name("mxget_gctx");
  if (init_pools() < 0) return -1;
  accept_jobs(true);

  for (loopback_channel* channel :
       std::array<loopback_channel*, 2>{&the<udp_command_sink>(), &the<http_command_sink>()}) {
    channel->pool(&mMainPool);
    channel->registry(&the<command_render>());
  }
  mResolver.pool(&mMainPool);
  Singleton<dns_resolver>::singleton_.reset(&mResolver, false);  // where connections look for it
  the<log_manager>().pool(&mSecondaryPool);
  the<mac::svc::mxget::ReportEngine>();  // now: the "module" command must not meet it half-made

  mTimer.reset(new boost::asio::steady_timer(io_service()), true);
  arm_timer(kTickMilliseconds);

  if (const int code = init_modules(options); code < 0) return code;
  state(INITIALIZED);
  return 0;
}

int mxget_gctx::init_pools() {
  const struct {
    iosm& pool;
    const char* name;
    const char* failure;
  } pools[] = {{mMainPool, "mpm_main", "mpm_for_main uninitialized"},
               {mSecondaryPool, "secondary_mpm", "secondary_mpm uninitialized"},
               {mMergePool, "merge_mpm", "merge_mpm uninitialized"}};
  for (const auto& each : pools) {
    if (each.pool.init(1, 1, 1, each.name) == 0) continue;
    logger().log(LM_ERROR, "%s", each.failure);
    return -1;
  }
  return 0;
}

int mxget_gctx::init_modules(std::vector<std::string>& options) {
  the<log_manager>().init(options);  // the daemon can do without a log
  int code = 0;
  const auto step = [&](const char* module, auto& object) {
    if (code < 0) return;
    code = object.init(options);
    if (code >= 0) return;
    logger().log(LM_ERROR, "mxget::init initialize modules error [module = %s, code = %d ]\n",
                 module, code);
  };
  step("command_render", the<command_render>());
  step("console_commander", the<console_commander>());
  step("udp_command_sink", the<udp_command_sink>());
  step("http_command_sink", the<http_command_sink>());
  step("stat_vars", the<stat_vars>());
  step("resolver_main", mResolver);
  return code;
}

int mxget_gctx::start() {
  logger().log(LM_INFO, "mxget_gctx::start, version [%s]\n", version());
  if (state() != INITIALIZED) return -1;
  state(STARTING);
  if (const int code = start_modules(); code < 0) return code;
  if (start_pools() < 0) return -1;
  handle_timeout(0);
  state(STARTED);
  return 0;
}

int mxget_gctx::start_modules() {
  const struct {
    const char* name;
    Module& module;
  } modules[] = {{"log_manager", the<log_manager>()},
                 {"command_render", the<command_render>()},
                 {"console_commander", the<console_commander>()},
                 {"udp_command_sink", the<udp_command_sink>()},
                 {"http_command_sink", the<http_command_sink>()},
                 {"config", the<config>()},
                 {"stat_vars", the<stat_vars>()},
                 {"resolver_main", mResolver}};
  for (const auto& each : modules) {
    const int code = each.module.start();
    if (code >= 0) continue;
    logger().log(LM_ERROR, "mxget_gctx::start: start modules error [module = %s, code = %d ]\n",
                 each.name, code);
    return code;
  }
  return 0;
}

int mxget_gctx::start_pools() {
  const struct {
    iosm& pool;
    const char* failure;
  } pools[] = {{mMainPool, "mxget_gctx:: start mpms error\n"},
               {mSecondaryPool, "mxget_gctx::start secondary_mpm failed to start\n"},
               {mMergePool, "mxget_gctx::start merge_mpm failed to start\n"}};
  for (const auto& each : pools) {
    if (each.pool.start() == 0) continue;
    logger().log(LM_ERROR, "%s", each.failure);
    return -1;
  }
  return 0;
}

int mxget_gctx::run() {
  if (state() != STARTED) return -1;
  state(RUNNING);
  mQuit.wait(false);
  return 0;
}

int mxget_gctx::stop(int) {
  logger().log(LM_ERROR, "mxget_gctx::stop\n");
  if (state() == STOPPING || state() == STOPPED || state() == FINISHED) return -1;
  logger().log(LM_ERROR, "mxget_gctx::stop: ....\n");
  const auto begin = std::chrono::steady_clock::now();
  state(STOPPING);
  post_to_main([this] { mTimer->cancel(); });

  mResolver.stop(0);
  for (Module* module : other_modules()) module->stop(0);
  stop_pools();

  state(STOPPED);
  logger().log(LM_ERROR, "mxget_gctx::stop: time = %d ms.\n",
               static_cast<int>((std::chrono::steady_clock::now() - begin) / 1ms));
  return 0;
}

void mxget_gctx::stop_pools() {
  // What the last commands have left to the main pool, such as deleting files, is still done.
  if (mMainPool.state() == STARTED) {
    const auto reached = std::make_shared<std::promise<void>>();
    post_to_main([reached] { reached->set_value(); });
    reached->get_future().wait();
  }
  accept_jobs(false);
  mMainPool.stop(iosm::WAIT);
  mMergePool.stop(iosm::WAIT);
  mSecondaryPool.stop(iosm::FINISH);  // last, and with every line that is queued
}

// We outlive an application that was killed by some seconds.
bool mxget_gctx::is_heard() const {
  pollfd output{STDOUT_FILENO, 0, 0};
  return !mQuit && (poll(&output, 1, 0) <= 0 || !(output.revents & POLLERR));
}

int mxget_gctx::fini() {
  if (state() != STOPPED) return -1;
  state(FINISHING);
  // All that has a socket or a timer goes before the io_services do.
  release_tasks();
  mTimer.reset(nullptr, false);
  mResolver.fini();
  for (Module* module : other_modules()) module->fini();
  for (iosm* pool : {&mMainPool, &mSecondaryPool, &mMergePool}) pool->fini();
  state(FINISHED);
  return 0;
}

void mxget_gctx::accept_jobs(bool accept) {
  const std::scoped_lock lock(mJobsLock);
  mAcceptsJobs = accept;
}

void mxget_gctx::post(iosm& pool, std::function<void()> job) {
  const std::scoped_lock lock(mJobsLock);
  if (mAcceptsJobs) boost::asio::post(*pool.get_io_service(), std::move(job));
}

auth_tokens mxget_gctx::auth_info() const {
  const std::scoped_lock lock(mValuesLock);
  return mTokens;
}

std::string mxget_gctx::addition_info(VER_INFO which) const {
  const std::scoped_lock lock(mValuesLock);
  const auto index = static_cast<size_t>(which);
  return index < mAdditions.size() ? mAdditions[index] : "";
}

void mxget_gctx::report_mac_ups_to_corva(const std::string& query) {
  the<mac::svc::mxget::ReportEngine>().report_mac_ups_to_corva(query);
}

void mxget_gctx::report_mac_down_error_to_corva(const std::string& query) {
  the<mac::svc::mxget::ReportEngine>().report_mac_down_error_to_corva(query);
}

}  // namespace mxget
