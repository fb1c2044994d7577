/*
 * Performs text operations that answer a bad argument with the null text or by leaving the text
 * alone. Because null means refusal, legitimate empty results are turned into the empty text by
 * `presentText`. The editing functions build on this: they compute a new text and pass it to
 * `MVHD_setString`, which ignores null. Positions and lengths count UTF-16 units, so a range can
 * split a surrogate pair.
 */
#include "sdk/values/safe_text.h"

#include <algorithm>

namespace {

size_t lengthOf(const QString& text) { return text.size(); }

}  // namespace

// The bool is converted to an integer, which gives "1" or "0".
QString MVHD_boolStr(bool value) { return QString::number(value); }

QString MVHD_integerStr(int64_t value) { return QString::number(value); }

QString MVHD_uIntegerStr(uint64_t value) { return QString::number(value); }

char16_t MVHD_characterAtIndex(const QString& text, size_t index) {
  return index < lengthOf(text) ? text[index].unicode() : 0xFFFF;
}

void MVHD_getCharacters(const QString& text, char16_t* buffer, ValueRange range) {
  if (!range.liesWithin(text.size())) return;
  std::copy_n(text.utf16() + range.location, range.length, buffer);
}

QString MVHD_substringFromIndex(const QString& text, size_t index) {
  // Must precede the subtraction below, which is unsigned: index 5 in a text of 3 would wrap to a
  // huge length.
  if (index > lengthOf(text)) return {};
  return MVHD_substringWithRange(text, {index, lengthOf(text) - index});
}

QString MVHD_substringToIndex(const QString& text, size_t index) {
  return MVHD_substringWithRange(text, {0, index});
}

QString MVHD_substringWithRange(const QString& text, ValueRange range) {
  if (!range.liesWithin(text.size())) return {};
  return presentText(text.sliced(range.location, range.length));
}

QString MVHD_stringByAppendingString(const QString& text, const QString& other) {
  return other.isNull() ? QString() : presentText(text + other);
}

QString MVHD_stringByAppendingPathExtension(const QString& text, const QString& extension) {
  // The dot is added even if the text already ends in one or the extension is empty.
  return extension.isNull() ? QString() : text + '.' + extension;
}

QString MVHD_stringByPaddingToLengthForIndex(const QString& text, size_t length, const QString& pad,
                                             size_t startIndex) {
  // An empty pad would keep the loop below from ever ending.
  if (pad.isEmpty() || startIndex != 0) return {};
  QString padded = text;
  while (lengthOf(padded) < length) padded += pad;
  // Whole pads are added and the surplus is cut: "ab" padded to 6 with "xyz" becomes "abxyzxyz",
  // then "abxyzx". A text that is already longer is shortened.
  return MVHD_substringToIndex(padded, length);
}

QString MVHD_stringByReplacingOccurrencesOfString(QString text, const QString& target,
                                                  const QString& replacement,
                                                  Qt::CaseSensitivity options, ValueRange range) {
  // Checked here as well, because the replacing function returns 0 both for a refusal and for no
  // match. An empty target passes and leaves the text as it is.
  if (target.isNull() || replacement.isNull() || !range.liesWithin(text.size())) return {};
  MVHD_replaceOccurrencesOfString(text, target, replacement, options, range);
  return presentText(text);
}

QString MVHD_stringByReplacingCharactersInRange(QString text, ValueRange range,
                                                const QString& replacement) {
  if (replacement.isNull() || !range.liesWithin(text.size())) return {};
  return presentText(text.replace(range.location, range.length, replacement));
}

void MVHD_replaceCharactersInRange(QString& text, ValueRange range, const QString& replacement) {
  MVHD_setString(text, MVHD_stringByReplacingCharactersInRange(text, range, replacement));
}

void MVHD_insertString(QString& text, const QString& other, size_t index) {
  // A range of length 0 removes nothing, so the replacement is purely inserted.
  MVHD_replaceCharactersInRange(text, {index, 0}, other);
}

void MVHD_deleteCharactersInRange(QString& text, ValueRange range) {
  // The empty text, not a null one, which would be refused and delete nothing.
  MVHD_replaceCharactersInRange(text, range, "");
}

void MVHD_appendString(QString& text, const QString& other) { text += other; }

void MVHD_setString(QString& text, const QString& other) {
  if (!other.isNull()) text = other;
}

size_t MVHD_replaceOccurrencesOfString(QString& text, const QString& target,
                                       const QString& replacement, Qt::CaseSensitivity options,
                                       ValueRange range) {
  if (target.isEmpty() || replacement.isNull() || !range.liesWithin(text.size())) return 0;
  // Splitting and joining replaces all occurrences in one pass, so a replacement that contains the
  // target is not searched again. "banana" split at "an" gives "b", "" and "a"; joined with "o"
  // that is "booa", with 3 - 1 = 2 replacements. Empty parts must be kept, or adjacent occurrences
  // would be lost. Matches that cross the edge of the range are left alone.
  const QStringList pieces =
      MVHD_substringWithRange(text, range).split(target, Qt::KeepEmptyParts, options);
  text.replace(range.location, range.length, pieces.join(replacement));
  return pieces.size() - 1;
}
