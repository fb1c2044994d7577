#pragma once

// Finding out what the first bytes of an input are.

extern "C" {
#include <libavformat/avformat.h>
}

#include "media/streams/input/byte_stream.h"

namespace streams {

// For an input that begins "QMV", which we can't play.
constexpr int kUnplayableDownload = -1100;

enum class Candidates { kAll, kStockOnly };

// Looks at ever more bytes, up to `maxSize` (0 for the default). The format may be a driver's or
// the wrapper's. `phaseCode` may be null.
int av_probe_input_buffer_ext(ByteStream& bytes, const char* url, int maxSize,
                              Candidates candidates, const AVInputFormat** format,
                              int32_t* phaseCode);
// FFmpeg's best guess for the bytes that were fetched so far; null when it has none.
const AVInputFormat* ProbeHead(const ByteStream& bytes, const char* url, int* score);
// The format that a ContainerHint names, if the first bytes agree; else null.
const AVInputFormat* ProbeHinted(ByteStream& bytes, const char* url, int32_t hint);

}  // namespace streams
