/*
 * Copies the fields of a play's model into the structures that the quality monitor commits, one
 * method for each kind of report. describeMedia fills the part that the reports share, and
 * addTotals the figures that are sent only at the end of a play. The monitor gets a report before
 * the play-link manager does, and failures and stalls then go on to the latter in the same
 * structures. These are locals passed by pointer or reference, so they live only until the method
 * returns.
 */
#include "player/playerengine/statistics/recorders/dispatch.h"

#include "common/osal/clock_time.h"
#include "player/playerengine/base/adaptors.h"
#include "player/playerengine/statistics/monitor/quality_monitor.h"
#include "player/playerengine/statistics/playlink/playlink_manager.h"
#include "sdk/support/trace_file.h"

namespace {

using Model = NPVIzudirEngineStatisticsModel;

QVariantMap withNetworkStatus(QVariantMap extra) {
  // An empty map stays empty, and a status that the caller has already put in wins over the
  // present one.
  if (!extra.isEmpty() && !extra.contains("netStatus")) {
    extra["netStatus"] = Model::currentNetworkStatusZTString();
  }
  return extra;
}

void describeMedia(const Model& model, const QVariantMap& extra, QBMediaBaseInfo& info) {
  info.mediaType = model.isLive;
  info.videoFormat = model.videoFormat;
  info.sourceIdentity = model.sourceIdentity;
  info.extInfoData = extra;
}

void addTotals(const Model& model, QBVPMStatisticsInfo& totals) {
  totals.videoFrameRate = model.videoFrameRate;
  totals.avgVideoBitrate = model.avgVideoBitrate;
  totals.avgKeyFrameSize = model.avgKeyFrameSize;
  totals.videoPlayDuration = model.videoPlayDuration;
  totals.videoUrlReqTime = model.videoUrlReqTime;
  totals.duration = model.duration;
  totals.adPlayDuration = model.adPlayDuration;
  totals.cdnUrlReqDuration = model.cdnUrlReqDuration;
  totals.seekCount = static_cast<double>(model.seekCount);
  // A negative duration is sent as 0.
  totals.seekDuration = std::max(model.seekDuration, 0.0);
  // Without a single load the three impairment fields keep their defaults, so that a play with a
  // loadCount of 0 does not get the degree of 100.
  if (model.loadCount < 1) return;
  totals.impairmentFrequency = static_cast<double>(model.loadCount);
  totals.impairmentDuration = model.loadDuration;
  totals.impairmentDegree = 100;
}

}  // namespace

void NPVIzudirEngineStatisticsDispatch::playKeyStatisticsWithModel(const Model& model) {
  QBVPMMediaInfo media;
  QBVPMStatisticsInfo statistics;
  media.playType = model.playType;
  media.videoCode = model.videoCode == "1";
  const bool isEnd = model.playType == "end";
  if (isEnd || model.playType == "begin") {
    // The end sends its extra values as they are; only the begin has the network status added.
    describeMedia(model, isEnd ? model.extraInfo : withNetworkStatus(model.extraInfo), media);
    media.playWay = model.playWay;
    media.beforeDurationAdtype = model.beforeDurationAdtype;
    statistics.bufferLatency = model.bufferLatency;
    statistics.videoFirstFrameDuration = model.adFirstFrameDuration;
  }
  if (isEnd) {
    media.videoWidth = model.videoWidth;
    media.videoHeight = model.videoHeight;
    addTotals(model, statistics);
  }
  // Any other playType arrives here with just its type, its code flag and these values.
  statistics.extStatisticsData = model.extStatisticsData;
  QBVideoPlayerMonitor::commitPlayKeyStatisticsWithQBMediaInfo(&media, &statistics);
}

void NPVIzudirEngineStatisticsDispatch::playErrInfoStatisticsWithModel(
    const Model& model, const NPNStatisticsPlayError& error) {
  QBVideoPlayErrInfo info;
  describeMedia(model, withNetworkStatus(error.extInfoData), info);
  info.playWay = model.playWay;
  info.isSuccess = error.isSuccess;
  info.errorCode = error.errorCode();
  info.errorMsg = error.errorMsg;
  info.cdnIP = error.cdnIP;
  const QBVideoPlayErrStatisticsInfo statistics{{.extStatisticsData = error.extStatisticsData,
                                                 .CDNTime = error.CDNTime,
                                                 .cacheSize = error.cacheSize,
                                                 .KTime = error.KTime,
                                                 .totalSize = error.totalSize}};
  QBVideoPlayerMonitor::commitPlayErrInfoStatisticsWithQBVideoPlayErrInfo(
      &info, error.videoStartPlay, &statistics);
  // Successes and plays from disk end at the monitor; only a failed play that is not from disk is
  // passed on as a play-link error.
  if (error.isSuccess || model.playsFromDisk()) return;
  MXPlaylinkManager::sharedInstance()->playlinkErrorReceived(nullptr, &info, &statistics);
}

void NPVIzudirEngineStatisticsDispatch::requestErrInfoStatisticsWithModel(
    const Model& model, const NPNStatisticsPlayRequestError& error) {
  QBRequestErrInfo info;
  describeMedia(model, withNetworkStatus(error.extInfoData), info);
  info.playWay = model.playWay;
  info.isSuccess = error.isSuccess;
  // A success leaves the code and the message at their defaults, unlike the play error above,
  // which copies both in either case.
  if (!error.isSuccess) {
    info.errorCode = error.errorCode();
    info.errorMsg = error.errorMsg;
  }
  const QBRequestErrStatisticsInfo statistics{{error.extStatisticsData}};
  QBVideoPlayerMonitor::commitRequestErrInfoStatisticsWithQBRequestErrInfo(&info, &statistics);
  if (error.isSuccess) return;
  // A request's failure fills the first argument and leaves the other two null; a play's failure
  // does the reverse.
  MXPlaylinkManager::sharedInstance()->playlinkErrorReceived(&info, nullptr, nullptr);
}

void NPVIzudirEngineStatisticsDispatch::impairmentStatisticsWithModel(const Model& model) {
  QBMediaBaseInfo info;
  describeMedia(model, withNetworkStatus(model.extraInfo), info);
  const QList<NPNStatisticsImpairment>& stalls = model.impairmentArray;
  QBImpairmentStatisticsInfo statistics;
  // Stalls lasting 2 and then 5 report 5; a model without stalls still commits a report, with a
  // duration of 0.
  statistics.impairmentDuration = stalls.isEmpty() ? 0 : stalls.last().duration;
  statistics.impairmentInterval = lastImpairmentInterval(stalls);
  statistics.extStatisticsData = model.extStatisticsData;
  MXEngineAutoSmoothQuality::impairmentReportDuration(statistics.impairmentDuration,
                                                      statistics.impairmentInterval);
  QBVideoPlayerMonitor::commitImpairmentStatisticsWithQBMediaBaseInfo(&info, &statistics);
  MXPlaylinkManager::sharedInstance()->playlinkImpairmentReceived(info, statistics);
}

void MXPlayAbortVidAnalysis::addAbortPathForVid(const QString& vid) {
  constexpr uint16_t kEventType = 32513;
  CorvaHA::shareInstance()->logger.append(kEventType, WallMs(), "playervid", vid);
}
