#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "media/platform/hdr_tones.h"

struct AVFrame;
struct SwsContext;

// An 8-bit planar 4:2:0 picture. Y, U and V lie back to back in one block, a row of U or V is half
// as long as one of Y, and the rows are an even number: whoever copies GetBytesPerRow() ×
// GetHeight() bytes from the base address has all of it. It goes with its last pointer.
class PixelBuffer : public std::enable_shared_from_this<PixelBuffer> {
 public:
  static constexpr int kPlanes = 3;

  // Null for a size that no picture has, or when memory is short. The pixels are not cleared.
  static std::shared_ptr<PixelBuffer> Create(int32_t width, int32_t height);
  ~PixelBuffer();
  PixelBuffer(const PixelBuffer&) = delete;
  PixelBuffer& operator=(const PixelBuffer&) = delete;

  // For whoever was lent the buffer and wants to keep it.
  std::shared_ptr<PixelBuffer> Retain() { return shared_from_this(); }
  // The pixels are in main memory all the time.
  void Lock() const {}
  void Unlock() const {}

  int32_t GetWidth() const { return mWidth; }
  int32_t GetHeight() const { return mHeight; }
  uint8_t* GetBaseAddress() const { return mPixels; }
  int32_t GetBytesPerRow() const { return mLumaStride / 2 * 3; }

  uint8_t* GetBaseAddressOfPlane(int plane) const;
  int32_t GetBytesPerRowOfPlane(int plane) const {
    return plane == 0 ? mLumaStride : mLumaStride / 2;
  }
  int32_t GetWidthOfPlane(int plane) const { return plane == 0 ? mWidth : (mWidth + 1) / 2; }
  int32_t GetHeightOfPlane(int plane) const { return plane == 0 ? mHeight : mHeight / 2; }

  // See FrameDescriptor.
  bool HasHdColours() const { return mbHdColours; }

 private:
  friend class PixelBufferFiller;

  PixelBuffer(int32_t width, int32_t height);

  const int32_t mWidth;
  const int32_t mHeight;
  const int32_t mLumaStride;
  uint8_t* const mPixels;
  bool mbHdColours = false;
};

bool IsPlanar420(const AVFrame& frame);
// Whether the frame's planes are those of a pixel buffer already, wherever they lie: planar 4:2:0
// of the limited range.
bool NeedsNoConversion(const AVFrame& frame);
// The same with 10 bits in words of 16.
bool HasOnlyMoreBits(const AVFrame& frame);
// Whether its 4:2:0 picture has the colour matrix of HD, BT.709, and not that of BT.601.
bool HasHdColours(const AVFrame& frame);

// Puts decoded frames of any format into pixel buffers. Keep one for a film: it holds the tables of
// the conversion. For one thread at a time.
class PixelBufferFiller {
 public:
  // False when the buffer was made for another size, or the format can't be converted.
  bool Fill(PixelBuffer& buffer, const AVFrame& frame);

 private:
  struct FreeScaler {
    void operator()(SwsContext* scaler) const;
  };

  bool Convert(PixelBuffer& buffer, const AVFrame& frame);
  bool ConvertTones(PixelBuffer& buffer, const AVFrame& frame);
  // To planes of the given format, in the video range.
  bool Scale(const AVFrame& frame, int format, uint8_t* const* planes, const int* strides);

  HdrTones mHdrTones;
  std::shared_ptr<AVFrame> mDeep;  // the frame as the tones take it, if it isn't so itself
  std::unique_ptr<SwsContext, FreeScaler> mScaler;
  // What it is for: format, width, height, if in full range, and the format to make.
  std::array<int, 5> mConversion{};
};
