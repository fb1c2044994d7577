#pragma once

#include <string>

#include "media/player_types/param.h"
#include "player/session/tuning/config_pull.h"
#include "player/session/tuning/core_keys.h"

// The core player's tuning lists, filled from the configuration store.
namespace MirvoPlayerNS {

// For kKeyMonitorConfig, kKeyLoadingControl, the three of Zeruvid, kKeyImpairment,
// kKeyExternalBuffer, kKeyAiAbr, kKeyMultiTask and kKeyIpTable.
Param storedList(CoreKey key);

// The mode of the speed control for a movie; 0 when it is off.
int speedControlMode(bool sampled, const std::string& url, bool isMaster, TimeOfDay now);
// For kKeySpeedControl with control.mbEnableAASC. Sets the control's target buffers.
Param speedControlList(SpeedControl& control, int hd);

}  // namespace MirvoPlayerNS
