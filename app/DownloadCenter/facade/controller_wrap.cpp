#include "app/DownloadCenter/facade/controller_wrap.h"

#include <sys/wait.h>

#include <csignal>

#include "app/ComponentCenter/network/open_api_params.h"
#include "common/osal/number_text.h"
#include "common/osal/whole_file.h"
#include "common/xo/util/paths.h"
#include "common/xo/util/support_helpers.h"

using namespace xo::svc::dlcontroller;

namespace {

// A child that has ended takes signals until it is reaped, which this leaves to its runner.
bool isEndedChild(pid_t process) {
  siginfo_t info{};
  return waitid(P_PID, process, &info, WEXITED | WNOHANG | WNOWAIT) == 0 && info.si_pid != 0;
}

}  // namespace

DlControllerWrap::DlControllerWrap(const std::string& workingPath, DownloadEvents& events)
    : mEvents(events) {
  dlcontroller_descriptor descriptor{.flags = dlcontroller_descriptor::kWantsEntry};
  dlcontroller_startup(&descriptor, 0);
  entry = descriptor.entry;
  working_path = workingPath;
  startController();
}

void DlControllerWrap::startController() {
  if (!entry) return;
  entry("internal.init", 0, 0, nullptr, nullptr);
  entry("internal.start", 0, 0, nullptr, nullptr);
  handle = nullptr;
  entry("internal.createDlcontroller", 0, 0, working_path.data(), &handle);
  if (handle)
    entry("internal.setCallback", 0, 0, static_cast<IDLControllerCallback*>(this), handle);
}

void DlControllerWrap::stopController() {
  if (!entry || !handle) return;
  for (const char* step :
       {"internal.setCallback", "internal.releaseDlcontroller", "internal.stop", "internal.fini"}) {
    entry(step, 0, 0, nullptr, handle);
  }
}

void DlControllerWrap::restartController() {
  if (restart_count >= kMostRestarts) return;
  stopController();
  ++restart_count;
  startController();
}

bool DlControllerWrap::isDaemonAlive() {
  const auto text = ReadWholeFile(xo::utils::combine_path_name(working_path, kChildPidFile));
  const pid_t daemon = LeadingInt32(text.value_or(""));
  return daemon <= 0 || (!isEndedChild(daemon) && kill(daemon, 0) == 0);
}

void DlControllerWrap::send(dlcrequest command) {
  if (!isDaemonAlive()) restartController();
  request(std::move(command));
}

void DlControllerWrap::request(dlcrequest command) {
  if (entry) entry("internal.request", 0, 0, &command, handle);
}

void DlControllerWrap::onAdd(int tag, const std::string& url, bool encrypt) {
  send({.kind = dlcrequest::kAdd, .tag = tag, .encrypt = encrypt, .url = url});
}

void DlControllerWrap::onLoad() {
  request({.kind = dlcrequest::kLoad});
  request({.kind = dlcrequest::kAdditionParam,
           .addition_param = SystemInfor::appVersion() + '|' + SystemInfor::sysVersion() + '|' +
                             OpenapiSecret::clientPid().toStdString()});
}

void DlControllerWrap::onSetMaxConcurrentTasks(int limit) {
  send({.kind = dlcrequest::kSetMaxConcurrentTasks, .value = limit});
}

void DlControllerWrap::refreshMxgetMvtk(const std::string& mvtk, const std::string& stoken,
                                        const std::string& ptoken) {
  send({.kind = dlcrequest::kRefreshAuthInfo,
        .auth_mvtk = mvtk,
        .auth_stoken = stoken,
        .auth_ptoken = ptoken});
}

void DlControllerWrap::onConnectMxget(const std::string& timeStamp) {
  send({.kind = dlcrequest::kConnect, .time_stamp = timeStamp});
}
