#include "media/streams/input/transport_tracks.h"

extern "C" {
#include <libavutil/crc.h>
}

#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

namespace streams {
namespace {
using Packet = std::array<uint8_t, TransportTracks::kPacketSize>;
constexpr int kTrack = 0x100;

Packet Table(uint8_t type, size_t descriptorSize = 0) {
  Packet packet{0x47, 0x50, 0, 0x10};
  std::vector<uint8_t> table{2, 0xb0, 0, 0, 1, 0xc1, 0, 0, 0xe1, 0, 0xf0, 0, type, 0xe1, 0, 0xf0};
  table.push_back(static_cast<uint8_t>(descriptorSize));
  table.resize(table.size() + descriptorSize);
  table[2] = static_cast<uint8_t>(table.size() + 4 - 3);
  const uint32_t sum =
      av_crc(av_crc_get_table(AV_CRC_32_IEEE), UINT32_MAX, table.data(), table.size());
  for (int i = 0; i < 4; ++i) table.push_back(static_cast<uint8_t>(sum >> 8 * i));
  std::copy_n(table.begin(), std::min(table.size(), packet.size() - 5), packet.begin() + 5);
  return packet;
}

// The number that a packet of the track gets there.
int NumberAt(TransportTracks& tracks, int64_t position) {
  Packet packet{0x47, kTrack >> 8, kTrack & 0xff, 0x10};
  tracks.Renumber(packet, position * TransportTracks::kPacketSize);
  return (packet[1] & 0x1f) << 8 | packet[2];
}

TEST(TransportTracks, OnlyATrackOfAnotherTypeGetsAnotherNumber) {
  constexpr uint8_t kH264 = 0x1b, kMpeg2 = 2;
  TransportTracks tracks;
  const std::pair<int64_t, Packet> tables[] = {
      {0, Table(kH264)},
      {10, Table(kMpeg2)},
      {20, Table(kH264)},
      {30, Table(kMpeg2)},
      {40, Table(kH264, 180)}};  // goes on in the next packet
  for (const auto& [position, table] : tables) {
    SCOPED_TRACE(position);
    Packet packet = table;
    tracks.Renumber(packet, position * TransportTracks::kPacketSize);
    const bool isOther = position == 10 || position == 30;
    EXPECT_EQ(packet == table, !isOther);
    EXPECT_EQ(NumberAt(tracks, position + 1) == kTrack, !isOther);
  }
  // After a seek back, those of that place hold.
  EXPECT_EQ(NumberAt(tracks, 5), kTrack);
  EXPECT_NE(NumberAt(tracks, 15), kTrack);
}

}  // namespace
}  // namespace streams
