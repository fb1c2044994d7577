#include "media/libnetcache/download/flv_packets.h"

#include <gtest/gtest.h>

#include <cstring>
#include <span>

namespace {
using namespace std::string_literals;

struct Message {
  uint8_t type;
  uint32_t timestamp;
  std::string body;
};

// Sound runs a little ahead, and two pictures share a time stamp.
const Message kFrames[] = {{9, 0, "\x17\1a"},  {8, 50, "\xaf\1b"}, {9, 40, "\x27\1c"},
                           {9, 40, "\x27\1d"}, {8, 70, "\xaf\1e"}, {9, 80, "\x27\1f"}};

struct Reader {
  DL_ChunkHeader last{-1, -1, -1};
  std::string flv;

  void connect(std::span<const Message> messages) {
    const std::string line = DL_RTMP_START_PREFIX + std::to_string(last.timestamp) + '/' +
                             std::to_string(last.stream) + '/' + std::to_string(last.chunkIndex);
    FlvPackets packets(RtmpStartOf({line}), [&](std::string_view packet) {
      std::memcpy(&last, packet.data(), sizeof(last));
      flv += packet.substr(sizeof(last));
    });
    for (const auto& [type, timestamp, body] : messages) packets.add(type, timestamp, body);
  }
};

TEST(FlvPackets, AResumedStreamHasEveryFrameOnce) {
  Reader whole;
  whole.connect(kFrames);
  for (size_t cut = 0; cut <= std::size(kFrames); ++cut) {
    Reader reader;
    reader.connect(std::span(kFrames).first(cut));
    reader.connect(kFrames);
    EXPECT_EQ(reader.flv, whole.flv) << cut;
  }
}

TEST(FlvPackets, NothingIsDroppedAfterASeekOrWhenALiveStreamMovedOn) {
  for (const DL_ChunkHeader start : {DL_ChunkHeader{-1, 3, 70}, DL_ChunkHeader{9, 0, 60'000}}) {
    Reader reader{start, {}};
    reader.connect(kFrames);
    EXPECT_EQ(reader.flv.size(), std::size(kFrames) * (11 + 3 + 4));
  }
}

TEST(FlvPackets, AnAggregateIsTakenApartAndPutOnTheStreamsClock) {
  const std::string tag = "\x08\0\0\3\0\0\x10\0\0\0\0\xaf\1a\0\0\0\x0e"s;
  const Message aggregate[] = {{22, 0x01020304, tag + tag.substr(0, 13)}};
  Reader reader;
  reader.connect(aggregate);
  EXPECT_EQ(reader.flv, "FLV\1\5\0\0\0\x09\0\0\0\0\x08\0\0\3\2\3\4\1\0\0\0\xaf\1a\0\0\0\x0e"s);
}

}  // namespace
