#pragma once

#include <QMap>
#include <QVariant>

// The picture of a video in such a list: an address, or of a download a path. May be null.
QString listedPicture(const QVariant& video);

// The videos beside the one playing, as far as their pages have come. Positions count from 0 over
// all pages, pages from 1.
class PlayerMediaListModel {
 public:
  // An answer without a "total" changes nothing.
  void praseShowInfo(const QVariantMap& answer, int32_t page, int32_t pageCount);
  void praseFidInfo(const QVariantMap& answer, int32_t page, int32_t pageCount);
  // Lists the task's finished videos.
  void praseDownloadInfo(const QVariantMap& task);

  // Empty, or null, when there is no such item.
  QVariantMap videoInfo(int64_t position) const { return list.value(position); }
  QString videoVid(int64_t position) const;
  // -1 when it is not listed.
  int32_t indexByVid(const QString& identifier) const;

  QMap<int64_t, QVariantMap> list;
  int32_t total = 0;  // as the service says: it may be anything
  QString dataSourceType;

 private:
  bool takeTotal(const QVariantMap& answer, const char* type);
};
