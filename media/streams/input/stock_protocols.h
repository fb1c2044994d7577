#pragma once

#include "media/streams/input/protocols.h"

namespace streams {

// The protocols that FFmpeg serves for us.
std::span<const URLProtocol> StockProtocols();

}  // namespace streams
