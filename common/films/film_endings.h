#pragma once

#include <algorithm>
#include <filesystem>
#include <string_view>

#include "common/osal/ascii_text.h"

// The endings of files that open as films. Those in the user's folder are also listed, but for
// the ones that are mostly something else.
inline constexpr struct {
  std::string_view ending;
  bool isListed;
} kFilmEndings[] = {
    {".flv", true},  {".mp4", true},  {".3gp", true},    {".avi", true},  {".rmvb", true},
    {".rm", true},   {".mkv", true},  {".wmv", true},    {".vob", true},  {".mov", true},
    {".ts", true},   {".acc", false}, {".swf", false},   {".m2t", true},  {".qt", false},
    {".mpeg", true}, {".mpg", true},  {".asf", true},    {".dv", true},   {".f4v", true},
    {".m2v", false}, {".mp2", false}, {".mpeg4", false}, {".m4v", true},  {".ogm", true},
    {".ogv", true},  {".ogx", false}, {".qvx", false},   {".webm", true}, {".mts", true},
    {".m2ts", true}, {".divx", true},
};
inline constexpr std::string_view kSubtitleEndings[] = {".ass", ".ssa", ".srt", ".vtt"};

// These look at the ending in either case, as cameras write "FILM.MP4".
inline bool endsIn(const std::filesystem::path& file, std::string_view ending) {
  return EqualsIgnoringCase(file.extension().native(), ending);
}
inline bool opensAsFilm(const std::filesystem::path& file) {
  return std::ranges::any_of(kFilmEndings,
                             [&](const auto& row) { return endsIn(file, row.ending); });
}
inline bool isListedFilm(const std::filesystem::path& file) {
  return std::ranges::any_of(
      kFilmEndings, [&](const auto& row) { return row.isListed && endsIn(file, row.ending); });
}
inline bool isSubtitle(const std::filesystem::path& file) {
  return std::ranges::any_of(kSubtitleEndings, [&](auto ending) { return endsIn(file, ending); });
}
