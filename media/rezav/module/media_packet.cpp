#include "media/rezav/module/media_packet.h"

extern "C" {
#include <libavcodec/packet.h>
}

#include <cstring>

PacketOrigin GetPacketOrigin(const AVPacket& packet) {
  PacketOrigin origin;
  if (packet.opaque_ref && packet.opaque_ref->size == sizeof(origin))
    std::memcpy(&origin, packet.opaque_ref->data, sizeof(origin));
  return origin;
}

bool SetPacketOrigin(AVPacket& packet, const PacketOrigin& origin) {
  // A new buffer each time: copies of the packet share the old one.
  AVBufferRef* const buffer = av_buffer_alloc(sizeof(origin));
  if (!buffer) return false;
  std::memcpy(buffer->data, &origin, sizeof(origin));
  av_buffer_unref(&packet.opaque_ref);
  packet.opaque_ref = buffer;
  return true;
}
