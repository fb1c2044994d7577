#pragma once

#include <QVariant>

// Makes the id of a play. It also accepts the play's milestones, and keeps none of them.
struct MXEngineVPMModuleCollect {
  static MXEngineVPMModuleCollect* sharedInstance();

  // A new id, of the time and the parameter "vid".
  QString getSessionWithParam(const QVariantMap& parameters) const;
  void setSessionId(const QString& id);

  void addPlayActionEvent(const QString& /*event*/, const QString& /*session*/ = {},
                          const QVariantMap& /*userInfo*/ = {}) {}
  QVariant onePlayAction() const { return {}; }
  QVariant onePlayActionWithSession(const QString&) const { return {}; }
  // Seconds since 1970, less the time that a picture advertisement took.
  double performancePeriod() const;

  QVariantMap playActions;
  double imageAdStartTime = 0;
  double imageAdDuration = 0;
  QString session;
};
