/*
 * Turns the names in a folder on disk into titles: a film file at the top becomes a title with one
 * video, and a subfolder becomes a show whose videos are the film files in it, down to its
 * seasons. scanOwnFilms lists the top folder and hands subfolders to addEpisodes, which lists them
 * in turn. Both pass the listing of a file's own folder to videoOf, since subtitles are looked for
 * there. Nothing is kept between calls, so ids come from paths or names.
 */
#include "service/films/own_films.h"

#include <algorithm>
#include <map>
#include <set>

#include "common/osal/ascii_text.h"
#include "service/samples.h"
#include "service/texts.h"

namespace service {
namespace {

namespace fs = std::filesystem;
using IsFilm = std::function<bool(const fs::path&)>;

constexpr std::string_view kFilmEndings[] = {".mp4", ".flv", ".m4v", ".mkv",  ".mov", ".webm",
                                             ".avi", ".ts",  ".mts", ".m2ts", ".mpg", ".mpeg",
                                             ".3gp", ".f4v", ".wmv", ".ogv"};
constexpr std::string_view kSubtitleEndings[] = {".srt", ".ass", ".ssa", ".vtt"};
constexpr int kLevelsOfAShow = 2;  // its folder, and those of its seasons

// The endings must be in lower case, as the file's own is lowered before it is compared: "A.MKV"
// counts as ".mkv".
bool endsIn(const fs::path& file, const auto& endings) {
  return std::ranges::count(endings, LowerCase(file.extension().native())) > 0;
}

bool isDigit(char c) { return c >= '0' && c <= '9'; }

// Sorts "2" before "10", whatever the case.
std::string naturalKey(std::string_view name) {
  // Runs of digits are filled up with zeros to this width: "2" becomes 19 zeros and a 2, "10" 18
  // zeros and a 10. "02" and "2" get the same key, so callers that need a fixed order have to add
  // something to it.
  constexpr size_t kDigits = 20;
  std::string key;
  for (size_t i = 0; i < name.size(); ++i) {
    if (isDigit(name[i]) && (i == 0 || !isDigit(name[i - 1]))) {
      const size_t digits = std::min(name.find_first_not_of("0123456789", i), name.size()) - i;
      key.append(kDigits - std::min(digits, kDigits), '0');
    }
    key += LowerCase(name[i]);
  }
  return key;
}

// What is not hidden in one folder, in natural order.
struct Listing {
  std::vector<fs::path> filmsAndFolders;
  std::set<fs::path> folders;
  std::set<fs::path> filmStems;
  std::map<std::string, fs::path> subtitles;  // by file name
};

// A folder that can't be opened gives an empty listing, and an error on the way ends it with what
// was found so far.
Listing list(const fs::path& folder) {
  Listing listing;
  std::set<std::pair<std::string, fs::path>> sorted;
  std::error_code error, ignored;
  for (fs::directory_iterator each(folder, error); !error && each != end(each);
       each.increment(error)) {
    const fs::path& path = each->path();
    if (path.filename().native().starts_with('.')) continue;
    if (each->is_directory(ignored)) {
      listing.folders.insert(path);
      sorted.emplace(naturalKey(path.filename().native()), path);
    } else if (each->is_regular_file(ignored)) {
      if (endsIn(path, kSubtitleEndings)) listing.subtitles[path.filename()] = path;
      if (!endsIn(path, kFilmEndings)) continue;
      listing.filmStems.insert(path.stem());
      sorted.emplace(naturalKey(path.stem().native()), path);
    }
  }
  for (const auto& [key, path] : sorted) listing.filmsAndFolders.push_back(path);
  return listing;
}

// Hashes the path within the root, so the id survives a move of the whole folder but not a new
// name of the file.
std::string hashedId(char kind, const fs::path& path, const fs::path& root) {
  return kind + md5Text(path.lexically_relative(root).native()).substr(0, 16);
}

Video videoOf(const fs::path& file, const Listing& listing, const fs::path& root) {
  Video video{hashedId('V', file, root), validUtf8(file.stem()), 1, file};
  // "NAME.srt", or with a language between: "NAME.en.srt". "NAME.2.srt" may be another film's.
  const std::string start = file.stem().native() + ".";
  for (auto each = listing.subtitles.lower_bound(start);
       each != listing.subtitles.end() && each->first.starts_with(start); ++each) {
    const fs::path stem = each->second.stem();
    // A subtitle with a longer stem is taken while there is none yet; one with exactly the film's
    // stem replaces it. "Heat.en.srt" comes first in the map, then "Heat.srt" takes its place.
    const bool isSpare = video.subtitle.empty() && !listing.filmStems.contains(stem);
    if (stem == file.stem() || isSpare) video.subtitle = each->second;
  }
  return video;
}

void addEpisodes(Title& show, const fs::path& folder, int levels, const fs::path& root,
                 const IsFilm& isFilm) {
  const Listing listing = list(folder);
  for (const fs::path& path : listing.filmsAndFolders) {
    if (listing.folders.contains(path)) {
      // With two levels "Show/Season 1/a.mkv" is found, but "Show/Season 1/More/b.mkv" is not.
      if (levels > 1) addEpisodes(show, path, levels - 1, root, isFilm);
    } else if (isFilm(path)) {
      show.videos.push_back(videoOf(path, listing, root));
      // Numbers run on through the seasons, whatever the file names say.
      show.videos.back().number = static_cast<int>(show.videos.size());
    }
  }
}

bool canBeId(const std::string& name) {
  const auto isLetterOrDigit = [](char c) {
    return isDigit(c) || (LowerCase(c) >= 'a' && LowerCase(c) <= 'z');
  };
  // Clients take an address with "m3u8" anywhere in it for a playlist's.
  return name.size() <= 32 && std::ranges::all_of(name, isLetterOrDigit) &&
         !name.starts_with(samples::kIdPrefix) && !findPlaylist(name) &&
         name.find("m3u8") == name.npos;
}

}  // namespace

std::vector<Title> scanOwnFilms(const fs::path& folder, const IsFilm& isFilm) {
  std::vector<Title> titles;
  std::set<std::string> takenNames;
  const Listing listing = list(folder);
  for (const fs::path& path : listing.filmsAndFolders) {
    if (listing.folders.contains(path)) {
      Title show{hashedId('S', path, folder), validUtf8(path.filename()), kSeries, true};
      addEpisodes(show, path, kLevelsOfAShow, folder, isFilm);
      if (!show.videos.empty()) titles.push_back(std::move(show));
    } else if (isFilm(path)) {
      Video video = videoOf(path, listing, folder);
      // "Heat.mkv" and "Heat.mp4" both want the id "Heat": the first in order gets it and the
      // other keeps its hash.
      if (canBeId(video.name) && takenNames.insert(video.name).second) video.id = video.name;
      titles.push_back({video.id, video.name, kFilms, false, {video}});
    }
  }
  return titles;
}

}  // namespace service
