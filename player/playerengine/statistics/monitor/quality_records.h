/*
 * Holds the plain data that callers fill in and the monitor turns into dimensions and measures.
 * The info types are layered by inheritance: a base gives the shared keys, and a derived type's
 * toDictionary adds its own. Those functions aren't virtual, so the static type of a record
 * decides which keys come out. The measures have two designs: the error and flow records extend
 * their base's set type by type, while a NumbersRecord asks its derived type for numbers() and
 * does the rest itself.
 */
#pragma once

#include <QVariant>

#include <cstdint>

#include "player/playerengine/statistics/monitor/app_monitor.h"

// An event of the quality monitor is a pair of records: one of its dimensions, and one of its
// measures. A missing text is null. What is written later replaces an equal key.

struct QBMediaBaseInfo {
  QVariantMap toBaseDictionary() const;

  uint64_t mediaType = 0;  // 1 when it is live
  QString videoFormat;
  QString sourceIdentity;
  // Further dimensions by name. The monitor also registers these keys, so they shape the point as
  // well as the event.
  QVariantMap extInfoData;
};

// The monitor copies exactly this part from a request error into a play error. A field added here
// goes along; one added to a derived type has to be copied by name.
struct QBErrorBaseInfo : QBMediaBaseInfo {
  QVariantMap toBaseErrDictionary() const;

  bool isSuccess = false;
  QString errorCode;
  QString errorMsg;
};

struct QBRequestErrInfo : QBErrorBaseInfo {
  QVariantMap toDictionary() const;

  QString videoPlayType;
  QString cdnIP;
  QString playWay;
  QString playStage;
};

struct QBVideoPlayErrInfo : QBErrorBaseInfo {
  QVariantMap toDictionary() const;

  QString bussinessType;
  QString playWay;
  QString videoPlayType;
  QString cdnIP;
  QString playStage;
};

struct QBVideoVIPErrorInfo : QBErrorBaseInfo {
  QVariantMap toDictionary() const;

  QString playStage;
};

struct QBFluentBaseInfo : QBMediaBaseInfo {
  QVariantMap toDictionary() const;

  QString playType;
};

struct QBAdPlayErrInfo : QBMediaBaseInfo {
  QVariantMap toDictionary() const;

  QString adErrorType;
  QString adErrorCode;
  QString adType;
  QString adPhase;
  QString isOnline;
  QString isVip;
  QString isReqAd;
};

struct QBVPMMediaInfo : QBMediaBaseInfo {
  // The caller gets the shared instance itself and must not delete it.
  static QBVPMMediaInfo* shareInstance();
  QVariantMap toDictionary() const;

  uint64_t videoCode = 0;
  uint64_t videoWidth = 0;
  uint64_t videoHeight = 0;
  double screenSize = 0;
  QString beforeDurationAdtype;
  QString playType;
  QString playWay;
  QString videoProtocol;
};

// Stands beside QBMediaBaseInfo as a second root, with none of its fixed keys.
struct QBFlowBaseInfo {
  QVariantMap toBaseDictionary() const;

  QString businessType;
  QString flowAddress;
  QString flowCDNAddress;
  QVariantMap extInfoData;
};

struct QBFlowErrorBaseInfo : QBFlowBaseInfo {
  QVariantMap toBaseErrDictionary() const;

  bool isSuccess = false;
  QString errorCode;
  QString errorMsg;
};

struct QBFlowErrorInfo : QBFlowErrorBaseInfo {
  QVariantMap toDictionary() const;

  QString errorType;
};

struct QBFlowUploadInfo : QBFlowBaseInfo {
  QVariantMap toDictionary() const { return toBaseDictionary(); }
};

struct QBFlowImpairmentInfo : QBFlowBaseInfo {
  QVariantMap toDictionary() const;

  bool isSuccess = false;
  QString errorCode;
  QString errorMsg;
};

// A record's own measures, in their order.
using NamedNumbers = QList<std::pair<QString, double>>;

// toDictionary gives just the further entries, while toMeasureValueSet adds the four numbers. A
// derived type that hides one of them has to build on the base's version to keep what it gives.
struct QBErrorStatisticsBaseInfo {
  QVariantMap toBaseDictionary() const { return extStatisticsData; }
  AppMonitorMeasureValueSet toBaseMeasureValueSet() const;
  QVariantMap toDictionary() const { return toBaseDictionary(); }
  AppMonitorMeasureValueSet toMeasureValueSet() const { return toBaseMeasureValueSet(); }

  QVariantMap extStatisticsData;
  double CDNTime = 0;
  double cacheSize = 0;
  double KTime = 0;
  double totalSize = 0;
};

// These three add nothing, but as distinct types they keep a method of the monitor from taking the
// statistics of another event.
struct QBRequestErrStatisticsInfo : QBErrorStatisticsBaseInfo {};
struct QBVideoPlayErrStatisticsInfo : QBErrorStatisticsBaseInfo {};
struct QBVideoVIPErrStatisticsInfo : QBErrorStatisticsBaseInfo {};

struct QBAdPlayErrStatisticsInfo : QBErrorStatisticsBaseInfo {
  NamedNumbers numbers() const;
  QVariantMap toDictionary() const;
  AppMonitorMeasureValueSet toMeasureValueSet() const;

  double adFailExposure = 0;
  double adCount = 0;
  double adFailCount = 0;
};

struct QBFlowStatisticsBaseInfo {
  QVariantMap toBaseDictionary() const { return extStatisticsData; }
  AppMonitorMeasureValueSet toBaseMeasureValueSet() const;
  QVariantMap toDictionary() const { return toBaseDictionary(); }
  AppMonitorMeasureValueSet toMeasureValueSet() const { return toBaseMeasureValueSet(); }

  QVariantMap extStatisticsData;
};

struct QBFlowErrStatisticsInfo : QBFlowStatisticsBaseInfo {};
struct QBFlowImpairmentStatisticsInfo : QBFlowStatisticsBaseInfo {};

struct QBFlowUploadStatisticsInfo : QBFlowStatisticsBaseInfo {
  QVariantMap toDictionary() const;
  AppMonitorMeasureValueSet toMeasureValueSet() const;

  double uploadSpeed = 0;
};

// Of the records whose further entries win over their own numbers.
struct NumbersRecord {
  virtual ~NumbersRecord() = default;

  // Pairs in a fixed order. The base calls it for both of its forms, so a derived type need supply
  // nothing else.
  virtual NamedNumbers numbers() const = 0;
  QVariantMap toDictionary() const;
  AppMonitorMeasureValueSet toMeasureValueSet() const;

  QVariantMap extStatisticsData;
};

struct QBSmoothSwitchStatisticsInfo : NumbersRecord {
  NamedNumbers numbers() const override;

  double smoothSwitchCounts = 0;
  double smoothSwitchSuccess = 0;
};

struct QBImpairmentStatisticsInfo : NumbersRecord {
  NamedNumbers numbers() const override;

  double impairmentDuration = 0;
  double impairmentInterval = 0;
};

struct QBFluentStatisticsInfo : NumbersRecord {
  NamedNumbers numbers() const override;

  double playFluentSlices = 0;
  double playSlices = 0;
};

struct QBVPMStatisticsInfo : NumbersRecord {
  static QBVPMStatisticsInfo* shareInstance();
  // The names must hold no blanks, because the monitor joins them with blanks and splits them
  // again.
  NamedNumbers numbers() const override;

  double adPlayDuration = 0;
  double videoPlayDuration = 0;
  double bufferLatency = 0;
  double videoFirstFrameDuration = 0;
  double videoFrameRate = 0;
  double avgVideoBitrate = 0;
  double avgKeyFrameSize = 0;
  double impairmentFrequency = 0;
  double impairmentDuration = 0;
  double impairmentDegree = 0;
  double duration = 0;
  double adUrlReqTime = 0;
  double adPlayerPrepare = 0;
  double videoUrlReqTime = 0;
  double videoPlayerPrepare = 0;
  double seekDuration = 0;
  double cdnUrlReqDuration = 0;
  // A count, held as a double like the rest because numbers() pairs each name with a double.
  double seekCount = 0;
  double videoLocalCacheSize = 0;
};
