#pragma once

#include <string>
#include <vector>

#include "service/catalogue.h"

// The made-up titles that fill the pages. Each of their videos lasts 40 s and has the qualities
// "flvhd", "mp4hd" and "mp4hd2", and comments from its third second on.
namespace service {

// Those that tests may count on. They share one clip, so only that has to be made.
namespace samples {

inline constexpr const char* kIdPrefix = "sample";
inline constexpr const char* kFilm = "sampleFilm1";  // has a subtitle; in "guoyu" (国语)
inline constexpr const char* kFilmInEnglish = "sampleFilm1en";  // the same in "en" (英语)
inline constexpr const char* kPlainFilm = "sampleFilm9";
inline constexpr const char* kPaidFilm = "sampleFilm17";  // all but members get a trial
inline constexpr int kTrialSeconds = 10;
inline constexpr const char* kLockedFilm = "sampleFilm25";
inline constexpr const char* kPassword = "1234";  // no secret: the film's poster line tells it
inline constexpr const char* kLongShow = "sampleSeries1";       // 130 episodes
inline constexpr const char* kShortShow = "sampleSeries9";      // 3 episodes
inline constexpr const char* kVarietyShow = "sampleVariety1";   // 12 issues
inline constexpr const char* kDubbedShow = "sampleAnimation1";  // in the same languages as kFilm
inline constexpr const char* kPlaylist = "9001";                // 6 films
inline constexpr const char* kLiveRoom = "8001";

// Counted from 1.
inline std::string episodeId(const std::string& showId, int number) {
  return showId + "e" + std::to_string(number);
}

// The id of a dubbed video in "en".
inline std::string inEnglish(const std::string& videoId) { return videoId + "en"; }

}  // namespace samples

inline constexpr const char* kGenres[] = {"剧情", "爱情", "冒险", "悬疑", "喜剧"};
inline constexpr const char* kAreas[] = {"内地", "香港", "海外"};
inline constexpr int kNewestYear = 2026;
inline constexpr int kYears = 4;

const std::vector<Title>& sampleTitles();
const std::vector<Playlist>& samplePlaylists();
// Null when there is none.
const Playlist* findPlaylist(const std::string& id);
const Playlist* playlistWith(const std::string& videoId);

}  // namespace service
