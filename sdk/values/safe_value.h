#pragma once

#include <QString>
#include <QVariant>

#include <cstdint>
#include <functional>

// How the application reads values that came as JSON. A field may be missing, null or of another
// kind than expected; nothing here fails for that.
//
// "Nothing" is an invalid QVariant or a null QString. An empty text is not nothing: ask isNull(),
// not isEmpty(). JSON null is a QVariant that holds nullptr.

inline constexpr size_t kNotFound = INT64_MAX;

// Of elements, or of UTF-16 code units.
struct ValueRange {
  size_t location = 0;
  size_t length = 0;

  bool liesWithin(size_t count) const { return length <= count && location <= count - length; }
  bool operator==(const ValueRange&) const = default;
};

// Neither invalid nor a null QString. JSON null is present.
bool isPresent(const QVariant& value);
bool isJsonNull(const QVariant& value);
bool isText(const QVariant& value);
// Booleans are numbers too.
bool isNumber(const QVariant& value);
bool isDictionary(const QVariant& value);
bool isArray(const QVariant& value);

// The same characters, but never the null text.
QString presentText(QString text);
// A text itself; of a number its shortest decimal form, "1" or "0" for a boolean; else nothing.
QString textOf(const QVariant& value);
// "yes", "True" and "07" are true; "no" and "0" are not.
bool booleanOf(const QVariant& value);

// Texts are read as far as they are a number ("12abc" is 12); other kinds than numbers give 0.
QString MVHD_asString(const QVariant& value);  // nothing unless it is a text
double MVHD_asDouble(const QVariant& value);
float MVHD_asFloat(const QVariant& value);
int32_t MVHD_asInt(const QVariant& value);
int64_t MVHD_asLongLong(const QVariant& value);

// Whatever is no dictionary reads as an empty one, so calls can be nested. A null reads as nothing.
QVariant MVHD_safeObjectForKey(const QVariant& dictionary, const QString& key);
QString MVHD_stringValueForKey(const QVariant& dictionary, const QString& key);
int32_t MVHD_intValueForKey(const QVariant& dictionary, const QString& key);
int64_t MVHD_integerValueForKey(const QVariant& dictionary, const QString& key);
double MVHD_doubleValueForKey(const QVariant& dictionary, const QString& key);
float MVHD_floatValueForKey(const QVariant& dictionary, const QString& key);
bool MVHD_boolValueForKey(const QVariant& dictionary, const QString& key);
// Nothing, or a value of that kind: go on with toMap() or toList().
QVariant MVHD_dictionaryValueForKey(const QVariant& dictionary, const QString& key);
QVariant MVHD_arrayValueForKey(const QVariant& dictionary, const QString& key);
// The stored value, a null too. An array answers with nothing.
QVariant MVHD_objectForKey(const QVariant& container, const QString& key);

// Keys are texts or numbers; any other changes nothing.
// An absent value changes nothing.
void MVHD_setObject(QVariantMap& dictionary, const QVariant& value, const QVariant& key);
// An absent value removes the key.
void MVHD_safeSetObject(QVariantMap& dictionary, const QVariant& value, const QVariant& key);
// These store texts.
void MVHD_setIntValue(QVariantMap& dictionary, int32_t value, const QVariant& key);
void MVHD_setDoubleValue(QVariantMap& dictionary, double value, const QVariant& key);
void MVHD_setStringValueForKey(QVariantMap& dictionary, const QString& value, const QVariant& key);

using ValueMapper = std::function<QVariant(const QVariant&)>;

// Leaves out what is mapped to nothing.
QVariantMap mv_map(const QVariantMap& dictionary, const ValueMapper& map);
// Runs of digits compare by their value: "2" stands before "10".
QStringList mv_ascendingComparedAllKeys(const QVariantMap& dictionary);
QVariantList mv_ascendingComparedAllValues(const QVariantMap& dictionary);

// For models with a dictionary that arrives as JSON text with HTML entities. Nothing when the text
// cannot be parsed.
QVariant NSDictionaryFromNSString(const QString& text);

// What a null answers in place of a text, a number or a dictionary.
struct JsonNull {
  static QVariant value() { return QVariant::fromValue(nullptr); }

  static size_t length() { return 0; }
  static int64_t integerValue() { return 0; }
  static float floatValue() { return 0; }
  static bool boolValue() { return false; }
  static QString description() { return "0(NSNull)"; }
  static QStringList componentsSeparatedByString(const QString&) { return {}; }
  static QVariant objectForKey(const QString&) { return {}; }
  static ValueRange rangeOfCharacterFromSet(const QString&) { return {kNotFound, 0}; }
};
