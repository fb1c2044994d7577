#pragma once

#include <string>

#include "media/player_types/param.h"

// The core's lists as the reports that the application reads.
namespace MirvoPlayerNS {

// The stages before the first picture. `extras` gets the list's last value.
std::string prepareStageText(const Param& param, bool withPlaylistTimes, int& extras);
std::string bufferAdaptText(const Param& param);
std::string abrSwitchText(const Param& param);
std::string jitterText(const Param& param);
std::string playerMonitorText(const Param& param, int64_t position, int fileFormat);

}  // namespace MirvoPlayerNS
