#pragma once

// Moves 4:2:0 pictures between semi-planar layouts and three planes back to back. Widths are bytes.
// All answer ME_FAILED when a buffer is too small or the form is unknown.

#include <cstdint>
#include <span>

enum PictureForm : int32_t {
  // Chroma in pairs behind the luma; the first byte of a pair belongs to the second plane.
  PICTURE_FORM_SEMI_PLANAR = 21,
  // Luma in tiles of 16 × 32 bytes, chroma pairs in tiles of 16 × 16; here the first byte belongs
  // to the first plane. The width is a multiple of 16.
  PICTURE_FORM_TILED = 0x7F000001,
};

struct PictureSize {
  int32_t lumaWidth = 0;
  int32_t chromaWidth = 0;
  int32_t height = 0;
};

// From `form` to planes.
int32_t ConvertSemi420(std::span<uint8_t> out, std::span<const uint8_t> in, PictureSize size,
                       int32_t form);
// From planes to `form`, which can't be the tiled one.
int32_t InverseConvert(std::span<uint8_t> out, std::span<const uint8_t> in, PictureSize size,
                       int32_t form);
int32_t ConvertToSemi420(std::span<uint8_t> out, std::span<const uint8_t> in, PictureSize size);
