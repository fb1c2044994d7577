#pragma once

#include "media/streams/input/input_driver.h"

namespace streams {

// Plays HLS without choosing among its variants: each gives streams, and those whose streams are
// all discarded are not fetched. With "enableNetCache" in the side block, segments that are not
// encrypted come through the network cache. Its options are "live_start_index" and "max_reload".
extern const InputDriverRow kHlsDriver;

}  // namespace streams
