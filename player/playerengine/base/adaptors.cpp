/*
 * Passes the engine's questions on to the core and the device layer, and its report to the
 * notifications.
 */
#include "player/playerengine/base/adaptors.h"

#include "player/playercore/support/core_utility.h"
#include "sdk/kit/notifications.h"
#include "sdk/support/device.h"

QString MXEngineUtility::machine() { return MXCoreUtility::machine(); }

// Only the interval is converted, so 2500 is posted as 2.5; the duration goes out unchanged.
void MXEngineAutoSmoothQuality::impairmentReportDuration(double duration, double interval) {
  kit::Notifications::post("impairmentReport",
                           QVariantMap{{"duration", duration}, {"interval", interval / 1000}});
}

QString MXEMirvoAnalytics::currentZTDID() { return ZTDevice::ztdid(); }

const MXEngineP2P* MXEngineP2P::sharedInstance() {
  static const MXEngineP2P instance;
  return &instance;
}
