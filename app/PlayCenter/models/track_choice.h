#pragma once

#include <QVariantMap>

#include <optional>

#include "app/DB/records.h"
#include "app/PlayCenter/models/film_subtitles.h"
#include "media/player_types/film_tracks.h"

// Which sound and which subtitles a film plays with. First counts what the viewer chose in the
// episode before, then what was chosen for this film, then what the film or its service prefers. It
// only decides: most calls return what the player has to change.
class TrackChoice {
 public:
  // What is not set stays as it is.
  struct Orders {
    std::optional<int> sound = {};             // a track inside the film
    std::optional<QString> subtitleFile = {};  // a path or URL
    std::optional<bool> subtitlesOn = {};
    std::optional<int> subtitleTrack = {};  // inside the film; after the switch
    bool toBeSaved = false;                 // `record` has changed

    bool operator==(const Orders&) const = default;
  };

  TrackChoice() = default;
  // For a new play, whose request tells of the episode before.
  explicit TrackChoice(const QVariantMap& request);
  // Puts the choices into the request for a replay or for the next episode.
  void passOn(QVariantMap& request) const;
  // That may be in a language which the viewer must read, so its subtitles don't stay off.
  void passOnToOtherFilm(QVariantMap& request) const;

  // What comes with the film but not inside it. The engine plays the first by itself.
  void offer(const QList<OfferedSubtitle>& outside);
  // What was chosen for this film the last time. `file` is a subtitle file of the viewer's own, if
  // there is one: it goes before what comes with the film. To be called again when the engine
  // begins the film anew.
  Orders recall(const NUVFilmTrackRecord& remembered, const QString& file = {});
  // What is inside the film, which is known once it plays. Sound isn't chosen from it where the
  // service has a stream for each language.
  Orders offer(const std::vector<FilmTrack>& inside, bool withSound);

  // The viewer's choices. An address is that of an offered one, or a file's path.
  Orders chooseSound(const QString& name);
  Orders chooseSubtitles(const QString& address);
  Orders switchSubtitles(bool on);
  Orders delaySubtitles(int64_t milliseconds);

  QString subtitleName() const;
  // Of the track inside the film.
  QString soundName() const;
  QString localPlaySubtitlePath() const { return mFile; }
  bool subtitleOn() const { return mOn; }
  const NUVFilmTrackRecord& record() const { return mRecord; }

 private:
  OfferedSubtitle wantedSubtitles() const;
  const FilmTrack* wantedSound() const;
  void note(const OfferedSubtitle& subtitles);
  Orders playSound(const FilmTrack& track);
  void passOnSound(const FilmTrack& track);
  Orders showTrack(int track);

  QVariantMap mPassedOn;  // the request's keys: chosen or remembered in this episode, or before
  NUVFilmTrackRecord mRecord;
  QList<OfferedSubtitle> mOutside;
  std::vector<FilmTrack> mInside;
  QString mFile;    // the subtitles' path or URL, unless they are inside the film
  int mTrack = -1;  // those inside it
  int mSound = -1;
  bool mOn = false;
};
