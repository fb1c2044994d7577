#pragma once

#include <QStringList>

// Of the local files that open as films: without the dot, and to be compared without their case,
// as cameras write "FILM.MP4".
inline const QStringList& videoExtensions() {
  static const QStringList extensions =
      QString(
          "flv mp4 3gp avi rmvb rm mkv wmv vob mov ts acc swf m2t qt mpeg mpg asf dv f4v m2v mp2 "
          "mpeg4 m4v ogm ogv ogx qvx webm mts m2ts")
          .split(' ');
  return extensions;
}

// Of the subtitle files that a viewer can give to a film.
inline const QStringList& subtitleExtensions() {
  static const QStringList extensions{"ass", "ssa", "srt", "vtt"};
  return extensions;
}

// For a file panel: the files of that kind, or all. Some desktops' panels compare with the case.
inline QString fileFilter(const QString& kind, const QStringList& extensions) {
  const QString patterns = "*." + extensions.join(" *.");
  return kind + " (" + patterns + ' ' + patterns.toUpper() + ");;所有文件 (*)";
}
