/*
 * Turns a film into numbered segment files by way of the ffmpeg program. cutFilm() probes the
 * file, settles the segment length, lets copyTracks() run ffmpeg, and then reads back the list
 * that ffmpeg wrote beside the segments. cutPlaylist() shares copyTracks(), but probes nothing and
 * leaves ffmpeg's own HLS playlist as its result.
 */
#include "service/film_cutter.h"

#include <algorithm>
#include <cmath>
#include <fstream>

#include "common/osal/number_text.h"
#include "service/films/ffmpeg.h"

namespace service {
namespace {

namespace fs = std::filesystem;

constexpr const char* kSegmentList = "segments.csv";
constexpr int64_t kSegmentsOfALongFilm = 20;
constexpr int64_t kShortestSegmentSeconds = 2;
// Clients take a segment without a duration for a damaged entry.
constexpr int64_t kLeastToldMilliseconds = 1;

int64_t toMilliseconds(const std::string& seconds) {
  return std::llround(LeadingReal(seconds) * 1000);
}

bool copyTracks(const fs::path& file, const fs::path& folder,
                const std::vector<std::string>& output) {
  // An absolute path can be taken neither for an option nor for a protocol.
  // clang-format off
  std::vector<std::string> arguments = {
      "-i", fs::absolute(file), "-map", "0:V:0", "-map", "0:a:0?", "-map_chapters", "-1",
      "-c", "copy", "-map_metadata", "-1"};  // a time code would become a third track
  // clang-format on
  arguments.insert(arguments.end(), output.begin(), output.end());
  // ffmpeg runs inside `folder`, so the bare names in `output` land there; a relative input path
  // would be looked up there too.
  return runFfmpeg(folder, std::move(arguments));
}

}  // namespace

// From lines of file name, start and end.
std::vector<Segment> segmentsIn(const fs::path& folder) {
  std::vector<Segment> segments;
  std::ifstream lines(folder / kSegmentList);
  // Names such as "0.mp4" hold no commas, so plain splitting will do. Without a list the result is
  // empty; a listed file that is gone makes file_size() throw.
  for (std::string name, start, end; std::getline(lines, name, ',') &&
                                     std::getline(lines, start, ',') && std::getline(lines, end);) {
    // Both ends are rounded before the subtraction, so errors don't add up: 0 to 2.0004 and on to
    // 4.0008 give 2000 and 2001, together 4001.
    const int64_t milliseconds = toMilliseconds(end) - toMilliseconds(start);
    segments.push_back({folder / name, static_cast<int64_t>(fs::file_size(folder / name)),
                        std::max(milliseconds, kLeastToldMilliseconds)});
  }
  return segments;
}

std::optional<Film> cutFilm(const fs::path& file, const fs::path& folder, int segmentSeconds) {
  const auto facts = probeFilm(file);
  if (!facts) return std::nullopt;
  const std::string container = containerOf(file);
  // Two hours give 7200 / 20 = 360 seconds; half a minute gives 1, which is raised to 2.
  const int64_t seconds =
      segmentSeconds > 0
          ? segmentSeconds
          : std::max(kShortestSegmentSeconds, facts->milliseconds / 1000 / kSegmentsOfALongFilm);
  if (!copyTracks(file, folder,
                  {"-f", "segment", "-segment_time", std::to_string(seconds), "-reset_timestamps",
                   "1", "-segment_format_options", "strict=experimental",  // for FLAC sound
                   "-segment_list", kSegmentList, "%d." + container})) {
    return std::nullopt;
  }
  Film film{
      "", "", container, facts->width, facts->height, facts->milliseconds, segmentsIn(folder)};
  return film.segments.empty() ? std::nullopt : std::optional(film);
}

bool cutPlaylist(const fs::path& file, const fs::path& folder) {
  // Copied tracks are cut at key frames, so 6 seconds is a target and a segment may be longer.
  return copyTracks(file, folder,
                    {"-f", "hls", "-hls_time", "6", "-hls_playlist_type", "vod",
                     "-hls_segment_filename", "%d.ts", kPlaylistFile});
}

}  // namespace service
