#include "common/films/subtitle_files.h"

#include <algorithm>
#include <cstdlib>

#include "common/films/film_endings.h"
#include "common/films/name_text.h"
#include "common/films/names.h"
#include "common/osal/ascii_text.h"

namespace service {
namespace {

namespace fs = std::filesystem;

constexpr int kDeepestSubtitles = 2;  // "Subs/Film/2_English.srt"

// Other systems don't tell "film" from "Film". A name in another encoding keeps its bytes: two of
// them could be read as one.
std::string comparable(const fs::path& path) {
  fs::path result;
  for (const fs::path& part : path) {
    const std::string& name = part.native();
    result /= isUtf8(name) ? caseless(name) : LowerCase(name);
  }
  return result;
}

// Where a film or its subtitles would lie if they lay side by side, without their ending:
// "Subs/Film/2_English.srt" belongs to "Film" as well as "Film.en.srt". Films may lie in "Subs"
// too.
fs::path placeBesideFilm(const fs::path& path) {
  fs::path place;
  for (const fs::path& part : path.parent_path()) {
    if (!isSubtitleFolder(part)) place /= part;
  }
  return place / path.stem();
}

std::string filmKey(const std::string& path) { return comparable(placeBesideFilm(path)); }

// "Film-trailer" and "Extras/Cast", but not "Film 2".
bool comesWithAFilm(const fs::path& stem) {
  const fs::path folder = stem.parent_path();
  return kindOfFile(stem.filename()) != NameKind::kFilm ||
         std::ranges::any_of(
             folder, [](const fs::path& part) { return kindOfFolder(part) != NameKind::kFilm; });
}

// Adds the films and subtitles of `root`/`path`, and what its folders for subtitles hold.
void list(const fs::path& root, const fs::path& path, int depth, std::vector<std::string>& films,
          std::vector<std::string>& subtitles) {
  std::error_code error, ignored;
  for (fs::directory_iterator each(root / path, error); !error && each != end(each);
       each.increment(error)) {
    const fs::path name = each->path().filename();
    if (name.native().starts_with('.')) continue;
    if (opensAsFilm(name)) {
      films.push_back(path / name);
    } else if (isSubtitle(name)) {
      if (each->is_regular_file(ignored)) subtitles.push_back(path / name);
    } else if ((depth > 0 || isSubtitleFolder(name)) && depth < kDeepestSubtitles &&
               each->is_directory(ignored)) {
      list(root, path / name, depth + 1, films, subtitles);
    }
  }
}

}  // namespace

SubtitleFiles::SubtitleFiles(const std::vector<std::string>& films,
                             const std::vector<std::string>& subtitles) {
  for (const std::string& path : films) mFilms.emplace(filmKey(path), path);
  for (const std::string& path : subtitles) {
    mSubtitles.emplace(comparable(placeBesideFilm(path)), path);
  }
}

// A folder such as "Downloads" holds what belongs to other films too, and that of an episode the
// subtitles of others.
bool SubtitleFiles::hasItsFolderAlone(const std::string& stem) const {
  const fs::path folder = fs::path(stem).parent_path();
  const std::string start = folder / "";
  const auto first = mSubtitles.lower_bound(start);
  if (first == mSubtitles.end() || !first->first.starts_with(start)) return false;
  if (folder.empty() || isShelfName(folder.filename()) || episodeName(fs::path(stem).filename()))
    return false;
  for (auto each = mFilms.lower_bound(start);
       each != mFilms.end() && each->first.starts_with(start); ++each) {
    const std::string& other = each->first;
    if (other != stem && !comesWithAFilm(other.substr(start.size()))) return false;
  }
  return true;
}

// "NAME.2.srt" may be that of "NAME.2.mkv".
bool SubtitleFiles::isOfAnotherFilm(const std::string& subtitle, const std::string& film) const {
  const std::string withoutLanguage = fs::path(subtitle).replace_extension();
  return subtitle != film && (mFilms.contains(subtitle) ||
                              (withoutLanguage != film && mFilms.contains(withoutLanguage)));
}

// "film.srt" is that of "film.mp4", when there is a "Film.mkv" too.
bool SubtitleFiles::isOfNamesake(const std::string& subtitle, const std::string& film) const {
  const auto [first, last] = mFilms.equal_range(filmKey(film));
  // Else the system doesn't tell them apart, and the film was named in another case.
  const bool isListed = std::any_of(first, last, [&](auto& each) { return each.second == film; });
  const std::string place = placeBesideFilm(subtitle);
  const auto isNamedAfter = [&](const std::string& path) {
    return place.starts_with(placeBesideFilm(path).native());
  };
  return isListed && !isNamedAfter(film) &&
         std::any_of(first, last, [&](auto& each) { return isNamedAfter(each.second); });
}

std::vector<SubtitleFile> SubtitleFiles::of(const std::string& film,
                                            const std::string& language) const {
  const std::string stem = filmKey(film);
  const bool isAlone = hasItsFolderAlone(stem);
  const std::string start = isAlone ? fs::path(stem).parent_path() / "" : fs::path(stem);
  std::vector<SubtitleFile> subtitles;
  for (auto each = mSubtitles.lower_bound(start);
       each != mSubtitles.end() && each->first.starts_with(start); ++each) {
    const auto& [key, path] = *each;
    const bool isNamedSo = key.starts_with(stem);
    const std::string rest = key.substr(isNamedSo ? stem.size() : start.size());
    const bool isIts = isAlone || rest.empty() || rest[0] == '.' || rest[0] == '/';
    if (isIts && !isOfAnotherFilm(key, stem) && !isOfNamesake(path, film)) {
      subtitles.push_back({path, languageIn(rest)});
    }
  }
  const auto rank = [&](const SubtitleFile& subtitle) {
    return subtitle.language == language ? 0
           : subtitle.language.empty()   ? 1
           : subtitle.language == "en"   ? 2
                                         : 3;
  };
  std::ranges::stable_sort(subtitles, {}, rank);
  return subtitles;
}

std::string desktopLanguage() {
  for (const char* name : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* value = std::getenv(name);
    if (value && *value) return languageIn(std::string(value).substr(0, 2));
  }
  return "";
}

std::vector<SubtitleFile> subtitlesBeside(const fs::path& film, const std::string& language) {
  std::error_code ignored;
  const fs::path path = fs::absolute(film, ignored).lexically_normal();
  // The folder's name tells whether it is one film's, but "Subs" tells nothing.
  fs::path named = path.parent_path();
  while (isSubtitleFolder(named.filename())) named = named.parent_path();
  const fs::path around = named.parent_path(), within = path.lexically_relative(around);
  std::vector<std::string> films, subtitles;
  list(around, within.parent_path(), 0, films, subtitles);
  std::ranges::sort(subtitles);
  auto found = SubtitleFiles(films, subtitles).of(within, language);
  for (SubtitleFile& file : found) file.path = around / file.path;
  return found;
}

}  // namespace service
