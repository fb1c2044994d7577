#pragma once

#include <optional>
#include <string>
#include <vector>

// What the names of the user's files and folders tell. Names are without their ending.
namespace service {

// As people read it: dots and underscores that stand for blanks are blanks.
std::string shownName(const std::string& name);
// The same, without what a release's name says about its picture and its makers.
std::string titleName(const std::string& name);

// Sorts "2" before "10", whatever the case, the accents and the blanks.
std::string naturalKey(const std::string& name);

struct EpisodeName {
  std::string show = {};           // what stands before the numbers; may be empty
  std::optional<int> season = {};  // 0: specials
  std::optional<int> number = {};
  std::optional<int> last = {};  // of a file with several episodes
  std::string title = {};        // what stands behind them
};

// Of a name such as "Show.S01E02.Title", "Show 1x02", "Show EP02" or "第2集".
std::optional<EpisodeName> episodeName(const std::string& name);
// Of a folder such as "Season 01", "Show.S01" or "第一季".
std::optional<EpisodeName> seasonName(const std::string& name);
// Of names that differ in their numbers and count on: "01 Pilot", "02 …", or "part 1", "part 2" …
// Those that belong to them without a number have none here. Empty when the names don't count on.
std::vector<EpisodeName> countedNames(const std::vector<std::string>& names);

// An extra is what comes with a film, such as a trailer, or the second CD of one.
enum class NameKind { kFilm, kExtra, kSample };
NameKind kindOfFile(const std::string& name);
NameKind kindOfFolder(const std::string& name);
// "Movies", "TV Shows", "下载" …: says nothing about one film or show.
bool isShelfName(const std::string& name);
// "movie", "VTS_01_1", "00800" …: the folder tells more.
bool isBareFileName(const std::string& name);
// "IMG_0001", "00001" …: counts what a camera has taken.
bool isCameraName(const std::string& name);
// "DCIM", "100CANON" …: a camera's own.
bool isCameraFolder(const std::string& name);
// "Disc 2", "Week 3 Loops", "第3章" …: tells nothing without the folder around it.
bool isPartName(const std::string& name);
bool isSubtitleFolder(const std::string& name);
bool hasYear(const std::string& name);

// The code, such as "zh", of the language that a word among these names; empty without one.
std::string languageIn(const std::string& words);

}  // namespace service
