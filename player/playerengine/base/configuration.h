#pragma once

#include <QVariant>

#include <cstdint>
#include <memory>

#include "player/playerengine/base/player_delegate.h"
#include "sdk/kit/weak.h"

class MXEnginePlayerExperienceDelegate;
class MXEngineWoVideo;
class NPVIzudirEngineStatisticsModule;
class NPVIzudirEngineStatisticsTimeCollectModule;

// What the maker of an engine chooses.
struct MXEngineConfigurationItem {
  kit::Weak<MXEnginePlayerAdDataSource> adDataSource = {};
  bool enableP2P = true;
  bool enableVPM = true;  // the statistics
  bool enableVPMTimeCostCollect = true;
  bool enableSkip = false;  // of the opening and closing credits
  bool isFromOnePlayer = false;
  QString vvSource = {};
};

// What the parts of one engine share.
struct MXEngineConfiguration {
  // With the statistics' objects that the item asks for. It is defined in engine/, above them.
  static MXEngineConfiguration configurationInstanceWithItem(const MXEngineConfigurationItem& item);
  static int64_t playerCoreType();

  MXEngineConfigurationItem configItem = {};
  std::shared_ptr<NPVIzudirEngineStatisticsModule> vmpManager = {};
  std::shared_ptr<NPVIzudirEngineStatisticsTimeCollectModule> timeCostCollectModule = {};
  MXEnginePlayerExperienceDelegate* exprienceDelegate = nullptr;  // a module, while installed
  MXEngineWoVideo* woClient = nullptr;

  // Of the present play.
  QString onePlaySessionId = {};
  QString playerSource = {};
  QString useFirstSlice = {};
  // "showId", "vid", "liveUrl", "psid", "cdnType", "isVip" and "p2pCode".
  QVariantMap liveVpmDic = {};
};
