#pragma once

#include <QList>
#include <QString>

#include <vector>

#include "media/player_types/film_tracks.h"

class QVariant;

struct OfferedSubtitle {
  QString name = {};
  QString url = {};
  QString language = {};  // a code; empty when nothing tells it
};

// What was chosen in another episode: the one of that name, else the first in that language, else
// one without an address.
OfferedSubtitle subtitleLike(const QList<OfferedSubtitle>& offered, const OfferedSubtitle& chosen);

// Subtitles inside a film have such an address.
QString trackAddress(int number);
// -1 for any other address.
int trackAt(const QString& address);

QList<OfferedSubtitle> subtitlesIn(const std::vector<FilmTrack>& film);

// Of play information, in the service's order.
QList<OfferedSubtitle> subtitlesIn(const QVariant& playInfo);

// A downloaded film's subtitles lie beside it: "FILM.0.NAME" of "FILM.qvx", and so on. Their
// addresses are paths.
QList<OfferedSubtitle> subtitlesBeside(const QString& film);
QString pathBeside(const QString& film, int number, const OfferedSubtitle& subtitle);
