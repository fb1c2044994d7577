#pragma once

// What the video output hands to the RenderCallback of its settings. The record, and all it points
// to, is valid only during the call, but for a picture whose owner is kept.

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

enum RenderEvent : int {
  RENDER_EVENT_FRAME,         // FrameDescriptor; on the video consumer's thread
  RENDER_EVENT_DISPLAY_SIZE,  // DisplaySize, to be filled; on any thread
  RENDER_EVENT_OVERLAY,       // OverlayPicture; on a subtitle thread
};

enum FrameKind : uint8_t { FRAME_KIND_SOFTWARE, FRAME_KIND_PIXEL_BUFFER };

// A picture, always planar 4:2:0, and of 8 bits unless it says otherwise.
struct FrameDescriptor {
  // Software: the planes back to back, stride × height bytes of Y, then stride × height / 2 of U
  // and of V; null when the settings say that the renderer reads `planes`.
  // Pixel buffer: the PixelBuffer.
  void* data = nullptr;
  FrameKind kind = FRAME_KIND_SOFTWARE;
  std::array<int32_t, 3> strides{};
  int32_t width = 0;
  int32_t height = 0;
  // Y, U and V where they lie, for both kinds. Odd sizes of U and V are rounded up.
  std::array<const uint8_t*, 3> planes{};
  // Each sample has 10 bits, in a word of 16. Only a renderer that reads planes gets such a
  // picture: it scales it at less cost than a copy of 8 bits. For others there is ToEightBits.
  bool deep = false;
  int64_t timeMs = 0;
  double pixelAspect = 1;  // a pixel's width over its height
  int32_t rotation = 0;    // by how much to turn it clockwise: 0, 90, 180 or 270 degrees
  bool hdColours = false;  // the colour matrix is BT.709's, else BT.601's
  std::shared_ptr<const void> owner{};  // the planes stay while somebody holds it
};

struct DisplaySize {
  int32_t width = 0;
  int32_t height = 0;
  double covered = 0;  // how much of the picture's height the controls cover, from below
};

// Drawn subtitles. The receiver may move the pixels out.
struct OverlayPicture {
  std::vector<uint8_t> pixels{};  // red, green, blue, straight alpha; none hides the subtitles
  int32_t width = 0;
  int32_t height = 0;
  int32_t layer = 1;  // one for each subtitle file; a picture replaces only that of its layer
};
