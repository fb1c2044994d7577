#include "app/PlayCenter/manager/local_file_helper.h"

#include <QDebug>
#include <QDir>
#include <QFileInfo>

#include "app/ComponentCenter/settings/file_helper.h"
#include "app/DB/realm_fetcher.h"
#include "app/DB/records.h"
#include "common/osal/whole_file.h"
#include "sdk/values/md5_util.h"

namespace {

constexpr qint64 kLargestFile = 256 << 20;

// The null text, or what went wrong.
QString copyWhole(const QFileInfo& source, const QFileInfo& target) {
  if (!source.isFile() || source.size() > kLargestFile) return "not a subtitle file";
  if (source == target) return {};
  if (!target.dir().mkpath(".")) return "cannot make the folder";
  const auto content = ReadWholeFile(source.filesystemFilePath());
  if (!content) return "cannot read the file";
  return WriteWholeFile(target.filesystemFilePath(), *content) ? QString()
                                                               : "cannot write the copy";
}

}  // namespace

void NUVLocalFilePlayHelper::saveOrUpdateWithTitle(const QString& title,
                                                   const QString& subtitlesPath) {
  const QString folder = NUVFileHelper::applicationSupportFileAppendingFilename("local_subtitles");
  if (folder.isNull()) return;
  const QFileInfo source(subtitlesPath.startsWith(kFileScheme)
                             ? subtitlesPath.sliced(qstrlen(kFileScheme))
                             : subtitlesPath);
  // Each film has a folder of its own, as many subtitle files have the same name.
  const QFileInfo copy(folder + '/' + md5Digest(title) + '/' + source.fileName());
  if (const QString error = copyWhole(source, copy); !error.isNull()) {
    return qWarning("local file subtitles error: %s", qUtf8Printable(error));
  }
  NUVRealmFetcher::sharedInstance()->addOrUpdateLocalFilePlayWithTitle(title, copy.filePath());
}

QString NUVLocalFilePlayHelper::subtitlesPathForFilePath(const QString& path) {
  return NUVRealmFetcher::sharedInstance()->subtitlesPathForFileTitle(lastPathComponent(path));
}

void NUVLocalFilePlayHelper::updateSubtitleOffset(float offset, const QString& title) {
  NUVRealmFetcher::sharedInstance()->updateSubtitleOffset(offset, title);
}

int64_t NUVLocalFilePlayHelper::subtitleOffsetForFilePath(const QString& title) {
  return NUVRealmFetcher::sharedInstance()->subtitleOffsetForFilePath(title);
}
