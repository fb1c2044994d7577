#pragma once

#include <QString>

#include <stop_token>

// Digests of UTF-8 bytes, as 32 lower-case hexadecimal digits.
struct MD5Util {
  static QString md5(const QString& text);
  static QString HMACMD5WithString(const QString& text, const QString& key);
  // The null text when the file cannot be opened or read, or when a stop is asked for meanwhile.
  static QString getFileMD5WithPath(const QString& path, const std::stop_token& stop = {});
};

inline QString md5Digest(const QString& text) { return MD5Util::md5(text); }
