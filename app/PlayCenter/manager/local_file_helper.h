#pragma once

#include <QString>

#include "app/DB/records.h"

// Remembers the subtitle file and its offset for each local film. A film is known by its title, the
// last component of its path, and by its size; the subtitle file is kept as a copy.
struct NUVLocalFilePlayHelper {
  // Both paths may begin with "file://". The offset starts at 0 again. Nothing changes, but for a
  // line in the log, when the file cannot be copied.
  static void saveOrUpdateWithTitle(const QString& title, const QString& subtitlesPath,
                                    const QString& filmPath);
  // Whether what is remembered under the film's title is its own.
  static bool remembersFilm(const QString& path);
  // Takes the film's path. Without a choice, the subtitle file beside the film; else the null text.
  static QString subtitlesPathForFilePath(const QString& path);

  // These two take the title, and count in milliseconds.
  static void updateSubtitleOffset(float offset, const QString& title);
  static int64_t subtitleOffsetForFilePath(const QString& title);

  // These two take the film's path.
  static NUVFilmTrackRecord tracksOfFilm(const QString& path);
  static void saveTracksOfFilm(const QString& path, const NUVFilmTrackRecord& tracks);
};

inline constexpr char kFileScheme[] = "file://";

inline QString lastPathComponent(const QString& path) { return path.section('/', -1); }
