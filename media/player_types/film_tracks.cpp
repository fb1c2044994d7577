/*
 * Turns a list of tracks into text and back, one line for each track: numbers and flags first,
 * then the language as a single word, then the name, which takes the rest of the line.
 */
#include "media/player_types/film_tracks.h"

#include <algorithm>
#include <sstream>

namespace {
constexpr std::string_view kNoLanguage = "und";

std::string OneLine(std::string text) {
  // The letters are compared as unsigned, since bytes of UTF-8 beyond ASCII can be negative as
  // char and would be blanked.
  std::ranges::replace_if(
      text, [](unsigned char letter) { return letter < ' '; }, ' ');
  return text;
}
}  // namespace

std::string WriteFilmTracks(const std::vector<FilmTrack>& tracks) {
  std::ostringstream text;
  for (const FilmTrack& track : tracks) {
    const bool named = !track.language.empty() && track.language.find(' ') == std::string::npos;
    text << track.kind << ' ' << track.number << ' ' << track.isDefault << ' ' << track.isForced
         << ' ' << track.isPlaying << ' ' << (named ? OneLine(track.language) : kNoLanguage) << ' '
         << OneLine(track.name) << '\n';
  }
  return text.str();
}

std::vector<FilmTrack> ReadFilmTracks(const std::string& text) {
  std::vector<FilmTrack> tracks;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    FilmTrack track;
    int32_t kind = 0;
    words >> kind >> track.number >> track.isDefault >> track.isForced >> track.isPlaying >>
        track.language;
    if (!words || (kind != FilmTrack::kSound && kind != FilmTrack::kSubtitles)) continue;
    track.kind = static_cast<FilmTrack::Kind>(kind);
    if (track.language == kNoLanguage) track.language.clear();
    // With an empty name nothing is left to read here, and the track is kept all the same. Spaces
    // at the start of a name are lost.
    std::getline(words >> std::ws, track.name);
    tracks.push_back(std::move(track));
  }
  return tracks;
}
