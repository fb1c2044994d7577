/*
 * Turns a value into text: compact JSON for lists and dictionaries, the null text for absent and
 * JSON null values.
 */
#include "app/PlayCenter/cast_support/type_check.h"

#include <QJsonDocument>

QString TVHTypeCheck::valueForString(Value value) {
  if (!isPresent(value) || isJsonNull(value)) return {};
  if (isText(value) || isNumber(value)) return textOf(value);
  if (!isArray(value) && !isDictionary(value)) return presentText(value.toString());
  return QString::fromUtf8(QJsonDocument::fromVariant(value).toJson(QJsonDocument::Compact));
}
