#pragma once

#include <QString>
#include <QVariant>

// Reads the player's remote switches. What is missing is a null text or an invalid value.
// An instance never changes, so threads may share it.
class MXVantorHelper {
 public:
  // Takes a snapshot of the native player's groups: they stay the same for one session.
  MXVantorHelper();

  // What the switch service says now.
  static QString valueForKey(const QString& key, const QString& group);
  static QVariant valueForGroup(const QString& group);

  // From the snapshot, unless plan B is on.
  QVariant corvaCoreValueForKey(const QString& key, const QString& group) const;
  QVariant corvaCoreConfigsForGroup(const QString& group) const;

 private:
  QVariantMap corvaCoreConfigDic;
  bool supportCorvaCoreConfigPlanB = false;
};
