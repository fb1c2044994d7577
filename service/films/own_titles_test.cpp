/*
 * Checks titlesOf with lists of paths. filesAt turns the paths into sorted OwnFiles, and shelvesOf
 * writes the resulting titles as lines that are easy to compare. The first test runs a table of
 * folder layouts through both. Most later ones call titlesOf themselves and look at what the lines
 * don't show, such as a disc's further files or the order of subtitles.
 */
#include "service/films/own_titles.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace service {
namespace {

using Lines = std::vector<std::string>;

// Size, time and id come from the place among the films in the list, so its order matters: the
// first has size 1, time 0 and id "V0", the second size 2, time 1 and "V1". The files stay
// unprobed, which makes isFilm() true for them without a width.
OwnFiles filesAt(const Lines& paths) {
  OwnFiles files;
  for (const std::string& path : paths) {
    // Just ".srt" goes to the subtitles; a path with another ending makes a film, whatever the
    // ending is.
    if (path.ends_with(".srt")) {
      files.subtitles.push_back(path);
    } else {
      const auto number = static_cast<int64_t>(files.films.size());
      files.films.push_back({path, number + 1, number, "", "V" + std::to_string(number)});
    }
  }
  // OwnFiles has to be sorted by path. Sizes were given before, so after this an index need not
  // fit a size.
  std::ranges::sort(files.films, {}, &OwnFile::path);
  std::ranges::sort(files.subtitles);
  return files;
}

// "Title", or "Title: video, video" for more than one.
Lines shelvesOf(const Lines& paths) {
  Lines lines;
  for (const Title& title : titlesOf(filesAt(paths), "/films", "en")) {
    std::string line = title.name;
    for (const Video& video : title.videos) {
      // Videos are written for shows and for films with extras, whose isShow is true as well:
      // "Heat: Heat, Heat-trailer". The first video is told by its address and gets the colon.
      if (title.isShow)
        line += (&video == &title.videos[0] ? ": " : ", ") + nameWithin(title, video);
    }
    lines.push_back(line);
  }
  return lines;
}

// In "what comes with a show" the episodes have the places (false, false, 1, 1) and (false, false,
// 1, 2), the special (false, true, 0, 1). "Aces" and "Trailer" have equal places, and the stable
// sort leaves "Aces" first because it came with the season's folder, before the extras of "Fargo"
// itself were appended.
TEST(OwnTitles, FollowTheFoldersThatPeopleHave) {
  // In "what a camera has counted" the ".MTS" files keep "BDMV" from being a disc, so they are two
  // films, and the camera's folders pass the name "Holiday" down to them. In "discs beside films"
  // the top "VIDEO_TS" has no folder to name it but the root "/films", hence the title "films".
  const struct {
    // Printed when the case fails, as the lines alone don't tell which layout was meant.
    const char* what;
    // The order counts where sizes do: "the largest.m2ts" stands second and so has size 2 against
    // 1. The expected line has the folder's name whichever file wins; the tests of discs further
    // down check the choice itself.
    Lines files;
    // In the order of take, not of the files: "8½ (1963)" comes before "12 Angry Men (1957)",
    // since 8 is filled up to 19 zeros and an 8, and 12 to 18 zeros and a 12.
    Lines titles;
  } cases[] = {
      {"films side by side, with and without blanks",
       {"The Matrix.mkv", "the.long.evening.2019.mkv", "The_Third_Man.avi", "Dr. No.mkv"},
       {"Dr. No", "the long evening 2019", "The Matrix", "The Third Man"}},
      {"a shelf of films beside a shelf of shows",
       {"Movies/Alien (1979)/alien.1979.1080p.mkv", "Movies/Heat.mkv",
        "Movies/TV Shows/Fargo/Season 01/Fargo.S01E01.mkv",
        "Movies/TV Shows/Fargo/Season 01/Fargo.S01E02.The.Rooster.Prince.1080p.mkv",
        "Movies/TV Shows/Fargo/Season 02/Fargo.S02E01.mkv"},
       {"Alien (1979)", "Fargo: 第1季 第1集, 第1季 第2集 The Rooster Prince, 第2季 第1集", "Heat"}},
      {"shelves in shelves",
       {"a/b/c/d/One.mkv", "a/b/c/d/Two.mkv", "a/b/Three.mkv"},
       {"One", "Three", "Two"}},
      {"episodes by number alone",
       {"老友记/第1集.mp4", "老友记/第2集.mp4", "老友记/第十集.mp4", "Pilots/01 Start.mkv",
        "Pilots/02 End.mkv"},
       {"Pilots: 第1集 Start, 第2集 End", "老友记: 第1集, 第2集, 第10集"}},
      {"films whose titles begin with numbers",
       {"Best/12 Angry Men (1957).mkv", "Best/21 Grams (2003).mkv", "Best/28 Days Later (2002).mkv",
        "Old/8½ (1963).mkv", "Old/9 (2009).mkv"},
       {"8½ (1963)", "9 (2009)", "12 Angry Men (1957)", "21 Grams (2003)", "28 Days Later (2002)"}},
      {"what comes with a film, and its sample",
       {"Alien/Alien.mkv", "Alien/Extras/Cast.mkv", "Alien/Making Of.mkv", "Alien/Sample/a.mkv",
        "Alien/alien-trailer.mkv", "Heat.mkv", "Heat-trailer.mkv", "sample-heat.mkv"},
       {"Alien: Alien, alien-trailer, Making Of, Cast", "Heat: Heat, Heat-trailer"}},
      {"what comes with a show",
       {"Fargo/Trailer.mkv", "Fargo/Season 1/Extras/Aces.mkv", "Fargo/Season 1/01.mkv",
        "Fargo/Season 1/02.mkv", "Fargo/Specials/Fargo.S00E01.mkv"},
       {"Fargo: 第1季 第1集, 第1季 第2集, 特别篇 第1集, Aces, Trailer"}},
      {"a sample by its title alone",
       {"Free Sample.mkv", "Heat.1995.mkv", "heat-sample.mkv", "sample.mkv"},
       {"Free Sample", "Heat 1995"}},
      {"trailers alone are films", {"Trailers/Alien-trailer.mkv"}, {"Alien-trailer"}},
      {"episodes among films",
       {"Downloads/Fargo.S01E01.mkv", "Downloads/Fargo.S01E02.mkv", "Downloads/Heat.mkv",
        "Downloads/Lost.S01.1080p/lost.s01e01.mkv", "Downloads/Lost.S02.1080p/lost.s02e01.mkv"},
       {"Fargo: 第1季 第1集, 第1季 第2集", "Heat", "Lost: 第1季 第1集, 第2季 第1集"}},
      {"an episode among films, in a folder of any name",
       {"Neu/Fargo.S01E01.mkv", "Neu/Heat.mkv", "Neu/Alien.mkv", "Lost/Lost.S01E01.mkv",
        "Lost/The Answers.mkv", "老友记/Friends.S01E01.mkv", "老友记/Friends Reunion.mkv"},
       {"Alien", "Fargo: 第1季 第1集", "Heat", "Lost: 第1季 第1集, The Answers",
        "老友记: 第1季 第1集, Friends Reunion"}},
      {"an animation with its makers' name",
       {"Mushishi/[Makers] Mushishi - 01 [1080p].mkv",
        "Mushishi/[Makers] Mushishi - 02 [1080p].mkv"},
       {"Mushishi: 第1集, 第2集"}},
      {"folders that were copied from discs",
       {"Alien/BDMV/STREAM/00001.m2ts", "Alien/BDMV/STREAM/the largest.m2ts",
        "Heat/VIDEO_TS/VTS_01_1.VOB"},
       {"Alien", "Heat"}},
      {"an animation in brackets, with its opening",
       {"[Makers] Mushishi [Ma10p_1080p]/[Makers] Mushishi [01][Ma10p_1080p][flac].mkv",
        "[Makers] Mushishi [Ma10p_1080p]/[Makers] Mushishi [02][Ma10p_1080p][flac].mkv",
        "[Makers] Mushishi [Ma10p_1080p]/[Makers] Mushishi [NCOP][Ma10p_1080p][flac].mkv"},
       {"[Makers] Mushishi: 第1集, 第2集, [NCOP][Ma10p 1080p][flac]"}},
      {"episodes with something else of their show",
       {"火影/01.mkv", "火影/02.mkv", "火影/03.mkv", "火影/剧场版.mkv"},
       {"火影: 第1集, 第2集, 第3集, 剧场版"}},
      {"a film and its sequels",
       {"Rocky/Rocky.mkv", "Rocky/Rocky 2.mkv", "Rocky/Rocky 3.mkv", "Rocky/Rocky 4.mkv"},
       {"Rocky", "Rocky 2", "Rocky 3", "Rocky 4"}},
      {"what a phone and a camera name by the date",
       {"Phone/VID-20230101-WA0001.mp4", "Phone/VID-20230101-WA0002.mp4",
        "Screen/from 2023-01-05 10-11.webm", "Screen/from 2023-01-06 10-11.webm"},
       {"from 2023-01-05 10-11", "from 2023-01-06 10-11", "VID-20230101-WA0001",
        "VID-20230101-WA0002"}},
      {"releases, two of them of one film",
       {"1917.2019.1080p.BluRay.x264-MAKERS.mkv", "[REC].2007.720p.mkv", "Dune - 1080p.mkv",
        "Dune - 2160p.mkv", "A.Proper.Man.mkv"},
       {"1917 2019", "A Proper Man", "Dune - 1080p", "Dune - 2160p", "[REC] 2007"}},
      {"a film on two CDs",
       {"Heat.CD1.avi", "Heat.CD2.avi", "Alien (1979)/a.CD1.avi", "Alien (1979)/a.CD2.avi"},
       {"Alien (1979): Alien (1979), a CD2", "Heat: Heat, CD2"}},
      {"files with two episodes",
       {"Dark/Dark.S01E01E02.mkv", "Dark/Dark.S01E03-04.1080p.mkv", "Dark/Dark.S01E05-1080p.mkv",
        "Dark/Dark.S01E06-S01E07.mkv", "熊出没/熊出没01-02.mp4", "熊出没/熊出没03-04.mp4",
        "熊猫/熊猫01-1080p.mp4", "熊猫/熊猫02-1080p.mp4",
        "Friends/Friends - 10x17-18 - The Last One.avi", "封神/第01-02集.mp4", "封神/第3集.mp4"},
       {"Dark: 第1季 第1-2集, 第1季 第3-4集, 第1季 第5集, 第1季 第6-7集",
        "Friends: 第10季 第17-18集 The Last One", "封神: 第1-2集, 第3集",
        "熊出没: 第1-2集, 第3-4集", "熊猫: 第1集, 第2集"}},
      {"an episode in two qualities",
       {"Dark/S01E01 1080p.mkv", "Dark/S01E01 2160p.mkv", "Dark/S01E02.mkv"},
       {"Dark: 第1季 第1集 S01E01 1080p, 第1季 第1集 S01E01 2160p, 第1季 第2集"}},
      {"animations side by side",
       {"[Makers] Frieren - 01 (1080p) [ABCD1234].mkv", "[Makers] Frieren - 02v2 (1080p).mkv",
        "[Others] One Piece [1071][1080p].mkv", "[Makers] Paprika (2006) [1080p].mkv"},
       {"Frieren: 第1集, 第2集", "[Makers] Paprika (2006)", "One Piece: 第1071集"}},
      {"seasons as other languages count them",
       {"Метод/1 сезон/Метод.s01.e01.avi", "Метод/2 сезон/Метод.s02.e01.avi",
        "Reiniger/1. Staffel/Folge 1.mp4", "Reiniger/2. Staffel/Folge 1.mp4"},
       {"Reiniger: 第1季 第1集, 第2季 第1集", "Метод: 第1季 第1集, 第2季 第1集"}},
      {"seasons in a folder that names them all",
       {"Lost S01-S02 1080p/Season 1/01.mkv", "Lost S01-S02 1080p/Season 1/02.mkv",
        "Lost S01-S02 1080p/Season 2/01.mkv", "Lost S01-S02 1080p/Season 2/02.mkv"},
       {"Lost S01-S02: 第1季 第1集, 第1季 第2集, 第2季 第1集, 第2季 第2集"}},
      {"discs beside films, and of one show",
       {"VIDEO_TS/VTS_01_1.VOB", "Heat.mkv", "Lost S01/Disc 1/VIDEO_TS/VTS_01_1.VOB",
        "Lost S01/Disc 2/VIDEO_TS/VTS_01_1.VOB"},
       {"films", "Heat", "Lost S01 Disc 1", "Lost S01 Disc 2"}},
      {"what a camera has counted",
       {"Holiday/PRIVATE/AVCHD/BDMV/STREAM/00000.MTS",
        "Holiday/PRIVATE/AVCHD/BDMV/STREAM/00001.MTS", "Zoo/IMG_0001.MOV", "Zoo/IMG_0002.MOV",
        "Birthday/DCIM/100CANON/MVI_0007.MOV"},
       {"Birthday", "Holiday 00000", "Holiday 00001", "Zoo IMG 0001", "Zoo IMG 0002"}},
      {"a course in chapters",
       {"Python/01 Start/001 Hello.mp4", "Python/01 Start/002 Setup.mp4",
        "Python/02 Basics/003 Names.mp4", "Python/02 Basics/004 Loops.mp4"},
       {"Python 01 Start: 第1集 Hello, 第2集 Setup", "Python 02 Basics: 第3集 Names, 第4集 Loops"}},
      {"films and parts in folders that count on",
       {"Kids/Shrek 1/Shrek 1.mkv", "Kids/Shrek 2/Shrek 2.mkv", "Course/Week 1/01.mp4",
        "Course/Week 1/02.mp4"},
       {"Course Week 1: 第1集, 第2集", "Shrek 1", "Shrek 2"}},
      {"a folder of many episodes",
       {"三国 第1-2集/三国01.mp4", "三国 第1-2集/三国02.mp4", "三国 第3集-第4集/三国03.mp4",
        "三国 第3集-第4集/三国04.mp4"},
       {"三国: 第1集, 第2集, 第3集, 第4集"}},
      {"seasons in folders that tell how many there are",
       {"Метод (1-2 сезоны)/Сезон 1/01.avi", "Метод (1-2 сезоны)/Сезон 1/02.avi",
        "Метод (1-2 сезоны)/Сезон 2/01.avi", "Метод (1-2 сезоны)/Сезон 2/02.avi"},
       {"Метод (1-2 сезоны): 第1季 第1集, 第1季 第2集, 第2季 第1集, 第2季 第2集"}},
      {"a disc of extras",
       {"Lost/Season 1/01.mkv", "Lost/Season 1/02.mkv",
        "Lost/Season 1/Bonus/VIDEO_TS/VTS_01_1.VOB"},
       {"Lost: 第1季 第1集, 第1季 第2集, 第1季 VTS 01 1"}},
      {"samples of episodes, one of them still without its episode",
       {"Fargo.S01E01/Sample/fargo.s01e01.sample.mkv", "Fargo.S01E01/fargo.s01e01.mkv",
        "Fargo.S01E02/Sample/fargo-sample.mkv"},
       {"Fargo: 第1季 第1集"}},
      {"the sample of an episode that is on its way",
       {"Fargo.S01E01/Sample/fargo-sample.mkv"},
       {"fargo-sample"}},
      {"a name that was cut in a letter", {"中国\xE4.mp4"}, {"中国\uFFFD"}},
      {"names from Chinese and Western archives",
       {"\xD6\xD0\xB9\xFA.mp4", "K\xF6ln/\xC9t\xE9.mp4", "K\xF6ln/M\xFCnchen.mp4"},
       {"Été", "München", "中国"}},
      {"a shelf from a Chinese archive",  // "电影"
       {"\xB5\xE7\xD3\xB0/Disc 1/VIDEO_TS/VTS_01_1.VOB"},
       {"Disc 1"}},
      {"a film in a folder that tells of something else",
       {"Action/Heat.mkv", "To Live/movie.mkv"},
       {"Heat", "To Live"}},
  };
  for (const auto& c : cases) EXPECT_EQ(shelvesOf(c.files), c.titles) << c.what;
}

// Compares just the number of titles: both folders must come through as titles of their own,
// whatever is shown for the broken bytes.
TEST(OwnTitles, TakeNamesThatAreNoText) {
  // The literals are split because a \x escape takes in as many hex digits as follow: "\xFF2019"
  // would be one number too large for a char, and the "d" of "disc" is a hex digit too.
  const Lines files = {
      "Trip/\xFF"
      "2019season 1\xE7\xAC\xFF"
      "19/a.mkv",
      "Trip/\xFF"
      "disc \xE7\xAC"
      "19\xC3/a.mkv"};
  // What lies behind a text in memory is another each time.
  for (int i = 0; i < 200; ++i) EXPECT_EQ(shelvesOf(files).size(), files.size());
}

TEST(OwnTitles, ADvdsFilmLiesInSeveralFiles) {
  // Sizes by place are 1 to 5. The menu "VTS_01_0" is skipped, which leaves "video_ts" with 1,
  // "vts_01" with 3 and "vts_02" with 4 + 5 = 9, so the last two files are the film.
  const auto titles = titlesOf(filesAt({"Heat/VIDEO_TS/VIDEO_TS.VOB", "Heat/VIDEO_TS/VTS_01_0.VOB",
                                        "Heat/VIDEO_TS/VTS_01_1.VOB", "Heat/VIDEO_TS/VTS_02_1.VOB",
                                        "Heat/VIDEO_TS/VTS_02_2.VOB"}),
                               "/films", "en");
  // Stops the test on an empty result, where titles[0] would read past the end.
  ASSERT_EQ(titles.size(), 1u);
  EXPECT_EQ(titles[0].videos[0].file, "/films/Heat/VIDEO_TS/VTS_02_1.VOB");
  EXPECT_EQ(titles[0].videos[0].furtherFiles.size(), 1u);
}

TEST(OwnTitles, ABluRaysFilmIsWhatItTells) {
  OwnFiles files = filesAt({"Heat/BDMV/STREAM/00001.m2ts", "Heat/BDMV/STREAM/00002.m2ts",
                            "Heat/BDMV/STREAM/00003.m2ts"});
  // The paths were sorted already, so index 0 is "00001". It gets size 9 * 2 = 18 and would win by
  // size, but it has no place in the disc's film.
  files.films[0].size = 9 * files.films[1].size;
  // The places run against the order of the names: 00003 has to come first, then 00002. 00001
  // keeps place 0 and must be left out.
  files.films[1].discPlace = 2;
  files.films[2].discPlace = 1;
  const auto titles = titlesOf(files, "/films", "en");
  ASSERT_EQ(titles.size(), 1u);
  const Video& film = titles[0].videos[0];
  EXPECT_EQ(film.file.stem(), "00003");
  ASSERT_EQ(film.furtherFiles.size(), 1u);
  EXPECT_EQ(film.furtherFiles[0].stem(), "00002");
}

TEST(OwnTitles, TheDesktopsLanguageComesFirstThenEnglish) {
  // "a.2.srt" looks like a subtitle of "a" with "2" for its language, but there is a film
  // "a.2.mkv" as well, so it belongs to that one. This is why three subtitles are expected below,
  // not four.
  const Lines subtitles = {"a.de.srt", "a.en.srt", "a.zh-CN.srt", "a.2.srt"};
  const struct {
    // The desktop gives a bare "zh", which has to find "zh-CN". No subtitle is in "ru", so English
    // steps in for it.
    std::string desktop, first;
  } cases[] = {{"zh", "a.zh-CN.srt"}, {"de", "a.de.srt"}, {"ru", "a.en.srt"}};
  for (const auto& c : cases) {
    Lines files = {"a.mkv", "a.2.mkv"};
    files.insert(files.end(), subtitles.begin(), subtitles.end());
    const auto titles = titlesOf(filesAt(files), "/films", c.desktop);
    // Looked up by name, because "a.2.mkv" gives a title too.
    const auto film = std::ranges::find(titles, "a", &Title::name);
    ASSERT_EQ(film->videos[0].subtitles.size(), 3u);
    EXPECT_EQ(film->videos[0].subtitles[0].file.filename(), c.first);
  }
}

TEST(OwnTitles, SubtitlesMayLieInAFolderOfTheirOwn) {
  // "english.srt" names no film and still belongs to "heat.1995", while the trailer beside it has
  // a subtitle of its own name. In "Subs" a subtitle is found by its folder, "Dark.S01E01", or by
  // its own name, "Dark.S01E02.de".
  const auto titles =
      titlesOf(filesAt({"Heat/heat.1995.mkv", "Heat/english.srt", "Heat/heat-trailer.mkv",
                        "Heat/heat-trailer.srt", "Dark/Dark.S01E01.mkv", "Dark/Dark.S01E02.mkv",
                        "Dark/Subs/Dark.S01E01/2_English.srt", "Dark/Subs/Dark.S01E02.de.srt"}),
               "/films", "en");
  // One line for each pair of video and subtitle, so a subtitle given to two videos, or a video
  // left without one, changes the list.
  Lines found;
  for (const Title& title : titles) {
    for (const Video& video : title.videos) {
      for (const Subtitle& subtitle : video.subtitles)
        found.push_back(video.file.stem().native() + " " + subtitle.file.stem().native());
    }
  }
  // "Dark" stands first by its title's name, and the trailer follows its film as the second video
  // of "Heat".
  EXPECT_EQ(found, (Lines{"Dark.S01E01 2_English", "Dark.S01E02 Dark.S01E02.de",
                          "heat.1995 english", "heat-trailer heat-trailer"}));
}

}  // namespace
}  // namespace service
