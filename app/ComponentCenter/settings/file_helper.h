#pragma once

#include <QString>
#include <QVariant>

#include <functional>
#include <optional>

// The application's small files. "Application Support" is the product's data folder and "home" its
// working folder. A name is one component of a path; with any other, as without the folder, nothing
// is read or written. Writes happen later and do not tell their outcome; the reads here see them.
// Any thread may call.
struct NUVFileHelper {
  // The null text when there is no such folder.
  static QString applicationSupportFile();
  static QString applicationSupportFileAppendingFilename(const QString& name);
  static QString homeDirectoryAppendingFilename(const QString& name);

  // Files are always replaced as a whole, whatever `atomically` says.
  static void saveDataToApplicationSupport(const QByteArray& data, const QString& name,
                                           bool atomically = true);
  static void saveDictionaryToApplicationSupport(const QVariantMap& dictionary, const QString& name,
                                                 bool atomically = true);
  static std::optional<QByteArray> dataFromApplicationSupportWithFileName(const QString& name);
  static std::optional<QVariantMap> mutableDictionaryFromApplicationSupportWithFileName(
      const QString& name);

  // For files of other kinds. In order.
  static void writeLater(std::function<void()> write);
  // The same for a write that replaces the whole file: an older one that still waits is left out.
  static void replaceLater(const QString& path, std::function<void()> write);
  // So that what is read next from the file is up to date.
  static void finishReplacing(const QString& path);

  // A move replaces no file.
  static void moveToApplicationSupportWithFilePath(const QString& source, const QString& name);
  static bool moveFileAtPath(const QString& source, const QString& target,
                             QString* error = nullptr);
  static bool removeFileAtHomeDirectoryWithFileName(const QString& name, QString* error = nullptr);

  // The object is made of what a property list can hold. `done` is called on the writing thread.
  static void archiveObjectToApplicationSupport(const QVariant& object, const QString& name,
                                                std::function<void(bool isWritten)> done = nullptr);
  static QVariant unarchivedObjectFromApplicationSupportWithFileName(const QString& name);
  static QVariant unarchivedObjectAtPath(const QString& path);
  // What can be read of a damaged archive. The file is set aside, under a name that tells the time.
  static QVariant salvagedObjectAtPath(const QString& path);
  // The same for a file that holds a dictionary.
  static QVariantMap salvagedDictionaryAtPath(const QString& path);
};
