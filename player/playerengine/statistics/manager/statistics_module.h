/*
 * Collects what one engine reports and keeps it between callbacks, so that a play can be described
 * when it ends. The module callbacks bring state switches and the start and end of shows; the
 * player delegate's callbacks bring loadings, addresses, delays and diagnostic dictionaries. Facts
 * that a later event depends on, such as a passive seek, audio play or AirPlay, wait in mPlay. The
 * manager belongs to one play and is exchanged for the next, while the timer, the clip and the
 * queue live as long as the module.
 */
#pragma once

#include <QObject>
#include <QTimer>

#include <memory>

#include "player/playerengine/base/module.h"
#include "sdk/kit/serial_queue.h"

// Declared without its header because this class just holds a shared pointer to it; code that
// calls the manager must include the full type.
class NPVIzudirEngineStatisticsManager;

// Watches one engine, and hands its events to the manager of the present play. It decides which
// loadings are stalls, and how an end is reported. Main thread only.
class NPVIzudirEngineStatisticsModule : public QObject,
                                        public MXEngineModule,
                                        public MXEnginePlayerExperienceDelegate {
 public:
  using Controller = MXEngineController*;
  using Info = const QVariantMap&;

  NPVIzudirEngineStatisticsModule();

  void moduleControllerDidInstall(Controller controller) override;
  void moduleContollerWillUninstall(Controller controller) override;
  void moduleContollerInterrupted(Controller controller) override;
  void moduleContollerResume(Controller controller) override;
  // The new state comes before the old one. Both are texts, so swapped arguments would still
  // compile.
  void moduleControllerPlayerStateSwitchTo(Controller controller, const QString& to,
                                           const QString& from, Info userInfo) override;
  void moduleControllerStartPlayWithType(Controller controller, int showType, int64_t index,
                                         Info userInfo) override;
  // Expects the start with the same showType and index to have come first.
  void moduleControllerEndPlayWithType(Controller controller, int showType, int64_t index,
                                       Info userInfo) override;
  void moduleControllerCurrentTime(Controller controller, double seconds, double) override;

  void enginePlayerCorvaCoreStartLoading(Player player, Info info) override;
  void enginePlayerCorvaCoreEndLoading(Player, Info info) override;
  void enginePlayerStartVideoClip(Player, const QString& cdnIp, const QVariant& index) override;
  void enginePlayerStartP2P(Player, const QString& ip, const QVariant&) override;
  // Takes seconds while the next callback takes milliseconds: 0.25 here is the same delay as 250
  // there.
  void enginePlayerRenderDelay(Player, double seconds) override;
  void enginePlayerCdnToRenderDelay(Player, double milliseconds) override;
  // Must arrive before the loading that it concerns, since it merely leaves a mark for that
  // loading to find.
  void enginePlayerPassiveSeekBegin(Player, bool ignore) override { mPlay.isIgnore = ignore; }
  void enginePlayerStartAudioPlay(Player, bool on) override { mPlay.isAudioPlay = on; }
  void enginePlayerStartAirPlay(Player, bool on) override { mPlay.isAirPlay = on; }
  void enginePlayerVideoLoopEnd(Player) override;
  void enginePlayerSeekdoneParseParamStr(Player, const QString& text) override;
  void enginePlayerAutoBitRateSwitch(Player, const QString& text) override;
  void enginePlayerCorvaCoreStatisticsDataProcess(Player, Info info) override;
  void enginePlayerBufferadaptCommit(Player, Info info) override;
  void enginePlayerSwitchCdnIPCommit(Player, Info info) override;
  void enginePlayerSubtitleStatistics(Player, Info info) override;
  void enginePlayerAdFlowInfoReport(Player, Info info) override;
  void enginePlayerOnPlayAbnormalDetail(Player, Info info) override;

  // The engine calls these directly. Read the figures before the end is reported.
  QVariantMap statisticsInfo();
  QVariantMap curStatisticsInfo() const;
  QString beforeDurationAdtype() const;
  void endloadingEventWithUserAction(const QString& userAction, Info extraInfo);
  void playerStartSeekWithExtraInfo(Info);
  // The dictionary comes by value, so keys can be added without changing the caller's map.
  void playerEndSeekWithUserAction(const QString& userAction, QVariantMap extraInfo);
  void startFlowAdEventWithExtraInfo(QVariantMap extraInfo);
  void pCdnErrorEventErrorCode(int64_t code);
  void setPlaybackSpeedEvent(double speed);
  void preImageAdShowSuceess();
  void willEnterAssetReady();
  void willEnterPrepareDone();
  void didEnterPrepareDone();

  // Nothing calls these: a desktop's film plays on behind other windows.
  void applicationWillResignActive();
  void applicationDidBecomeActive();

 private:
  struct Clip;

  // The defaults describe a play that has not begun, so assigning a fresh value resets all the
  // flags together. A new flag needs such a default too. isInBackground stays outside because it
  // outlives a play.
  struct PlayFlags {
    bool isVideoStart = false;
    bool isAdVideoStart = false;
    bool isPending = false;  // a stall is open
    bool isAdPending = false;
    bool isSeeking = false;
    bool isIgnore = false;  // the next loading is a passive seek's
    bool isAudioPlay = false;
    bool isAirPlay = false;
    bool isQualitying = false;
    bool isPausing = false;
    // Convert it before comparing it with a time in milliseconds.
    double seekdoneTime = 0;  // in seconds since 1970
  };

  // For a new play, with a new manager.
  void clear();
  void installEventsObservers(MXEnginePlayState* player);
  void uninstallEventsObservers(MXEnginePlayState* player);
  void takeLoading(bool isLoading);
  void takePausing(bool isPausing);
  void closeStall(const QString& userAction, Info extraInfo);

  void followPlay(Controller controller, const QString& to, const QString& from, Info userInfo);
  void followInterruptions(Controller controller, const QString& to, const QString& from,
                           Info userInfo);
  void endPlay(Controller controller, Info userInfo);
  void reportAdError(Controller controller, const char* adType, Info userInfo);
  void changeClip(QVariantMap values, bool handsOver);

  std::shared_ptr<NPVIzudirEngineStatisticsManager> manager;
  PlayFlags mPlay;
  bool isInBackground = false;
  // Being const, this and the next switch must be set in the constructor's initialiser list and
  // cannot change while the module lives.
  const bool useNewImpairmentVpm;
  const bool needReportAdImpairment;
  // A QTimer fires from the event loop of its thread, so its handler cannot cut into a callback
  // that is still running.
  QTimer mStartLoadingReport;

  // Clip is incomplete here. A shared pointer allows that, even though the class has no declared
  // destructor; a unique pointer would need the full type wherever the module is destroyed. The
  // pointer is fixed, its target is not.
  const std::shared_ptr<Clip> mClip;
  // Declared last and so destroyed first, while the clip and the manager are still held.
  kit::SerialQueue videoClipGroup;
};
