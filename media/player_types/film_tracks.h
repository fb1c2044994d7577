#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// A sound or subtitle track inside a film, of those that can be played.
struct FilmTrack {
  enum Kind : int32_t { kSound, kSubtitles };

  Kind kind = kSound;
  int32_t number = 0;      // among those of its kind, from 0
  std::string language{};  // a code, mostly of three letters; empty when the film tells none
  std::string name{};      // empty for most
  bool isDefault = false;
  bool isForced = false;  // to be shown also to those who want no subtitles
  bool isPlaying = false;
};

// How the list crosses the player's interface: a line for each track.
std::string WriteFilmTracks(const std::vector<FilmTrack>& tracks);
// A line that makes no sense is left out.
std::vector<FilmTrack> ReadFilmTracks(const std::string& text);
