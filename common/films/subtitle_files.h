#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

// Which subtitle files belong to a film of the viewer's own. Goes by names alone.
namespace service {

struct SubtitleFile {
  std::string path;
  std::string language;  // a code such as "en"; empty when the name tells none
};

// Of one folder, at any depth. All paths are within it.
class SubtitleFiles {
 public:
  SubtitleFiles(const std::vector<std::string>& films, const std::vector<std::string>& subtitles);

  // "NAME.srt", or with a language between: "NAME.en.srt". A film that has its folder alone, but
  // for trailers and the like, has all that lie there. That in `language`, a code, comes first,
  // then those that tell none, then English.
  std::vector<SubtitleFile> of(const std::string& film, const std::string& language) const;

 private:
  bool hasItsFolderAlone(const std::string& stem) const;
  bool isOfAnotherFilm(const std::string& subtitle, const std::string& film) const;
  bool isOfNamesake(const std::string& subtitle, const std::string& film) const;

  // Their keys are without case.
  std::multimap<std::string, std::string> mFilms;      // by their paths without endings
  std::multimap<std::string, std::string> mSubtitles;  // by where they would lie beside their film
};

// The code of the language whose subtitles the viewer wants first; empty when nothing tells it.
std::string desktopLanguage();

// The same for a film anywhere. Looks only into its folder, and those for subtitles there.
std::vector<SubtitleFile> subtitlesBeside(const std::filesystem::path& film,
                                          const std::string& language);

}  // namespace service
