#pragma once

// Looks into H.264 and H.265 data. All of it may be malformed: where it ends too early, a function
// stops as it would at the end of good data.

#include <cstdint>
#include <span>
#include <vector>

using ByteSpan = std::span<const uint8_t>;

// For sizes as FFmpeg keeps them. Nothing for a null pointer or a negative size.
inline ByteSpan SpanOf(const uint8_t* data, int64_t size) {
  return data && size > 0 ? ByteSpan(data, static_cast<size_t>(size)) : ByteSpan();
}

enum StartCodeForm : int32_t { START_CODE_FOUR_BYTES, START_CODE_THREE_BYTES };

// The first byte of the first start code that something follows, or `end`. A code with more zeros
// before its 01 than its form has may be missed.
const uint8_t* FindStartCode(const uint8_t* begin, const uint8_t* end, int32_t form);
// The same for either form.
const uint8_t* FindNextStartCode(const uint8_t* begin, const uint8_t* end);
bool IsAnnexBStart(ByteSpan data);
// The units between the start codes, each from its header on. None unless a start code comes first.
std::vector<ByteSpan> SplitAnnexB(ByteSpan data);

// H.264 with start codes.

// The start code of the first SPS that a PPS follows, or null.
const uint8_t* GetSPSPPSPtr(ByteSpan sample);
bool IsStartByIFrame(ByteSpan sample);
bool HasIDRFrame(ByteSpan sample);
bool IsSPSPPSOnly(ByteSpan sample);

// Both look at the units up to the first slice and store the type of the last. They answer 1 for a
// key frame, SEI or parameter sets, else the unit's reference indicator: 0 when no other picture
// needs this one.
int32_t GetAnnexbStreamNalInfo(ByteSpan sample, int32_t* nalType);
int32_t GetMP4StreamNalInfo(ByteSpan sample, ByteSpan avcC, int32_t* nalType);

// Conversions. Start codes are written with four bytes.

// The sets come without start codes. Empty when the SPS is too short to have a level.
std::vector<uint8_t> GetAVCCFromSPSPPS(ByteSpan sps, ByteSpan pps);
// The parameter sets of an avcC or hvcC record, as far as they are whole.
std::vector<uint8_t> GetAnnexbSPSPPSFromExtradata(ByteSpan avcC);
std::vector<uint8_t> GetAnnexbFromHvccExtradata(ByteSpan hvcC);
// ME_FAILED when a length is cut off, ME_WRONG_STATE when it is more than what follows it.
int32_t LengthPrefixedToAnnexB(ByteSpan sample, int32_t lengthSize, std::vector<uint8_t>* out);

struct HevcSps {
  int32_t width = 0;  // as coded, before cropping
  int32_t height = 0;
  int32_t profile = 0;
  int32_t level = 0;
};

// `payload` begins behind the unit's two header bytes. What was read before a failure is stored;
// luma and chroma of different depth count as one.
bool ParseHevcSps(ByteSpan payload, HevcSps* sps);
