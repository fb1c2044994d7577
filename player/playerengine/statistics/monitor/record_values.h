#pragma once

#include <QVariant>

// How values stand in the statistics' records. A null text is a missing one; an empty one is not.

inline const QString kUnknownDimension = "-1";
inline constexpr int kUnknownMeasure = -1;

inline QString orUnknown(const QString& text) { return text.isNull() ? kUnknownDimension : text; }
inline QString flagText(bool flag) { return flag ? "1" : "0"; }
// Like "%.*f".
QString decimalText(double value, int decimals = 6);
// A text itself, a number in decimal, a dictionary or a list as JSON; null for nothing.
QString textForm(const QVariant& value);
