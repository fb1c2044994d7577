/*
 * Derives a play's id by hashing the local time together with its video id, and drops the
 * collected actions when a session id is set.
 */
#include "player/playerengine/statistics/recorders/action_collector.h"

#include <QDateTime>

#include "common/osal/clock_time.h"
#include "sdk/values/md5_util.h"

MXEngineVPMModuleCollect* MXEngineVPMModuleCollect::sharedInstance() {
  static auto* collector = new MXEngineVPMModuleCollect;
  return collector;
}

QString MXEngineVPMModuleCollect::getSessionWithParam(const QVariantMap& parameters) const {
  // Milliseconds keep two plays of one video apart; the digits are hashed only when "vid" is
  // missing.
  return md5Digest(QDateTime::currentDateTime().toString("yyMMddHHmmsszzz") +
                   parameters.value("vid", "0123456789").toString());
}

void MXEngineVPMModuleCollect::setSessionId(const QString& id) {
  playActions.clear();
  session = id;
}

double MXEngineVPMModuleCollect::performancePeriod() const {
  return WallUs() / 1e6 - imageAdDuration;
}
