#pragma once

#include <array>
#include <cstdint>

struct AVFrame;
class PixelBuffer;

// Makes pictures of high dynamic range into ones for a usual screen, with BT.709's colours; shown
// as they are, they would be grey. The way through red, green and blue is gone once for each sample
// of chroma, and its four lumas are shifted by what the colour changes.
class HdrTones {
 public:
  // Whether the picture is one of PQ or HLG.
  static bool Has(const AVFrame& frame);
  // Whether it is so in the usual format: planar 4:2:0 of 10 bits in the video range.
  static bool Takes(const AVFrame& frame);
  // The buffer has the size of the frame, which must be one to take.
  void Fill(PixelBuffer& buffer, const AVFrame& frame);

 private:
  static constexpr int kCodes = 1024;
  static constexpr int kLightSteps = 4096;

  void Prepare(int transfer);
  void FillSpan(PixelBuffer& buffer, const AVFrame& frame, int row, int from, int count) const;

  int mTransfer = 0;                    // what the tables are for
  std::array<uint8_t, kCodes> mLuma{};  // of a grey
  std::array<float, kCodes> mLight{};   // of a channel, in steps
  std::array<int16_t, kLightSteps> mLevel{};
};
