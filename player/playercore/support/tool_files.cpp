/*
 * File, date and network helpers built mostly on Qt. Names are turned into paths below the working
 * folder, and reading and writing whole files go through one pair of methods that the copying and
 * creating ones share. Failures come back as false, a null text or no value, some with a console
 * remark, and are not thrown. The local HTTP service at the end only answers questions about
 * paths.
 */
#include "player/playercore/support/tool_files.h"

#include <QDateTime>
#include <QDir>
#include <QDirIterator>
#include <QLocale>

#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "player/playercore/support/log_manager.h"
#include "sdk/support/device.h"

namespace {

constexpr int kSecondsOfDay = 86400;
constexpr char kUploadFolder[] = "tmpImage";

QString inDataFolder(const QString& name) { return ToolFiles::dataPath() + '/' + name; }

bool copyResource(const QString& resource, const QString& path) {
  // The ":/" prefix makes QFile read from the resources built into the program. The bytes are
  // fetched before anything is written, so an absent resource leaves no file.
  const auto bytes = ToolFiles::fromFilenamePathFetchLocalData(":/" + resource);
  return bytes && ToolFiles::storageDataToFile(*bytes, path);
}

// Folders count as entries too: one that holds only "a/b.txt" gives "a" and "a/b.txt", so
// getFileNum returns 2.
QStringList entriesBelow(const QString& folder) {
  QStringList entries;
  QDirIterator walk(folder, QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot,
                    QDirIterator::Subdirectories);
  while (walk.hasNext()) entries << QDir(folder).relativeFilePath(walk.next());
  return entries;
}

QString dateText(int daysAgo) {
  // Two days ago is 172800 seconds back from now.
  const QDateTime moment = QDateTime::currentDateTime().addSecs(-daysAgo * kSecondsOfDay);
  // The format follows the default locale, so the text suits display and not comparison across
  // machines.
  return QLocale().toString(moment.date(), QLocale::ShortFormat);
}

}  // namespace

QString ToolFiles::dataPath() {
  return QString::fromStdString(FolderPath(ProductFolder::kWorking));
}

bool ToolFiles::copyFiles(const QString& name) {
  const QString path = inDataFolder(name);
  // A file that is there wins, whatever it contains; a newer resource does not replace it.
  return QFile::exists(path) || copyResource(name, path);
}

bool ToolFiles::copyFiles1(const QString& name) {
  const QString path = inDataFolder("web/test/" + name);
  if (QFile::exists(path)) return true;
  // The resource is named by the first two parts between dots, while the file keeps the full name:
  // "a.b.c" is copied from "a.b".
  if (name.contains('.')) return copyResource(name.section('.', 0, 1), path);
  consoleLog("Filename has some mistakes.");
  return false;
}

bool ToolFiles::createM3u8Files(const QString& name) {
  const QString path = inDataFolder("web/test/" + name + ".m3u8");
  consoleLog("createLocalM3U8file:" + path);
  // The segment's path is relative to the playlist: for the name "a" a player looks for
  // "web/test/clear/a.ts".
  const QString text =
      "#EXTM3U\n#EXT-X-TARGETDURATION:10\n#EXTINF:10,\nclear/" + name + ".ts\n#EXT-X-ENDLIST";
  const bool written = storageDataToFile(text.toUtf8(), path);
  consoleLog(written ? QString("create m3u8file succeed; fullpath:%1, content:%2").arg(path, text)
                     : "create m3u8file failed");
  return written;
}

QString ToolFiles::isFileExists(const QString& path) {
  return QFile::exists(path) ? path : QString();
}

QString ToolFiles::createDirectory(const QString& path) {
  // mkpath also succeeds when the folder exists, so the path comes back then too.
  return QDir().mkpath(path) ? path : QString();
}

bool ToolFiles::createFile(const QString& name) {
  return storageDataToFile({}, inDataFolder(name));
}

bool ToolFiles::removeFile(const QString& path) {
  std::error_code error;
  // Takes a folder with all it holds. A missing path is no error but counts 0, so the result is
  // false without a remark.
  const auto removed = std::filesystem::remove_all(path.toStdString(), error);
  if (error) consoleLog("error = " + QString::fromStdString(error.message()));
  return !error && removed > 0;
}

void ToolFiles::removeDirectory(const QString& name) {
  // An empty name would stand for the working folder itself, and everything in it would be
  // removed.
  if (!name.isEmpty()) removeFile(inDataFolder(name));
}

void ToolFiles::deleteFile(const QString& path) { removeFile(path); }

bool ToolFiles::renameFile(const QString& oldName, const QString& newName) {
  QFile old(inDataFolder(oldName));
  if (!old.exists()) return false;
  // QFile::copy does not overwrite, so this fails when the new name is taken.
  const bool copied = old.copy(inDataFolder(newName));
  consoleLog("rename file error : " + (copied ? QString() : old.errorString()));
  return copied;
}

std::optional<QByteArray> ToolFiles::fromFilenamePathFetchLocalData(const QString& path) {
  QFile file(path);
  // No value means the file could not be opened; an empty file gives an empty array instead.
  if (!file.open(QIODevice::ReadOnly)) return {};
  return file.readAll();
}

bool ToolFiles::storageDataToFile(const QByteArray& data, const QString& path) {
  return WriteWholeFile(path.toStdString(), data.toStdString());
}

int64_t ToolFiles::getFileNum(const QString& folder) { return entriesBelow(folder).size(); }

void ToolFiles::displayAllfils(const QString& folder) {
  consoleLog("用enumeratorAtPath:显示目录" + folder + "的内容：");
  for (const QString& entry : entriesBelow(folder)) consoleLog(entry);
}

QString ToolFiles::fetchUploadImagePath(const QString& name) {
  return inDataFolder(kUploadFolder) + '/' + name;
}

// Neither argument is used: the upload folder goes as a whole.
void ToolFiles::removeUploadImage(const QImage&, const QString&) { removeDirectory(kUploadFolder); }

QString ToolFiles::fetchTodayDate() { return dateText(0); }
QString ToolFiles::fetchYesterdayDate() { return dateText(1); }
QString ToolFiles::fetchYesterdayBeforeDate() { return dateText(2); }

// In the C locale the marker is "AM" or "PM", just the two letters that are chopped off. What
// remains is a twelve-hour time, so 13:05 reads as 01:05.
QString ToolFiles::getTimeNow() {
  // Qt counts to twelve only beside "AP".
  return QLocale::c()
      .toString(QDateTime::currentDateTime(), "yyyy-MM-dd hh:mm:ss:zzzAP")
      .chopped(2);
}

ToolFiles::Reachability ToolFiles::isEnableConnect(const QString&) {
  // Only connected or not is known here, so kCellular is never returned.
  const bool connected = hasNetworkConnection();
  consoleLog(connected ? "====当前网络状态为Wifi=======" : "====当前网络状态不可达=======");
  return connected ? kWiFi : kNotReachable;
}

LocalHttpService* LocalHttpService::sharedInstance() {
  static auto* instance = new LocalHttpService;
  return instance;
}

bool LocalHttpService::isM3U8LocalURL(const QString& text) {
  // Compared as plain text, case included, so the path must begin just as dataPath() writes it.
  return text.startsWith(getDocumentPath()) && text.endsWith(".m3u8");
}
