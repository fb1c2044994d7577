#pragma once

#include "media/player_types/parameter_keys.h"

namespace MirvoPlayerNS {

// The core player's parameters that only sessions use.
enum CoreKey : int {
  kKeyAbrCounters = 1610,
  kKeyLateUrlUpdates = 1620,
  kKeyTraceAtPrepare = 1700,
  kKeyTraceAtLoading = 1701,
  kKeyBufferState = 1707,
  kKeyConsumed = 1709,
  kKeyRenderMode = 2001,
  kKeyEnhanceMode = 2002,
  kKeyPanGesture = 2003,
  kKeyRotationMatrix = 2004,
  kKeyGyroscopeActive = 2005,
  kKeyOrientation = 2006,
  kKeyBinocular = 2007,
  kKeySurfaceSize = 2008,
  kKeyGyroscope = 2010,
  kKeyCutMode = 2011,
  kKeyNightMode = 2012,
  kKeyVisionIndex = 2014,
  kKeyColorBlind = 2015,
  kKeyAmbientLight = 2016,
  kKeyDetectImage = 2017,
  kKeyBlueToothMode = 2018,
  kKeyMonitorInfo = 2019,
  kKeyAudioEnhance = 2100,
  kKeyShotOneFrame = 2101,
  kKeyShotBegin = 2102,
  kKeyShotEnd = 2103,
  kKeyShotAgain = 2105,
  kKeyMonitorConfig = 2109,
  kKeyPauseRender = 2300,
  kKeyForcePlay = 2310,
  kKeyLogCallback = 2320,
  kKeyPtsMode = 2330,
  kKeySourceType = 2340,
  kKeyLiveSei = 2360,
  kKeyLogEnable = 2930,
  kKeySpeedControl = 3100,
  kKeyTargetBuffer = 3101,
  kKeyDolbyDap = 3200,
  kKeyDolbyEndpoint = 3201,
  kKeyDolbyDialog = 3202,
  kKeySubtitlePaths = 3302,
  kKeySubtitleLoad = 3303,
  kKeySeiStartCheck = 3400,
  kKeyZeruvidGears = 3500,
  kKeyZeruvidTimeouts = 3501,
  kKeyZeruvidStart = 3502,
  kKeyAbrCurrentGear = 3600,
  kKeyLoadingControl = 3601,
  kKeyBufferFullSwitch = 3602,
  kKeyAiAbr = 3603,
  kKeyAbrInfo = 3604,
  kKeyImpairment = 3605,
  kKeyExternalBuffer = 3607,
  kKeyMultiTask = 3608,
  kKeyIpTable = 3609,
  kKeyDomainAfterNetChange = 3800,
};

// The network cache's properties that are no copy of the store's key with the same number.
enum CacheProperty : int {
  kPropertyInitialSpeed = 61,
  kPropertyFastModeSize = 123,
  kPropertyBufferControl = 138,
  kPropertyCachedDurations = 390,
  kPropertyNetwork = 481,
};

}  // namespace MirvoPlayerNS
