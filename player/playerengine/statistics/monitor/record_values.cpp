/*
 * Turns numbers and variants into the texts that the statistics' records carry.
 */
#include "player/playerengine/statistics/monitor/record_values.h"

#include <QJsonDocument>

#include "common/osal/number_text.h"
#include "sdk/values/safe_value.h"

QString decimalText(double value, int decimals) {
  return QString::fromStdString(FixedText(value, decimals));
}

QString textForm(const QVariant& value) {
  // A JSON null has a text of its own, so it is sorted out before the invalid variant, which gives
  // null.
  if (isJsonNull(value)) return JsonNull::description();
  if (isText(value) || isNumber(value) || !value.isValid()) return textOf(value);
  return QJsonDocument::fromVariant(value).toJson(QJsonDocument::Compact);
}
