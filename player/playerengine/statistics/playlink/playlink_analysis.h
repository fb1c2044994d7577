#pragma once

#include <QVariant>

#include <atomic>
#include <memory>
#include <optional>

#include "sdk/http/http_client.h"

// What one analysis has found. Times are seconds; a body that is missing or not UTF-8 is null.
struct MXPlaylinkAnalysisResult {
  QString sessionId;
  QString errorCode;

  http::Request referenceRequest;
  http::Response referenceResponse;
  std::optional<http::Error> referenceError;
  QString referenceRawString;
  double referenceCostTime = 0;

  http::Request mirvoRequest;
  http::Response mirvoResponse;
  std::optional<http::Error> mirvoError;
  QString mirvoRawString;
  double mirvoCostTime = 0;
};

// After a failure of the network it asks a reference site and the statistics server, to tell whose
// fault it was. Main thread only.
class MXPlaylinkAnalysis {
 public:
  static MXPlaylinkAnalysis* sharedInstance();

  // Does nothing unless the trigger is 0 and no analysis runs.
  void startPlaylinkAnalysis(int64_t trigger, const QString& errorCode, const QString& sessionId);
  void uploadPlaylinkAnalysisInfoWithResult(const MXPlaylinkAnalysisResult* result) const;
  bool isAnalysing() const { return mOpenProbes > 0; }

  // Of the running analysis, or of the last.
  std::shared_ptr<MXPlaylinkAnalysisResult> analysisResult;

 private:
  int mOpenProbes = 0;
};

// Any thread may call.
class MXPlaylinkAnalysisAppMonitor {
 public:
  enum Stage { kScriptFired, kAnalysisBegin, kAnalysisFinish, kUploadSuccess, kUploadFail };

  // While it is not open, nothing is committed.
  static bool isOpen() { return sIsOpen; }
  static void enableRealTimeMonitor(bool open) { sIsOpen = open; }

  static void commitPlaylinkAnalysisInfo(const QVariantMap& info);
  static void commitPlaylinkUploadStage(int stage, const QString& info);

 private:
  static inline std::atomic<bool> sIsOpen = true;
};
