#pragma once

#include <filesystem>
#include <string>

// The made-up landscapes that the sample films and their posters show: a sky with a sun or a moon,
// and ridges of hills that fade into its haze.
namespace service {

inline constexpr int kMoods = 8;   // the light of a landscape: dawn, noon, night …
inline constexpr int kRidges = 4;  // from the farthest to the nearest

struct Scene {
  int mood = 0;
  unsigned seed = 0;  // shapes the hills and places the sun
  int width = 0;
  int height = 0;
  int turnOfHue = 0;  // degrees
};

// Row by row, each pixel as the bytes red, green, blue and 255.
std::string paintScene(const Scene& scene);
// These write PAM pictures, and give false when they can't.
bool paintSky(const Scene& scene, const std::filesystem::path& file);
// The lower half of the scene, clear above the ridge. It is longer by `journey` pixels, behind
// which the same view begins again.
bool paintRidge(const Scene& scene, int ridge, int journey, const std::filesystem::path& file);

}  // namespace service
