#pragma once

#include <QColor>
#include <QRectF>
#include <QVariant>

#include <cstdint>
#include <optional>

#include "sdk/http/http_client.h"

class QPixmap;

using BarrageError = std::optional<http::Error>;

// Any thread may call, but for the payloads and the image, which belong to the main thread.
struct MVBarrageUtil {
  // Digests are 32 lower-case hexadecimal digits; the null text gives the null text.
  static QString md5Hash(const QString& text);
  static QString md5Hash(const QString& text, const QString& salt);
  // Nothing unless the bytes are UTF-8.
  static QString md5(const QByteArray& bytes);
  static QString HMacHashWithKeyStr(const QString& key, const QString& source);
  static QString hexStringFromData(const QByteArray& bytes);
  // "msg" is the JSON in Base64, "sign" the digest of that and the application's secret.
  static QVariantMap buildParametersForPayload(const QVariantMap& payload);
  static QString buildQueryStringForPayload(const QVariantMap& payload);

  static QVariant parseJSONData(const QByteArray& bytes, BarrageError* error = nullptr);
  // Nothing, and no error, unless the value is a text.
  static QVariant parseJSONObjectFromString(const QVariant& value, BarrageError* error = nullptr);
  static QVariant parseDictFromJsonString(const QVariant& value);
  static QVariant parseArrayFromJsonString(const QVariant& value);
  static QString jsonStringFromObject(const QVariant& value);
  static QString jsonStringFromDictionary(const QVariant& value);

  // RRGGBB or AARRGGBB; any other length gives the clear colour.
  static QColor colorWithHexRGB(QString text);
  static QColor colorForValue(int64_t value);
  static QString getHexStringByColor(const QColor& color) { return color.name(); }
  static QVariantMap getRGBDictionaryByColor(const QColor& color);
  static int getColorCode(const QColor&) { return 0; }

  static QString cachesDirectory();
  static QString documentsDirectory();
  static QString subfolderPath(const QString& sub, const QString& directory);
  static QString subfolderPathInCacheDirectory(const QString& sub);
  static QString subfolderPathInTempDirectory(const QString& sub);
  static QString subfolderPathInDocumentsDirectory(const QString& sub);
  static void createFolderInPath(const QString& path);
  static QString tmpFolderPathForUnzippedData();
  static QString offlineDataStoresDirectory();
  // No backup on this system reads such a mark.
  static bool addSkipBackupAttributeToItemAtURL(const QUrl&) { return true; }
  static int64_t freeDiskSpace();
  static bool hasEnoughSpaceToStoreDataSize(int64_t bytes);
  static int64_t fileSizeByPath(const QString& path);

  static QPixmap imageNamedInFramework(const QString& name);
  static QString generateOBXImageURL(const QString& url, const QSizeF&) { return url; }
  // Nothing for an empty query.
  static std::optional<QVariantMap> parametersFromQueryStr(QString query);
  static QString percentEscapeEncodedStringFromString(const QString& text);
  static QString percentStringFromValue(float fraction);
  static float cutOffValue(double value, int digits);
  static QRectF mainScreenPortraitBounds() { return {}; }
};
