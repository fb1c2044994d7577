/*
 * Declares the collector that follows one play: calls about what the player does update a shared
 * model, timers and stall records, and private helpers turn these into pairs of dimension and
 * measure maps. A play goes from playerStartRequestInfo() to playerStartPlay() at the first
 * picture and on to playerEndPlay(), with advertisements, loading, seeking and switching as start
 * and end calls in between. The order matters, because a duration is read from a timer that an
 * earlier call started. The module replaces the manager for a new play, so its counters and index
 * begin again at zero.
 */
#pragma once

#include <QDateTime>

#include <memory>
#include <mutex>

#include "player/playerengine/statistics/manager/record_templates.h"
#include "player/playerengine/statistics/recorders/statistics_timer.h"

// Declarations are enough, since the class holds only pointers and references to these types. The
// shared pointer to the heartbeat helper also accepts an incomplete type, because its deleter is
// fixed in the constructor, where the full type is known.
class MXEngineController;
class MXEngineCoreReadings;
class MXEnginePlayState;
class NPVIzudirEngineStatisticsHeartBeatHelper;

// Turns the events of one play into records. Make it with std::make_shared. Main thread only, but
// for setCurrentVideoClipInfo(). With a null controller nothing is reported.
class NPVIzudirEngineStatisticsManager
    : public StatisticsTemplates,
      public std::enable_shared_from_this<NPVIzudirEngineStatisticsManager> {
 public:
  using Controller = MXEngineController*;
  using Player = const MXEnginePlayState&;

  NPVIzudirEngineStatisticsManager();

  // Counters and queries. Durations are milliseconds.
  void setPlaybackSpeedEvent(double speed);
  void finishAutoSmooth() { ++statisticsModel.autoSmoothCount; }
  void pCdnErrorEventErrorCode(int64_t code) { statisticsModel.pCdnErrorCode = code; }
  QVariantMap statisticsInfo() const;
  QVariantMap curStatisticsInfo() const;
  // statisticsInfo() reports the stored duration and does not read the timer itself, so call this
  // first when the present value is wanted.
  void refreshPlayTime() { statisticsModel.duration = currentPlayDuraion(); }
  double currentPlayDuraion();
  // Each call takes the play's next "VPMIndex".
  QVariantMap commonExtraInfo(Controller controller);

  // From the request to the first picture.
  void playerStartRequestInfo(Controller) { start(kRequestTimer); }
  // Takes part in the request phase after playerStartRequestInfo(), which restarts the request
  // timer for the play.
  void playerRequestFinishInfo(Controller);
  void playerRequestDoneInfo(Controller controller);
  void playerEndRequestInfo(Controller controller, const QVariantMap& errorInfo);
  void willEnterAssetReady();
  void playerStateToAssetReady(Controller);
  // Has to come before didEnterPrepareDone(), which reads the same timer and keeps the result in
  // D_ui, in milliseconds.
  void willEnterPrepareDone() { start(kEnterPreparedTimer); }
  void didEnterPrepareDone() { statisticsModel.D_ui = stop(kEnterPreparedTimer); }
  void recordEnginePlayToInternalPlay(const QDateTime& date);
  // Stored as given; p_appendOnePlayExtraStr() reports it only when it is above zero.
  void recordFirstFrameToUI(double value) { statisticsModel.D_firstFrameToUI = value; }
  // The first advertisement of a run, each further one, and the end of any.
  void adStartShow(Controller, int showType);
  // The module calls this for an advertisement whose index in the run is not 0, so that its show
  // time is measured from its own start.
  void adContinueShow() { start(kAdShowTimer); }
  void adEndShow(Controller, bool error, int showType);
  void preImageAdShowSuceess() { statisticsModel.beforeDurationAdtype = "图片"; }
  // At the first picture, or at an end before it.
  void playerStartPlay(Controller controller, bool isStartVideo, bool occurError);

  // The end, errors and pauses.
  void playerEndPlay(Controller controller, bool occurError);
  void playerOccurError(Controller controller, const QVariantMap& errorInfo);
  void playerPlayAbnormalSummary(Controller controller, const QVariantMap& extraInfo);
  void playerPlayAbnormalDetail(Controller controller, const QVariantMap& extraInfo);
  void playerPausePlay(Controller);
  void playerResumePlay(Controller);
  // The played time itself is not used; the call only serves as a regular tick for the heartbeat.
  void playerUpdatedPlayedTime(Controller controller, double) { updateHeartBeatTime(controller); }
  void updateHeartBeatTime(Controller controller);

  // While it plays.
  void playerStartLoading(Controller controller);
  // Last it tells the engine's delegate, which may begin another play.
  void playerEndLoading(Controller controller, const QString& userAction, bool isAudioPlay,
                        const QVariantMap& extraInfo = {});
  void playerStartLoadingReport(Controller controller, bool isAudioPlay);
  void playerAdStartLoading(Controller controller);
  void playerAdEndLoading(Controller controller, const QString& userAction);
  void playerAdPlayReportWithExtraInfo(Controller controller, const QVariantMap& extraInfo);
  void playerAdErrorReportWithExtraInfo(Controller controller, const QVariantMap& extraInfo);
  void playerStartSeek(Controller controller);
  void playerEndSeek(Controller controller, const QString& userAction,
                     const QVariantMap& extraInfo);
  void playerStartSwitch(Controller);
  void playerEndSwitch(Controller controller, const QVariantMap& userInfo);
  void playerAutoBitRateSwitch(Controller controller, const QString& extraStr);
  void playerBufferAdaptCommit(Controller controller, const QVariantMap& extraInfo);
  void playerSwitchCdnIPCommit(Controller controller, const QVariantMap& extraInfo);
  void playerSubtitleReport(Controller controller, const QVariantMap& extraInfo);
  void playerVipOpSceneReportWithExtraInfo(Controller controller, const QVariantMap& extraInfo);

  // What the native core tells.
  void playerCorvaCoreStatisticsDataProcess(Controller, const QVariantMap& message);
  void playerSeekdoneParseParamStr(Controller, const QString& text);
  // Any thread.
  void setCurrentVideoClipInfo(const QVariantMap& clip);
  void uploadFlowInfoWithInterPlayer(MXEnginePlayState& player, Controller controller, bool isEnd);
  void playerAdFlowInfoReport(Controller controller, const QVariantMap& extraInfo);

  // Values of the records that are derived from the engine's state.
  static QString playWayStr(Player player);
  static QString playWayStr(bool isLocal, bool isPlayAndDownload);
  static QString playWayStr(Player player, const QString& endLoadingAction,
                            const QVariantMap& extraInfo);
  static QString videoFormatFromInternalPlayer(Player player, Controller controller);
  static QString videoFormatFromCorePlayer(const MXEngineCoreReadings& core, Controller controller);
  static QString videoFormatCommitFromQuality(const QString& quality, Controller controller);
  static QString decodingTypeForPlayer(MXEnginePlayState& player);
  static QString dolbyType(Controller controller);
  int64_t p2pCode(Controller controller) const;
  QString isRtmpeStr(Controller controller) const;
  static QString fileFormatWithUrl(const QString& url);
  static QString getStreamType(Player player);
  static QString getFreeFlowType(Controller controller);
  // The parameter is unsigned, so a negative number turns into a very large one and gives the
  // empty text, like any type above 2.
  static QString sourceIdentityStrBySourceType(uint64_t type) { return type <= 2 ? "Mirvo" : ""; }
  static QString vvSource(Controller controller);
  static QString video_ctype();

  NPVIzudirEngineStatisticsModel statisticsModel;
  double cdnDelayDuration = -1;  // these two in milliseconds; -1 until they are told
  double renderDelayDuration = -1;
  // The last address that the module was told of. A clip without an address does not clear it, so
  // the earlier one goes on being reported as "CDNIP".
  QString currentClipCdnIp;

 private:
  // Each number names one clock in the timer member. They must stay distinct, or two measurements
  // would restart and read the same clock.
  enum TimerType {
    kPlayTimer = 1,  // up to each first picture, and from the feature's to the end
    kRequestTimer = 2,
    kAdShowTimer = 4,
    kSeekTimer = 6,
    kLoadingTimer = 7,
    kDolbyTimer = 14,
    kQualityTimer = 15,
    kAnswerToAssetTimer = 16,
    kEnterAssetTimer = 17,
    kAnswerToItemTimer = 18,
    kEnterPreparedTimer = 19,
    kAdLoadingTimer = 20,
    kAssetToPictureTimer = 21,
  };
  // Written out by hand, so a new TimerType does not join the list by itself. The timers of the
  // request and preparation steps are not in it, and neither is the one for loading an
  // advertisement.
  static constexpr TimerType kPausedTimers[] = {kPlayTimer,    kAdShowTimer, kSeekTimer,
                                                kLoadingTimer, kDolbyTimer,  kQualityTimer};

  // The two halves of a report are kept apart because their placeholders differ. The helpers that
  // take a Record add to it in place.
  struct Record {
    QVariantMap dimensions;
    QVariantMap measures;
  };

  void start(TimerType type) { timer.startTimerOfType(type); }
  // In milliseconds.
  double stop(TimerType type) { return timer.durationOfTimerType(type) * 1000; }
  void measure(TimerType type, NPNStatisticsImpairment& stall);
  double sinceTheClick(double playTimerValue);
  void stopDolbyTime();
  // An exact comparison that respects case, so "DB" and an empty text are both false.
  static bool isDolby(const QString& quality) { return quality == "db" || quality == "sdr"; }
  static QString playingFormat(Controller controller);

  // Into the model.
  void describeSource(Controller controller);
  void noteOnePlayerEntry(Controller controller);
  void noteFileFormat(Player player);
  void takeVideoInformation(Controller controller);
  void p_corvaCoreStatisticsDataProcessMsgId(const QString& messageId, const QVariantMap& values);
  // Gives a reference into the model, so a write through it shows up in later records. Table "0"
  // feeds both onePlayMeasures() and noteFileFormat().
  NPVIzudirEngineStatisticsModel::CoreTable& coreTable(const char* id);

  // Into a record.
  void p_appendOneChangeCommon(Controller controller, Record& record);
  // Already includes p_appendSubtitleEventCommon(). Calling both for the same record would take
  // two values of VPMIndex and leave a gap.
  void p_appendOneEventCommon(Controller controller, Record& record);
  void p_appendSubtitleEventCommon(Controller controller, Record& record);
  void p_appendAdMonitorCommon(Controller controller, Record& record) const;
  void p_appendReuseDimension(Controller controller, QVariantMap& dimensions) const;
  void p_appendOnePlayExtraStr(Controller controller, QVariantMap& dimensions);
  void appendPlayIdentity(Controller controller, QVariantMap& dimensions);
  // Not const, in line with coreTable(), which gives access to a table that can be changed.
  void appendCoreTable(const char* id, Record& record);
  void appendOnePlayDimensions(Controller controller, QVariantMap& dimensions);
  QVariantMap onePlayMeasures(Controller controller, const QVariantMap& own);
  QVariantMap playerMeasures(Controller controller) const;
  static QString brokenLink();

  void commitBegin(Controller controller, bool isStartVideo);
  void commitEnd(Controller controller);
  void commitSuccessSample(Controller controller, bool isAtTheEnd);
  static void appendDownloadDetails(Controller controller, NPNStatisticsPlayError& error);
  Record abnormalRecord(Controller controller, const char* tableId);
  void commitImpairment(Controller controller, const QString& userAction, bool isAudioPlay,
                        const QVariantMap& extraInfo);
  void commitOneEvent(Controller controller, const char* eventType);
  void takeSwitchedStream(Controller controller, const QString& videoFormat);

  bool hasStartPlay = false;
  // Numbers the records of this manager from 0. It goes on across loops of the same video, since
  // looping does not make a new manager.
  int64_t VPMIndex = 0;
  int64_t videoLoopIndex = 0;  // how often the video has ended
  double mAdRunDuration = 0;
  MXEngineStatisticsTimer timer;
  NPNStatisticsImpairment currentImpairment;
  NPNStatisticsImpairment adCurrentImpairment;
  // Made in the constructor and never replaced, as the pointer is const; the helper behind it can
  // still change.
  const std::shared_ptr<NPVIzudirEngineStatisticsHeartBeatHelper> heartBeatHelper;

  std::mutex mClipLock;  // guards this clip and the model's list of them
  NPNStatisticsVideoClipInfo currentClipInfo;
};
