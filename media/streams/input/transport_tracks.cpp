#include "media/streams/input/transport_tracks.h"

extern "C" {
#include <libavutil/crc.h>
}

#include <algorithm>

namespace streams {
namespace {
constexpr uint8_t kSync = 0x47;
constexpr uint8_t kProgramTable = 2;
constexpr size_t kHeaderSize = 4;
constexpr size_t kTableHeadSize = 12;
constexpr size_t kTrackHeadSize = 5;
constexpr size_t kChecksumSize = 4;
constexpr size_t kMostChanges = 1000;
constexpr int kFirstFurther = 0x1f00;  // hardly any stream uses these
constexpr int kLastFurther = 0x1fef;

int Number(std::span<const uint8_t> field) { return (field[0] & 0x1f) << 8 | field[1]; }
size_t Length(std::span<const uint8_t> field) { return (field[0] & 0x0f) << 8 | field[1]; }

void SetNumber(std::span<uint8_t> field, int number) {
  field[0] = static_cast<uint8_t>((field[0] & 0xe0) | number >> 8);
  field[1] = static_cast<uint8_t>(number);
}

uint32_t Checksum(std::span<const uint8_t> bytes) {
  return av_crc(av_crc_get_table(AV_CRC_32_IEEE), UINT32_MAX, bytes.data(), bytes.size());
}

size_t TableSize(std::span<const uint8_t> table) { return 3 + Length(table.subspan(1)); }

// The programme table that begins in this packet, as far as it lies there, or nothing.
std::span<uint8_t> FindTable(std::span<uint8_t> packet) {
  const bool begins = packet[1] & 0x40, hasFields = packet[3] & 0x20;
  size_t at = kHeaderSize + (hasFields ? 1 + packet[4] : 0);
  if (!begins || at >= packet.size()) return {};
  at += 1 + packet[at];
  if (at + kTableHeadSize > packet.size() || packet[at] != kProgramTable) return {};
  const std::span<uint8_t> table = packet.subspan(at);
  return table.first(std::min(table.size(), TableSize(table)));
}
}  // namespace

const TransportTracks::Numbers& TransportTracks::NumbersAt(int64_t position) const {
  return std::prev(mChanges.upper_bound(position))->second;
}

void TransportTracks::Renumber(std::span<uint8_t> bytes, int64_t position) {
  const size_t begin = (kPacketSize - position % kPacketSize) % kPacketSize;
  for (size_t at = begin; at + kHeaderSize <= bytes.size(); at += kPacketSize) {
    const auto packet = bytes.subspan(at, std::min<size_t>(kPacketSize, bytes.size() - at));
    if (packet[0] != kSync) continue;
    if (packet.size() == kPacketSize) ReadTable(packet, position + at);
    const Numbers& numbers = NumbersAt(position + at);
    const auto found = numbers.find(Number(packet.subspan(1)));
    if (found != numbers.end()) SetNumber(packet.subspan(1), found->second);
  }
}

void TransportTracks::ReadTable(std::span<uint8_t> packet, int64_t position) {
  const std::span<uint8_t> table = FindTable(packet);
  if (table.size() < kTableHeadSize + kChecksumSize) return;
  // One that goes on in further packets reaches FFmpeg as it is, and so must its tracks.
  if (table.size() < TableSize(table)) return SetNumbers(position, {});
  if (Checksum(table) != 0) return;
  Numbers numbers = NumbersAt(position);
  const size_t end = table.size() - kChecksumSize;
  for (size_t at = kTableHeadSize + Length(table.subspan(10)); at + kTrackHeadSize <= end;
       at += kTrackHeadSize + Length(table.subspan(at + 3))) {
    const int track = Number(table.subspan(at + 1));
    numbers[track] = NumberFor(track, table[at]);
    SetNumber(table.subspan(at + 1), numbers[track]);
  }
  SetNumbers(position, std::move(numbers));
  const uint32_t checksum = Checksum(table.first(end));
  for (size_t i = 0; i < kChecksumSize; ++i)
    table[end + i] = static_cast<uint8_t>(checksum >> 8 * i);  // FFmpeg computes it byte-swapped
}

void TransportTracks::SetNumbers(int64_t position, Numbers numbers) {
  if (numbers != NumbersAt(position)) mChanges[position] = std::move(numbers);
  if (mChanges.size() > kMostChanges) mChanges.erase(std::next(mChanges.begin()));
}

int TransportTracks::NumberFor(int track, uint8_t type) {
  if (mFirstTypes.try_emplace(track, type).first->second == type) return track;
  const int next = kFirstFurther + static_cast<int>(mFurther.size());
  if (next > kLastFurther) return track;
  return mFurther.try_emplace({track, type}, next).first->second;
}

}  // namespace streams
