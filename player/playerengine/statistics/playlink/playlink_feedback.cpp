/*
 * Turns a viewer's complaint into a report: it takes the current error texts from
 * MXPlaylinkManager, tests the network, tries a download if a segment address is known, and hands
 * the whole to the crash reporter on a queue of its own. Each step is started from the callback of
 * the one before, and a stage is committed at the beginning, after the tests and after the
 * sending.
 */
#include "player/playerengine/statistics/playlink/playlink_feedback.h"

#include "player/playerengine/statistics/monitor/record_values.h"
#include "player/playerengine/statistics/playlink/cdn_downloader.h"
#include "player/playerengine/statistics/playlink/crash_reporter.h"
#include "player/playerengine/statistics/playlink/network_doctor.h"
#include "player/playerengine/statistics/playlink/playlink_analysis.h"
#include "player/playerengine/statistics/playlink/playlink_manager.h"
#include "player/playerengine/statistics/playlink/text_forms.h"

using Monitor = MXPlaylinkAnalysisAppMonitor;

MXPlaylinkFeedbackManager* MXPlaylinkFeedbackManager::sharedInstance() {
  static auto* manager = new MXPlaylinkFeedbackManager;
  return manager;
}

bool MXPlaylinkFeedbackManager::playlinkVantorSwitcher() const {
  return playlinkSetting("feedback_turn", 1) > 0;
}

void MXPlaylinkFeedbackManager::playlinkUpload(const QString& prefix, const QString& extendInfo) {
  if (!playlinkVantorSwitcher()) return;
  namePrefix = prefix.isEmpty() ? "无前缀" : prefix;
  infoString = extendInfo.isEmpty() ? "无详情" : '\n' + extendInfo + '\n';
  // Empty when no entry is open, and "disable" when the manager's own switch is off.
  playErrorCode = MXPlaylinkManager::sharedInstance()->playlinkErrorInfoCode();
  playErrorString = MXPlaylinkManager::sharedInstance()->playlinkErrorInfoDetail();
  uploadPlaylinkInfo();
}

void MXPlaylinkFeedbackManager::uploadPlaylinkInfo() {
  if (!playlinkVantorSwitcher()) return;
  isUploading = true;
  Monitor::commitPlaylinkUploadStage(Monitor::kAnalysisBegin, {});
  AdapterExceptionModule report = diagnosisReport("MIRVO_FEEDBACK_LOG");
  report.exceptionId = dateText(QDateTime::currentDateTime());
  // With the prefix "one" and the code "UPS-25000-m" this gives "one&UPS-25000-m"; without a code
  // it is the prefix alone.
  report.exceptionCode = playErrorCode.isEmpty() ? namePrefix : namePrefix + '&' + playErrorCode;
  // Joined now and captured by value, because a second complaint may overwrite the members while
  // the tests of this one still run.
  const QString texts = infoString + " \n " + playErrorCode + "\n " + playErrorString;

  PNNetworkDoctor::getNetworkFullTestResult([this, report, texts](const QStringList& lines) {
    const QString evidence = texts + " \n " + textForm(lines);
    const QString url = MXPlaylinkManager::sharedInstance()->playlinkCDNSegsInfo();
    if (url.isEmpty()) return send(report, evidence);
    std::make_shared<MXCDNFileDownloader>()->getCDNTest(
        url, [this, report, evidence](const QString& download) {
          send(report, evidence + " \n " + download);
        });
  });
}

void MXPlaylinkFeedbackManager::send(AdapterExceptionModule report, const QString& detail) {
  // Cleaned after everything is joined, since the error detail, which holds secrets, has been part
  // of the text from the start.
  report.exceptionDetail = withoutSecrets(dateText(QDateTime::currentDateTime()) + " \n " + detail);
  Monitor::commitPlaylinkUploadStage(Monitor::kAnalysisFinish, {});
  // The reporter's synchronous call runs on the queue, not on the main thread. That is why
  // isUploading, cleared there, is atomic.
  mSender.async([this, report] {
    const bool isSent =
        MXEQBCrashReporter::riloReportAdapteHandler().adapterSyncWithExceptionModule(report);
    Monitor::commitPlaylinkUploadStage(isSent ? Monitor::kUploadSuccess : Monitor::kUploadFail, {});
    isUploading = false;
  });
}
