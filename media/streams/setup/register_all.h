#pragma once

namespace streams {

// Puts the manager of data sources, the makers of extractors, controllers and limiters, and our
// protocols and demuxers in their places. Any thread; only the first call does it.
void av_register_all();

}  // namespace streams
