#pragma once

#include <functional>

#include "media/streams/interfaces/adaptive_speed.h"
#include "media/streams/interfaces/bitrate_controller.h"
#include "media/streams/interfaces/extractor.h"

// What stands behind the factories of this folder. One whose maker is left empty answers null.
struct StreamMakers {
  using Controller =
      std::function<std::unique_ptr<IBitrateController>(IBufferQuery*, ZudGeneralConfig*)>;

  CDataSourceManager* dataSources = nullptr;
  std::function<Owned<CExtractor>(const sp<CDataSource>&)> extractor{};
  std::function<std::unique_ptr<CAdaptiveSpeed>(IDataSourceListener*, ZudGeneralConfig*,
                                                IBufferQuery*)>
      adaptiveSpeed{};
  Controller heuristicController{};
  Controller modelController{};
};

// For the whole process, while no player runs.
void SetStreamMakers(StreamMakers makers);
