#pragma once

#include <QString>
#include <QVariant>

#include <cstdint>

// Between seconds and the text of a field that shows them.
class TimeFormatter {
 public:
  // "hh:mm:ss", with a "-" when negative; the hours go beyond 24.
  QString stringForObjectValue(const QVariant& seconds) const;
  // The text read as a real number. False for the empty text.
  bool getObjectValue(QVariant& value, const QString& text) const;
};

struct TimeTool {
  static QString stringForObjectValue(const QVariant& seconds);
  // "mm:ss", or "hh:mm:ss" from one hour on; empty unless above 0.
  static QString formatTimeByStr(float seconds);
};

// The player's time labels: "mm:ss", or "hh:mm:ss" from one hour on.
QString MVPlayTimeString(int64_t seconds);
