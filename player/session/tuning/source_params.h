#pragma once

#include "media/configcenter/store/remote_switch_source.h"
#include "player/session/base/para.h"
#include "player/session/playlist/playlist_item.h"
#include "player/session/tuning/config_pull.h"

namespace MirvoPlayerNS {

// "isLiveSource"; 0 when it is absent.
int liveFlagOf(const ParamMap& params);

// Copies a data source's parameters into its item and into the settings. One that is absent or out
// of range changes nothing. `switches` may be null.
void readSourceParams(const ParamMap& params, PlaylistItemInfo& item, SessionSettings& settings,
                      RemoteSwitchSource* switches, const PropertySetter& setProperty);

}  // namespace MirvoPlayerNS
