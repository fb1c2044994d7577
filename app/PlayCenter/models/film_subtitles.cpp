/*
 * Brings the subtitles inside a film, in the play information and beside a downloaded film into
 * one kind of list. The address tells the sources apart: "track:2" is a track in the film, the
 * others are URLs or paths. pathBeside makes the file names that downloadedSubtitles takes apart
 * again, so the two must change together. subtitleLike then carries a choice from one such list to
 * another.
 */
#include "app/PlayCenter/models/film_subtitles.h"

#include <QDir>
#include <QFileInfo>
#include <QUrl>

#include "app/PlayCenter/models/film_track_names.h"
#include "sdk/values/safe_value.h"

namespace {
constexpr char kTrackScheme[] = "track:";
// In bytes. QSaveFile appends seven to the file that it writes.
constexpr qsizetype kMaxNameSize = 255 - 7;
}  // namespace

// Two passes, so that a matching name late in the list wins over a matching language early in it.
OfferedSubtitle subtitleLike(const QList<OfferedSubtitle>& offered, const OfferedSubtitle& chosen) {
  for (const OfferedSubtitle& each : offered) {
    if (each.name == chosen.name) return each;
  }
  for (const OfferedSubtitle& each : offered) {
    if (isOneLanguage(each.language, chosen.language)) return each;
  }
  return {};
}

QString trackAddress(int number) { return kTrackScheme + QString::number(number); }

int trackAt(const QString& address) {
  return address.startsWith(kTrackScheme) ? address.mid(qstrlen(kTrackScheme)).toInt() : -1;
}

// The number serves both as the address and as the place among the names of this kind.
QList<OfferedSubtitle> subtitlesIn(const std::vector<FilmTrack>& film) {
  QList<OfferedSubtitle> offered;
  for (const FilmTrack& track : film) {
    if (track.kind != FilmTrack::kSubtitles) continue;
    offered.append({trackName(film, track.kind, track.number), trackAddress(track.number),
                    QString::fromStdString(track.language)});
  }
  return offered;
}

QList<OfferedSubtitle> subtitlesIn(const QVariant& playInfo) {
  QList<OfferedSubtitle> offered;
  // Counts how often a name has come: three nameless entries become "字幕", "字幕 2" and "字幕 3".
  // Entries without an address are skipped before the count and use up no number.
  QHash<QString, int> seen;  // a choice is remembered by its name
  for (const QVariant& entry : MVHD_arrayValueForKey(playInfo, "subtitle").toList()) {
    QString name = MVHD_stringValueForKey(entry, "name");
    const QString url = MVHD_stringValueForKey(entry, "url");
    if (url.isEmpty()) continue;
    if (name.isEmpty()) name = "字幕";
    if (const int number = ++seen[name]; number > 1) name += ' ' + QString::number(number);
    offered.append({name, url, MVHD_stringValueForKey(entry, "subtitle_lang")});
  }
  return offered;
}

QList<OfferedSubtitle> downloadedSubtitles(const QString& film) {
  // With an empty path, the working directory would be searched.
  if (film.isEmpty()) return {};
  const QFileInfo file(film);
  const QString start = file.completeBaseName() + '.';
  QList<OfferedSubtitle> found;
  for (const QFileInfo& each : file.dir().entryInfoList(QDir::Files, QDir::Name)) {
    // For "1.mp4", the file "1.0.1.en.srt" leaves "0.1.en.srt": number 0, name "1.en.srt",
    // language "en".
    const QString rest = each.fileName().mid(start.size());
    bool isNumber = false;
    rest.section('.', 0, 0).toInt(&isNumber);
    // "FILM.2.srt" is the viewer's own.
    if (each.fileName().startsWith(start) && isNumber && rest.count('.') > 1)
      found.append({rest.section('.', 1), each.filePath(), rest.section('.', -2, -2)});
  }
  return found;
}

// The suffix comes from the URL's path, so a query does not get into it. A slash in the name would
// point into another folder. A name that is too long loses characters at its front: a film's title
// of 60 three-byte characters takes 183 bytes with ".0.", which leaves 65 for the subtitle's name.
// The loop stops at the bare suffix, even if that is still too long.
QString pathBeside(const QString& film, int number, const OfferedSubtitle& subtitle) {
  const QFileInfo file(film);
  const QString type = '.' + QFileInfo(QUrl(subtitle.url).path()).suffix();
  QString name = subtitle.name.endsWith(type) ? subtitle.name : subtitle.name + type;
  name.replace('/', '_');
  const QString start = file.completeBaseName() + '.' + QString::number(number) + '.';
  // The end of a name tells the language.
  while (QFile::encodeName(start + name).size() > kMaxNameSize && name != type) name.remove(0, 1);
  return file.dir().filePath(start + name);
}
