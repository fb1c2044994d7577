#pragma once

#include <QColor>
#include <QVariant>

#include <cstdint>
#include <optional>

#include "sdk/values/safe_value.h"  // IWYU pragma: export

// How the comment service's JSON is read. Numbers and texts convert into each other; a missing key
// or another kind gives 0, false or nothing, unless told otherwise. Whatever is no dictionary reads
// as an empty one.

inline constexpr int64_t kBarrageWhite = 0xFFFFFF;

// Whether it reads as an integer, a float or a boolean: JSON null does, as 0.
bool hasNumericValue(const QVariant& value);

QVariant mvbarrage_valueForKey(const QVariant& dictionary, const QString& key, QMetaType type);
int64_t mvbarrage_integerForKey(const QVariant& dictionary, const QString& key);
// Negative values give 0.
int64_t mvbarrage_unsignedIntegerForKey(const QVariant& dictionary, const QString& key);
int64_t mvbarrage_longLongForKey(const QVariant& dictionary, const QString& key);
bool mvbarrage_boolForKey(const QVariant& dictionary, const QString& key);
float mvbarrage_floatForKey(const QVariant& dictionary, const QString& key);
double mvbarrage_doubleForKey(const QVariant& dictionary, const QString& key);
QString mvbarrage_stringForKey(const QVariant& dictionary, const QString& key);
// The empty text in place of nothing.
QString mvbarrage_safeStringForKey(const QVariant& dictionary, const QString& key);
std::optional<int64_t> mvbarrage_numberForKey(const QVariant& dictionary, const QString& key);
QVariant mvbarrage_arrayForKey(const QVariant& dictionary, const QString& key);
QVariant mvbarrage_dictionaryForKey(const QVariant& dictionary, const QString& key);
// White in place of nothing.
int64_t mvbarrage_colorValueForKey(const QVariant& dictionary, const QString& key);
QColor mvbarrage_colorForKey(const QVariant& dictionary, const QString& key);

void mvbarrage_addObjectInArray(QVariantMap& dictionary, const QVariant& object,
                                const QString& key);

// The models that the elements of an array build, without those that build nothing.
template <class Model>
QList<Model> modelsFromJson(const QVariant& array) {
  QList<Model> models;
  for (const QVariant& element : array.toList())
    if (auto model = Model::buildFromJsonDict(element)) models.append(std::move(*model));
  return models;
}
