/*
 * Decides which sound and subtitles play, and keeps two notes of it: `mRecord` for this film, by
 * track number where there is one, and `mPassedOn` for the next, by name and language. A play goes
 * through `offer` for what lies outside the film, `recall`, then `offer` for what is inside once
 * it plays. After that the viewer's choices overwrite both notes. `mTrack` and `mFile` tell the
 * current subtitles, and a track inside the film goes before a file.
 */
#include "app/PlayCenter/models/track_choice.h"

#include <algorithm>

#include "app/PlayCenter/models/film_track_names.h"
#include "app/PlayCenter/models/play_request.h"

namespace {

bool isFile(const QString& address) {
  return address.startsWith('/') || address.startsWith("file://");
}

// What was chosen for a file on disk comes from a copy of the same name.
bool isSame(const QString& address, const QString& other) {
  return address == other ||
         (isFile(address) && isFile(other) && address.section('/', -1) == other.section('/', -1));
}

}  // namespace

TrackChoice::TrackChoice(const QVariantMap& request) {
  // An absent key stays absent, which is not the same as a stored 0: with `kSubtitlesOff` at 0,
  // `recall` turns subtitles on even when the film's record says off.
  for (const char* key : {kFilmSound, kFilmSubtitles, kSubtitlesOff}) {
    if (request.contains(key)) mPassedOn[key] = request[key];
  }
}

void TrackChoice::passOn(QVariantMap& request) const { request.insert(mPassedOn); }

void TrackChoice::passOnToOtherFilm(QVariantMap& request) const {
  passOn(request);
  request.remove(kSubtitlesOff);
}

void TrackChoice::offer(const QList<OfferedSubtitle>& outside) {
  mOutside = outside;
  // An empty `mFile` marks the first answer. A later one may bring new addresses, so the file is
  // set again, but `mOn` stays as it was. Where subtitles were chosen, `mFile` is left alone here,
  // and `recall` looks for them in the new list.
  const bool isFirstAnswer = mFile.isEmpty();
  if (outside.isEmpty() || mTrack >= 0 || (!isFirstAnswer && mPassedOn.contains(kFilmSubtitles)))
    return;
  mFile = outside.first().url;
  if (isFirstAnswer) mOn = true;
}

auto TrackChoice::recall(const NUVFilmTrackRecord& remembered, const QString& file) -> Orders {
  mRecord = remembered;
  if (mPassedOn.contains(kSubtitlesOff)) mRecord.subtitlesOff = mPassedOn[kSubtitlesOff].toInt();
  if (mRecord.subtitlesOff) mPassedOn[kSubtitlesOff] = 1;
  Orders orders;
  // In a first play `mInside` is still empty, so only subtitles outside the film can be found
  // here.
  const OfferedSubtitle wanted = wantedSubtitles();
  // Those inside the film are shown once it plays.
  if (!wanted.url.isEmpty() && trackAt(wanted.url) < 0) {
    orders.subtitleFile = mFile = wanted.url;
    note(wanted);
  } else if (!file.isEmpty() && mRecord.subtitleTrack < 0) {
    // No order is returned for this file; it only becomes the current one. A recorded track inside
    // the film holds it back.
    mFile = file;
    mOn = true;
  }
  if (mRecord.soundTrack >= 0) orders.sound = mRecord.soundTrack;
  // This has to come last: the viewer's file has just set `mOn`, and subtitles that are off must
  // stay off.
  if (mRecord.subtitlesOff) orders.subtitlesOn = mOn = false;
  return orders;
}

auto TrackChoice::offer(const std::vector<FilmTrack>& inside, bool withSound) -> Orders {
  const bool isFirst = mInside.empty();
  mInside = inside;
  Orders orders;
  const auto playing = std::ranges::find_if(inside, [](const FilmTrack& track) {
    return track.kind == FilmTrack::kSound && track.isPlaying;
  });
  if (withSound && playing != inside.end()) {
    mSound = playing->number;
    // The remembered track plays already and needs no order, but its name must still reach the
    // next episode.
    if (mRecord.soundTrack == mSound && !mPassedOn.contains(kFilmSound)) passOnSound(*playing);
    if (const FilmTrack* wanted = wantedSound(); wanted && wanted->number != mSound)
      orders = playSound(*wanted);
  }
  // Only the first list settles the subtitles. A later one renews `mInside` and the sound, and
  // must not undo what the viewer picked since.
  if (isFirst && !inside.empty()) {
    const OfferedSubtitle wanted = wantedSubtitles();
    const int track = trackAt(wanted.url);
    if (track >= 0) {
      // Without this, the outside file set by the earlier `offer` would count as current and the
      // track would not be shown.
      mFile.clear();
      note(wanted);
    }
    if (mFile.isEmpty()) {
      mOn = !mRecord.subtitlesOff;
      const Orders shown = showTrack(track >= 0 ? track : subtitlesToShow(inside));
      // Copied one by one, so that a sound order made above survives.
      orders.subtitlesOn = shown.subtitlesOn;
      orders.subtitleTrack = shown.subtitleTrack;
    }
  }
  // What came from the episode before is this one's choice too.
  orders.toBeSaved |= mPassedOn.contains(kFilmSubtitles) || mPassedOn.contains(kSubtitlesOff);
  return orders;
}

auto TrackChoice::chooseSound(const QString& name) -> Orders {
  // The names are looked up by track number, not by place in `mInside`.
  const QStringList names = trackNames(mInside, FilmTrack::kSound);
  for (const FilmTrack& track : mInside) {
    if (track.kind == FilmTrack::kSound && names.value(track.number) == name)
      return playSound(track);
  }
  return {};
}

auto TrackChoice::chooseSubtitles(const QString& address) -> Orders {
  const QList<OfferedSubtitle> offered = mOutside + subtitlesIn(mInside);
  const auto chosen = std::ranges::find(offered, address, &OfferedSubtitle::url);
  // An address in neither list is the viewer's own file. The empty entry noted for it has no name
  // to pass on, so `wantedSubtitles` goes by the record.
  note(chosen == offered.end() ? OfferedSubtitle() : *chosen);
  mTrack = mRecord.subtitleTrack;
  mFile = mTrack < 0 ? address : QString();
  // `mTrack` must be set by now, since this call shows that very track. Choosing subtitles also
  // turns them on.
  Orders orders = switchSubtitles(true);
  if (mTrack < 0) orders.subtitleFile = mFile;
  return orders;
}

auto TrackChoice::switchSubtitles(bool on) -> Orders {
  mOn = on;
  mRecord.subtitlesOff = !on;
  mPassedOn[kSubtitlesOff] = int(!on);
  Orders orders = showTrack(mTrack);
  orders.subtitlesOn = on;
  orders.toBeSaved = true;
  return orders;
}

auto TrackChoice::delaySubtitles(int64_t milliseconds) -> Orders {
  mRecord.subtitleOffsetTime = milliseconds;
  return {.toBeSaved = true};
}

QString TrackChoice::soundName() const { return trackName(mInside, FilmTrack::kSound, mSound); }

QString TrackChoice::subtitleName() const {
  if (mTrack >= 0) return trackName(mInside, FilmTrack::kSubtitles, mTrack);
  for (const OfferedSubtitle& each : mOutside) {
    if (isSame(each.url, mFile)) return each.name;
  }
  return mFile.section('/', -1);
}

// Without an address when they are not there, or not known yet.
OfferedSubtitle TrackChoice::wantedSubtitles() const {
  const QList<OfferedSubtitle> offered = mOutside + subtitlesIn(mInside);
  // Once a name was passed on, the answer of `subtitleLike` is final and the record isn't
  // consulted.
  const QStringList before = mPassedOn.value(kFilmSubtitles).toStringList();
  if (!before.value(0).isEmpty())  // A file of the viewer's own has no name here.
    return subtitleLike(offered, {.name = before.value(0), .language = before.value(1)});
  const QString track = trackAddress(mRecord.subtitleTrack);
  for (const OfferedSubtitle& each : offered) {
    if (each.url == track || each.name == mRecord.offeredSubtitles) return each;
  }
  return {};
}

// The track of the name that was chosen before, else one in that language, above all the one that
// plays. Null when there is none.
const FilmTrack* TrackChoice::wantedSound() const {
  const QStringList before = mPassedOn.value(kFilmSound).toStringList();
  const QStringList names = trackNames(mInside, FilmTrack::kSound);
  const FilmTrack* best = nullptr;
  // An exact name ends the search. Otherwise the first track in the language is held until one
  // that plays replaces it: of English tracks 0 and 2, with 2 playing, 2 is returned. The pointer
  // leads into `mInside` and ends with the next list.
  for (const FilmTrack& track : mInside) {
    if (track.kind != FilmTrack::kSound || before.isEmpty()) continue;
    if (names.value(track.number) == before.first()) return &track;
    if (isOneLanguage(QString::fromStdString(track.language), before.value(1)) &&
        (!best || track.isPlaying))
      best = &track;
  }
  return best;
}

void TrackChoice::note(const OfferedSubtitle& subtitles) {
  // The record holds a number or a name, not both, so an outdated one can't match later.
  mRecord.subtitleTrack = trackAt(subtitles.url);
  mRecord.offeredSubtitles = mRecord.subtitleTrack < 0 ? subtitles.name : QString();
  mPassedOn[kFilmSubtitles] = QStringList{subtitles.name, subtitles.language};
}

auto TrackChoice::playSound(const FilmTrack& track) -> Orders {
  mRecord.soundTrack = mSound = track.number;
  passOnSound(track);
  return {.sound = track.number, .toBeSaved = true};
}

void TrackChoice::passOnSound(const FilmTrack& track) {
  mPassedOn[kFilmSound] = QStringList{trackName(mInside, track.kind, track.number),
                                      QString::fromStdString(track.language)};
}

// While they are switched off, they need not be read.
auto TrackChoice::showTrack(int track) -> Orders {
  // Kept even while subtitles are off, so that `subtitleName` can name the track and
  // `switchSubtitles` can order it later.
  mTrack = track;
  if (track < 0 || !mOn) return {};
  return {.subtitlesOn = true, .subtitleTrack = track};
}
