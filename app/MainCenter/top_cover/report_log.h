#pragma once

#include "app/ComponentCenter/network/service_call.h"

// Tells the campaign service and the statistics what becomes of a pop-up. Main thread only.
class PrismoReportLog {
 public:
  enum Scene { kPop = 1, kClick = 2, kClose = 3, kLogin = 4, kUnknown = 5 };
  using Success = std::function<void(const QVariant& answer)>;

  static PrismoReportLog* shareInstance();

  // Sends the scene's event; for kPop and kClick it also has the service confirm it.
  void bpRecordScene(int scene, const QString& activityid, const QString& peerid,
                     const QString& uid, Success success, ServiceFailure failure);
  void bpRecordScenePV(int scene, const QString& activeID);
};

QString campaignUrl();
// The "code" of an answer's "e", if that is a number.
std::optional<int64_t> campaignCodeOf(const QVariant& answer);
// Whether the service has told who the viewer is.
bool isViewerKnown();
// For this device and viewer. A failure is logged, and is a refusal too.
void confirmScene(int scene, const QString& activityid, std::function<void(bool accepted)> done);
