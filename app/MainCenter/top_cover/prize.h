#pragma once

#include <QVariant>

#include <optional>

// What a viewer has won in a campaign.
struct Qbpawardresult {
  // The first of the prize and the further ones; nothing when there is none.
  static std::optional<Qbpawardresult> buildQbpawardresult(const QVariantMap& data,
                                                           const QVariantList& ext);

  // The days that are known, in local time.
  QString validity() const;
  // Null for a kind that has no picture.
  QString couponImageName() const;

  int32_t type = 0;
  int32_t award_count = 0;
  QString name = "";
  QString winpicurl = "";
  QString winDest = "";
  int64_t startTime = 0;  // seconds since 1970
  int64_t expireTime = 0;
  QString amount = "";  // the answer tells neither this nor the cost
  double couponFee = -1;
  double award_cost = 0;
};
