#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace service {

// An idle one takes only the processor time that nobody else wants.
enum class Priority { kNormal, kIdle };

// Runs the ffmpeg program in `folder`, without a shell, and waits for it: until `isHopeless`, which
// is asked now and then.
bool runFfmpeg(const std::filesystem::path& folder, std::vector<std::string> arguments,
               const std::function<bool()>& isHopeless = {}, Priority priority = Priority::kNormal);
// For the program's end, which waits for nothing that is being made.
void stopFfmpeg();

struct FilmFacts {
  int width = 0;
  int height = 0;
  int64_t milliseconds = 0;
  bool canBeCut = true;  // into segments, and loses nothing by it

  bool operator==(const FilmFacts&) const = default;
};

// Reads the file's head. Nothing when it is no film.
std::optional<FilmFacts> probeFilm(const std::filesystem::path& file);

// Of the file's segments: "flv" or "mp4".
std::string containerOf(const std::filesystem::path& file);

}  // namespace service
