#include "media/libnetcache/download/flv_packets.h"

#include <algorithm>
#include <utility>

#include "common/osal/big_endian.h"
#include "common/osal/number_text.h"

using namespace std::string_view_literals;

namespace {
// Sound and pictures, then the size of no tag before the first.
constexpr std::string_view kFileHeader = "FLV\1\5\0\0\0\x09\0\0\0\0"sv;
constexpr size_t kTagHeaderSize = 11;
constexpr size_t kTagTrailerSize = 4;
// How far sound and pictures may be out of order, and how far back a live server's key frame lies.
constexpr int64_t kInterleaveMs = 1000;
constexpr int64_t kLiveRepeatMs = 20'000;
// Some servers go on at the key frame after the time asked for. What comes twice is dropped.
constexpr int64_t kResumeLeadMs = 10'000;

uint32_t ReadBigEndian(std::string_view bytes) {
  return static_cast<uint32_t>(GetBE(bytes.data(), bytes.size()));
}

// Not metadata, nor the configuration of AAC, H.264 or HEVC, nor a server's mark around a seek.
bool IsFrame(uint8_t type, std::string_view body) {
  constexpr int kAac = 10, kAvc = 7, kHevc = 12, kCommandFrame = 5;
  if (type == FlvPackets::kScript || body.size() < 2) return false;
  const int high = static_cast<uint8_t>(body[0]) >> 4, low = body[0] & 0xf;
  if (type == FlvPackets::kAudio) return high != kAac || body[1] != 0;
  return high != kCommandFrame && ((low != kAvc && low != kHevc) || body[1] != 0);
}
}  // namespace

DL_ChunkHeader RtmpStartOf(const DL_Strings& headers) {
  constexpr std::string_view kPrefix = DL_RTMP_START_PREFIX;
  for (std::string_view text : headers) {
    if (!text.starts_with(kPrefix) || std::ranges::count(text, '/') != 2) continue;
    return {.stream = LeadingInt32(text.substr(text.find('/') + 1)),
            .chunkIndex = LeadingInt32(text.substr(text.rfind('/') + 1)),
            .timestamp = LeadingInteger(text.substr(kPrefix.size()))};
  }
  return {-1, -1, -1};
}

FlvPackets::FlvPackets(const DL_ChunkHeader& start, Sink sink)
    : mSink(std::move(sink)),
      mPosition{start.stream, std::max(start.chunkIndex, 0), std::max<int64_t>(start.timestamp, 0)},
      mNeedsFileHeader(start.chunkIndex < 0),
      mCatchingUp(start.stream == kAudio || start.stream == kVideo) {}

int32_t FlvPackets::playFrom() const {
  const int64_t timeMs = mPosition.timestamp - (mCatchingUp ? kResumeLeadMs : 0);
  return static_cast<int32_t>(std::clamp<int64_t>(timeMs, 0, INT32_MAX));
}

void FlvPackets::add(uint8_t type, uint32_t timestamp, std::string_view body) {
  if (type == kAggregate) return addAggregate(timestamp, body);
  addTag(type, timestamp, body);
}

// FLV tags on a clock of their own: the first has the message's time stamp.
void FlvPackets::addAggregate(uint32_t timestamp, std::string_view tags) {
  const auto timeOf = [](std::string_view tag) {
    return ReadBigEndian(tag.substr(7, 1)) << 24 | ReadBigEndian(tag.substr(4, 3));
  };
  if (tags.size() < kTagHeaderSize) return;
  const uint32_t shift = timestamp - timeOf(tags);
  while (tags.size() >= kTagHeaderSize) {
    const size_t size = ReadBigEndian(tags.substr(1, 3));
    if (size > tags.size() - kTagHeaderSize) return;
    addTag(tags[0], timeOf(tags) + shift, tags.substr(kTagHeaderSize, size));
    tags.remove_prefix(std::min(tags.size(), kTagHeaderSize + size + kTagTrailerSize));
  }
}

void FlvPackets::addTag(uint8_t type, uint32_t timestamp, std::string_view body) {
  if (body.empty() || (type != kAudio && type != kVideo && type != kScript)) return;
  if (!IsFrame(type, body)) return send(type, timestamp, body);
  const DL_ChunkHeader frame = nameFrame(type, timestamp);
  if (wasDelivered(frame)) return;
  mPosition = frame;
  send(type, timestamp, body);
}

DL_ChunkHeader FlvPackets::nameFrame(uint8_t type, uint32_t timestamp) {
  DL_ChunkHeader& last = mLastFrames.try_emplace(type, DL_ChunkHeader{type, 0, -1}).first->second;
  last = {type, last.timestamp == timestamp ? last.chunkIndex + 1 : 0, timestamp};
  return last;
}

bool FlvPackets::wasDelivered(const DL_ChunkHeader& frame) {
  if (!mCatchingUp) return false;
  const int64_t aheadMs = frame.timestamp - mPosition.timestamp;
  const bool sameStream = frame.stream == mPosition.stream;
  const bool passed = aheadMs > (sameStream ? 0 : kInterleaveMs);
  const bool newClock = !mRecorded && aheadMs < -kLiveRepeatMs;
  const bool isNamed = sameStream && aheadMs == 0 && frame.chunkIndex == mPosition.chunkIndex;
  mCatchingUp = !passed && !newClock && !isNamed;
  return mCatchingUp || isNamed;
}

void FlvPackets::send(uint8_t type, uint32_t timestamp, std::string_view body) {
  mPacket.assign(reinterpret_cast<const char*>(&mPosition), sizeof(mPosition));
  if (std::exchange(mNeedsFileHeader, false)) mPacket += kFileHeader;
  mPacket += static_cast<char>(type);
  AppendBE(mPacket, 3, body.size());
  AppendBE(mPacket, 3, timestamp);
  AppendBE(mPacket, 1, timestamp >> 24);
  AppendBE(mPacket, 3, 0);  // the stream id
  mPacket += body;
  AppendBE(mPacket, kTagTrailerSize, kTagHeaderSize + body.size());
  mSink(mPacket);
}
