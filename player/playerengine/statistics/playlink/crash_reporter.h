#pragma once

#include <QString>

// A report of trouble that is no crash.
struct AdapterExceptionModule {
  QString customizeBusinessType;
  int aggregationType = 0;
  QString exceptionId;
  QString exceptionCode;
  QString exceptionVersion;
  QString exceptionArg1;
  QString exceptionArg2;
  QString exceptionArg3;
  QString exceptionDetail;
};

// Writes each report as one line of "playlink.log" in the log folder. Any thread may call.
struct RiloReportAdapteHandler {
  void adapterWithExceptionModule(const AdapterExceptionModule& module) const;
  // Whether it was written.
  bool adapterSyncWithExceptionModule(const AdapterExceptionModule& module) const;
};

struct MXEQBCrashReporter {
  static AdapterExceptionModule adapterExceptionModule() { return {}; }
  static RiloReportAdapteHandler riloReportAdapteHandler() { return {}; }
};

// A new module with what the reports of the diagnosis have in common.
AdapterExceptionModule diagnosisReport(const QString& businessType);
