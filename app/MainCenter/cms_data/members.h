#pragma once

#include "sdk/values/safe_value.h"

// Reads the members of one JSON object; what is missing or of another kind reads as empty.
struct Members {
  QString text(const char* key) const { return MVHD_stringValueForKey(json, key); }
  int64_t integer(const char* key) const { return MVHD_integerValueForKey(json, key); }
  bool flag(const char* key) const { return MVHD_boolValueForKey(json, key); }
  QVariantMap map(const char* key) const { return (*this)[key].json.toMap(); }
  QVariantList list(const char* key) const { return MVHD_arrayValueForKey(json, key).toList(); }
  // The values of an object whose members are named by numbers, in their order.
  QVariantList numbered(const char* key) const { return mv_ascendingComparedAllValues(map(key)); }
  // Some objects come as a text, which holds their JSON.
  Members operator[](const char* key) const {
    QVariant member = MVHD_safeObjectForKey(json, key);
    if (isText(member)) member = NSDictionaryFromNSString(member.toString());
    return {isDictionary(member) ? member : QVariant()};
  }

  QVariant json;
};
