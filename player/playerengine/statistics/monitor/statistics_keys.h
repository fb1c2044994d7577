#pragma once

#include <QMap>
#include <QStringList>

// The keys of each family of events. Dimensions are texts and measures are numbers; the native
// core's keys stand behind the family's own.
struct StatisticsKeys {
  struct Lists {
    QStringList dimKeys;
    QStringList valKeys;
  };

  static Lists keysOf(const QString& family);
  static Lists coreKeysOf(const QString& family);

  // The native tables by their ids, and the ids of those that each native message feeds.
  static QMap<QString, Lists> tableIdCoreDimValKeysRelateInfo();
  static QMap<QString, QStringList> coreMsgIdTableIdsRelateInfo();

// For onePlay: onePlayDimKeys, onePlayValKeys, onePlayCorvaCoreDimKeys and onePlayCorvaCoreValKeys.
#define MX_KEY_LISTS(family)                                                            \
  static QStringList family##DimKeys() { return keysOf(#family).dimKeys; }              \
  static QStringList family##ValKeys() { return keysOf(#family).valKeys; }              \
  static QStringList family##CorvaCoreDimKeys() { return coreKeysOf(#family).dimKeys; } \
  static QStringList family##CorvaCoreValKeys() { return coreKeysOf(#family).valKeys; }

  MX_KEY_LISTS(onePlay)
  MX_KEY_LISTS(impairment)
  MX_KEY_LISTS(startLoading)
  MX_KEY_LISTS(beforePlay)
  MX_KEY_LISTS(playing)
  MX_KEY_LISTS(oneChange)
  MX_KEY_LISTS(oneEvent)
  MX_KEY_LISTS(playHeartbeat)
  MX_KEY_LISTS(adPlay)
  MX_KEY_LISTS(adError)
  MX_KEY_LISTS(adImpairment)
  MX_KEY_LISTS(abnormalDetect)
  MX_KEY_LISTS(playVipOpScene)
  MX_KEY_LISTS(subtitleEvent)
  MX_KEY_LISTS(playAbnormalSummary)
  MX_KEY_LISTS(playAbnormalDetail)
#undef MX_KEY_LISTS
};
