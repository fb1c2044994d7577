/*
 * Paints hilly landscapes, the same picture for the same scene: the mood picks the palette, and
 * the seed places sun, stars and hills through a hash. Layers go onto a canvas from back to front,
 * sky first, then the ridges from far to near. The result is either one whole picture as RGBA
 * bytes, or sky and single ridges saved apart as PAM files, so that they can be moved against each
 * other.
 */
#include "service/films/scenery.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <fstream>
#include <numbers>
#include <utility>

namespace service {
namespace {

struct Colour {
  float red, green, blue;
};

constexpr Colour rgb(uint32_t value) {
  return {float(value >> 16), float(value >> 8 & 0xFF), float(value & 0xFF)};
}

constexpr struct Mood {
  Colour zenith, horizon, sun, haze, ground;
  bool hasStars;
} kLights[kMoods] = {
    {rgb(0x3B2F6B), rgb(0xFF9E6D), rgb(0xFFF0C2), rgb(0xC2627A), rgb(0x221A3D), false},
    {rgb(0x2E86C9), rgb(0xD5F0F2), rgb(0xFFFDF0), rgb(0x7DB8C4), rgb(0x123F47), false},
    {rgb(0x070F2E), rgb(0x3F69A8), rgb(0xEEF3FF), rgb(0x2F4F8A), rgb(0x060B1E), true},
    {rgb(0xD9663B), rgb(0xFFDC9A), rgb(0xFFF9E3), rgb(0xE29A5B), rgb(0x4A1F1C), false},
    {rgb(0x3F8F8A), rgb(0xEEF0C0), rgb(0xFFFCE0), rgb(0x8DBB8E), rgb(0x12332B), false},
    {rgb(0x1A1145), rgb(0xD765A6), rgb(0xFFE3EE), rgb(0x80408F), rgb(0x140C2E), true},
    {rgb(0x7C9BD9), rgb(0xFFDAD6), rgb(0xFFFFFF), rgb(0xC3A9CE), rgb(0x33345F), false},
    {rgb(0x051E2B), rgb(0x35B39C), rgb(0xE6FFF5), rgb(0x1D7A78), rgb(0x04141D), true},
};

// Shares beyond 0 to 1 are cut off, and the sky, the sun's disc and the slopes rely on it.
Colour mix(Colour from, Colour to, float share) {
  share = share < 0 ? 0 : share > 1 ? 1 : share;
  return {from.red + (to.red - from.red) * share, from.green + (to.green - from.green) * share,
          from.blue + (to.blue - from.blue) * share};
}

// The same brightness in another hue.
Colour turned(Colour colour, float radians) {
  // Splits the colour into brightness and two colour differences, and rotates only these. A grey
  // has none, so it stays as it is.
  const float grey = 0.299f * colour.red + 0.587f * colour.green + 0.114f * colour.blue;
  const float blue = (colour.blue - grey) / 1.772f, red = (colour.red - grey) / 1.402f;
  const float newBlue = blue * std::cos(radians) - red * std::sin(radians);
  const float newRed = blue * std::sin(radians) + red * std::cos(radians);
  return {std::clamp(grey + 1.402f * newRed, 0.f, 255.f),
          std::clamp(grey - 0.344f * newBlue - 0.714f * newRed, 0.f, 255.f),
          std::clamp(grey + 1.772f * newBlue, 0.f, 255.f)};
}

Mood moodOf(const Scene& scene) {
  // The index is used as it comes, so it must lie from 0 to kMoods - 1.
  Mood mood = kLights[scene.mood];
  for (Colour* colour : {&mood.zenith, &mood.horizon, &mood.sun, &mood.haze, &mood.ground}) {
    *colour = turned(*colour, float(scene.turnOfHue) * std::numbers::pi_v<float> / 180);
  }
  return mood;
}

// From 0 to 1, and always the same for the same arguments.
float chance(unsigned seed, unsigned index) {
  uint32_t bits = seed * 0x9E3779B1u + index * 0x85EBCA6Bu;
  bits = (bits ^ bits >> 16) * 0x7FEB352Du;
  bits = (bits ^ bits >> 15) * 0x846CA68Bu;
  // The top 24 bits fit a float exactly, so 1 itself is never reached.
  return float((bits ^ bits >> 16) >> 8) / float(1 << 24);
}

// A line of hills around 0: waves of ever finer grain, each weaker than the one before. It
// repeats itself when x has passed so many knots.
float hills(unsigned seed, float x, unsigned knots, float roughness) {
  float height = 0;
  float weight = 1;
  // x and knots double together, so that all octaves close at the same place: with 3 knots, x = 3
  // falls on knot 3 % 3 = 0, then on 6 % 6 = 0. knots must not be 0, nor x negative.
  for (unsigned octave = 0; octave < 6; ++octave, x *= 2, knots *= 2, weight *= roughness) {
    const auto knot = static_cast<unsigned>(x);
    const float along = x - float(knot);
    height += weight * (std::lerp(chance(seed + octave, knot % knots),
                                  chance(seed + octave, (knot + 1) % knots),
                                  along * along * (3 - 2 * along)) -
                        0.5f);
  }
  return height;
}

class Canvas {
 public:
  Canvas(int width, int height) : mWidth(width), mHeight(height), mBytes(4ul * width * height, 0) {}

  // Lays the colour over what is there.
  void put(int x, int y, Colour colour, float cover = 1) {
    // Stars at the right border reach one pixel too far, which would otherwise land in the next
    // row.
    if (x < 0 || x >= mWidth || y < 0 || y >= mHeight) return;
    auto* pixel = reinterpret_cast<uint8_t*>(mBytes.data()) + 4 * (y * mWidth + x);
    // Over a painted pixel the colour is blended and stays opaque. On an empty one there is
    // nothing to blend with, so the cover is kept as alpha for a later overlay: 0.5 gives 127.
    if (cover < 1 && pixel[3] > 0) {
      colour = mix({float(pixel[0]), float(pixel[1]), float(pixel[2])}, colour, cover);
      cover = 1;
    }
    pixel[0] = uint8_t(colour.red);
    pixel[1] = uint8_t(colour.green);
    pixel[2] = uint8_t(colour.blue);
    pixel[3] = uint8_t(255 * cover);
  }

  int width() const { return mWidth; }
  // Leaves the canvas without pixels, so nothing may be put or saved afterwards.
  std::string takePixels() { return std::move(mBytes); }

  bool save(const std::filesystem::path& path) const {
    std::ofstream file(path, std::ios::binary);
    file << "P7\nWIDTH " << std::to_string(mWidth) << "\nHEIGHT " << std::to_string(mHeight)
         << "\nDEPTH 4\nMAXVAL 255\nTUPLTYPE RGB_ALPHA\nENDHDR\n"
         << mBytes;
    // Closing writes out what is still buffered, so that a failure there shows in good() too.
    file.close();
    return file.good();
  }

 private:
  const int mWidth;
  const int mHeight;
  std::string mBytes;
};

void drawStars(const Scene& scene, Canvas& canvas) {
  for (unsigned star = 0; star < unsigned(scene.width * scene.height / 2000); ++star) {
    const float height = chance(scene.seed + 1, star);
    const int x = int(chance(scene.seed + 2, star) * float(scene.width));
    const int y = int(height * 0.6f * float(scene.height));
    // Stars fade towards the horizon.
    const float light = (1 - height) * chance(scene.seed + 3, star);
    for (int dot = 0; dot < 4; ++dot) canvas.put(x + dot % 2, y + dot / 2, rgb(0xFFFFFF), light);
  }
}

void drawSky(const Scene& scene, Canvas& canvas) {
  const Mood mood = moodOf(scene);
  const auto height = float(scene.height);
  const float sunX = float(scene.width) * (0.2f + 0.6f * chance(scene.seed, 1));
  const float sunY = height * (0.25f + 0.25f * chance(scene.seed, 2));
  const float radius =
      float(std::min(scene.width, scene.height)) * (0.06f + 0.09f * chance(scene.seed, 3));
  for (int y = 0; y < scene.height; ++y) {
    // The horizon's colour is reached at 66% of the height, row 238 of 360, and kept below.
    const Colour air = mix(mood.zenith, mood.horizon, std::pow(float(y) / height / 0.66f, 1.4f));
    for (int x = 0; x < scene.width; ++x) {
      const float dx = float(x) - sunX, dy = float(y) - sunY;
      const float outside = std::sqrt(dx * dx + dy * dy) - radius;
      const float glow = 0.4f / (1 + std::max(outside, 0.f) / radius * 1.6f);
      // The second term draws the disc with a smooth rim: 1 from half a pixel inside, 0.5 on the
      // rim, 0 half a pixel outside. Beyond it the glow takes over, from 0.4 downwards.
      canvas.put(x, y, mix(air, mood.sun, std::max(glow * glow * 2.5f, 0.5f - outside)));
    }
  }
  if (mood.hasStars) drawStars(scene, canvas);
}

// The canvas shows the scene from row `top` down. The ridge repeats itself after `period` pixels.
void drawRidge(const Scene& scene, int ridge, int top, int period, Canvas& canvas) {
  const Mood mood = moodOf(scene);
  const auto height = float(scene.height);
  const float nearness = float(ridge) / (kRidges - 1);
  const Colour crest = mix(mood.haze, mood.ground, nearness);
  const Colour valley = mix(crest, mood.horizon, 0.45f * (1 - nearness));
  const float level = height * (0.62f + 0.25f * nearness);
  const float roughness = 0.3f + 0.2f * chance(scene.seed, 4);
  // Rounded up to a whole number, or the ridge would not meet itself after a period. The farthest
  // ridge of a 640x360 poster has 1280 / 360 * 4 = 14.2, so 15 knots.
  const float knots = std::ceil(float(period) / height * (4 - 2 * nearness));
  for (int x = 0; x < canvas.width(); ++x) {
    const float along = float(x) / float(period) * knots;
    // hills uses six seeds in a row, so steps of 16 keep the ridges from sharing any.
    const float edge =
        level + 0.15f * height * hills(scene.seed + 16 * ridge, along, unsigned(knots), roughness);
    for (int y = int(edge); y < scene.height; ++y) {
      const Colour colour = mix(crest, valley, (float(y) - level) / height * 6 + 0.3f);
      // Smooths the crest: with the edge at 200.3, row 200 is covered by 0.7 and row 201 fully.
      canvas.put(x, y - top, colour, std::min(float(y) + 1 - edge, 1.f));
    }
  }
}

}  // namespace

std::string paintScene(const Scene& scene) {
  Canvas canvas(scene.width, scene.height);
  drawSky(scene, canvas);
  for (int ridge = 0; ridge < kRidges; ++ridge) drawRidge(scene, ridge, 0, 2 * scene.width, canvas);
  return canvas.takePixels();
}

bool paintSky(const Scene& scene, const std::filesystem::path& file) {
  Canvas canvas(scene.width, scene.height);
  drawSky(scene, canvas);
  return canvas.save(file);
}

bool paintRidge(const Scene& scene, int ridge, int journey, const std::filesystem::path& file) {
  // Holds only the lower half, and one picture's width more than the journey. As the ridge repeats
  // after the journey, a window moved that far shows again what it showed at the start. Without a
  // journey the period is the width, since it must not be 0.
  Canvas canvas(scene.width + journey, scene.height / 2);
  drawRidge(scene, ridge, scene.height / 2, journey > 0 ? journey : scene.width, canvas);
  return canvas.save(file);
}

}  // namespace service
