#pragma once

#include <QString>

// Percent-encoding of UTF-8. The null text stays the null text.
struct UrlEncode {
  // Leaves only letters, digits, "-", "_", "~" and, unless `period` is set, ".".
  static QString encodeString(const QString& text, bool period = false, bool space_to_plus = false);
  // A "+" stays. The null text when the escapes form no UTF-8.
  static QString decodeString(const QString& text);
};

inline QString escape(const QString& text) { return UrlEncode::encodeString(text); }
