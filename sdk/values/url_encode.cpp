#include "sdk/values/url_encode.h"

#include <QStringDecoder>

#include "common/xo/util/encodings.h"
#include "sdk/values/safe_value.h"

QString UrlEncode::encodeString(const QString& text, bool period, bool space_to_plus) {
  if (text.isEmpty()) return text;
  QString encoded = text.toUtf8().toPercentEncoding();
  if (period) encoded.replace('.', "%2E");
  // A literal "+" is already "%2B" and a literal "%" is "%25", so "%20" can only stem from a
  // space.
  if (space_to_plus) encoded.replace("%20", "+");
  return encoded;
}

QString UrlEncode::decodeString(const QString& text) {
  if (text.isEmpty()) return text;
  const std::string bytes = xo::utils::urldecode(text.toStdString(), /*plus_as_space=*/false);
  // Stateless makes a character cut off at the end an error instead of keeping it for later input.
  QStringDecoder utf8(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
  const QString decoded = utf8(QByteArrayView(bytes));
  return utf8.hasError() ? QString() : presentText(decoded);
}
