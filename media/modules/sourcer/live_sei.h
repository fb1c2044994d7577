#pragma once

// The texts that live streams carry in SEI units of their video. Packets may be malformed: a unit
// that reaches outside its packet gives nothing.

#include <optional>
#include <string>

#include "media/rezav/base/records.h"
#include "media/rezav/utils/bitstream.h"

struct SeiInfo {
  static constexpr size_t kIdLength = 36;
  static constexpr size_t kMaxTextLength = 4096;

  bool operator==(const SeiInfo&) const = default;

  std::string id{};
  std::string text{};
};

std::optional<SeiInfo> ParseAnnexbPacketSeiInfo(ByteSpan packet);
std::optional<SeiInfo> ParseAvccPacketSeiInfo(ByteSpan packet, ByteSpan avcC);
std::optional<SeiInfo> ParseHevcAnnexPacketSeiInfo(ByteSpan packet);
std::optional<SeiInfo> ParseHvccPacketSeiInfo(ByteSpan packet, ByteSpan hvcC);

// Looks into key frames, and into one packet of each interval. For one thread.
class LiveSeiReader {
 public:
  // In ticks; 0 for key frames alone.
  explicit LiveSeiReader(int64_t interval) : mInterval(interval) {}

  // The packet's text, unless it is empty or has the id of the one before.
  std::optional<std::string> NewText(const AVPacket& packet, int64_t ticks,
                                     const VideoCodecInfo& codec);

 private:
  std::optional<SeiInfo> GetNalSEIInfo(const AVPacket& packet, int64_t ticks,
                                       const VideoCodecInfo& codec);

  const int64_t mInterval;
  int64_t mLastCheck = 0;
  std::string mLastId;
};
