/*
 * Finds a text and its id in the user data of SEI units in H.264 and HEVC packets. NewText asks
 * GetNalSEIInfo, which decides whether a packet is looked into at all and picks a parser by codec
 * and by the form of the extradata: start codes, or length prefixes whose width the extradata
 * gives. The parsers work out where the id begins, behind a 16-byte UUID, and Cut checks the
 * bounds and copies both strings. The reader remembers the last id and the time of the last check,
 * so it needs the packets in stream order.
 */
#include "media/modules/sourcer/live_sei.h"

extern "C" {
#include <libavcodec/codec_id.h>
#include <libavcodec/packet.h>
}

#include <algorithm>

#include "common/osal/big_endian.h"
#include "common/osal/zud_log.h"

namespace {
constexpr const char* kTag = "module_ffmpeg_queue_sourcer";
constexpr int64_t kUuidLength = 16;
constexpr int64_t kIdLength = SeiInfo::kIdLength;
constexpr int64_t kJumpBack = 2 * kTicksPerSecond;
constexpr int32_t kUnitsExamined = 4;
constexpr uint8_t kAvcSlice = 1;
constexpr uint8_t kAvcSei = 6;
constexpr uint8_t kHevcPrefixSei = 39;
constexpr uint8_t kHevcSuffixSei = 40;
constexpr uint8_t kUserData = 5;

// Ends at the first zero byte, or with the span if there is none.
std::string TextOf(ByteSpan bytes) { return {bytes.begin(), std::ranges::find(bytes, 0)}; }

std::optional<SeiInfo> Cut(ByteSpan bytes, int64_t idOffset, int64_t textLength) {
  // The full length must fit into the packet even where only the first 4096 bytes are kept. A
  // negative length means that the payload is too short for UUID and id.
  if (textLength < 0 || idOffset + kIdLength + textLength > std::ssize(bytes)) return std::nullopt;
  return SeiInfo{TextOf(bytes.subspan(idOffset, kIdLength)),
                 TextOf(bytes.subspan(idOffset + kIdLength,
                                      std::min<size_t>(textLength, SeiInfo::kMaxTextLength)))};
}

// The 0xFF bytes of an H.264 size field are reckoned from the unit's length.
int64_t LongSizeBytes(int64_t length) { return (length - 1) / 255; }

// Takes the first length-prefixed unit off `rest`, prefix included. Empty when it isn't whole.
ByteSpan TakeUnit(ByteSpan& rest, size_t prefix) {
  if (rest.size() <= prefix) return {};
  const size_t size = GetBE(rest.data(), prefix);
  // Compared by subtraction, which can't wrap after the test above. With a prefix of 4, the bytes
  // 00 00 00 05 and five more give a unit of 9. On failure `rest` is unchanged and the callers'
  // loops end.
  if (size == 0 || size > rest.size() - prefix) return {};
  const ByteSpan unit = rest.first(prefix + size);
  rest = rest.subspan(unit.size());
  return unit;
}

ByteSpan FromStartCode(ByteSpan bytes) {
  const uint8_t* const end = bytes.data() + bytes.size();
  return {FindNextStartCode(bytes.data(), end), end};
}

// Tells 00 00 01 from 00 00 00 01. It reads the third byte, so callers check the size first.
int64_t StartCodeLength(ByteSpan unit) { return unit[2] == 1 ? 3 : 4; }

// Both take a unit from its header on.
bool IsHevcUserData(ByteSpan unit) {
  if (unit.size() < 3) return false;
  // The type sits in six bits behind the top one: 0x4E gives 39. The header has two bytes, so
  // unit[2] is the payload type.
  const uint8_t type = (unit[0] >> 1) & 0x3F;
  return (type == kHevcPrefixSei || type == kHevcSuffixSei) && unit[2] == kUserData;
}

std::optional<SeiInfo> ReadHevcUserData(ByteSpan unit) {
  int64_t payloadSize = 0;
  for (size_t at = 3; at < unit.size(); ++at) {
    // Each 0xFF adds 255 and the first other byte ends the size: FF FF 0A is 520, which leaves 520
    // - 16 - 36 = 468 bytes of text.
    payloadSize += unit[at];
    if (unit[at] != 0xFF)
      return Cut(unit, at + 1 + kUuidLength, payloadSize - kUuidLength - kIdLength);
  }
  return std::nullopt;
}
}  // namespace

std::optional<SeiInfo> ParseAnnexbPacketSeiInfo(ByteSpan packet) {
  for (int32_t examined = 0; examined < kUnitsExamined; ++examined) {
    const ByteSpan unit = FromStartCode(packet);
    if (unit.size() < 6) {
      ZudLogPrint(LOG_DEBUG, kTag,
                  "CModuleFFMpegQueueSourcer::ParseAnnexbPacketSeiInfo invalid nal.");
      return std::nullopt;
    }
    const int64_t code = StartCodeLength(unit);
    const uint8_t type = unit[code] & 0x1F;
    // Steps over the start code, or the next search would find the same unit again.
    packet = unit.subspan(code);
    if (type == kAvcSlice) {
      ZudLogPrint(LOG_DEBUG, kTag,
                  "CModuleFFMpegQueueSourcer::ParseAnnexbPacketSeiInfo %ld nalType is 1", code);
      return std::nullopt;
    }
    if (type != kAvcSei) continue;

    const size_t behind = FromStartCode(packet).size();
    // The span runs to the packet's end, so what follows the next start code is taken off: 200
    // bytes with 120 behind leave 80. A remainder under 6 bytes counts as part of this unit.
    const int64_t length = unit.size() - (behind >= 6 ? behind : 0);
    if (length - kIdLength < 21 + code) return std::nullopt;
    // Start code, header, payload type and last size byte, then any 0xFF size bytes and the UUID.
    // For length 80 and code 4 the id is at 4 + 3 + 0 + 16 = 23, and the text has 80 - 23 - 36 - 1
    // = 20 bytes.
    const int64_t idOffset = code + 3 + LongSizeBytes(length - 20 - code) + kUuidLength;
    return Cut(unit, idOffset, length - idOffset - kIdLength - 1);  // without the closing byte
  }
  return std::nullopt;
}

std::optional<SeiInfo> ParseAvccPacketSeiInfo(ByteSpan packet, ByteSpan avcC) {
  if (avcC.size() < 5) return std::nullopt;
  const int64_t prefix = (avcC[4] & 3) + 1;
  for (ByteSpan unit; !(unit = TakeUnit(packet, prefix)).empty();) {
    const uint8_t type = unit[prefix] & 0x1F;
    if (type == kAvcSlice) break;
    if (type != kAvcSei) continue;
    const int64_t size = std::ssize(unit) - prefix;
    if (size - kIdLength - prefix < 18) break;
    // As in the Annex B case, but counted from the length prefix, which is part of `unit` and not
    // of `size`.
    const int64_t idOffset = prefix + 3 + LongSizeBytes(size - prefix - 1) + kUuidLength;
    return Cut(unit, idOffset, std::ssize(unit) - idOffset - kIdLength - 1);
  }
  return std::nullopt;
}

std::optional<SeiInfo> ParseHevcAnnexPacketSeiInfo(ByteSpan packet) {
  for (ByteSpan unit; !(unit = FromStartCode(packet)).empty();) {
    if (unit.size() < 7) {
      ZudLogPrint(LOG_DEBUG, kTag,
                  "CModuleFFMpegQueueSourcer::ParseHevcAnnexPacketSeiInfo invalid nal.");
      break;
    }
    packet = unit.subspan(StartCodeLength(unit));
    if (IsHevcUserData(packet)) return ReadHevcUserData(packet);
  }
  return std::nullopt;
}

std::optional<SeiInfo> ParseHvccPacketSeiInfo(ByteSpan packet, ByteSpan hvcC) {
  if (hvcC.size() < 22) return std::nullopt;
  const size_t prefix = (hvcC[21] & 3) + 1;
  for (ByteSpan unit; !(unit = TakeUnit(packet, prefix)).empty();) {
    if (IsHevcUserData(unit.subspan(prefix))) return ReadHevcUserData(unit.subspan(prefix));
  }
  return std::nullopt;
}

std::optional<std::string> LiveSeiReader::NewText(const AVPacket& packet, int64_t ticks,
                                                  const VideoCodecInfo& codec) {
  std::optional<SeiInfo> info = GetNalSEIInfo(packet, ticks, codec);
  // A repeated id is dropped even if its text differs. An empty text doesn't become the last id.
  if (!info || info->text.empty() || info->id == mLastId) return std::nullopt;
  mLastId = std::move(info->id);
  return std::move(info->text);
}

std::optional<SeiInfo> LiveSeiReader::GetNalSEIInfo(const AVPacket& packet, int64_t ticks,
                                                    const VideoCodecInfo& codec) {
  if (packet.duration == 0) return std::nullopt;
  // A jump back of more than two seconds makes a check due at once; otherwise none would be until
  // the old time was passed again.
  const bool due =
      mInterval > 0 && (ticks < mLastCheck - kJumpBack || ticks - mInterval > mLastCheck);
  if (due) mLastCheck = ticks;
  const bool hevc = codec.codecId == AV_CODEC_ID_HEVC;
  if (!hevc && codec.codecId != AV_CODEC_ID_H264) return std::nullopt;
  if (!due && !(packet.flags & AV_PKT_FLAG_KEY)) return std::nullopt;

  const char* const name = hevc ? "h265" : "h264";
  ZudLogPrint(LOG_VERBOSE, kTag, "GetNalSEIInfo getsei %s", name);
  const ByteSpan extradata = SpanOf(codec.extradata, codec.extraSize);
  if (extradata.empty()) {
    ZudLogPrint(LOG_WARNING, kTag,
                "CModuleFFMpegQueueSourcer::GetNalSEIInfo, warining !!! no SEI on %s\n", name);
    return std::nullopt;
  }
  const ByteSpan data = SpanOf(packet.data, packet.size);
  if (IsAnnexBStart(extradata))
    return hevc ? ParseHevcAnnexPacketSeiInfo(data) : ParseAnnexbPacketSeiInfo(data);
  return hevc ? ParseHvccPacketSeiInfo(data, extradata) : ParseAvccPacketSeiInfo(data, extradata);
}
