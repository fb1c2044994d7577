/*
 * Turns the answer about a prize into a Qbpawardresult and derives its display texts. Fields of a
 * wrong or missing type fall back to values that mean unknown: 0 for a time or type, -1 for the
 * coupon's fee. validity() and couponImageName() rely on those fallbacks.
 */
#include "app/MainCenter/top_cover/prize.h"

#include <QDateTime>

#include "sdk/values/safe_value.h"

std::optional<Qbpawardresult> Qbpawardresult::buildQbpawardresult(const QVariantMap& data,
                                                                  const QVariantList& ext) {
  if (data.isEmpty() && ext.isEmpty()) return std::nullopt;
  const QVariantMap fields = data.isEmpty() ? ext.first().toMap() : data;
  const auto text = [&](const char* key) { return presentText(MVHD_asString(fields.value(key))); };
  const auto seconds = [&](const char* key, const char* otherKey) -> int64_t {
    // The first key wins if it holds a number. Milliseconds become whole seconds, so 1999 gives 1.
    const QVariant milliseconds = fields.value(isNumber(fields.value(key)) ? key : otherKey);
    return isNumber(milliseconds) ? MVHD_asLongLong(milliseconds) / 1000 : 0;
  };
  return Qbpawardresult{
      .type = isNumber(fields.value("type")) ? MVHD_asInt(fields["type"]) : 0,
      .award_count = int32_t(ext.size()) + (data.isEmpty() ? 0 : 1),
      .name = text("name"),
      .winpicurl = text("winPicUrl"),
      .winDest = text("winDesc"),
      .startTime = seconds("startDate", "exchangeStartTime"),
      .expireTime = seconds("endDate", "exchangeExpireTime"),
      .couponFee =
          isNumber(fields.value("couponFee")) ? MVHD_asDouble(fields["couponFee"]) / 100 : -1,
  };
}

QString Qbpawardresult::validity() const {
  QStringList days;
  for (const int64_t time : {startTime, expireTime}) {
    if (time != 0) days.append(QDateTime::fromSecsSinceEpoch(time).toString("yyyy.MM.dd"));
  }
  // One known day stands alone without a dash; none gives an empty text.
  return days.join('-');
}

QString Qbpawardresult::couponImageName() const {
  static const QHash<int, QString> names = {
      {2, "kaquanbg_1"}, {3, "kaquanbg_3"}, {4, "kaquanbg_4"}, {6, "kaquanbg_5"}, {1, "kaquanbg_6"},
      {5, "kaquanbg_6"}, {7, "kaquanbg_6"}, {8, "kaquanbg_6"}, {9, "kaquanbg_6"}};
  return names.value(type);
}
