#include "service/films/blu_ray.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "common/osal/ascii_text.h"
#include "common/osal/whole_file.h"

namespace service {
namespace {

namespace fs = std::filesystem;

constexpr uintmax_t kLargestFile = 4 << 20;  // what is larger is no playlist

struct Playlist {
  int64_t length = 0;
  std::vector<std::string> clips;
};

// Of a big endian number; 0 behind the end.
uint32_t numberAt(std::string_view bytes, size_t at, size_t size) {
  uint32_t number = 0;
  for (size_t i = 0; i < size && at + size <= bytes.size(); ++i)
    number = number << 8 | static_cast<uint8_t>(bytes[at + i]);
  return number;
}

// What can't be read in a damaged file is left out. A clip counts once: a menu shows its own again
// and again, and would else be the longest.
Playlist parse(std::string_view bytes) {
  constexpr size_t kStartAt = 8, kCountAt = 6, kItemsAt = 10;
  constexpr size_t kNameAt = 2, kNameSize = 5, kInAt = 14, kOutAt = 18, kItemSize = 22;
  Playlist playlist;
  std::set<std::string_view> met;
  if (!bytes.starts_with("MPLS")) return playlist;
  const size_t start = numberAt(bytes, kStartAt, 4);
  size_t item = start + kItemsAt;
  for (uint32_t left = numberAt(bytes, start + kCountAt, 2); left > 0; --left) {
    if (item + kItemSize > bytes.size()) break;
    const std::string_view clip = bytes.substr(item + kNameAt, kNameSize);
    if (met.insert(clip).second) {
      playlist.clips.emplace_back(clip);
      playlist.length +=
          int64_t{numberAt(bytes, item + kOutAt, 4)} - numberAt(bytes, item + kInAt, 4);
    }
    item += 2 + numberAt(bytes, item, 2);
  }
  return playlist;
}

// Of the files and folders there, whatever the case of their names.
std::vector<fs::path> entriesOf(const fs::path& folder, std::string_view ending) {
  std::vector<fs::path> entries;
  std::error_code error;
  for (fs::directory_iterator each(folder, error); !error && each != end(each);
       each.increment(error)) {
    if (LowerCase(each->path().filename().native()).ends_with(ending))
      entries.push_back(each->path());
  }
  std::ranges::sort(entries);
  return entries;
}

}  // namespace

std::vector<std::string> filmOfBluRay(const fs::path& disc) {
  Playlist film;
  for (const fs::path& folder : entriesOf(disc, "playlist")) {
    for (const fs::path& file : entriesOf(folder, ".mpls")) {
      std::error_code error;
      if (!fs::is_regular_file(file, error) || fs::file_size(file, error) > kLargestFile) continue;
      Playlist playlist = parse(ReadWholeFile(file).value_or(""));
      if (playlist.length > film.length) film = std::move(playlist);
    }
  }
  return film.clips;
}

}  // namespace service
