/*
 * Registers points with AppMonitorStat and commits pairs of records to them. Each static method
 * names a point and its fixed keys and hands them, with the two records, to commitPair, which
 * registers the names and then sends the values. The player's points share one process-wide
 * register of what is already registered, while those of the flow and of a transaction are
 * registered anew at each commit. A transaction gathers its measures itself and gives them up when
 * it commits.
 */
#include "player/playerengine/statistics/monitor/quality_monitor.h"

#include "player/playercore/support/log_manager.h"

namespace {

constexpr char kModule[] = "vpm";
constexpr char kErrorInfoIsNil[] = "VPM errInfo is nil";

struct Point {
  QString name;
  const char* textForNull;
  // The names that are registered, with blanks between them. "*" stands for the record's further
  // measures; its further dimensions come last.
  QString dimensions;
  QString measures;
  // With false, the names are registered again from the current record at each commit, so keys
  // that turn up later are registered too.
  bool isRegisteredOnce = true;
};

void registerPoint(const QString& point, const QStringList& dimensionNames,
                   const QStringList& measureNames) {
  AppMonitorDimensionSet dimensions;
  for (const QString& name : dimensionNames) dimensions.addDimensionWithName(name);
  AppMonitorMeasureSet measures;
  for (const QString& name : measureNames) measures.addMeasureWithName(name);
  AppMonitorStat::registerWithModule(kModule, point, measures, dimensions, true);
}

void commitValues(const QString& point, const QVariantMap& texts,
                  const AppMonitorMeasureValueSet& measures) {
  AppMonitorDimensionValueSet dimensions;
  dimensions.setDict(texts);
  AppMonitorStat::commitWithModule(kModule, point, dimensions, measures);
}

// It is never deleted, so a commit during the program's exit still finds it. The first call
// creates it, and the language lets just one thread do so.
RegisteredPoints& registeredPoints() {
  static auto* points = new RegisteredPoints;
  return *points;
}

// QBMediaBaseInfo has no toDictionary. A pointer to exactly that type picks this overload; one to
// a derived type, such as QBVPMMediaInfo, matches the template better and gets its own
// toDictionary.
QVariantMap dimensionsOf(const QBMediaBaseInfo* info) { return info->toBaseDictionary(); }
template <class Info>
QVariantMap dimensionsOf(const Info* info) {
  return info->toDictionary();
}

// The records' exact types are kept as template arguments because toDictionary isn't virtual:
// through a pointer to a base, a derived info would lose its own keys.
template <class Info, class Statistics>
void commitPair(const Point& point, const Info* info, const Statistics* statistics) {
  if (!info || !statistics) return consoleLog(point.textForNull);
  const auto registerIt = [&] {
    QStringList measures;
    // The split keeps empty parts, so the names need exactly one blank between them. For
    // "uploadSpeed *" and a record with the further key "parts", the result is uploadSpeed, parts;
    // without further keys the star adds nothing.
    for (const QString& name : point.measures.split(' ')) {
      measures += name == "*" ? statistics->extStatisticsData.keys() : QStringList{name};
    }
    registerPoint(point.name, point.dimensions.split(' ') + info->extInfoData.keys(), measures);
  };
  // For a point registered once, a later record's new keys are still committed below, but no
  // longer registered.
  point.isRegisteredOnce ? registeredPoints().once(point.name, registerIt) : registerIt();
  commitValues(point.name, dimensionsOf(info), statistics->toMeasureValueSet());
}

}  // namespace

void QBVideoPlayerMonitor::commitVideoAdPlayErrInfoStatisticsWithQBAdPlayErrInfo(
    const QBAdPlayErrInfo* info, const QBAdPlayErrStatisticsInfo* statistics) {
  commitPair({"adPlay", kErrorInfoIsNil,
              "mediaType videoFormat sourceIdentity adErrorType adErrorCode adType adPhase "
              "isOnline isVip isReqAd",
              "* adFailCount adCount adFailExposure"},
             info, statistics);
}

void QBVideoPlayerMonitor::commitVideoVIPErrInfoStatisticsWithQBVideoVIPErrInfo(
    const QBVideoVIPErrorInfo* info, const QBVideoVIPErrStatisticsInfo* statistics) {
  commitPair({"vipError", kErrorInfoIsNil,
              "mediaType videoFormat sourceIdentity isSuccess VIPErrorCode VIPErrorMsg", "*"},
             info, statistics);
}

void QBVideoPlayerMonitor::commitPlayErrInfoStatisticsWithQBVideoPlayErrInfo(
    const QBVideoPlayErrInfo* info, bool isPlaying,
    const QBVideoPlayErrStatisticsInfo* statistics) {
  commitPair({isPlaying ? "playing" : "beforePlay", kErrorInfoIsNil,
              "mediaType videoFormat sourceIdentity isSuccess videoErrorCode videoErrorMsg "
              "bussinessType playWay videoPlayType cdnIP",
              "* CDNTime totalSize cacheSize KTime"},
             info, statistics);
}

void QBVideoPlayerMonitor::commitRequestErrInfoStatisticsWithQBRequestErrInfo(
    const QBRequestErrInfo* info, const QBRequestErrStatisticsInfo* statistics) {
  // info is read below, before commitPair could test it.
  if (!info || !statistics) return consoleLog(kErrorInfoIsNil);
  QBVideoPlayErrInfo error;
  // This copies the part that both kinds share, from the media to the error's code and message.
  // The code therefore leaves as videoErrorCode and not as requestErrorCode.
  static_cast<QBErrorBaseInfo&>(error) = *info;
  error.videoPlayType = info->videoPlayType;
  error.cdnIP = info->cdnIP;
  error.playWay = info->playWay;
  error.bussinessType = info->isSuccess ? "" : "播放前接口出错";
  QBVideoPlayErrStatisticsInfo measures;
  measures.extStatisticsData = statistics->extStatisticsData;
  // The point is "beforePlay", shared with the play errors of that stage, so whichever comes first
  // fixes its registered keys.
  commitPlayErrInfoStatisticsWithQBVideoPlayErrInfo(&error, false, &measures);
}

void QBVideoPlayerMonitor::commitImpairmentStatisticsWithQBMediaBaseInfo(
    const QBMediaBaseInfo* info, const QBImpairmentStatisticsInfo* statistics) {
  commitPair({"impairment", "VPM baseInfo statisticsInfo is nil",
              "videoFormat mediaType sourceIdentity", "impairmentDuration impairmentInterval *"},
             info, statistics);
}

void QBVideoPlayerMonitor::commitFluentStatisticsWithQBFluentBaseInfo(
    const QBFluentBaseInfo* info, const QBFluentStatisticsInfo* statistics) {
  commitPair({"fluent", "VPM fluent baseInfo statisticsInfo is nil",
              "videoFormat mediaType sourceIdentity playType", "playFluentSlices playSlices *"},
             info, statistics);
}

void QBVideoPlayerMonitor::commitSmoothSwitchStatisticsWithQBMediaBaseInfo(
    const QBMediaBaseInfo* info, const QBSmoothSwitchStatisticsInfo* statistics) {
  commitPair({"smoothSwitch", "VPM smooth baseInfo statisticsInfo is nil",
              "videoFormat mediaType sourceIdentity", "smoothSwitchSuccess smoothSwitchCounts *"},
             info, statistics);
}

void QBVideoPlayerMonitor::commitPlayKeyStatisticsWithQBMediaInfo(
    const QBVPMMediaInfo* info, const QBVPMStatisticsInfo* statistics) {
  QString measures;
  // A fresh record serves for the names alone, as statistics may still be null here. Each name
  // brings its blank and the star comes last, so the text begins with "adPlayDuration
  // videoPlayDuration" and ends in "videoLocalCacheSize *".
  for (const auto& number : QBVPMStatisticsInfo().numbers()) measures += number.first + ' ';
  commitPair({"onePlay", "VPM mediaInfo statisticsInfo is nil",
              "mediaType sourceIdentity videoWidth videoHeight videoCode screenSize videoFormat "
              "beforeDurationAdtype playType playWay videoProtocol",
              measures + '*'},
             info, statistics);
}

void QBVideoFlowMonitor::commitImpairmentStatisticsWithQBFlowImpairmentInfo(
    const QBFlowImpairmentInfo* info, const QBFlowImpairmentStatisticsInfo* statistics) {
  commitPair({"flowImpairment", "VPM impairment info statisticsInfo is nil",
              "businessType flowAddress flowCDNAddress", "*", false},
             info, statistics);
}

void QBVideoFlowMonitor::commitErrorStatisticsWithQBFlowErrorInfo(
    const QBFlowErrorInfo* info, const QBFlowErrStatisticsInfo* statistics) {
  commitPair(
      {"flowError", "VPM error info statisticsInfo is nil",
       "businessType flowAddress flowCDNAddress isSuccess flowErrorCode flowErrorMsg flowErrorType",
       "*", false},
      info, statistics);
}

void QBVideoFlowMonitor::commitUploadStatisticsWithQBFlowUploadInfo(
    const QBFlowUploadInfo* info, const QBFlowUploadStatisticsInfo* statistics) {
  commitPair({"flowUpload", "VPM upload info statisticsInfo is nil",
              "businessType flowAddress flowCDNAddress", "uploadSpeed *", false},
             info, statistics);
}

void QBVPMTransaction::addSegmentWithSegmentName(const QString& segment, double duration) {
  // After a commit mvs is empty and the duration is dropped. A segment added twice keeps its later
  // duration: 1 and then 2 give 2.
  if (mvs && !segment.isNull()) mvs->setDoubleValue(duration, segment);
}

void QBVPMTransaction::commit() {
  // Without media or a name nothing is sent and nothing is given up, so the collected durations
  // remain. Having no segments doesn't stop a commit.
  if (!mvs || !mediaInfo || name.isNull()) return;
  const QStringList segments = mvs->dict.keys();
  for (const QString& segment : segments) consoleLog("register measure " + segment);
  registerPoint(name, {"mediaType", "videoWidth", "videoHeight", "videoCode", "screenSize"},
                segments);
  commitValues(name, mediaInfo->toDictionary(), *mvs);
  // Giving up all three makes a second commit return at the first test.
  mvs.reset();
  mediaInfo.reset();
  name = QString();
}
