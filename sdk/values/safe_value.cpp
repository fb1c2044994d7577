/*
 * Reads and writes loosely typed values, as they come from JSON, without failing on a wrong type.
 * Type tests come first, then conversions that accept both numbers and texts holding numbers and
 * give zero or the null text for the rest. The readers by key fetch through
 * `MVHD_safeObjectForKey`, which makes a missing entry and a JSON null look the same, and then
 * convert. The writers turn the key into text and either store the value or remove the entry. Keys
 * can also be listed in an order that compares runs of digits as numbers.
 */
#include "sdk/values/safe_value.h"

#include <QJsonDocument>
#include <QRegularExpression>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "common/osal/number_text.h"
#include "sdk/values/text_additions.h"

namespace {

bool isReal(const QVariant& value) {
  return value.typeId() == QMetaType::Double || value.typeId() == QMetaType::Float;
}

template <typename Integer>
Integer truncated(double real) {
  using Limits = std::numeric_limits<Integer>;
  // Casting NaN or a value out of range to an integer is undefined, so these cases are settled
  // before the cast. The largest 64-bit integer rounds up to 2^63 as a double, which is why
  // equality must count as too large. Otherwise the fraction is dropped: 2.9 gives 2 and -2.9
  // gives -2.
  if (std::isnan(real)) return 0;
  if (real <= static_cast<double>(Limits::min())) return Limits::min();
  if (real >= static_cast<double>(Limits::max())) return Limits::max();
  return static_cast<Integer>(real);
}

std::string numberPart(const QVariant& text) { return text.toString().trimmed().toStdString(); }

QString realText(const QVariant& value) {
  constexpr double kLargestWrittenOut = 1e18;
  const double real = value.toDouble();
  // Whole numbers are written without fraction or exponent, so 3.0 gives "3". The bound keeps the
  // cast within 64 bits; infinity fails it and NaN fails the comparison, so both go on to
  // `to_chars`.
  if (real == std::trunc(real) && std::abs(real) < kLargestWrittenOut) {
    return QString::number(static_cast<qint64>(real));
  }
  char text[32];
  // Gives the shortest text that reads back as the same value. A float is written as a float,
  // since 0.1f widened to double would show digits beyond "0.1".
  const auto result = value.typeId() == QMetaType::Float
                          ? std::to_chars(text, std::end(text), value.toFloat())
                          : std::to_chars(text, std::end(text), real);
  return QString::fromLatin1(text, result.ptr - text);
}

// ASCII digits only, whereas `QChar::isDigit` accepts those of other scripts too.
bool isDigit(QChar c) { return c >= u'0' && c <= u'9'; }

// Takes the digits from the front, and gives them without leading zeros.
QStringView takeNumber(QStringView& text) {
  const qsizetype end = std::ranges::find_if_not(text, isDigit) - text.begin();
  QStringView number = text.first(end);
  text = text.sliced(end);
  while (number.startsWith(u'0')) number = number.sliced(1);
  return number;
}

bool numericallyBefore(QStringView left, QStringView right) {
  while (!left.isEmpty() && !right.isEmpty()) {
    if (isDigit(left.front()) && isDigit(right.front())) {
      const QStringView a = takeNumber(left);
      const QStringView b = takeNumber(right);
      // Without leading zeros the longer number is the larger, and numbers of equal length compare
      // as text. Nothing is parsed, so long runs of digits cannot overflow: in "item9" and
      // "item10", "9" is shorter than "10" and comes first.
      if (a != b) return a.size() == b.size() ? a < b : a.size() < b.size();
      continue;
    }
    if (left.front() != right.front()) return left.front() < right.front();
    left = left.sliced(1);
    right = right.sliced(1);
  }
  // One text is used up here. The left comes first if the right has something left, as "a" before
  // "a1"; for "01" and "1" neither does.
  return !right.isEmpty();
}

}  // namespace

bool isPresent(const QVariant& value) {
  // An empty text and a JSON null both count as present; an invalid variant and a null text do
  // not.
  return value.isValid() && !(isText(value) && value.toString().isNull());
}

bool isJsonNull(const QVariant& value) { return value.typeId() == QMetaType::Nullptr; }

bool isText(const QVariant& value) { return value.typeId() == QMetaType::QString; }

bool isNumber(const QVariant& value) {
  constexpr int kKinds[] = {QMetaType::Bool,  QMetaType::Short,    QMetaType::UShort,
                            QMetaType::Int,   QMetaType::UInt,     QMetaType::Long,
                            QMetaType::ULong, QMetaType::LongLong, QMetaType::ULongLong,
                            QMetaType::Float, QMetaType::Double};
  // Judges by the stored type and not by whether a conversion would work, so the text "5" is not a
  // number.
  return std::ranges::count(kKinds, value.typeId()) > 0;
}

bool isDictionary(const QVariant& value) { return value.typeId() == QMetaType::QVariantMap; }

bool isArray(const QVariant& value) {
  return value.typeId() == QMetaType::QVariantList || value.typeId() == QMetaType::QStringList;
}

// Keeps an empty but valid text from being taken for an absent one.
QString presentText(QString text) { return text.isNull() ? QString("") : std::move(text); }

QString textOf(const QVariant& value) {
  if (!isNumber(value)) return MVHD_asString(value);
  if (isReal(value)) return realText(value);
  // A bool becomes "1" or "0", where `toString` would give "true" or "false".
  return value.typeId() == QMetaType::Bool ? QString::number(value.toInt()) : value.toString();
}

bool booleanOf(const QVariant& value) {
  // Looks at the first character after blanks, a sign and zeros: "yes", "True" and "007" are true,
  // "no", "0" and "" are false. The text "0.5" is false because the point stops the match, while
  // the number 0.5 is true.
  static const QRegularExpression kTrue(R"(^\s*[+-]?0*[YyTt1-9])");
  if (isText(value)) return kTrue.match(value.toString()).hasMatch();
  return MVHD_asDouble(value) != 0;
}

QString MVHD_asString(const QVariant& value) {
  return isText(value) ? value.toString() : QString();
}

double MVHD_asDouble(const QVariant& value) {
  if (isText(value)) return LeadingReal(numberPart(value));
  return isNumber(value) ? value.toDouble() : 0;
}

float MVHD_asFloat(const QVariant& value) { return static_cast<float>(MVHD_asDouble(value)); }

int32_t MVHD_asInt(const QVariant& value) {
  if (isText(value)) return LeadingInt32(numberPart(value));
  if (isReal(value)) return truncated<int32_t>(value.toDouble());
  // Integers keep their low 32 bits, so 4294967297 gives 1, whereas reals stop at the limits: 5e9
  // gives 2147483647.
  return static_cast<int32_t>(MVHD_asLongLong(value));
}

int64_t MVHD_asLongLong(const QVariant& value) {
  if (isText(value)) return LeadingInteger(numberPart(value));
  if (isReal(value)) return truncated<int64_t>(value.toDouble());
  return isNumber(value) ? value.toLongLong() : 0;
}

QVariant MVHD_objectForKey(const QVariant& container, const QString& key) {
  // The container may be of any type; one that is not a map gives an invalid value.
  return isDictionary(container) && !key.isNull() ? container.toMap().value(key) : QVariant();
}

QVariant MVHD_safeObjectForKey(const QVariant& dictionary, const QString& key) {
  QVariant value = MVHD_objectForKey(dictionary, key);
  return isPresent(value) && !isJsonNull(value) ? value : QVariant();
}

QString MVHD_stringValueForKey(const QVariant& dictionary, const QString& key) {
  // Numbers are returned as text, but lists and maps give the null text.
  return textOf(MVHD_safeObjectForKey(dictionary, key));
}

int32_t MVHD_intValueForKey(const QVariant& dictionary, const QString& key) {
  return MVHD_asInt(MVHD_safeObjectForKey(dictionary, key));
}

int64_t MVHD_integerValueForKey(const QVariant& dictionary, const QString& key) {
  return MVHD_asLongLong(MVHD_safeObjectForKey(dictionary, key));
}

double MVHD_doubleValueForKey(const QVariant& dictionary, const QString& key) {
  return MVHD_asDouble(MVHD_safeObjectForKey(dictionary, key));
}

float MVHD_floatValueForKey(const QVariant& dictionary, const QString& key) {
  return MVHD_asFloat(MVHD_safeObjectForKey(dictionary, key));
}

bool MVHD_boolValueForKey(const QVariant& dictionary, const QString& key) {
  return booleanOf(MVHD_safeObjectForKey(dictionary, key));
}

QVariant MVHD_dictionaryValueForKey(const QVariant& dictionary, const QString& key) {
  QVariant value = MVHD_safeObjectForKey(dictionary, key);
  return isDictionary(value) ? value : QVariant();
}

QVariant MVHD_arrayValueForKey(const QVariant& dictionary, const QString& key) {
  QVariant value = MVHD_safeObjectForKey(dictionary, key);
  return isArray(value) ? value : QVariant();
}

void MVHD_setObject(QVariantMap& dictionary, const QVariant& value, const QVariant& key) {
  // An absent value leaves the existing entry untouched, while `MVHD_safeSetObject` removes it.
  if (isPresent(value)) MVHD_safeSetObject(dictionary, value, key);
}

void MVHD_safeSetObject(QVariantMap& dictionary, const QVariant& value, const QVariant& key) {
  // A number can serve as a key, 5 becoming "5". Keys that are neither text nor number give the
  // null text and change nothing.
  const QString name = textOf(key);
  if (name.isNull()) return;
  if (isPresent(value)) {
    dictionary.insert(name, value);
  } else {
    dictionary.remove(name);
  }
}

void MVHD_setIntValue(QVariantMap& dictionary, int32_t value, const QVariant& key) {
  // Stored as text, so 7 is kept as "7" and a later type test finds no number; the readers by key
  // convert it back.
  MVHD_safeSetObject(dictionary, textOf(value), key);
}

void MVHD_setDoubleValue(QVariantMap& dictionary, double value, const QVariant& key) {
  MVHD_safeSetObject(dictionary, textOf(value), key);
}

void MVHD_setStringValueForKey(QVariantMap& dictionary, const QString& value, const QVariant& key) {
  MVHD_safeSetObject(dictionary, value, key);
}

QVariantMap mv_map(const QVariantMap& dictionary, const ValueMapper& map) {
  QVariantMap mapped;
  for (auto it = dictionary.begin(); it != dictionary.end(); ++it) {
    // A null key would be refused by the setter, so it is made empty to keep its entry. Values
    // mapped to nothing are left out.
    MVHD_setObject(mapped, map(it.value()), presentText(it.key()));
  }
  return mapped;
}

QStringList mv_ascendingComparedAllKeys(const QVariantMap& dictionary) {
  QStringList keys = dictionary.keys();
  // The keys arrive in plain text order, and the stable sort keeps it for those that compare as
  // equal, such as "01" before "1".
  std::stable_sort(keys.begin(), keys.end(), numericallyBefore);
  return keys;
}

QVariantList mv_ascendingComparedAllValues(const QVariantMap& dictionary) {
  QVariantList values;
  for (const QString& key : mv_ascendingComparedAllKeys(dictionary)) values.append(dictionary[key]);
  return values;
}

QVariant NSDictionaryFromNSString(const QString& text) {
  // HTML escapes are resolved first, since quotes written as entities would not parse. A JSON
  // array gives a list in spite of the name, and malformed text gives an invalid value.
  return QJsonDocument::fromJson(unescapedHTMLString(text).toUtf8()).toVariant();
}
