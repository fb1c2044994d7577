/*
 * Turns names and addresses of files into text that still opens them. filmAddress() tries
 * pathOfUrl() first, which decodes a file URL to raw bytes and passes them to textOfPath(). Valid
 * UTF-8 comes back from there as it is; other names of existing files get a symbolic link in the
 * cache folder.
 */
#include "sdk/kit/file_text.h"

#include <QCryptographicHash>
#include <QFileInfo>

#include "common/osal/product_folders.h"
#include "common/osal/url_scheme.h"

namespace fs = std::filesystem;

QString kit::textOfPath(const QByteArray& path) {
  const QString text = QString::fromUtf8(path);
  std::error_code error;
  // Bytes that are not UTF-8 turn into replacement characters, so encoding the text again gives
  // other bytes.
  if (text.toUtf8() == path || !fs::exists(path.toStdString(), error)) return text;

  // A relative target would be looked up from the link's own folder.
  const fs::path file = fs::absolute(path.toStdString(), error);
  // Two names may look the same as text.
  const std::string native = file.native();
  const QByteArray digest = QCryptographicHash::hash(native, QCryptographicHash::Md5).toHex();
  const fs::path folder = FolderPath(ProductFolder::kCache) / "links" / digest.toStdString();
  const QString readable = QString(text).replace(QChar::ReplacementCharacter, '_');
  const fs::path link = folder / fs::path(readable.toStdString()).filename();
  fs::create_directories(folder, error);
  if (!fs::is_symlink(link, error)) fs::create_symlink(file, link, error);
  // Without a link, the caller gets the lossy text.
  return error ? text : QString::fromStdString(link.native());
}

QString kit::filmAddress(const QString& named) {
  if (const QString path = pathOfUrl(QUrl(named)); !path.isEmpty()) return path;
  if (!named.contains("://")) return QFileInfo(named).absoluteFilePath();
  return QString::fromStdString(WithLowerScheme(named.toStdString()));
}

QString kit::pathOfUrl(const QUrl& url) {
  if (!url.isLocalFile()) return {};
  // Decoding the URL to bytes, not to text, keeps %E9 as the single byte 0xE9.
  return textOfPath(QByteArray::fromPercentEncoding(url.path(QUrl::FullyEncoded).toLatin1()));
}
