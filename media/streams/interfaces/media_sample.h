#pragma once

#include "media/rezav/base/records.h"

// One demuxed packet with its place in time. Copies share the packet.
struct CMediaSample {
  bool IsKeyFrame() const;

  bool valid = true;  // false marks the end of the stream
  MediaType type = MEDIA_NONE;
  int64_t pts = 0;       // microseconds
  int32_t duration = 0;  // milliseconds
  int32_t size = 0;
  sp<AVPacket> packet{};  // with its PacketOrigin
  // What decodes it. An extractor's sound has it only where its parameters are new.
  sp<AVCodecContext> codecContext{};
};
