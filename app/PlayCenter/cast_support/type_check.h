#pragma once

#include "sdk/values/safe_value.h"

// Values of a wanted kind, out of whatever a dictionary holds. A text is read as far as it is a
// number. What does not fit gives nothing, 0 or false.
class TVHTypeCheck {
  using Value = const QVariant&;

  static QVariant number(Value value, auto readText) {
    if (isText(value)) return readText(value);
    return isNumber(value) ? value : QVariant();
  }

 public:
  // Lists and dictionaries are described.
  static QString valueForString(Value value);
  static QVariant valueForArray(Value value) { return isArray(value) ? value : QVariant(); }
  static QVariant valueForDictionary(Value value) {
    return isDictionary(value) ? value : QVariant();
  }

  static bool valueForBool(Value value) { return booleanOf(value); }
  static int32_t valueForInt(Value value) { return MVHD_asInt(value); }
  static qint64 valueForLongLong(Value value) { return MVHD_asLongLong(value); }
  static float valueForFloat(Value value) { return MVHD_asFloat(value); }
  static double valueForDouble(Value value) { return MVHD_asDouble(value); }

  // A number stays as it is.
  static QVariant valueForBoolNumber(Value value) { return number(value, valueForBool); }
  static QVariant valueForIntNumber(Value value) { return number(value, valueForInt); }
  static QVariant valueForLongLongNumber(Value value) { return number(value, valueForLongLong); }
  static QVariant valueForFloatNumber(Value value) { return number(value, valueForFloat); }
  static QVariant valueForDoubleNumber(Value value) { return number(value, valueForDouble); }
};
