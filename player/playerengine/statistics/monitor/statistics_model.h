#pragma once

#include <QVariant>

#include <cstdint>

#include "player/playerengine/statistics/monitor/event_records.h"
#include "player/playerengine/statistics/monitor/statistics_keys.h"

// The values of one play. Durations are milliseconds unless named otherwise; a missing text is
// null.
struct NPVIzudirEngineStatisticsModel : StatisticsKeys {
  // The last values that the native core has told. Its messages add no keys.
  struct CoreTable {
    QVariantMap dimKeys;
    QVariantMap valKeys;
  };

  NPVIzudirEngineStatisticsModel();
  void initCorvaCoreStatisticsData();

  // "NONE" when the host cannot tell.
  static QString currentNetworkStatusZTString();

  int64_t seekCount = 0;
  double seekDuration = 0;
  double seekCurrentTime = 0;  // in seconds
  QVariantMap seekdoneParamDic;
  int64_t switchCount = 0;
  int64_t switchSuccessCount = 0;
  int64_t loadCount = 0;
  double loadDuration = 0;
  QList<NPNStatisticsImpairment> impairmentArray;
  QList<NPNStatisticsImpairment> adImpairmentArray;
  QList<NPNStatisticsVideoClipInfo> videoClipInfoArray;  // under the manager's lock

  double adPlayDuration = 0;
  double adFirstFrameDuration = 0;
  QString beforeDurationAdtype = "无广告";
  QString isVipStr;
  double videoUrlReqTime = 0;
  double bufferLatency = 0;
  double videoPlayDuration = 0;  // the video's length
  double cdnUrlReqDuration = 0;
  double duration = 0;                // how long it has played
  double dolbyMaxPlayedTime = 0;      // in seconds
  double startSwitchQualityTime = 0;  // in seconds since 1970
  int64_t autoSmoothCount = 0;
  int64_t changePlaybackSpeedCount = 0;
  int64_t pCdnErrorCode = 0;

  bool isLive = false;
  bool isP2PPlay = false;
  bool isSpaceNavigation = false;
  QString videoFormat;
  QString playType;  // "begin" or "end"
  bool playsFromDisk() const { return playWay == "local"; }
  QString playWay;  // "net", "local", or "downloading" for a file that still grows
  QString netStatus;
  QString videoCode = "0";
  QString decodingType = "2";
  QString playerCoreType;
  QString fileFormat;

  // From the play information.
  QString upsClientIP;
  QString psid;
  QString upsClientTs;
  QString upsMxid;
  QString upsVip;
  QString upsTrialType;
  QString upsVid;
  QString upsVideoName;
  QString upsStartClarity;
  QString upsHasMasterNode;

  QString sourceIdentity;
  uint64_t videoWidth = 0;
  uint64_t videoHeight = 0;
  double videoFrameRate = 0;
  double avgVideoBitrate = 0;
  double avgKeyFrameSize = 0;
  // The dimensions and measures of the last event.
  QVariantMap extraInfo;
  QVariantMap extStatisticsData;

  // The stages of the start.
  double D_prepareDone = 0;
  double D_create_prepare = 0;
  double D_before_videogeted = 0;
  double D_ui = 0;
  double feelingStartDuration = 0;  // from the viewer's click; -1 without one
  double D_firstFrameToUI = 0;
  double D_enginPlayToInternalPlay = 0;
  double D_prepareDoneToStartPlay = 0;

  QMap<QString, CoreTable> corvaCoreStatisticsData;  // by table id
};

// Every key with the value of what is not known.
QVariantMap unknownDimensions(const QStringList& keys);
QVariantMap unknownMeasures(const QStringList& keys);

// From the end of the stall before the last to the start of the last; 0 with fewer than two.
double lastImpairmentInterval(const QList<NPNStatisticsImpairment>& stalls);
