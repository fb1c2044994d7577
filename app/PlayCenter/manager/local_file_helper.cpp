/*
 * Links a film's path to what the database remembers of it, under keys made from the path's last
 * component and the file's size. A chosen subtitle file is first copied into the application's own
 * folder, and then the copy's path is recorded. A later lookup reads that path back, tells from
 * the name of its folder whether it belongs to this film, and otherwise searches beside the film.
 * The size is read from the disk at each call.
 */
#include "app/PlayCenter/manager/local_file_helper.h"

#include <QDebug>
#include <QDir>
#include <QFileInfo>

#include "app/ComponentCenter/settings/file_helper.h"
#include "app/DB/realm_fetcher.h"
#include "app/DB/records.h"
#include "common/films/subtitle_files.h"
#include "common/osal/whole_file.h"
#include "sdk/values/md5_util.h"

namespace {

// 268435456 bytes. A subtitle file is read into memory whole, so this also bounds what one copy
// takes.
constexpr qint64 kLargestFile = 256 << 20;

// The null text, or what went wrong.
QString copyWhole(const QFileInfo& source, const QFileInfo& target) {
  // isFile() is false for a folder and for a missing file, so both end here.
  if (!source.isFile() || source.size() > kLargestFile) return "not a subtitle file";
  // The viewer may choose the kept copy itself. There is nothing to write then, and the null text
  // lets the caller record it again.
  if (source == target) return {};
  if (!target.dir().mkpath(".")) return "cannot make the folder";
  const auto content = ReadWholeFile(source.filesystemFilePath());
  if (!content) return "cannot read the file";
  return WriteWholeFile(target.filesystemFilePath(), *content) ? QString()
                                                               : "cannot write the copy";
}

QString plainPath(const QString& path) {
  return path.startsWith(kFileScheme) ? path.sliced(qstrlen(kFileScheme)) : path;
}

// A film that does not exist counts as "0".
QString sizeOf(const QString& filmPath) {
  return QString::number(QFileInfo(plainPath(filmPath)).size());
}

// A film of 1000 bytes at "/films/a.mkv" gives "1000/a.mkv". It keeps its key when moved to
// another folder, and another film of the same name but a different size has its own.
QString nameWithSize(const QString& filmPath) {
  return sizeOf(filmPath) + '/' + lastPathComponent(filmPath);
}

// Asks by title alone, so the answer may belong to another film of that name; remembersFilm tells
// them apart.
QString rememberedSubtitles(const QString& filmPath) {
  return NUVRealmFetcher::sharedInstance()->subtitlesPathForFileTitle(lastPathComponent(filmPath));
}

QString subtitleFileBeside(const QString& filmPath) {
  const auto found = service::subtitlesBeside(QFileInfo(plainPath(filmPath)).filesystemFilePath(),
                                              service::desktopLanguage());
  return found.empty() ? QString() : QFile::decodeName(found.front().path.c_str());
}

}  // namespace

void NUVLocalFilePlayHelper::saveOrUpdateWithTitle(const QString& title,
                                                   const QString& subtitlesPath,
                                                   const QString& filmPath) {
  const QString folder = NUVFileHelper::applicationSupportFileAppendingFilename("local_subtitles");
  if (folder.isNull()) return;
  const QFileInfo source(plainPath(subtitlesPath));
  // Each film has a folder of its own, as many subtitle files have the same name, and many films.
  const QFileInfo copy(
      QStringList{folder, md5Digest(title), sizeOf(filmPath), source.fileName()}.join('/'));
  // The copy must succeed before the record is changed, or the record would name a file that is
  // not there.
  if (const QString error = copyWhole(source, copy); !error.isNull()) {
    return qWarning("local file subtitles error: %s", qUtf8Printable(error));
  }
  NUVRealmFetcher::sharedInstance()->addOrUpdateLocalFilePlayWithTitle(title, copy.filePath());
}

bool NUVLocalFilePlayHelper::remembersFilm(const QString& path) {
  const QString subtitles = rememberedSubtitles(path);
  if (subtitles.isNull()) return false;
  // An older copy lies in the title's own folder, and tells no size.
  const QString folder = QFileInfo(subtitles).dir().dirName();
  // A copy at "<title digest>/1000/a.srt" lies in the folder "1000", which must equal the film's
  // present size. An older one at "<title digest>/a.srt" lies in the digest's folder and is
  // accepted whatever the size.
  return folder == sizeOf(path) || folder == md5Digest(lastPathComponent(path));
}

QString NUVLocalFilePlayHelper::subtitlesPathForFilePath(const QString& path) {
  return remembersFilm(path) ? rememberedSubtitles(path) : subtitleFileBeside(path);
}

// The offset goes by the title alone, while the tracks below go by size and name.
void NUVLocalFilePlayHelper::updateSubtitleOffset(float offset, const QString& title) {
  NUVRealmFetcher::sharedInstance()->updateSubtitleOffset(offset, title);
}

int64_t NUVLocalFilePlayHelper::subtitleOffsetForFilePath(const QString& title) {
  return NUVRealmFetcher::sharedInstance()->subtitleOffsetForFilePath(title);
}

NUVFilmTrackRecord NUVLocalFilePlayHelper::tracksOfFilm(const QString& path) {
  return NUVRealmFetcher::sharedInstance()->tracksOfFilm(nameWithSize(path));
}

// Must build the same key as tracksOfFilm, or saved tracks would not be found again.
void NUVLocalFilePlayHelper::saveTracksOfFilm(const QString& path,
                                              const NUVFilmTrackRecord& tracks) {
  NUVRealmFetcher::sharedInstance()->saveTracksOfFilm(nameWithSize(path), tracks);
}
