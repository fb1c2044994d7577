/*
 * Reads and writes files in the product's folders without making callers wait for a write. A save
 * puts its write into the shared Writer, which keeps the newest one for each path and runs it on a
 * serial queue. The reading methods call finishReplacing() first, so they see what was saved last.
 * A name that is no plain file name gives a null path, and the saves then do nothing.
 */
#include "app/ComponentCenter/settings/file_helper.h"

#include <QDir>
#include <QFile>
#include <QHash>
#include <QSet>

#include <condition_variable>
#include <mutex>

#include "common/osal/file_name.h"
#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "sdk/kit/plist.h"
#include "sdk/kit/serial_queue.h"
#include "sdk/values/safe_value.h"

namespace {

// An archive is a property list with the object under this key.
constexpr char kArchiveRoot[] = "root";

QString pathOf(ProductFolder folder) { return QString::fromStdString(FolderPath(folder)); }

// Refuses names such as "../outside", which would lead out of the folder. Callers test the result
// with isNull().
QString joined(const QString& folder, const QString& name) {
  return folder.isNull() || !IsFileName(name.toStdString()) ? QString() : folder + '/' + name;
}

bool outcomeOf(bool done, const QFile& file, QString* error) {
  if (!done && error) *error = file.errorString();
  return done;
}

// No caller waits for a busy disk.
struct Writer {
  // While a write for the path is waiting, a newer one takes its place and the job already in the
  // queue will run it. Of 100 quick changes to one file, only the last reaches the disk.
  void replaceLater(const QString& path, std::function<void()> write) {
    const std::lock_guard guard(lock);
    const bool isQueued = waiting.contains(path);
    waiting[path] = std::move(write);
    if (!isQueued) queue.async([this, path] { replace(path); });
  }

  // From the queue, or at once for a reader, who must not wait for all other files.
  void replace(const QString& path) {
    std::unique_lock guard(lock);
    // Another thread may be writing this file. Waiting for it keeps two writes from overlapping,
    // and lets a reader go on only when the file is complete.
    isDone.wait(guard, [&] { return !busy.contains(path); });
    // Taken after the wait, so that it is the newest. It is empty when the queue or a reader has
    // already done the work, and then nothing is left to do.
    const std::function<void()> write = waiting.take(path);
    if (!write) return;
    busy.insert(path);
    // The lock is free during the write, so replaceLater() and work on other files need not wait
    // for the disk. The entry in busy guards this path meanwhile.
    guard.unlock();
    write();
    guard.lock();
    busy.remove(path);
    // Wakes all, because threads that wait for different paths share this condition.
    isDone.notify_all();
  }

  std::mutex lock;
  std::condition_variable isDone;
  QHash<QString, std::function<void()>> waiting;  // the newest for each file
  QSet<QString> busy;
  kit::SerialQueue queue;
};

// Never deleted, so jobs that are still in the queue do not lose it while the program ends.
Writer& writer() {
  static auto* one = new Writer;
  return *one;
}

}  // namespace

QString NUVFileHelper::applicationSupportFile() {
  const QString folder = pathOf(ProductFolder::kData);
  if (QDir(folder).exists()) return folder;
  qCritical("support file missing...");
  return {};
}

QString NUVFileHelper::applicationSupportFileAppendingFilename(const QString& name) {
  return joined(applicationSupportFile(), name);
}

QString NUVFileHelper::homeDirectoryAppendingFilename(const QString& name) {
  return joined(pathOf(ProductFolder::kWorking), name);
}

void NUVFileHelper::saveDataToApplicationSupport(const QByteArray& data, const QString& name,
                                                 bool) {
  const QString path = applicationSupportFileAppendingFilename(name);
  if (path.isNull()) return;
  // The write holds copies of the path and the data, because it runs after this call has returned.
  replaceLater(
      path, [path, data] { std::ignore = WriteWholeFile(path.toStdString(), data.toStdString()); });
}

void NUVFileHelper::saveDictionaryToApplicationSupport(const QVariantMap& dictionary,
                                                       const QString& name, bool) {
  const QString path = applicationSupportFileAppendingFilename(name);
  if (path.isNull()) return;
  replaceLater(path, [path, dictionary] { kit::writePlist(path, dictionary); });
}

std::optional<QByteArray> NUVFileHelper::dataFromApplicationSupportWithFileName(
    const QString& name) {
  const QString path = applicationSupportFileAppendingFilename(name);
  // Without this, a reader could get the content from before a save that is still waiting.
  finishReplacing(path);
  const auto data = ReadWholeFile(path.toStdString());
  return data ? std::optional(QByteArray::fromStdString(*data)) : std::nullopt;
}

// A missing file and one that holds no dictionary both give nullopt; loadSettings() tells them
// apart by looking whether the file exists.
std::optional<QVariantMap> NUVFileHelper::mutableDictionaryFromApplicationSupportWithFileName(
    const QString& name) {
  const QString path = applicationSupportFileAppendingFilename(name);
  finishReplacing(path);
  const QVariant root = path.isNull() ? QVariant() : kit::readPlist(path);
  return isDictionary(root) ? std::optional(root.toMap()) : std::nullopt;
}

// These jobs have no path: they run in their turn, no newer one replaces them, and
// finishReplacing() does not bring them forward.
void NUVFileHelper::writeLater(std::function<void()> write) {
  writer().queue.async(std::move(write));
}

void NUVFileHelper::replaceLater(const QString& path, std::function<void()> write) {
  writer().replaceLater(path, std::move(write));
}

void NUVFileHelper::finishReplacing(const QString& path) { writer().replace(path); }

// Works at once and not through the queue. QFile does not rename onto an existing file, so the
// target's name has to be free.
void NUVFileHelper::moveToApplicationSupportWithFilePath(const QString& source,
                                                         const QString& name) {
  QString error;
  moveFileAtPath(source, applicationSupportFileAppendingFilename(name), &error);
  qInfo("error :%s", qUtf8Printable(error));
}

bool NUVFileHelper::moveFileAtPath(const QString& source, const QString& target, QString* error) {
  QFile file(source);
  return outcomeOf(file.rename(target), file, error);
}

bool NUVFileHelper::removeFileAtHomeDirectoryWithFileName(const QString& name, QString* error) {
  QFile file(homeDirectoryAppendingFilename(name));
  // A refused name leaves the file name empty, and remove() is then not tried.
  return outcomeOf(!file.fileName().isEmpty() && file.remove(), file, error);
}

// The done function runs on the thread that writes, which is the queue's or a reader's. It is not
// called for a refused name, nor when a newer write for the same file takes this one's place.
void NUVFileHelper::archiveObjectToApplicationSupport(const QVariant& object, const QString& name,
                                                      std::function<void(bool isWritten)> done) {
  const QString path = applicationSupportFileAppendingFilename(name);
  if (path.isNull()) return;
  replaceLater(path, [path, object, done] {
    const bool isWritten = kit::writePlist(path, QVariantMap{{kArchiveRoot, object}});
    if (done) done(isWritten);
  });
}

QVariant NUVFileHelper::unarchivedObjectFromApplicationSupportWithFileName(const QString& name) {
  return unarchivedObjectAtPath(applicationSupportFileAppendingFilename(name));
}

QVariant NUVFileHelper::unarchivedObjectAtPath(const QString& path) {
  finishReplacing(path);
  // A file that cannot be read or has no root entry gives an invalid value.
  return path.isNull() ? QVariant() : kit::readPlist(path).toMap().value(kArchiveRoot);
}

QVariant NUVFileHelper::salvagedObjectAtPath(const QString& path) {
  return salvagedDictionaryAtPath(path).value(kArchiveRoot);
}

// Reads before setting the file aside, since the path no longer leads to it afterwards. The rest
// is returned even if the file could not be moved away.
QVariantMap NUVFileHelper::salvagedDictionaryAtPath(const QString& path) {
  const QVariantMap rest = kit::readDamagedPlist(path).toMap();
  if (SetAside(path.toStdString()).empty()) qWarning("%s stays in the way", qUtf8Printable(path));
  return rest;
}
