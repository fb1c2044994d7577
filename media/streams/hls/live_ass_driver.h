#pragma once

#include "media/streams/input/input_driver.h"

namespace streams {

// "corva_live_ass": reads an ASS script whose dialogue lines keep coming. Chosen by name only.
extern const InputDriverRow kLiveAssDriver;

}  // namespace streams
