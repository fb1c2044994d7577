/*
 * Writes seconds as clock texts and reads a typed number back as seconds. All labels share one
 * hour format, and the shorter form is used only below one hour.
 */
#include "sdk/values/time_texts.h"

#include "sdk/values/safe_value.h"

namespace {

constexpr int kMinute = 60;
constexpr int kHour = 3600;

QString withHours(uint64_t seconds) {
  return QString::asprintf("%02lu:%02lu:%02lu", seconds / kHour, seconds / kMinute % kMinute,
                           seconds % kMinute);
}

}  // namespace

QString TimeFormatter::stringForObjectValue(const QVariant& seconds) const {
  return TimeTool::stringForObjectValue(seconds);
}

bool TimeFormatter::getObjectValue(QVariant& value, const QString& text) const {
  if (text.isEmpty()) return false;
  value = MVHD_asFloat(text);
  return true;
}

QString TimeTool::stringForObjectValue(const QVariant& seconds) {
  const int64_t whole = MVHD_asLongLong(seconds);
  // Negated as unsigned, because the lowest int64_t has no positive counterpart.
  return whole < 0 ? '-' + withHours(-static_cast<uint64_t>(whole)) : withHours(whole);
}

QString TimeTool::formatTimeByStr(float seconds) {
  // NaN fails this comparison and gives the empty text, while 0.5 passes and shows "00:00".
  return seconds > 0 ? MVPlayTimeString(MVHD_asLongLong(seconds)) : "";
}

QString MVPlayTimeString(int64_t seconds) {
  if (seconds >= kHour) return withHours(seconds);
  return QString::asprintf("%02ld:%02ld", seconds / kMinute % kMinute, seconds % kMinute);
}
