#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace service {

struct Segment {
  std::filesystem::path file;
  int64_t size = 0;
  int64_t milliseconds = 0;
};

// One quality of a video, in segments.
struct Film {
  std::string name;       // under which the library finds it
  std::string id;         // hexadecimal; another for each film, each edit and each way of cutting
  std::string container;  // "mp4" or "flv"
  int width = 0;
  int height = 0;
  int64_t milliseconds = 0;
  std::vector<Segment> segments;
  // What it was cut from, for whoever takes any film. A DVD's lies in several. None for a sample.
  std::vector<std::filesystem::path> files = {};
};

// Cuts a film's first video and sound tracks at key frames into `folder`, with ffmpeg and without
// encoding. Each segment is a whole file whose time starts at 0. With 0 seconds the length of the
// segments suits that of the film. Blocks; nothing when the file is no film. Name and id stay
// empty.
std::optional<Film> cutFilm(const std::filesystem::path& file, const std::filesystem::path& folder,
                            int segmentSeconds);

// What cutFilm() has left in a folder.
std::vector<Segment> segmentsIn(const std::filesystem::path& folder);

// Cuts the same tracks into an HLS playlist, kPlaylistFile, with the segments "0.ts", "1.ts" …
inline constexpr const char* kPlaylistFile = "index.m3u8";
bool cutPlaylist(const std::filesystem::path& file, const std::filesystem::path& folder);

}  // namespace service
