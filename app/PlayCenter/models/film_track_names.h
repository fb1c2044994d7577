#pragma once

#include <QList>
#include <QString>

#include <vector>

#include "media/player_types/film_tracks.h"

// "en", "eng" and "en-GB" are one. Unknown ones are none.
bool isOneLanguage(const QString& code, const QString& other);

// What the viewer calls the tracks inside a film. Of one kind no two have the same name.
QString trackName(const std::vector<FilmTrack>& tracks, FilmTrack::Kind kind, int number);
QStringList trackNames(const std::vector<FilmTrack>& tracks, FilmTrack::Kind kind);

// The subtitles that are shown unasked: marked as the default or as forced, else in the desktop's
// language. -1 when there are none.
int subtitlesToShow(const std::vector<FilmTrack>& tracks);
