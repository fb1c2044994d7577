#pragma once

#include <filesystem>
#include <string>

// The clips that all sample videos map onto: one journey along the hills for each mood, with a
// tune for each language. All of these block, and give false when they fail.
namespace service {

// Is part of the names in the cache. Count it up when clips or posters change their look.
inline constexpr const char* kSampleEdition = "3";
inline constexpr int kSampleSeconds = 40;

struct SampleQuality {
  const char* file;
  int width;
  int height;
};
inline constexpr SampleQuality kSampleQualities[] = {
    {"high.mp4", 1024, 576}, {"middle.mp4", 640, 360}, {"low.flv", 448, 252}};

// Makes the files of all qualities.
bool makeSampleClips(int mood, const std::filesystem::path& folder);
// Makes them in the second language, from those in `originals`.
bool dubSampleClips(const std::filesystem::path& originals, const std::filesystem::path& folder);

// As SubRip.
std::string sampleSubtitle();

}  // namespace service
