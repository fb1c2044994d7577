#pragma once

#include <QVariant>

#include <optional>

// Recognises the addresses of the service's video pages and live rooms.
struct MirvoUrlTool {
  static bool isMirvoVideoURL(const QString& url);
  static bool isMirvoLiveURL(const QString& url);
  // Texts: "vid", "type" = "showid" when that is a show's id, and over them the query's items.
  static std::optional<QVariantMap> mirvoVideoId(const QString& url);
  // The null text when there is none.
  static QString mirvoLiveId(const QString& url);
};
