#pragma once

#include "sdk/values/safe_value.h"

// Operations on texts that give the null text, or change nothing, when an argument is the null text
// or an index or a range does not lie within. The client calls none of them, only their tests do.

QString MVHD_boolStr(bool value);
QString MVHD_integerStr(int64_t value);
QString MVHD_uIntegerStr(uint64_t value);

// 0xFFFF beyond the end.
char16_t MVHD_characterAtIndex(const QString& text, size_t index);
// `buffer` has room for the range.
void MVHD_getCharacters(const QString& text, char16_t* buffer, ValueRange range);
QString MVHD_substringFromIndex(const QString& text, size_t index);
QString MVHD_substringToIndex(const QString& text, size_t index);
QString MVHD_substringWithRange(const QString& text, ValueRange range);
QString MVHD_stringByAppendingString(const QString& text, const QString& other);
QString MVHD_stringByAppendingPathExtension(const QString& text, const QString& extension);
// Cuts or pads. Nothing for an empty pad, or unless `startIndex` is 0.
QString MVHD_stringByPaddingToLengthForIndex(const QString& text, size_t length, const QString& pad,
                                             size_t startIndex);
QString MVHD_stringByReplacingOccurrencesOfString(QString text, const QString& target,
                                                  const QString& replacement,
                                                  Qt::CaseSensitivity options, ValueRange range);
QString MVHD_stringByReplacingCharactersInRange(QString text, ValueRange range,
                                                const QString& replacement);

void MVHD_replaceCharactersInRange(QString& text, ValueRange range, const QString& replacement);
void MVHD_insertString(QString& text, const QString& other, size_t index);
void MVHD_deleteCharactersInRange(QString& text, ValueRange range);
void MVHD_appendString(QString& text, const QString& other);
void MVHD_setString(QString& text, const QString& other);
// Returns the number of replacements.
size_t MVHD_replaceOccurrencesOfString(QString& text, const QString& target,
                                       const QString& replacement, Qt::CaseSensitivity options,
                                       ValueRange range);
