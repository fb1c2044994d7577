#pragma once

#include <cstdint>

#include "media/player_types/param.h"

// What the facade tells its own notify thread, in order with the instances' events.
enum FacadeEvent : int32_t {
  kEventReplayCached = -1,      // the id was prepared: its cached events are due
  kEventAnnouncePrepared = -2,  // it was prepared again
  kEventRenewed = -3,           // all events of the engine before have passed
};

struct PlayerEvent {
  int32_t player = -1;  // the data source's id
  int32_t msg = 0;      // a MediaEvent or a FacadeEvent
  int32_t type = 0;
  int32_t subType = 0;
  Param param{};
};
