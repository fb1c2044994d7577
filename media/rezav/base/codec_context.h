#pragma once

// FFmpeg's codec contexts as counted objects. A context is for one thread at a time.

#include <cstdint>
#include <span>
#include <vector>

#include "media/rezav/base/records.h"

// Null when memory is short.
sp<AVCodecContext> NewCodecContext();
// An unopened context with the stream's parameters, time base and second flag word. It shares
// nothing with `stream`. Null when memory is short.
sp<AVCodecContext> CopyCodecContext(const AVCodecContext& stream);
// How many threads pictures of that size, so many a second, ask for on this machine. One does for
// Full HD; each more costs memory and holds back a picture.
int32_t DecoderThreads(int32_t width, int32_t height, ZudRational frameRate);
// Gives the context a padded copy of its own. False when memory is short.
bool SetExtradata(AVCodecContext& context, std::span<const uint8_t> extradata);

// Feeds one packet and appends the frames that are ready then: none, one or several. Returns 0 or
// FFmpeg's error; frames that came out before the error are appended all the same.
int DecodePacket(AVCodecContext& context, const AVPacket& packet, std::vector<sp<AVFrame>>& frames);
// At the end of a stream: the next of the frames that the decoder held back. AVERROR_EOF after the
// last. The decoder takes packets again after avcodec_flush_buffers.
int DrainFrame(AVCodecContext& context, AVFrame& frame);
