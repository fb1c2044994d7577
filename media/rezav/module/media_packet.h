#pragma once

// What our demuxers add to FFmpeg's packet. It travels in the packet's opaque_ref, so references
// and copies of the packet keep it.

#include <cstdint>

struct AVPacket;

// In AVPacket::flags, above FFmpeg's own.
enum PacketSliceFlag : int32_t {
  PACKET_FLAG_SLICE_BEGIN = 0x10000,
  PACKET_FLAG_SLICE_END = 0x20000,
  PACKET_FLAG_SLICE_TYPE = 0x100000,
};

// Where a packet comes from; -1 for what is not known.
struct PacketOrigin {
  int32_t segment = -1;  // its sequence number
  int32_t gear = -1;
  int32_t sliceIndex = -1;
  int32_t codecStream = -1;  // whose codec it has, when that isn't its own track's
};

PacketOrigin GetPacketOrigin(const AVPacket& packet);
// False when memory is short.
bool SetPacketOrigin(AVPacket& packet, const PacketOrigin& origin);
