#pragma once

#include <QVariantMap>

// The application's crash reports. Nothing is uploaded: what there is to tell goes into the log.
// Main thread only.
struct CrashReportInterface4OC {
  // Logs the report of the last run, if that crashed, and stores one should this run crash.
  // "processName" names the report's file; the other settings label it.
  static void initCrashReport(const QVariantMap& settings);
  // Does nothing while no reporter is installed.
  static void reportPlaylog(const QString& path);
  static void uninstallCrashReport();
};
