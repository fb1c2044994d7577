#pragma once

// The work behind media_input.h, for drivers that open inputs of their own.

#include "media/streams/input/media_input.h"

namespace streams {

// The slot must hold a context of ZudFormatContextAlloc; otherwise as ZudFormatOpenInput. With
// bytes in its side block, those are opened, and neither their opening nor their probing is timed
// or given a phase code.
int avformat_open_input_ext(AVFormatContext** context, const char* url, const AVInputFormat* format,
                            AVDictionary** options, int32_t* phaseErrorCode);
// The same without phase codes, but trying the side block's container hint first.
int avformat_open_input_slice(AVFormatContext** context, const char* url,
                              const AVInputFormat* format, AVDictionary** options);

// Either may run once on a context: FFmpeg does not survive a second pass.
int avformat_find_stream_info(AVFormatContext* context, AVDictionary** options);
// Ends as soon as the streams are described, whatever small limits the context has.
int avformat_quick_find_stream_info(AVFormatContext* context, AVDictionary** options);

}  // namespace streams
