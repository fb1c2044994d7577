/*
 * Logs a crash left by the previous run, then enables the reporter for this one. The report's file
 * is found by process name, so the name must stay the same between runs. Whether enabling
 * succeeded is kept in one flag, which decides if the other two calls do anything.
 */
#include "sdk/support/crash_report.h"

#include "common/osal/product_folders.h"
#include "common/xo/util/crash_reporter.h"

namespace {

using xo::utils::crash_report;
using xo::utils::crash_reporter;

bool gInstalled = false;

void logPendingReport(const crash_reporter& reporter, const QVariantMap& settings) {
  if (!reporter.has_pending_report()) return;
  std::error_code ignored;
  const auto report = crash_report::parse(reporter.load_pending_report(ignored).value_or(""));
  // Purged even when it could not be parsed, or the same report would come up again at each start.
  reporter.purge_pending_report();
  if (!report) return;
  const auto text = [&](const char* key) { return settings.value(key).toString().toUtf8(); };
  // The temporary byte arrays live until the end of this statement, which keeps their data
  // pointers valid for the call.
  qWarning("The last run crashed. Version %s on %s, log %s, play log %s", text("appVer").data(),
           text("sysVer").data(), text("abortLogFilePath").data(), text("playlogFilePath").data());
  const QStringList lines = QString::fromStdString(report->format_as_text()).split('\n');
  for (const QString& line : lines) qWarning("%s", qUtf8Printable(line));
}

}  // namespace

void CrashReportInterface4OC::initCrashReport(const QVariantMap& settings) {
  const std::string name = settings.value("processName").toString().toStdString();
  const crash_reporter reporter(FolderPath(ProductFolder::kLog) / (name + ".crash"));
  logPendingReport(reporter, settings);
  const std::error_code error = reporter.enable(name);
  if (error) return qWarning("Crashes will not be recorded: %s", error.message().c_str());
  gInstalled = true;
}

void CrashReportInterface4OC::reportPlaylog(const QString& path) {
  if (gInstalled) qInfo("A play error is described in %s", qUtf8Printable(path));
}

void CrashReportInterface4OC::uninstallCrashReport() {
  // Clearing the flag first makes a second call do nothing.
  if (std::exchange(gInstalled, false)) crash_reporter::disable();
}
