/*
 * Copies slice marks from packets to decoded frames; a begin that NoteNoFrame saw on a packet
 * without a frame is kept for the next frame that Mark gets.
 */
#include "media/modules/decoder/slice_marker.h"

extern "C" {
#include <libavcodec/packet.h>
}

#include "media/rezav/module/media_packet.h"

void SliceMarker::Mark(const AVPacket& packet, CGBuffer& frame) {
  const int32_t index = GetPacketOrigin(packet).sliceIndex;
  const bool typed = (packet.flags & PACKET_FLAG_SLICE_TYPE) != 0;
  const bool flagged = (packet.flags & PACKET_FLAG_SLICE_BEGIN) != 0;
  // A changed index above 0 counts as a begin even without the flag.
  if (flagged || mbBeginPending || (index > 0 && index != mLastIndex)) {
    frame.flags |= EFLAG_SLICE_BEGIN | (typed ? EFLAG_SLICE_TYPE : 0);
    frame.sliceIndex = mLastIndex = index;
    mbBeginPending = false;
  } else if (!typed && mLastIndex >= 0) {
    frame.sliceIndex = mLastIndex;
  }
  if (packet.flags & PACKET_FLAG_SLICE_END) {
    frame.flags |= EFLAG_SLICE_END;
    frame.sliceIndex = index;
  }
}

void SliceMarker::NoteNoFrame(const AVPacket& packet) {
  if (packet.flags & PACKET_FLAG_SLICE_BEGIN) mbBeginPending = true;
}
