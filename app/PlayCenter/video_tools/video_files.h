#pragma once

#include <QStringList>

#include "common/films/film_endings.h"

// Of the local files that open as films: without the dot, and to be compared without their case.
inline const QStringList& videoExtensions() {
  static const QStringList extensions = [] {
    QStringList all;
    for (const auto& row : kFilmEndings) all << QLatin1StringView(row.ending).mid(1);
    return all;
  }();
  return extensions;
}

// Of the subtitle files that a viewer can give to a film.
inline const QStringList& subtitleExtensions() {
  static const QStringList extensions = [] {
    QStringList all;
    for (const std::string_view ending : kSubtitleEndings) all << QLatin1StringView(ending).mid(1);
    return all;
  }();
  return extensions;
}

// For a file panel: the files of that kind, or all. Some desktops' panels compare with the case.
inline QString fileFilter(const QString& kind, const QStringList& extensions) {
  const QString patterns = "*." + extensions.join(" *.");
  return kind + " (" + patterns + ' ' + patterns.toUpper() + ");;所有文件 (*)";
}
