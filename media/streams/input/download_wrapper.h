#pragma once

// A downloaded film: a short header, then the unchanged media file. The demuxer of that file gets a
// stream that begins behind the header, and never learns of it.

#include <string_view>

struct AVFormatContext;
struct AVInputFormat;

namespace streams {

const AVInputFormat* WrapperFormat();
int mv_probe(std::string_view head);
// Moves the start of the context's bytes behind the header, and finds the format there.
int mv_read_header(AVFormatContext& context, const char* url, const AVInputFormat** inner);

}  // namespace streams
