#pragma once

#include <QByteArray>
#include <QString>

#include <cstdint>
#include <optional>

class QImage;

// Files, dates and the state of the network. A `name` lies in the working folder; a resource is
// one of Qt's. A null text says that something is missing or failed.
struct ToolFiles {
  enum Reachability { kNotReachable, kCellular, kWiFi };

  static QString dataPath();

  // Copies a resource unless the file is there already; the second into "web/test".
  static bool copyFiles(const QString& name);
  static bool copyFiles1(const QString& name);
  // A playlist of one segment in "web/test", which must exist.
  static bool createM3u8Files(const QString& name);

  static QString isFileExists(const QString& path);
  static QString createDirectory(const QString& path);
  static bool createFile(const QString& name);
  static bool removeFile(const QString& path);
  static void removeDirectory(const QString& name);
  static void deleteFile(const QString& path);
  // Copies: the old file stays.
  static bool renameFile(const QString& oldName, const QString& newName);
  static std::optional<QByteArray> fromFilenamePathFetchLocalData(const QString& path);
  static bool storageDataToFile(const QByteArray& data, const QString& path);
  static int64_t getFileNum(const QString& folder);
  static void displayAllfils(const QString& folder);

  static QString fetchUploadImagePath(const QString& name);
  static void saveUploadImage(const QImage&, const QString&) {}
  // Removes all of them.
  static void removeUploadImage(const QImage& image, const QString& name);

  static QString fetchTodayDate();
  static QString fetchYesterdayDate();
  static QString fetchYesterdayBeforeDate();
  static QString getTimeNow();

  // A wired network counts as Wi-Fi. The host is not asked.
  static Reachability isEnableConnect(const QString& host = {});
};

// Would serve the working folder to a player that cannot open local playlists. Both players can, so
// it holds no server and its port is 0.
class LocalHttpService {
 public:
  static LocalHttpService* sharedInstance();

  void startLocalService() { documentRootURL = getDocumentPath(); }
  void stopLocalService() {}
  uint16_t getServicePort() const { return 0; }
  QString documentRoot() const { return documentRootURL; }
  // Without a server, the path itself.
  QString converToLocalURL(const QString& path) const { return path; }

  static bool isM3U8LocalURL(const QString& text);
  static QString getDocumentPath() { return ToolFiles::dataPath(); }

 private:
  QString documentRootURL;
};
