/*
 * Sends one request to each of two services, gathers both outcomes in one shared result, and
 * commits a monitoring record once both have ended. startPlaylinkAnalysis sets the counter of open
 * probes and starts them; send fills its half of the result and calls back, and the callback that
 * brings the counter to 0 uploads. The same counter bars a second start meanwhile. The monitor
 * class turns the findings into dimensions and measures.
 */
#include "player/playerengine/statistics/playlink/playlink_analysis.h"

#include <QCoreApplication>
#include <QStringDecoder>
#include <QTimer>

#include "common/osal/clock_time.h"
#include "common/osal/service_settings.h"
#include "player/playerengine/statistics/monitor/engine_app_monitor.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "player/playerengine/statistics/playlink/text_forms.h"
#include "sdk/values/safe_value.h"

namespace {

using Result = MXPlaylinkAnalysisResult;

// Serves both as the request's own limit and as that of the whole probe. The probes run side by
// side, so an analysis takes about 30 seconds at most, not 60.
constexpr std::chrono::seconds kLongestProbe(30);

// One of the two requests, and where its findings go.
constexpr struct Probe {
  Service service;
  // Joined with a name in addFindings, as "ups_" + "url"; the outcome must be a name that
  // commitPlaylinkAnalysisInfo lists.
  const char* keyPrefix;
  // Pointers to members let the same functions work on either half of the result.
  http::Request Result::*request;
  http::Response Result::*response;
  std::optional<http::Error> Result::*error;
  QString Result::*rawString;
  double Result::*costTime;
} kProbes[] = {
    {services::kReferenceSite, "ups_", &Result::referenceRequest, &Result::referenceResponse,
     &Result::referenceError, &Result::referenceRawString, &Result::referenceCostTime},
    {services::kStatisticsCollector, "k_", &Result::mirvoRequest, &Result::mirvoResponse,
     &Result::mirvoError, &Result::mirvoRawString, &Result::mirvoCostTime},
};

// Null when there was no response (status 0) or the bytes are not UTF-8. Stateless makes a
// character cut off at the end an error too, and hasError tells something only once the text has
// been converted.
QString bodyText(const http::Response& response) {
  QStringDecoder decode(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
  const QString text = decode(response.body);
  return response.status == 0 || decode.hasError() ? QString() : presentText(text);
}

// Without an address the request fails as a bad URL.
void send(const Probe& probe, const std::shared_ptr<Result>& result,
          const std::function<void()>& done) {
  const ServiceAddress address = AddressOf(probe.service);
  http::Request& request = *result.*probe.request;
  request = {.url = address ? QString::fromStdString(address.base) + '/' : "",
             .timeout = kLongestProbe};
  const http::Operation operation;
  // Runs for whichever comes first: reply, failure or time limit. Each of them holds a copy of
  // this lambda, so the result stays alive until the timer has fired, even if a later analysis has
  // replaced it.
  const auto finish = [&probe, result, done, operation, start = SteadyUs()](
                          const std::optional<http::Error>& error, const http::Response& response) {
    // The first call cancels the operation and later ones stop here. Otherwise one probe would be
    // counted twice and the upload would come too early.
    if (operation.isCancelled()) return;
    operation.cancel();
    *result.*probe.response = response;
    *result.*probe.error = error;
    *result.*probe.rawString = bodyText(response);
    *result.*probe.costTime = (SteadyUs() - start) / 1e6;
    done();
  };
  http::send(
      request, [finish](const http::Response& response) { finish({}, response); }, finish,
      operation);
  // The request's own limit is one of silence only.
  QTimer::singleShot(kLongestProbe, QCoreApplication::instance(), [finish] {
    finish(http::Error{http::kTimedOut, "The probe took too long"}, {});
  });
}

void addFindings(const Probe& probe, const Result& result, QVariantMap& info) {
  const http::Request& request = result.*probe.request;
  const http::Response& response = result.*probe.response;
  const std::optional<http::Error>& error = result.*probe.error;
  const QString prefix = probe.keyPrefix;
  // A status wins over an error code: 404 stays 404, a probe that ran out of time gives
  // http::kTimedOut, and -1 means there was neither.
  info[prefix + "responseCode"] = response.status != 0 ? response.status : error ? error->code : -1;
  info[prefix + "url"] = request.url;
  info[prefix + "requestHeader"] = headerText(request.headers);
  info[prefix + "responseHeader"] = headerText(response.headers);
  info[prefix + "responseBody"] = orUnknown(result.*probe.rawString).size();
  // A duration in seconds, whatever the key suggests: 1,500,000 microseconds arrive here as 1.5.
  info[prefix + "speed"] = result.*probe.costTime;
}

}  // namespace

MXPlaylinkAnalysis* MXPlaylinkAnalysis::sharedInstance() {
  static auto* analysis = new MXPlaylinkAnalysis;
  return analysis;
}

void MXPlaylinkAnalysis::startPlaylinkAnalysis(int64_t trigger, const QString& errorCode,
                                               const QString& sessionId) {
  if (trigger != 0 || isAnalysing()) return;
  // Set before the first send, so that a probe ending at once could not bring the counter to 0
  // before the other has started.
  mOpenProbes = std::size(kProbes);
  analysisResult = std::make_shared<Result>();
  if (!sessionId.isEmpty()) analysisResult->sessionId = sessionId;
  if (!errorCode.isEmpty()) analysisResult->errorCode = errorCode;
  for (const Probe& probe : kProbes) {
    send(probe, analysisResult, [this] {
      if (--mOpenProbes == 0) uploadPlaylinkAnalysisInfoWithResult(analysisResult.get());
    });
  }
}

void MXPlaylinkAnalysis::uploadPlaylinkAnalysisInfoWithResult(const Result* result) const {
  if (!result) return;
  // "traceroute" is where the service expects the session.
  QVariantMap info = {{"traceroute", result->sessionId},
                      {"errorCode", result->errorCode},
                      {"unix_timestamp", decimalText(WallUs() / 1e6)}};
  for (const Probe& probe : kProbes) addFindings(probe, *result, info);
  MXPlaylinkAnalysisAppMonitor::commitPlaylinkAnalysisInfo(info);
}

void MXPlaylinkAnalysisAppMonitor::commitPlaylinkAnalysisInfo(const QVariantMap& info) {
  if (!isOpen()) return;
  // The blank that ends each piece matters: without it, split would take two names for one.
  const QString dimensions =
      "unix_timestamp playWay videoFormat mediaType videoPlayType playerCore last_error_number "
      "last_errorCode isSuccess errorCode ups_url ups_requestHeader ups_responseHeader "
      "ups_responseBody k_url k_requestHeader k_responseHeader k_responseBody cdn_url "
      "cdn_requestHeader cdn_responseHeader ping traceroute ups_responseCode k_responseCode "
      "cdn_responseCode corvacdn_responseCode";
  const QString measures =
      "ups_retry_count ups_conn_speed ups_speed k_retry_count k_conn_speed k_speed cdn_retry_count "
      "cdn_conn_speed cdn_speed corvacdn_retry_count corvacdn_conn_speed corvacdn_speed";
  // A measure of 0 is one that was not taken.
  const QVariantMap taken =
      mv_map(info, [](const QVariant& value) { return MVHD_asDouble(value) ? value : QVariant(); });
  MXEngineAppMonitor::commit(
      {"playlink", "analysis", {dimensions.split(' '), measures.split(' ')}, 0}, info, taken);
}

void MXPlaylinkAnalysisAppMonitor::commitPlaylinkUploadStage(int stage, const QString& info) {
  if (!isOpen()) return;
  // In the order of Stage, whose values are the indexes; a number outside the list gives an empty
  // name.
  const QStringList names = {"0_JS_Fire", "1_AnalysisBegin", "2_AnalysisFinish", "3_UploadSuccess",
                             "3_UploadFail"};
  MXEngineAppMonitor::commit(
      {"crashreporter_upload", "playlink_upload", {{"stage", "info", "module"}, {}}},
      {{"stage", names.value(stage)}, {"info", info}, {"module", "playlink"}}, {});
}
