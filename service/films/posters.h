#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>

// Each of the makers leaves the file kPosterFile or kMarkFile in `folder`. They block, and give
// false when they fail.
namespace service {

struct Shape {
  const char* name;
  int width;
  int height;
  bool showsName;  // the client writes its own text over the others
};
inline constexpr Shape kWide{"wide", 640, 360, true};
inline constexpr Shape kTall{"tall", 400, 600, true};
inline constexpr Shape kSquare{"square", 320, 320, false};
inline constexpr Shape kBanner{"banner", 1400, 560, false};
inline constexpr Shape kShapes[] = {kWide, kTall, kSquare, kBanner};

inline constexpr const char* kPosterFile = "poster.jpg";
inline constexpr const char* kMarkFile = "mark.png";

bool makeFramePoster(const std::filesystem::path& film, int64_t atMilliseconds, const Shape& shape,
                     const std::filesystem::path& folder, const std::function<bool()>& isHopeless);
bool makeSamplePoster(int mood, unsigned seed, const std::string& name, const Shape& shape,
                      const std::filesystem::path& folder);
// The badge for a poster's corner.
bool makeMark(const std::filesystem::path& folder);

}  // namespace service
