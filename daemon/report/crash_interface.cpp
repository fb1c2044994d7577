#include "daemon/report/crash_interface.h"

#include <pwd.h>
#include <syslog.h>
#include <unistd.h>

#include <thread>

#include "common/osal/product_folders.h"
#include "common/osal/product_version.h"
#include "common/osal/service_settings.h"
#include "common/xo/util/crash_reporter.h"
#include "common/xo/util/support_helpers.h"
#include "daemon/net/libcurl_get.h"
#include "daemon/report/analytics/send_service.h"

namespace mxget {
namespace {

using xo::utils::crash_report;
using xo::utils::crash_reporter;

constexpr int kCrashEvent = 61006;

std::string LoginName() {
  passwd entry{};
  passwd* found = nullptr;
  char texts[4096];
  getpwuid_r(getuid(), &entry, texts, sizeof(texts), &found);
  return found ? found->pw_name : "";
}

std::optional<crash_report> TakePendingReport(const crash_reporter& reporter) {
  std::error_code error;
  const auto data = reporter.load_pending_report(error);
  reporter.purge_pending_report();
  if (!data) {
    syslog(LOG_WARNING, "Could not load crash report: %s", error.message().c_str());
    return std::nullopt;
  }
  auto report = crash_report::parse(*data);
  if (!report) syslog(LOG_WARNING, "Could not parse crash report");
  return report;
}

}  // namespace

CrashInterface::CrashInterface(std::string appKey, std::string pageName, std::string version,
                               std::string macAddress, std::string processName)
    : mPageName(std::move(pageName)),
      mClientVersion(std::move(version)),
      mProcessName(std::move(processName)),
      mMacAddress(std::move(macAddress)),
      mAppKey(std::move(appKey)) {}

std::string CrashInterface::clientVersion(const std::string& executableFolder) {
  return executableFolder.empty() ? "" : kProductVersion;
}

void CrashInterface::initCrashReport() const {
  const crash_reporter reporter(FolderPath(ProductFolder::kLog) / (mProcessName + ".crash"));
  if (reporter.has_pending_report()) {
    reportCrashData();
    const auto report = TakePendingReport(reporter);
    if (!report) return;
    crashRepoterToTinwhistle(report->format_as_text(), report->processName,
                             std::to_string(report->signalCode));
  }
  if (const std::error_code error = reporter.enable(mProcessName)) {
    syslog(LOG_WARNING, "Warning: Could not enable crash reporter: %s", error.message().c_str());
  }
}

void CrashInterface::reportCrashData() const {
  const ServiceAddress collector = AddressOf(services::kStatistics);
  if (!collector) return;
  const std::string url = collector.base +
                          "/mx/mx_pcclient.client_pccrashinfo.log?sw_bit=64&ver=" + mClientVersion +
                          "&sw_os=" + SystemInfor::sysVersion() + "&mac=" + mMacAddress +
                          "&peerid=" + mMacAddress + "&product=mvmac&proc=" + mProcessName;
  try {
    // Not waited for: a stalled collector must not keep the daemon from starting.
    std::thread([url] {
      std::string body, error;
      libcurl_get(url.c_str(), body, error);
    }).detach();
  } catch (const std::system_error&) {
    // No thread, no report.
  }
}

void CrashInterface::crashRepoterToTinwhistle(const std::string& report, const std::string&,
                                              const std::string&) const {
  QBRestSendService& service = QBRestSendService::shareInstance();
  service.configBasicParamWithQBConfiguration({.appkey = mAppKey,
                                               .channel = OpenapiSecret::client_pid(),
                                               .usernick = LoginName(),
                                               .appVersion = mClientVersion});
  service.sendLogAsync({.page = mPageName,
                        .eventId = kCrashEvent,
                        .arg1 = Base64::encode(GZipUtil::compressData(report).value_or("")),
                        .arg2 = "1",
                        .arg3 = "1",
                        .args = {{"1", "3"}}});
}

}  // namespace mxget
