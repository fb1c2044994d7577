#pragma once

#include <cstdint>

struct AVFormatContext;

namespace streams {

// The input of the one file on disk that the film lies in. Null when there is none.
const AVFormatContext* FileOnDisk(const AVFormatContext& film);

// How long the film in this file on disk is by now, in microseconds: one that is still being
// written, or was never finished, is as long as what there is of it. Looks into the file anew and
// leaves the context alone. 0 when it can't tell.
int64_t MeasureLength(const AVFormatContext& file);

}  // namespace streams
