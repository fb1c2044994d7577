/*
 * Turns texts and files into hexadecimal MD5 digests. Texts are encoded as UTF-8 and hashed in one
 * call, with a key for the HMAC, while a file is fed in chunks to a running context, so its size
 * does not affect the memory used.
 */
#include "sdk/values/md5_util.h"

#include <QFile>

#include <array>

#include "common/xo/util/md5.h"

namespace {

using xo::crypt::MD5;
using Digest = std::array<unsigned char, MD5::kDigestSize>;

const unsigned char* bytesOf(const QByteArray& data) {
  return reinterpret_cast<const unsigned char*>(data.constData());
}

QString hexOf(const Digest& digest) { return QByteArrayView(digest).toByteArray().toHex(); }

}  // namespace

QString MD5Util::md5(const QString& text) {
  const QByteArray data = text.toUtf8();
  Digest digest;
  MD5::digest(bytesOf(data), static_cast<int>(data.size()), digest.data());
  return hexOf(digest);
}

QString MD5Util::HMACMD5WithString(const QString& text, const QString& key) {
  const QByteArray data = text.toUtf8();
  const QByteArray keyData = key.toUtf8();
  Digest digest;
  MD5::endecrypt_md5_encode(bytesOf(data), static_cast<int>(data.size()), bytesOf(keyData),
                            static_cast<int>(keyData.size()), digest.data());
  return hexOf(digest);
}

QString MD5Util::getFileMD5WithPath(const QString& path, const std::stop_token& stop) {
  constexpr qsizetype kChunkSize = 8192;
  QFile file(path);
  if (!file.open(QIODevice::ReadOnly | QIODevice::Unbuffered)) return {};
  MD5::MD5_CTX context;
  MD5::init(&context);
  QByteArray chunk(kChunkSize, 0);
  // The end of the file gives 0 and ends the loop; a read error gives -1, which enters it and is
  // caught below. An empty file thus yields the digest of no bytes, not the null text. A stop is
  // noticed once per chunk.
  while (const qint64 size = file.read(chunk.data(), chunk.size())) {
    if (size < 0 || stop.stop_requested()) return {};
    MD5::update(&context, bytesOf(chunk), static_cast<unsigned>(size));
  }
  Digest digest;
  MD5::final(digest.data(), &context);
  return hexOf(digest);
}
