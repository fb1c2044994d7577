/*
 * Finds a clip's place in the main film by reading the playlists of the disc around it.
 * placeOnBluRay() goes up two folders from the clip, parses the playlist files and keeps the
 * longest that shows no clip twice. Nothing is remembered between calls, so each question about a
 * clip on a disc reads the playlists anew. Damage is not reported: it leaves a playlist with fewer
 * clips and less length.
 */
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

struct Playlist {
  int64_t length = 0;
  std::vector<std::string> clips;  // "00012"

  // A menu's loop, for one.
  bool repeats() const { return std::set(clips.begin(), clips.end()).size() < clips.size(); }
};

// Of a big endian number; 0 behind the end.
uint32_t numberAt(std::string_view bytes, size_t at, size_t size) {
  uint32_t number = 0;
  for (size_t i = 0; i < size && at + size <= bytes.size(); ++i)
    number = number << 8 | static_cast<uint8_t>(bytes[at + i]);
  return number;
}

// What can't be read in a damaged file is left out.
Playlist parse(std::string_view bytes) {
  constexpr size_t kStartAt = 8, kCountAt = 6, kItemsAt = 10;
  // Offsets count from the item's length field. 22 is where the out time ends, 18 + 4; the item
  // itself may go on.
  constexpr size_t kNameAt = 2, kNameSize = 5, kInAt = 14, kOutAt = 18, kItemSize = 22;
  Playlist playlist;
  if (!bytes.starts_with("MPLS")) return playlist;
  const size_t start = numberAt(bytes, kStartAt, 4);
  size_t item = start + kItemsAt;
  for (uint32_t left = numberAt(bytes, start + kCountAt, 2); left > 0; --left) {
    if (item + kItemSize > bytes.size()) break;
    playlist.clips.emplace_back(bytes.substr(item + kNameAt, kNameSize));
    // In ticks of 45 kHz. With 64 bits an out time before the in time counts as negative and
    // doesn't wrap.
    playlist.length +=
        int64_t{numberAt(bytes, item + kOutAt, 4)} - numberAt(bytes, item + kInAt, 4);
    // The length leaves out its own two bytes: 27 puts the next item 29 bytes further on.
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

int placeOnBluRay(const fs::path& clip) {
  const fs::path disc = clip.parent_path().parent_path();
  if (!EqualsIgnoringCase(disc.filename().native(), "bdmv")) return 0;
  Playlist film;
  for (const fs::path& folder : entriesOf(disc, "playlist")) {
    for (const fs::path& file : entriesOf(folder, ".mpls")) {
      Playlist playlist = parse(ReadWholeFile(file).value_or(""));
      // Of equal lengths the first in sorted order stays, and a playlist of length 0 is not taken.
      if (playlist.length > film.length && !playlist.repeats()) film = std::move(playlist);
    }
  }
  const auto place = std::ranges::find(film.clips, clip.stem().native());
  return place == film.clips.end() ? 0 : static_cast<int>(place - film.clips.begin()) + 1;
}

}  // namespace service
