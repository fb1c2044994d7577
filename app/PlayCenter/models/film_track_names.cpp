/*
 * Makes names for the tracks inside a film out of their language codes and titles, and picks the
 * subtitles to show at the start. Codes are compared as QLocale languages, so that different
 * spellings of one language meet. Names depend on the whole list of tracks, because a name that
 * occurs twice gets a number.
 */
#include "app/PlayCenter/models/film_track_names.h"

#include <QLocale>

#include <algorithm>
#include <tuple>

namespace {

// Languages that are not here get the name that QLocale has for them.
constexpr std::pair<QLocale::Language, const char*> kLanguages[] = {
    {QLocale::Chinese, "中文"},      {QLocale::Cantonese, "粤语"},  {QLocale::English, "英语"},
    {QLocale::Japanese, "日语"},     {QLocale::Korean, "韩语"},     {QLocale::French, "法语"},
    {QLocale::German, "德语"},       {QLocale::Spanish, "西语"},    {QLocale::Italian, "意语"},
    {QLocale::Portuguese, "葡语"},   {QLocale::Russian, "俄语"},    {QLocale::Thai, "泰语"},
    {QLocale::Vietnamese, "越南语"}, {QLocale::Arabic, "阿拉伯语"}, {QLocale::Hindi, "印地语"},
};

// Drops the region: "en-GB" is looked up as "en".
QLocale::Language languageOf(const QString& code) {
  return code.isEmpty() ? QLocale::AnyLanguage : QLocale::codeToLanguage(code.section('-', 0, 0));
}

QLocale::Language languageOf(const FilmTrack& track) {
  return languageOf(QString::fromStdString(track.language));
}

QString languageName(const FilmTrack& track) {
  const QLocale::Language language = languageOf(track);
  for (const auto& [known, name] : kLanguages) {
    if (known == language) return name;
  }
  // No language is known for the code, so the code itself is the name; it may be empty.
  if (language == QLocale::AnyLanguage || language == QLocale::C)
    return QString::fromStdString(track.language);
  return QLocale::languageToString(language);
}

// A title that already tells the language stands alone: "英语 SDH" stays, while "SDH" becomes "英语
// SDH". An empty language is contained in any title, so no stray space is put before it.
QString ownName(const FilmTrack& track) {
  const QString language = languageName(track);
  const QString title = QString::fromStdString(track.name).trimmed();
  if (title.isEmpty() || title.contains(language, Qt::CaseInsensitive))
    return title.isEmpty() ? language : title;
  return language + ' ' + title;
}

}  // namespace

bool isOneLanguage(const QString& code, const QString& other) {
  const QLocale::Language language = languageOf(code);
  // Two unknown codes would otherwise be equal, both being AnyLanguage.
  return language != QLocale::AnyLanguage && language == languageOf(other);
}

QStringList trackNames(const std::vector<FilmTrack>& tracks, FilmTrack::Kind kind) {
  QStringList names;
  for (const FilmTrack& track : tracks) {
    if (track.kind != kind) continue;
    const QString name = ownName(track);
    // The count includes the track itself, so 1 means unique. Two English sound tracks numbered 0
    // and 1 become "英语 1" and "英语 2"; a nameless one numbered 2 becomes "音轨 3".
    const bool isUnique = !name.isEmpty() && std::ranges::count_if(tracks, [&](const auto& other) {
                                               return other.kind == kind && ownName(other) == name;
                                             }) == 1;
    const QString number = QString::number(track.number + 1);
    const QString start = !name.isEmpty() ? name : kind == FilmTrack::kSound ? "音轨" : "字幕";
    names << (isUnique ? name : start + ' ' + number);
  }
  return names;
}

QString trackName(const std::vector<FilmTrack>& tracks, FilmTrack::Kind kind, int number) {
  // Looks up by position, so a track's number must count from 0 within its kind. Beyond the end
  // the name is null.
  return trackNames(tracks, kind).value(number);
}

int subtitlesToShow(const std::vector<FilmTrack>& tracks) {
  const QLocale::Language desktop = QLocale().language();
  int best = -1;
  std::tuple<bool, bool, bool> bestMarks;
  for (const FilmTrack& track : tracks) {
    if (track.kind != FilmTrack::kSubtitles) continue;
    // Tuples compare from the left: a default track in a foreign language beats a forced one in
    // the desktop's. A tie keeps the earlier track, and one without marks does not beat the
    // initial three falses.
    const std::tuple marks(track.isDefault, track.isForced, languageOf(track) == desktop);
    if (marks <= bestMarks) continue;
    bestMarks = marks;
    best = track.number;
  }
  return best;
}
