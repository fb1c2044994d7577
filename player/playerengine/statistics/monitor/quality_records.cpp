/*
 * Turns records into what a commit takes: dimensions as a map of texts, measures as a set of
 * numbers. Each result is built in layers by a few helpers, and since a later layer replaces equal
 * keys, the order of the calls decides who wins. For dimensions the fixed keys of the base come
 * first, then the record's further entries, then the derived type's own fields. For measures it
 * depends on the family: own numbers win in the error and flow records, further entries win in a
 * NumbersRecord.
 */
#include "player/playerengine/statistics/monitor/quality_records.h"

#include "player/playerengine/statistics/monitor/record_values.h"
#include "sdk/values/safe_value.h"

namespace {

// A null text is left out.
QVariantMap with(QVariantMap first, const QVariantMap& later) {
  for (const auto& [key, value] : later.asKeyValueRange()) MVHD_setObject(first, value, key);
  return first;
}

// With decimalText's six decimals, 2 becomes "2.000000".
QVariantMap textsOf(const NamedNumbers& numbers) {
  QVariantMap texts;
  for (const auto& [name, number] : numbers) texts[name] = decimalText(number);
  return texts;
}

// The further measures may be texts: "12.5" becomes 12.5. They come out in the order of their
// keys, as the map is sorted.
NamedNumbers numbersOf(const QVariantMap& values) {
  NamedNumbers numbers;
  for (const auto& [name, value] : values.asKeyValueRange()) {
    numbers.emplace_back(name, MVHD_asDouble(value));
  }
  return numbers;
}

// set is the layer below: numbers written here replace its equal names.
AppMonitorMeasureValueSet measuresOf(const NamedNumbers& numbers,
                                     AppMonitorMeasureValueSet set = {}) {
  for (const auto& [name, number] : numbers) set.setDoubleValue(number, name);
  return set;
}

}  // namespace

// extInfoData is laid over the three fixed keys, so an entry "mediaType" in it replaces the
// number.
QVariantMap QBMediaBaseInfo::toBaseDictionary() const {
  return with({{"mediaType", QString::number(mediaType)},
               {"videoFormat", orUnknown(videoFormat)},
               {"sourceIdentity", orUnknown(sourceIdentity)}},
              extInfoData);
}

// The code and the message aren't in here, because each derived record sends them under names of
// its own, such as videoErrorCode or VIPErrorCode.
QVariantMap QBErrorBaseInfo::toBaseErrDictionary() const {
  return {{"isSuccess", flagText(isSuccess)}};
}

QVariantMap QBRequestErrInfo::toDictionary() const {
  // A null code or message is left out, while the four texts after them are sent as "-1" when
  // null, and so replace an equal key of extInfoData even then.
  return with(with(toBaseDictionary(), toBaseErrDictionary()),
              {{"requestErrorCode", errorCode},
               {"requestErrorMsg", errorMsg},
               {"videoPlayType", orUnknown(videoPlayType)},
               {"cdnIP", orUnknown(cdnIP)},
               {"playWay", orUnknown(playWay)},
               {"playStage", orUnknown(playStage)}});
}

QVariantMap QBVideoPlayErrInfo::toDictionary() const {
  return with(with(toBaseDictionary(), toBaseErrDictionary()),
              {{"videoErrorCode", errorCode},
               {"videoErrorMsg", errorMsg},
               {"bussinessType", bussinessType},
               {"playWay", orUnknown(playWay)},
               {"videoPlayType", orUnknown(videoPlayType)},
               {"cdnIP", orUnknown(cdnIP)},
               {"playStage", orUnknown(playStage)}});
}

QVariantMap QBVideoVIPErrorInfo::toDictionary() const {
  return with(with(toBaseDictionary(), toBaseErrDictionary()),
              {{"VIPErrorCode", errorCode},
               {"VIPErrorMsg", errorMsg},
               {"playStage", orUnknown(playStage)}});
}

QVariantMap QBFluentBaseInfo::toDictionary() const {
  // A null playType is left out here, unlike in QBVPMMediaInfo, where it becomes "-1".
  return with(toBaseDictionary(), {{"playType", playType}});
}

// isOnline, isVip and isReqAd are texts and not flags, so a missing one can be told from a "0".
QVariantMap QBAdPlayErrInfo::toDictionary() const {
  return with(toBaseDictionary(), {{"adErrorType", orUnknown(adErrorType)},
                                   {"adErrorCode", orUnknown(adErrorCode)},
                                   {"adType", orUnknown(adType)},
                                   {"adPhase", orUnknown(adPhase)},
                                   {"isOnline", orUnknown(isOnline)},
                                   {"isVip", orUnknown(isVip)},
                                   {"isReqAd", orUnknown(isReqAd)}});
}

QBVPMMediaInfo* QBVPMMediaInfo::shareInstance() {
  // The first call creates the instance, and it is never deleted, so the pointer stays good until
  // the process ends.
  static auto* info = new QBVPMMediaInfo;
  return info;
}

QVariantMap QBVPMMediaInfo::toDictionary() const {
  // The three whole numbers and the size have no unknown form: unset, they are sent as "0" and
  // "0.000000".
  return with(toBaseDictionary(), {{"videoCode", QString::number(videoCode)},
                                   {"videoWidth", QString::number(videoWidth)},
                                   {"videoHeight", QString::number(videoHeight)},
                                   {"screenSize", decimalText(screenSize)},
                                   {"beforeDurationAdtype", orUnknown(beforeDurationAdtype)},
                                   {"playType", orUnknown(playType)},
                                   {"playWay", orUnknown(playWay)},
                                   {"videoProtocol", orUnknown(videoProtocol)}});
}

QVariantMap QBFlowBaseInfo::toBaseDictionary() const {
  return with({{"businessType", orUnknown(businessType)},
               {"flowAddress", orUnknown(flowAddress)},
               {"flowCDNAddress", orUnknown(flowCDNAddress)}},
              extInfoData);
}

QVariantMap QBFlowErrorBaseInfo::toBaseErrDictionary() const {
  return {{"isSuccess", flagText(isSuccess)}};
}

QVariantMap QBFlowErrorInfo::toDictionary() const {
  return with(with(toBaseDictionary(), toBaseErrDictionary()),
              {{"flowErrorCode", errorCode},
               {"flowErrorMsg", errorMsg},
               {"flowErrorType", orUnknown(errorType)}});
}

// These are the keys of a flow error without flowErrorType, though the type doesn't derive from
// QBFlowErrorBaseInfo.
QVariantMap QBFlowImpairmentInfo::toDictionary() const {
  return with(toBaseDictionary(), {{"isSuccess", flagText(isSuccess)},
                                   {"flowErrorCode", errorCode},
                                   {"flowErrorMsg", errorMsg}});
}

// The further measures go in first, so the four numbers win: an entry KTime of 9 is replaced by
// the field, even by its 0. toDictionary doesn't write these four.
AppMonitorMeasureValueSet QBErrorStatisticsBaseInfo::toBaseMeasureValueSet() const {
  return measuresOf(
      {{"CDNTime", CDNTime}, {"cacheSize", cacheSize}, {"KTime", KTime}, {"totalSize", totalSize}},
      measuresOf(numbersOf(extStatisticsData)));
}

// The one list of names and fields that both forms below are made from, so the two can't drift
// apart.
NamedNumbers QBAdPlayErrStatisticsInfo::numbers() const {
  return {{"adFailExposure", adFailExposure}, {"adCount", adCount}, {"adFailCount", adFailCount}};
}

QVariantMap QBAdPlayErrStatisticsInfo::toDictionary() const {
  return with(toBaseDictionary(), textsOf(numbers()));
}

AppMonitorMeasureValueSet QBAdPlayErrStatisticsInfo::toMeasureValueSet() const {
  return measuresOf(numbers(), toBaseMeasureValueSet());
}

AppMonitorMeasureValueSet QBFlowStatisticsBaseInfo::toBaseMeasureValueSet() const {
  return measuresOf(numbersOf(extStatisticsData));
}

QVariantMap QBFlowUploadStatisticsInfo::toDictionary() const {
  return with(toBaseDictionary(), {{"uploadSpeed", decimalText(uploadSpeed)}});
}

AppMonitorMeasureValueSet QBFlowUploadStatisticsInfo::toMeasureValueSet() const {
  return measuresOf({{"uploadSpeed", uploadSpeed}}, toBaseMeasureValueSet());
}

QVariantMap NumbersRecord::toDictionary() const {
  return with(textsOf(numbers()), extStatisticsData);
}

// The further entries stand last and win: an impairmentDuration of 5 with an entry of 7 is
// committed as 7.
AppMonitorMeasureValueSet NumbersRecord::toMeasureValueSet() const {
  return measuresOf(numbers() + numbersOf(extStatisticsData));
}

NamedNumbers QBSmoothSwitchStatisticsInfo::numbers() const {
  return {{"smoothSwitchCounts", smoothSwitchCounts}, {"smoothSwitchSuccess", smoothSwitchSuccess}};
}

NamedNumbers QBImpairmentStatisticsInfo::numbers() const {
  return {{"impairmentDuration", impairmentDuration}, {"impairmentInterval", impairmentInterval}};
}

NamedNumbers QBFluentStatisticsInfo::numbers() const {
  return {{"playFluentSlices", playFluentSlices}, {"playSlices", playSlices}};
}

QBVPMStatisticsInfo* QBVPMStatisticsInfo::shareInstance() {
  static auto* info = new QBVPMStatisticsInfo;
  return info;
}

// QBVideoPlayerMonitor takes the measure names of onePlay from this list, so an entry added here
// is registered, committed and written as text with no other change.
NamedNumbers QBVPMStatisticsInfo::numbers() const {
  return {{"adPlayDuration", adPlayDuration},
          {"videoPlayDuration", videoPlayDuration},
          {"bufferLatency", bufferLatency},
          {"videoFirstFrameDuration", videoFirstFrameDuration},
          {"videoFrameRate", videoFrameRate},
          {"avgVideoBitrate", avgVideoBitrate},
          {"avgKeyFrameSize", avgKeyFrameSize},
          {"impairmentFrequency", impairmentFrequency},
          {"impairmentDuration", impairmentDuration},
          {"impairmentDegree", impairmentDegree},
          {"duration", duration},
          {"adUrlReqTime", adUrlReqTime},
          {"adPlayerPrepare", adPlayerPrepare},
          {"videoUrlReqTime", videoUrlReqTime},
          {"videoPlayerPrepare", videoPlayerPrepare},
          {"seekDuration", seekDuration},
          {"cdnUrlReqDuration", cdnUrlReqDuration},
          {"seekCount", seekCount},
          {"videoLocalCacheSize", videoLocalCacheSize}};
}
