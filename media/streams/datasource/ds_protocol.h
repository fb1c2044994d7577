#pragma once

#include "media/streams/input/protocols.h"

namespace streams {

// "DS://id7" opens the data source with that id. Closing closes the source, but leaves it with the
// manager.
extern const URLProtocol kDsProtocol;

}  // namespace streams
