/*
 * Tells a key frame by the packet's flag; a sample without a packet is none.
 */
#include "media/streams/interfaces/media_sample.h"

extern "C" {
#include <libavcodec/packet.h>
}

bool CMediaSample::IsKeyFrame() const { return packet && (packet->flags & AV_PKT_FLAG_KEY); }
