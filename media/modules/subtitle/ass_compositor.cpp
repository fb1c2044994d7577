/*
 * Turns libass's linked list of coverage masks into one picture. CompositeAssImages works out how
 * far the track moves up, Draw clips each mask to the picture, and Blend lays each of its pixels
 * over what earlier masks left.
 */
#include "media/modules/subtitle/ass_compositor.h"

extern "C" {
#include <ass/ass.h>
}

#include <algorithm>
#include <array>

namespace {
constexpr int kBytesPerPixel = 4;
constexpr int kLineGap = 2;

void Blend(uint8_t* pixel, const std::array<uint32_t, 3>& color, uint32_t coverage) {
  const uint32_t under = pixel[3];
  // An empty pixel takes the colour as it is. This also keeps alpha below from being 0, by which
  // it divides.
  if (under == 0) {
    std::ranges::copy(color, pixel);
    pixel[3] = coverage;
    return;
  }
  // Coverage 128 over alpha 128 gives 255 - 127 * 127 / 255 = 192, and white over black then
  // becomes 128 * 255 / 192 = 170. Alpha rounds up, so no colour exceeds 255.
  const uint32_t alpha = 255 - (255 - under) * (255 - coverage) / 255;
  for (int i = 0; i < 3; ++i)
    pixel[i] = (coverage * color[i] + pixel[i] * (255 - coverage) * under / 255) / alpha;
  pixel[3] = alpha;
}

void Draw(const ASS_Image& image, int top, uint8_t* picture, int width, int height) {
  const std::array<uint32_t, 3> color{image.color >> 24, image.color >> 16 & 0xff,
                                      image.color >> 8 & 0xff};
  // The lowest byte of libass's colour is transparency, 0 being opaque.
  const uint32_t opacity = 255 - (image.color & 0xff);
  const int rows = std::min(image.h, height - top);
  const int columns = std::min(image.w, width - image.dst_x);
  for (int64_t row = 0; row < rows; ++row) {
    const uint8_t* mask = image.bitmap + row * image.stride;
    uint8_t* line = picture + (top + row) * width * kBytesPerPixel;
    // A mask that begins at -3 starts with its column 3. The top needs no such step, as the caller
    // lets no mask begin above the picture.
    for (int column = std::max(-image.dst_x, 0); column < columns; ++column)
      Blend(line + (image.dst_x + column) * kBytesPerPixel, color, mask[column] * opacity / 255);
  }
}
}  // namespace

std::vector<uint8_t> CompositeAssImages(const ASS_Image& first, int32_t width, int32_t height,
                                        int32_t trackIndex) {
  std::vector<uint8_t> picture(static_cast<size_t>(width) * height * kBytesPerPixel);
  // With a first mask 40 high, track 1 moves up by 42 rows and track 2 by 84.
  const int shift = trackIndex * (first.h + kLineGap);
  for (const ASS_Image* image = &first; image; image = image->next) {
    // One mask above the edge empties the whole picture, including what was drawn before it. The
    // result keeps its full size, so it isn't taken for no picture.
    if (image->h > 0 && image->dst_y < shift) return std::vector<uint8_t>(picture.size());
    Draw(*image, image->dst_y - shift, picture.data(), width, height);
  }
  return picture;
}
