/*
 * Gathers stateless helpers for the comment code: digests and signed request parameters, JSON to
 * and from text, colours, folder paths, disk space and query strings. The narrower helpers build
 * on the wider ones: a signed query goes through the payload parameters to md5Hash, and the
 * dictionary and array parsers go through parseJSONData. Unreadable JSON comes back as an invalid
 * value and a colour of the wrong length as the clear one, so callers have to check what they get.
 */
#include "app/PlayCenter/barrage_models/barrage_util.h"

#include <QDir>
#include <QJsonDocument>
#include <QStorageInfo>

#include <cmath>

#include "app/PlayCenter/barrage_models/sdk_configs.h"
#include "app/kit/images.h"
#include "common/osal/product_folders.h"
#include "sdk/values/md5_util.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/url_encode.h"

namespace {

// 100 MiB in bytes, 104857600.
constexpr int64_t kSpareDiskSpace = 100 << 20;

QString pathOf(ProductFolder folder) { return QString::fromStdString(FolderPath(folder).string()); }

}  // namespace

QString MVBarrageUtil::md5Hash(const QString& text) {
  return text.isNull() ? QString() : MD5Util::md5(text);
}

// An empty text is passed on without the salt; otherwise a null text would turn into the salt
// alone and get a digest instead of staying null.
QString MVBarrageUtil::md5Hash(const QString& text, const QString& salt) {
  return md5Hash(text.isEmpty() ? text : text + salt);
}

// Null bytes count as the empty text and get its digest, so a null result means that the bytes are
// not UTF-8.
QString MVBarrageUtil::md5(const QByteArray& bytes) {
  return bytes.isValidUtf8() ? md5Hash(presentText(QString::fromUtf8(bytes))) : QString();
}

QString MVBarrageUtil::HMacHashWithKeyStr(const QString& key, const QString& source) {
  return source.isNull() ? QString() : MD5Util::HMACMD5WithString(source, key);
}

QString MVBarrageUtil::hexStringFromData(const QByteArray& bytes) { return bytes.toHex(); }

// The signature covers the exact Base64 text, so "msg" must be sent as built here: the same
// payload encoded with other spacing would no longer match "sign".
QVariantMap MVBarrageUtil::buildParametersForPayload(const QVariantMap& payload) {
  const QString msg = QJsonDocument::fromVariant(payload).toJson(QJsonDocument::Compact).toBase64();
  return {{"msg", msg},
          {"sign", md5Hash(msg, MVBarrageSDKConfigs::sharedInstance()->appConfigs.appSecret)}};
}

QString MVBarrageUtil::buildQueryStringForPayload(const QVariantMap& payload) {
  const QVariantMap signedPayload = buildParametersForPayload(payload);
  return "msg=" + signedPayload["msg"].toString() + "&sign=" + signedPayload["sign"].toString();
}

// Null bytes give an invalid value and no error, while empty but non-null ones fail to parse. The
// error is written only on failure, so an old one stays unless the caller clears it first.
QVariant MVBarrageUtil::parseJSONData(const QByteArray& bytes, BarrageError* error) {
  if (bytes.isNull()) return {};
  QJsonParseError failure;
  const QJsonDocument document = QJsonDocument::fromJson(bytes, &failure);
  if (error && failure.error != QJsonParseError::NoError)
    *error = http::Error{failure.error, failure.errorString(), "QJsonParseError"};
  return document.toVariant();
}

QVariant MVBarrageUtil::parseJSONObjectFromString(const QVariant& value, BarrageError* error) {
  return isText(value) ? parseJSONData(value.toString().toUtf8(), error) : QVariant();
}

// Valid JSON of another kind is dropped as well: "[1]" gives an invalid value here.
QVariant MVBarrageUtil::parseDictFromJsonString(const QVariant& value) {
  const QVariant decoded = parseJSONObjectFromString(value);
  return isDictionary(decoded) ? decoded : QVariant();
}

QVariant MVBarrageUtil::parseArrayFromJsonString(const QVariant& value) {
  const QVariant decoded = parseJSONObjectFromString(value);
  return isArray(decoded) ? decoded : QVariant();
}

// A value that makes no JSON document, such as a plain number, gives the null text. The indented
// form ends in a line break, which is trimmed off.
QString MVBarrageUtil::jsonStringFromObject(const QVariant& value) {
  const QJsonDocument document = QJsonDocument::fromVariant(value);
  return document.isNull() ? QString() : QString::fromUtf8(document.toJson().trimmed());
}

QString MVBarrageUtil::jsonStringFromDictionary(const QVariant& value) {
  return isDictionary(value) ? jsonStringFromObject(value) : QString();
}

QColor MVBarrageUtil::colorWithHexRGB(QString text) {
  if (text.startsWith('#')) text.remove(0, 1);
  if (text.size() != 6 && text.size() != 8) return QColor(0, 0, 0, 0);
  // Reading stops at the first character that is no hexadecimal digit, so "12zz34" counts as 0x12.
  // Eight digits carry their own alpha; six give an opaque colour.
  const auto value = static_cast<QRgb>(std::strtoul(qUtf8Printable(text), nullptr, 16));
  return text.size() == 8 ? QColor::fromRgba(value) : QColor::fromRgb(value);
}

// Padding to six digits keeps small values usable: 255 becomes "0000ff", which is blue. A value of
// seven digits, or a negative one with its sixteen, ends up as the clear colour.
QColor MVBarrageUtil::colorForValue(int64_t value) {
  return colorWithHexRGB(QString::asprintf("%06llx", static_cast<qulonglong>(value)));
}

QVariantMap MVBarrageUtil::getRGBDictionaryByColor(const QColor& color) {
  return {{"R", color.redF()}, {"G", color.greenF()}, {"B", color.blueF()}, {"A", color.alphaF()}};
}

QString MVBarrageUtil::cachesDirectory() { return pathOf(ProductFolder::kCache); }

QString MVBarrageUtil::documentsDirectory() { return pathOf(ProductFolder::kData); }

QString MVBarrageUtil::subfolderPath(const QString& sub, const QString& directory) {
  return sub.isEmpty() ? directory : directory + '/' + sub;
}

QString MVBarrageUtil::subfolderPathInCacheDirectory(const QString& sub) {
  return subfolderPath(sub, cachesDirectory());
}

QString MVBarrageUtil::subfolderPathInTempDirectory(const QString& sub) {
  return subfolderPath(sub, QDir::tempPath());
}

QString MVBarrageUtil::subfolderPathInDocumentsDirectory(const QString& sub) {
  return subfolderPath(sub, documentsDirectory());
}

// Missing parent folders are made too. Anything that already exists at the path is left alone, and
// a failure is not reported.
void MVBarrageUtil::createFolderInPath(const QString& path) {
  if (!QFileInfo::exists(path) && QDir().mkpath(path))
    addSkipBackupAttributeToItemAtURL(QUrl::fromLocalFile(path));
}

QString MVBarrageUtil::tmpFolderPathForUnzippedData() {
  return subfolderPathInCacheDirectory("MVBarrage/tmp");
}

QString MVBarrageUtil::offlineDataStoresDirectory() {
  const QString path = subfolderPathInDocumentsDirectory("MVBarrage/OfflineData");
  createFolderInPath(path);
  return path;
}

int64_t MVBarrageUtil::freeDiskSpace() { return QStorageInfo(QDir::home()).bytesAvailable(); }

// With 150 MiB free, 49 MiB fit but 50 do not, as the comparison is strict. Below the reserve the
// right side is negative, so even 0 bytes are refused.
bool MVBarrageUtil::hasEnoughSpaceToStoreDataSize(int64_t bytes) {
  return bytes < freeDiskSpace() - kSpareDiskSpace;
}

int64_t MVBarrageUtil::fileSizeByPath(const QString& path) { return QFileInfo(path).size(); }

QPixmap MVBarrageUtil::imageNamedInFramework(const QString& name) { return kit::image(name); }

// Splits at the first equals sign, and the last of equal keys wins: a=1&b&a=x=y gives only a, with
// the value x=y. Keys are not decoded. A query without any equals sign gives an empty map, not
// nothing.
std::optional<QVariantMap> MVBarrageUtil::parametersFromQueryStr(QString query) {
  if (query.remove('"').isEmpty()) return std::nullopt;
  QVariantMap parameters;
  for (const QString& part : query.split('&')) {
    const qsizetype equals = part.indexOf('=');
    if (equals < 0) continue;
    const QString value = UrlEncode::decodeString(presentText(part.mid(equals + 1)));
    if (!value.isNull()) parameters[part.left(equals)] = value;
  }
  return parameters;
}

QString MVBarrageUtil::percentEscapeEncodedStringFromString(const QString& text) {
  return UrlEncode::encodeString(text);
}

QString MVBarrageUtil::percentStringFromValue(float fraction) {
  return QString::number(MVHD_asLongLong(fraction * 100)) + '%';
}

// Cuts towards zero instead of rounding: with one digit, 1.29 gives 1.2 and -1.29 gives -1.2.
float MVBarrageUtil::cutOffValue(double value, int digits) {
  const double scale = std::pow(10, digits);
  return static_cast<float>(std::trunc(value * scale) / scale);
}
