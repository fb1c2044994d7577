/*
 * Reads single values out of loosely typed JSON dictionaries, with one function for each wanted
 * kind. They look the key up and leave the conversion to shared helpers, so a caller need not
 * check the kind first. Where 0 and a missing value must differ, the optional number is the base,
 * as it is for the colours.
 */
#include "app/PlayCenter/barrage_models/json_values.h"

#include "app/PlayCenter/barrage_models/barrage_util.h"

bool hasNumericValue(const QVariant& value) {
  return isNumber(value) || isText(value) || isJsonNull(value);
}

// The type must match exactly and nothing is converted: a 64-bit integer asked for as an int gives
// an invalid value.
QVariant mvbarrage_valueForKey(const QVariant& dictionary, const QString& key, QMetaType type) {
  const QVariant value = MVHD_objectForKey(dictionary, key);
  return value.metaType() == type ? value : QVariant();
}

int64_t mvbarrage_integerForKey(const QVariant& dictionary, const QString& key) {
  return MVHD_asLongLong(MVHD_objectForKey(dictionary, key));
}

int64_t mvbarrage_unsignedIntegerForKey(const QVariant& dictionary, const QString& key) {
  return std::max<int64_t>(mvbarrage_integerForKey(dictionary, key), 0);
}

int64_t mvbarrage_longLongForKey(const QVariant& dictionary, const QString& key) {
  return mvbarrage_integerForKey(dictionary, key);
}

bool mvbarrage_boolForKey(const QVariant& dictionary, const QString& key) {
  return booleanOf(MVHD_objectForKey(dictionary, key));
}

float mvbarrage_floatForKey(const QVariant& dictionary, const QString& key) {
  return MVHD_asFloat(MVHD_objectForKey(dictionary, key));
}

double mvbarrage_doubleForKey(const QVariant& dictionary, const QString& key) {
  return MVHD_asDouble(MVHD_objectForKey(dictionary, key));
}

QString mvbarrage_stringForKey(const QVariant& dictionary, const QString& key) {
  return textOf(MVHD_objectForKey(dictionary, key));
}

QString mvbarrage_safeStringForKey(const QVariant& dictionary, const QString& key) {
  return presentText(mvbarrage_stringForKey(dictionary, key));
}

// JSON null gives nothing here, although hasNumericValue accepts it, so a null colour falls back
// on the default and does not turn black.
std::optional<int64_t> mvbarrage_numberForKey(const QVariant& dictionary, const QString& key) {
  const QVariant value = MVHD_objectForKey(dictionary, key);
  if (!isNumber(value) && !isText(value)) return std::nullopt;
  return MVHD_asLongLong(value);
}

QVariant mvbarrage_arrayForKey(const QVariant& dictionary, const QString& key) {
  return MVHD_arrayValueForKey(dictionary, key);
}

QVariant mvbarrage_dictionaryForKey(const QVariant& dictionary, const QString& key) {
  return MVHD_dictionaryValueForKey(dictionary, key);
}

int64_t mvbarrage_colorValueForKey(const QVariant& dictionary, const QString& key) {
  return mvbarrage_numberForKey(dictionary, key).value_or(kBarrageWhite);
}

// A missing colour gives an invalid QColor, not white, so the caller can tell that none was sent.
QColor mvbarrage_colorForKey(const QVariant& dictionary, const QString& key) {
  const auto value = mvbarrage_numberForKey(dictionary, key);
  return value ? MVBarrageUtil::colorForValue(*value) : QColor();
}

// The list is taken out as a copy and must be stored back for the addition to count. A missing key
// starts a new list.
void mvbarrage_addObjectInArray(QVariantMap& dictionary, const QVariant& object,
                                const QString& key) {
  if (!isPresent(object) || key.isNull()) return;
  QVariantList array = dictionary.value(key).toList();
  array.append(object);
  dictionary[key] = array;
}
