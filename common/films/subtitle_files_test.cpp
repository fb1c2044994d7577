/*
 * Checks which subtitles a film gets, and in which order, in two ways: foundBeside() puts files on
 * disk for subtitlesBeside(), while the last two tests hand plain lists of names to SubtitleFiles.
 * Lists are compared in order, so a change in ranking fails a case as a wrong match does.
 */
#include "common/films/subtitle_files.h"

#include <gmock/gmock.h>

#include "common/osal/whole_file.h"
#include "tests/support/temp_folder.h"

namespace service {
namespace {

namespace fs = std::filesystem;
using Names = std::vector<std::string>;

// `files` and the result are relative to the folder of `film`, which itself exists only if listed.
// Empty files will do, but they must exist, as only regular files are taken for subtitles.
Names foundBeside(const fs::path& film, const Names& files) {
  const support::TempFolder root;
  const fs::path folder = (root / film).parent_path();
  for (const std::string& name : files) {
    create_directories((folder / name).parent_path());
    EXPECT_TRUE(WriteWholeFile(folder / name, ""));
  }
  Names found;
  // No case has Russian subtitles, so the ranks left are: "Film.srt" 1, "Film.English.srt" 2,
  // "Film.de.srt" 3.
  for (const SubtitleFile& file : subtitlesBeside(root / film, "ru"))
    found.push_back(fs::path(file.path).lexically_relative(folder));
  return found;
}

// "Film 2.mkv" keeps Film from having the folder alone; without it "other.srt" would be found too.
// A trailer doesn't, so "words.ass" is found beside one.
TEST(SubtitleFiles, OfAFilmAreThoseNamedAfterItOrAloneWithIt) {
  const struct {
    const char* what;
    Names beside;  // the film "Heat/Film.mkv"
    Names found;
  } cases[] = {
      {"names and languages",
       {"Film 2.mkv", "Film.de.srt", "Film.English.srt", "Film.srt", "Film 2.srt", "other.srt"},
       {"Film.srt", "Film.English.srt", "Film.de.srt"}},
      {"what is neither a film nor subtitles",
       {"Film 2.mkv", "Film.nfo", "Film.jpg", "Film.English.nfo", "Film.srt", "Film.English.srt"},
       {"Film.srt", "Film.English.srt"}},
      {"names in another case",
       {"Film 2.mkv", "film.SRT", "FILM.en.srt", "FILM 2.srt"},
       {"film.SRT", "FILM.en.srt"}},
      {"another film whose name differs in its case",
       {"Film.mkv", "film.mkv", "Film.en.srt", "film.srt", "film.de.srt", "FILM.fr.srt",
        "Subs/film/2.srt"},
       {"Film.en.srt", "FILM.fr.srt"}},
      {"another film that differs in its format too",
       {"Film.mkv", "film.avi", "Film.srt", "film.srt"},
       {"Film.srt"}},
      {"the film itself, named in another case", {"film.mkv", "film.srt"}, {"film.srt"}},
      {"another film with a longer name", {"Film.2.MP4", "Film.2.srt", "Film.2.en.srt"}, {}},
      {"the film again in another format", {"Film.mp4", "Film 2.mkv", "Film.SRT"}, {"Film.SRT"}},
      {"a folder of its own, with a trailer",
       {"Film-trailer.mkv", "Film-trailer.srt", "words.ass"},
       {"words.ass"}},
      {"folders for subtitles",
       {"Film 2.mkv", "Subs/Film/2_English.srt", "Subs/Film.de.vtt", "Subs/Film 2/2_English.srt"},
       {"Subs/Film/2_English.srt", "Subs/Film.de.vtt"}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    EXPECT_EQ(foundBeside("Heat/Film.mkv", c.beside), c.found);
  }
}

// Folders such as "subs" are dropped from the keys: "Heat/subs/Film.srt" and its film both become
// "heat/film".
TEST(SubtitleFiles, OfAFilmInAFolderForSubtitlesAreFoundBesideIt) {
  const struct {
    const char* film;
    Names beside;
    Names found;
  } cases[] = {{"subs/Film.mkv", {"Film 2.mkv", "Film.srt", "Film 2.srt"}, {"Film.srt"}},
               {"字幕/Subs/Film.mkv",
                {"Subs/Film.de.srt", "English.srt"},
                {"English.srt", "Subs/Film.de.srt"}},
               {"subs/film.mkv", {"Film.mkv", "film.mkv", "Film.srt", "film.srt"}, {"film.srt"}}};
  for (const auto& c : cases) {
    EXPECT_EQ(foundBeside(fs::path("Heat") / c.film, c.beside), c.found) << c.film;
  }
}

// Each film is the only one in its folder, yet gets nothing: two folders have shelf names, and
// "Dark.S01E01" is an episode.
TEST(SubtitleFiles, OfAFolderForAllFilmsBelongToNoneByThemselves) {
  const Names films = {"Downloads/Film.mkv", "桌面/Film.mkv", "Dark/Dark.S01E01.mkv"};
  const SubtitleFiles files(films,
                            {"Downloads/other.srt", "桌面/other.srt", "Dark/Dark.S01E02.srt"});
  for (const std::string& film : films) EXPECT_TRUE(files.of(film, "en").empty()) << film;
}

TEST(SubtitleFiles, OfFilmsWithNamesInAnotherEncodingAreTheirOwn) {
  const std::string country = "桌面/\xB9\xFA\xC8\xCB", great = "桌面/\xB4\xF3\xC8\xCB";
  // The last literal is split because the "a" after \xE7 is a hex digit and would join the escape.
  const SubtitleFiles files({country + ".mkv", great + ".mkv", "Été/Heat.mkv", "Été/Alien.mkv"},
                            {country + ".srt", great + ".srt",
                             "Été/HEAT.fran\xE7"
                             "ais.srt"});
  const auto pathsOf = [&](const std::string& film) {
    Names paths;
    for (const SubtitleFile& file : files.of(film, "en")) paths.push_back(file.path);
    return paths;
  };
  EXPECT_EQ(pathsOf(country + ".mkv"), Names{country + ".srt"});
  EXPECT_EQ(pathsOf(great + ".mkv"), Names{great + ".srt"});
  // Each part of a path is folded by itself, so the odd byte in the file's name doesn't change how
  // its folder is compared.
  EXPECT_EQ(pathsOf("Été/Heat.mkv"), Names{"Été/HEAT.fran\xE7"
                                           "ais.srt"});
}

}  // namespace
}  // namespace service
