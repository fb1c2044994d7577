/*
 * Measures text in fractional units, with line breaks counted as spaces.
 */
#include "sdk/values/attributed_string.h"

#include <QFontMetricsF>

QSizeF sizeWithFont(const QString& text, const QFont& font) {
  return QFontMetricsF(font).size(Qt::TextSingleLine, text);
}
