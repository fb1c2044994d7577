#pragma once

#include <QVariant>

#include <cstdint>
#include <functional>

// The engine's small services, and its ways to components that a host may bring. This application
// brings none of those, so they give the answers for a missing one.

struct MXEngineUtility {
  static QString machine();
};

struct MXEngineAutoSmoothQuality {
  // Takes milliseconds, and posts "impairmentReport" with "duration", and "interval" in seconds.
  static void impairmentReportDuration(double duration, double interval);
};

struct MXEMirvoAnalytics {
  static QString currentZTDID();
};

class MXENWReachabilityManager {
 public:
  static const MXENWReachabilityManager* shareInstance() { return nullptr; }

  virtual ~MXENWReachabilityManager() = default;
  virtual QString currentNetworkStatusString() const = 0;
};

struct MXECorvaHADeviceEvaluation {
  static int evaluationForDeviceLevel() { return -1; }
};

struct MXEngineP2P {
  static const MXEngineP2P* sharedInstance();

  void uploadFlowInfo(const QVariantMap& /*flow*/, bool /*isEnd*/) const {}
};

// A carrier's service that does not count the play's bytes.
class MXEngineWoVideo {
 public:
  virtual ~MXEngineWoVideo() = default;

  virtual bool isFreeFlowStatusSubscribed() const { return false; }
  virtual bool isFreeFlowStatusSubscribedWithProxy() const { return false; }
  virtual void uploadFlowInfo(const QVariantMap& /*flow*/, bool /*isEnd*/) {}
  virtual void uploadAdFlowInfo(const QVariantMap& /*flow*/) {}
};

struct MXEZlogUploader {
  void applyUpload(const QString& /*event*/, const QString& /*eventType*/,
                   const QVariantMap& /*extInfo*/, const std::function<void(bool)>&) const {}
};
