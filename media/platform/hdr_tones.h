#pragma once

#include <array>
#include <cstdint>

struct AVFrame;
class PixelBuffer;

// Makes pictures of high dynamic range into ones for a usual screen, with BT.709's colours; shown
// as they are, they would be grey. The luma alone decides, so that a picture costs little more than
// a copy, and strong colours come out only nearly right.
class HdrTones {
 public:
  // PQ and HLG as decoders give them: planar 4:2:0 of 10 bits in the video range.
  static bool Takes(const AVFrame& frame);
  // The buffer has the frame's size.
  void Fill(PixelBuffer& buffer, const AVFrame& frame);

 private:
  static constexpr int kCodes = 1024;

  void Prepare(int transfer);
  void FillChroma(PixelBuffer& buffer, const AVFrame& frame, int plane) const;

  int mTransfer = 0;  // what the tables are for
  std::array<uint8_t, kCodes> mLuma{};
  std::array<std::array<int32_t, kCodes>, 2> mGain{};  // of blue and red, in 256ths, by the luma
};
