/*
 * Writes a trouble report as one record of a log file, on the caller's thread or through a serial
 * queue. diagnosisReport makes a report with the common fields set; its caller adds the details
 * before handing it to the handler.
 */
#include "player/playerengine/statistics/playlink/crash_reporter.h"

#include <QJsonObject>

#include "common/osal/product_version.h"
#include "player/playerengine/base/adaptors.h"
#include "sdk/kit/serial_queue.h"
#include "sdk/support/trace_file.h"

void RiloReportAdapteHandler::adapterWithExceptionModule(
    const AdapterExceptionModule& module) const {
  // The task has its own copies of the handler and the report, so the caller's may go away. The
  // result of the write is dropped here; only the synchronous form returns it.
  kit::SerialQueue().async([*this, module] { adapterSyncWithExceptionModule(module); });
}

bool RiloReportAdapteHandler::adapterSyncWithExceptionModule(
    const AdapterExceptionModule& module) const {
  return appendLogRecord("playlink.log", {{"customizeBusinessType", module.customizeBusinessType},
                                          {"aggregationType", module.aggregationType},
                                          {"exceptionId", module.exceptionId},
                                          {"exceptionCode", module.exceptionCode},
                                          {"exceptionVersion", module.exceptionVersion},
                                          {"exceptionArg1", module.exceptionArg1},
                                          {"exceptionArg2", module.exceptionArg2},
                                          {"exceptionArg3", module.exceptionArg3},
                                          {"exceptionDetail", module.exceptionDetail}});
}

AdapterExceptionModule diagnosisReport(const QString& businessType) {
  // Fields not set below, such as exceptionCode and exceptionDetail, stay empty for the caller to
  // fill.
  AdapterExceptionModule module = MXEQBCrashReporter::adapterExceptionModule();
  module.customizeBusinessType = businessType;
  module.aggregationType = 1;
  module.exceptionVersion = kProductVersion;
  module.exceptionArg1 = MXEMirvoAnalytics::currentZTDID();
  return module;
}
