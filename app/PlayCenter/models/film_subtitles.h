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

// What a download has stored beside its film, as "FILM.0.NAME" of "FILM.qvx", and so on; the
// addresses are paths. Deleting a download deletes all of these, so the viewer's own files must not
// be among them.
QList<OfferedSubtitle> downloadedSubtitles(const QString& film);
QString pathBeside(const QString& film, int number, const OfferedSubtitle& subtitle);
