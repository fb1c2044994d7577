#include "media/rezav/utils/bitstream.h"

namespace {

// Reads a unit's payload without its emulation-prevention bytes. Past the end come zeros.
class BitReader {
 public:
  explicit BitReader(ByteSpan payload) : mLeft(payload) {}

  uint32_t Bits(int count) {
    uint32_t value = 0;
    while (count-- > 0) value = value << 1 | Bit();
    return value;
  }

  void Skip(int count) { Bits(count); }

  // 0 at the end of the data, and for a code too long for any field.
  int32_t Golomb() {
    constexpr int kMaxZeros = 30;
    int zeros = 0;
    while (zeros <= kMaxZeros && !AtEnd() && Bit() == 0) ++zeros;
    if (zeros > kMaxZeros || AtEnd()) return 0;
    return static_cast<int32_t>((1u << zeros) - 1 + Bits(zeros));
  }

 private:
  bool AtEnd() const { return mLeft.empty() && mBitsInByte == 0; }

  uint32_t Bit() {
    if (AtEnd()) return 0;
    if (mBitsInByte == 0) LoadByte();
    return mByte >> --mBitsInByte & 1;
  }

  void LoadByte() {
    if (mZeroBytes >= 2 && mLeft[0] == 3) {
      mLeft = mLeft.subspan(1);
      mZeroBytes = 0;
    }
    mByte = mLeft.empty() ? 0 : mLeft[0];
    mLeft = mLeft.subspan(mLeft.empty() ? 0 : 1);
    mZeroBytes = mByte == 0 ? mZeroBytes + 1 : 0;
    mBitsInByte = 8;
  }

  ByteSpan mLeft;
  uint8_t mByte = 0;
  int mBitsInByte = 0;
  int mZeroBytes = 0;  // in a row, up to the present byte
};

constexpr size_t kSmallestSps = 20;
constexpr int kMaxSubLayers = 6;  // besides the base layer
constexpr int kMaxSpsId = 15;
constexpr int kChroma444 = 3;

void ReadProfileTierLevel(BitReader& bits, int subLayers, HevcSps* sps) {
  constexpr int kProfileBits = 88, kLevelBits = 8, kFlagSlots = 8;
  bits.Skip(2 + 1);  // profile space, tier
  sps->profile = static_cast<int32_t>(bits.Bits(5));
  bits.Skip(32 + 4 + 44);  // compatibility flags, source flags, reserved
  sps->level = static_cast<int32_t>(bits.Bits(kLevelBits));

  int subLayerBits = 0;
  for (int i = 0; i < subLayers; ++i) {
    if (bits.Bits(1)) subLayerBits += kProfileBits;
    if (bits.Bits(1)) subLayerBits += kLevelBits;
  }
  if (subLayers > 0) bits.Skip(2 * (kFlagSlots - subLayers));
  bits.Skip(subLayerBits);
}

}  // namespace

bool ParseHevcSps(ByteSpan payload, HevcSps* sps) {
  if (payload.size() < kSmallestSps) return false;
  BitReader bits(payload);
  bits.Skip(4);  // the VPS's id
  const int subLayers = static_cast<int>(bits.Bits(3));
  if (subLayers > kMaxSubLayers) return false;
  bits.Skip(1);  // temporal id nesting
  ReadProfileTierLevel(bits, subLayers, sps);

  if (bits.Golomb() > kMaxSpsId) return false;
  const int32_t chromaFormat = bits.Golomb();
  if (chromaFormat > kChroma444) return false;
  if (chromaFormat == kChroma444) bits.Skip(1);  // separate colour planes
  sps->width = bits.Golomb();
  sps->height = bits.Golomb();

  const int croppedEdges = bits.Bits(1) ? 4 : 0;
  for (int i = 0; i < croppedEdges; ++i) bits.Golomb();
  const int32_t lumaDepth = bits.Golomb();
  return lumaDepth == bits.Golomb();
}
