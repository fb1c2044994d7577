/*
 * Reads one entry of a map as the type the caller expects, so that a missing key needs no check of
 * its own. Most readers look the key up and leave the judging of the value to the helpers of
 * safe_value.h. The last two build on the array and dictionary readers and hand out plain
 * containers.
 */
#pragma once

#include <QVariant>

#include "sdk/values/safe_value.h"

// Typed readings of a dictionary's entry. One that is missing or of another kind reads as 0, false,
// a null text or an invalid value.

inline QVariant mxc_valueForKey(const QVariantMap& map, const QString& key, QMetaType::Type type) {
  // The type must match exactly, as nothing is converted: an int entry asked for as a double comes
  // back invalid.
  return map.value(key).typeId() == type ? map.value(key) : QVariant();
}
inline int64_t mxc_integerForKey(const QVariantMap& map, const QString& key) {
  return MVHD_asLongLong(map.value(key));
}
inline int32_t mxc_intForKey(const QVariantMap& map, const QString& key) {
  return MVHD_asInt(map.value(key));
}
inline float mxc_floatForKey(const QVariantMap& map, const QString& key) {
  return MVHD_asFloat(map.value(key));
}
inline double mxc_doubleForKey(const QVariantMap& map, const QString& key) {
  return MVHD_asDouble(map.value(key));
}
inline bool mxc_boolForKey(const QVariantMap& map, const QString& key) {
  return booleanOf(map.value(key));
}
inline QString mxc_stringForKey(const QVariantMap& map, const QString& key) {
  return textOf(map.value(key));
}
inline QString mxc_safeStringForKey(const QVariantMap& map, const QString& key) {
  return presentText(mxc_stringForKey(map, key));
}
inline QString mxc_intStringForKey(const QVariantMap& map, const QString& key) {
  // A missing entry reads as 0 and so becomes the text "0", not a null one.
  return QString::number(mxc_intForKey(map, key));
}
inline QVariant mxc_arrayForKey(const QVariantMap& map, const QString& key) {
  return MVHD_arrayValueForKey(map, key);
}
inline QVariant mxc_dictionaryForKey(const QVariantMap& map, const QString& key) {
  return MVHD_dictionaryValueForKey(map, key);
}
inline QVariantList mxc_mutableArrayForKey(const QVariantMap& map, const QString& key) {
  // An invalid value turns into an empty list, so a missing entry and an empty array look alike
  // here.
  return mxc_arrayForKey(map, key).toList();
}
inline QVariantMap mxc_mutableDictionaryForKey(const QVariantMap& map, const QString& key) {
  return mxc_dictionaryForKey(map, key).toMap();
}
