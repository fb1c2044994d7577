#pragma once

#include <QColor>
#include <QFont>
#include <QSizeF>
#include <QString>

// A text with one font and one colour over its whole length.
struct AttributedString {
  static AttributedString attributedStringWithString(const QString& text, const QFont& textFont,
                                                     const QColor& color) {
    return {text, textFont, color};
  }
  AttributedString attributedStringByChangeTextColor(const QColor& color) const {
    return {string, font, color};
  }

  QString string;
  QFont font;
  QColor textColor;
};

// Of the text on one line.
QSizeF sizeWithFont(const QString& text, const QFont& font);
