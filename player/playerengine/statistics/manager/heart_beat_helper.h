#pragma once

#include <QPointer>

#include <memory>

#include "player/playerengine/base/controller.h"
#include "player/playerengine/statistics/recorders/heart_beat.h"

class NPVIzudirEngineStatisticsManager;

// Gathers and commits one beat. A play that was replayed never stops the clock, so this may outlive
// both its manager and its engine; it then skips the beat.
class NPVIzudirEngineStatisticsHeartBeatHelper : public MXPlayerHeartBeatResponder {
 public:
  void handlePlayerHeartBeat() override;

  QPointer<MXEngineModuleController> moduleController;
  std::weak_ptr<NPVIzudirEngineStatisticsManager> manager;
  int64_t index = 0;
};
