/*
 * Turns the parameter sets stored in an avcC or hvcC record into length-prefixed NAL units and
 * puts such bytes in front of a packet. ParameterSetsOf lets NalLengthOf check the record's form,
 * then one cursor walks its lists front to back. The result is all or nothing: one truncated or
 * oversized unit empties it.
 */
#include "media/streams/slices/parameter_sets.h"

extern "C" {
#include <libavcodec/codec_par.h>
#include <libavcodec/packet.h>
#include <libavutil/error.h>
}

#include <cstring>
#include <string_view>

#include "common/osal/big_endian.h"

namespace streams {
namespace {
constexpr int kAvcLengthAt = 4;
constexpr int kHevcLengthAt = 21;

// Walks the lists behind the length field of an avcC or hvcC record.
class SetCopier {
 public:
  // Needs extradata longer than lengthAt, or the size wraps around; ParameterSetsOf makes sure of
  // it through NalLengthOf.
  SetCopier(const AVCodecParameters& codec, int lengthAt)
      : mRest(reinterpret_cast<const char*>(codec.extradata) + lengthAt + 1,
              codec.extradata_size - lengthAt - 1),
        mNalLength(NalLengthOf(codec)) {}

  uint64_t Number(size_t width) {
    const std::string_view bytes = Take(width);
    return GetBE(bytes.data(), bytes.size());
  }
  void Units(uint64_t count, bool keep) {
    for (; count > 0 && !damaged; --count) {
      const std::string_view unit = Take(Number(2));
      if (!keep) continue;
      // The record gives each unit a two-byte length, the packet mNalLength bytes: 300 bytes with
      // a one-byte length leave 300 >> 8 = 1 and count as damage.
      damaged = damaged || unit.size() >> (8 * mNalLength) != 0;
      AppendBE(mSets, mNalLength, unit.size());
      mSets += unit;
    }
  }
  std::string Sets() const { return damaged ? "" : mSets; }

  bool damaged = false;

 private:
  std::string_view Take(size_t count) {
    const std::string_view bytes = mRest.substr(0, count);
    damaged = damaged || bytes.size() < count;
    mRest.remove_prefix(bytes.size());
    return bytes;
  }

  std::string_view mRest;
  const int mNalLength;
  std::string mSets;
};

std::string AvcSets(const AVCodecParameters& codec) {
  SetCopier copier(codec, kAvcLengthAt);
  // The low five bits alone count the sets: 0xE1 & 31 = 1.
  const uint64_t sequenceSets = copier.Number(1) & 31;
  copier.Units(sequenceSets, true);
  const uint64_t pictureSets = copier.Number(1);
  copier.Units(pictureSets, true);
  return sequenceSets > 0 && pictureSets > 0 ? copier.Sets() : "";
}

std::string HevcSets(const AVCodecParameters& codec) {
  SetCopier copier(codec, kHevcLengthAt);
  for (uint64_t arrays = copier.Number(1); arrays > 0; --arrays) {
    const uint64_t type = copier.Number(1) & 63;
    // VPS, SPS and PPS are copied and SEI units skipped; an array of another type gives up the
    // whole result.
    const bool isParameterSet = type >= 32 && type <= 34, isSei = type == 39 || type == 40;
    if (!isParameterSet && !isSei) return {};
    copier.Units(copier.Number(2), isParameterSet);
  }
  return copier.Sets();
}
}  // namespace

int NalLengthOf(const AVCodecParameters& codec) {
  if (codec.codec_id != AV_CODEC_ID_H264 && codec.codec_id != AV_CODEC_ID_HEVC) return 0;
  const int at = codec.codec_id == AV_CODEC_ID_H264 ? kAvcLengthAt : kHevcLengthAt;
  // An Annex B stream begins with a zero byte and so gives 0. In a record the low two bits hold
  // the length less one: 0xFF gives 3 + 1 = 4.
  return codec.extradata_size > at && codec.extradata[0] == 1 ? (codec.extradata[at] & 3) + 1 : 0;
}

std::string ParameterSetsOf(const AVCodecParameters& codec) {
  if (NalLengthOf(codec) == 0) return {};
  return codec.codec_id == AV_CODEC_ID_H264 ? AvcSets(codec) : HevcSets(codec);
}

int PrependToPacket(AVPacket& packet, const std::string& bytes) {
  // Growing the packet changes its size, so the old one is kept for the move. With 30 bytes before
  // a 40-byte packet, bytes 0 to 39 go to 30 to 69, which overlap: hence memmove.
  const int size = packet.size;
  if (av_packet_make_writable(&packet) < 0 ||
      av_grow_packet(&packet, static_cast<int>(bytes.size())) < 0)
    return AVERROR(ENOMEM);
  std::memmove(packet.data + bytes.size(), packet.data, size);
  std::memcpy(packet.data, bytes.data(), bytes.size());
  return 0;
}

}  // namespace streams
