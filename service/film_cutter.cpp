#include "service/film_cutter.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <fstream>
#include <map>
#include <sstream>

#include "common/osal/number_text.h"

namespace service {
namespace {

namespace fs = std::filesystem;

constexpr int64_t kSegmentsOfALongFilm = 20;
constexpr int64_t kShortestSegmentSeconds = 2;
// Clients take a segment without a duration for a damaged entry.
constexpr int64_t kLeastToldMilliseconds = 1;

// Runs a program, without a shell, with its standard output in a file.
bool run(std::vector<std::string> words, const fs::path& output) {
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, output.c_str(),
                                   O_WRONLY | O_CREAT | O_TRUNC, 0644);
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);  // our connections
  pid_t child = 0;
  const int error = posix_spawnp(&child, arguments[0], &files, nullptr, arguments.data(), environ);
  posix_spawn_file_actions_destroy(&files);
  if (error != 0) return false;

  int status = -1;
  while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
  }
  return status == 0;
}

int64_t toMilliseconds(const std::string& seconds) {
  return std::llround(LeadingReal(seconds) * 1000);
}

bool probe(const fs::path& file, const fs::path& folder, Film& film) {
  const fs::path facts = folder / "facts.txt";
  if (!run({"ffprobe", "-v", "error", "-select_streams", "V:0", "-show_entries",
            "stream=width,height:format=duration", "-of", "default=noprint_wrappers=1", file},
           facts)) {
    return false;
  }
  std::map<std::string, std::string> values;
  std::ifstream lines(facts);
  for (std::string name; std::getline(lines, name, '=');) std::getline(lines, values[name]);
  film.width = LeadingInt32(values["width"]);
  film.height = LeadingInt32(values["height"]);
  film.milliseconds = toMilliseconds(values["duration"]);
  return film.width > 0 && film.height > 0;
}

// From lines of file name, start and end.
std::vector<Segment> readSegmentList(const fs::path& list) {
  std::vector<Segment> segments;
  std::ifstream lines(list);
  for (std::string name, start, end; std::getline(lines, name, ',') &&
                                     std::getline(lines, start, ',') && std::getline(lines, end);) {
    const fs::path file = list.parent_path() / name;
    const int64_t milliseconds = toMilliseconds(end) - toMilliseconds(start);
    segments.push_back({file, static_cast<int64_t>(fs::file_size(file)),
                        std::max(milliseconds, kLeastToldMilliseconds)});
  }
  return segments;
}

std::string idOf(const fs::path& file, int64_t segmentSeconds) {
  std::ostringstream identity;
  identity << file << fs::file_size(file) << ' '
           << fs::last_write_time(file).time_since_epoch().count() << ' ' << segmentSeconds;
  std::ostringstream id;
  id << std::hex << std::uppercase << std::hash<std::string>{}(identity.str());
  return id.str();
}

}  // namespace

std::optional<Film> cutFilm(const fs::path& file, const fs::path& folder, int segmentSeconds) {
  // An absolute path can be taken neither for an option nor for a protocol.
  const fs::path input = fs::absolute(file);
  Film film;
  film.name = file.stem();
  film.container = file.extension() == ".flv" ? "flv" : "mp4";
  if (!probe(input, folder, film)) return std::nullopt;

  const int64_t seconds =
      segmentSeconds > 0
          ? segmentSeconds
          : std::max(kShortestSegmentSeconds, film.milliseconds / 1000 / kSegmentsOfALongFilm);
  film.id = idOf(input, seconds);
  const fs::path list = folder / "segments.csv";
  // clang-format off
  const bool cut = run({"ffmpeg", "-v", "error", "-nostdin", "-i", input,
                        "-map", "0:V:0", "-map", "0:a:0?", "-map_chapters", "-1", "-c", "copy",
                        "-map_metadata", "-1",  // a time code would become a third track
                        "-f", "segment", "-segment_time", std::to_string(seconds),
                        "-reset_timestamps", "1", "-segment_list", list,
                        folder / ("%d." + film.container)},
                       "/dev/null");
  // clang-format on
  if (cut) film.segments = readSegmentList(list);
  return film.segments.empty() ? std::nullopt : std::optional(film);
}

}  // namespace service
