/*
 * Finds repeated packets by each stream's time stamps: Expect announces a segment that comes
 * again, and Passes notices the jump back, then marks or drops what was read before. Packets
 * without time stamps, or of streams from index 32 on, pass unchecked.
 */
#include "media/streams/period/repeated_packets.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>

void RepeatedPackets::Expect(int64_t lengthUs) {
  // The length goes first, so a thread that sees the new count finds its length too.
  mLengthUs = lengthUs;
  ++mExpected;
}

void RepeatedPackets::Reset() { mRead.fill({.repeats = mExpected}); }

bool RepeatedPackets::Passes(AVPacket& packet, const AVStream& stream) {
  if (packet.dts == AV_NOPTS_VALUE || packet.pts == AV_NOPTS_VALUE || stream.index >= kStreams)
    return true;
  Read& read = mRead[stream.index];
  if (read.repeats < mExpected) {
    // A longer way back is a new time line.
    const int64_t length = av_rescale_q(mLengthUs, {1, AV_TIME_BASE}, stream.time_base);
    // With 10 s at a time base of 1/90000, length is 900000: a step from 2700000 back to 1980000
    // is a repeat, one back to 0 is not.
    if (packet.dts <= read.dts && read.dts - packet.dts <= 2 * length) {
      read.repeatedUntil = read.pts;
      ++read.repeats;
    }
  }
  read.dts = packet.dts;
  if (packet.pts > read.repeatedUntil) {
    read.pts = std::max(read.pts, packet.pts);
    return true;
  }
  packet.flags |= AV_PKT_FLAG_DISCARD;
  return stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO;
}
