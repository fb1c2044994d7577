#pragma once

#include <QPointer>
#include <QSizeF>

#include <deque>
#include <functional>
#include <memory>
#include <optional>

#include "media/player_types/film_tracks.h"
#include "media/player_types/renewable_address.h"
#include "player/playercore/contracts/core_player_delegate.h"
#include "player/playerengine/base/engine_codes.h"
#include "player/playerengine/base/module.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/prerequest/prerequest_manager.h"

class MXCorePlayerItemImp;
class MXEMirvoPlayModel;
class MXEngineControllerView;
class MXEnginePlayer;
class MXEUpsNodeStreamModel;
class NPVIzudirEngineStatisticsModule;

// The states of a play: it owns the core, and tells modules and delegate what happens.
//
// A receiver of a report may call any operation. So the state is set before it is reported, and
// after a report the work goes on only if `mPlayNumber` is still the same. The core's events are
// handled later, so that no receiver runs inside a call of the core.
class MXEnginePlayerInternal : public MXEnginePlayState, public MXCorePlayerDelegate {
 public:
  MXEnginePlayerInternal(MXEnginePlayer& face, MXEngineController& controller);
  ~MXEnginePlayerInternal() override;

  // What MXEnginePlayer tells of these holds here.
  void playWithMirvoVid(const QString& id, const QString& qualityWish, uint64_t scheme,
                        const QVariantMap& extraInfo);
  void playWithPlayItem(const QVariantMap& item, const QString& qualityWish, uint64_t scheme,
                        bool isLocal, const QVariantMap& extraInfo);
  void prepareMirvoVid(const QString& id, const QString& qualityWish, const QVariantMap& extraInfo);
  void stop();
  void deinit();
  void setPausing(bool pausing);
  void seekToTime(double seconds);
  void setQuality(const QString& name);
  void setLangcode(const QString& wish);
  void setVolume(float volume);
  void setPlaybackSpeed(double speed);
  void switchSubtitle(bool on);
  void setSubtitleUrl(const QString& pathOrUrl);
  void setSubtitleOffset(double milliseconds);
  void setFilmSubtitles(int track);
  void setFilmSound(int track);
  std::vector<FilmTrack> filmTracks() const;
  void setCoveredHeight(int height);
  void setFrame(const QRect& frame);

  MXEngineCoreReadings* player() override;
  QWidget* view() const;

  QString state = kStateInitial;
  QString playBackState = kPlaybackStateStoped;
  QString langcode;
  double duration = 0;
  QSizeF videoSize{0, 0};
  int64_t networkSpeed = 0;
  int errorCode = 0;
  bool showsWaterMark = false;

  void corePlayerPrepareDone(MXCorePlayer*) override;
  void corePlayerStopWithErrorCode(MXCorePlayer*, uint64_t code, const QVariantList&) override;
  void corePlayerStartPlayVideoWithType(MXCorePlayer*, uint64_t showType, int64_t index) override;
  void corePlayerFinishPlayVideoWithType(MXCorePlayer*, uint64_t showType, int64_t index) override;
  void corePlayerStopAdWithType(MXCorePlayer*, uint64_t showType, int64_t index, uint64_t code,
                                const QVariantList& extraInfo) override;
  void corePlayerWillSwitchToQuality(MXCorePlayer*, uint64_t, uint64_t switchType) override;
  void corePlayerDidSwitchToQuality(MXCorePlayer*, uint64_t, uint64_t) override;
  void corePlayerUpdateVideoCurrentTime(MXCorePlayer*, double seconds, double ahead) override;
  void corePlayerUpdateVideoLoadedTime(MXCorePlayer*, double seconds) override;
  void corePlayerUpdateNetworkSpeed(MXCorePlayer*, int64_t speed) override;
  void corePlayerVideoSizeSwitchTo(MXCorePlayer*, const QSizeF& size) override;
  void corePlayerDropVideoFrames(MXCorePlayer*) override;
  void corePlayerBeginLoading(MXCorePlayer*, uint64_t) override;
  void corePlayerEndLoading(MXCorePlayer*) override;
  void corePlayerSeekDone(MXCorePlayer*) override;
  void corePlayerEndLoadingEventProcess(MXCorePlayer*, const QString& userAction) override;
  void corePlayerEndSeekEventProcess(MXCorePlayer*, const QString& userAction) override;

  void corePlayerGeneralCorvaCoreMsg(MXCorePlayer*, int32_t message, const QVariantMap&) override;
  void corePlayerCorvaCoreStatisticsDataProcess(MXCorePlayer*, const QVariantMap&) override;
  void corePlayerStartVideoClip(MXCorePlayer*, const QString& ip, const QString& index,
                                const QString&) override;
  void corePlayerStartP2P(MXCorePlayer*, const QString& ip, const QString& index) override;
  void corePlayerRenderDelay(MXCorePlayer*, double seconds) override;
  void corePlayerCdnToRenderDelay(MXCorePlayer*, double milliseconds) override;
  void corePlayerPassiveSeekBegin(MXCorePlayer*, bool ignore) override;
  void corePlayerVideoLoopEnd(MXCorePlayer*) override;
  void corePlayerSeekdoneParseParamStr(MXCorePlayer*, const QString&) override;
  void corePlayerAutoBitRateSwitch(MXCorePlayer*, const QString&) override;
  void corePlayerAdConnectDelay(MXCorePlayer*, int64_t) override;
  void corePlayerVideoConnectDelay(MXCorePlayer*, int64_t) override;
  void corePlayerAdHttp302Delay(MXCorePlayer*, int64_t) override;
  void corePlayerVideoHttp302Delay(MXCorePlayer*, int64_t) override;
  void corePlayerVideoInitial(MXCorePlayer*, int64_t) override;
  void corePlayerCdnType(MXCorePlayer*, int64_t) override;
  void corePlayerPlayList(MXCorePlayer*, const QString&) override;

 private:
  class Readings;
  using Model = std::shared_ptr<MXEMirvoPlayModel>;
  using Experience = MXEnginePlayerExperienceDelegate;

  // What a play call asked for. It lasts through the replays.
  struct Call {
    uint64_t scheme = 0;
    QString password = {};
    double from = 0;
    std::optional<int> soundTrack = {};  // these two of a file; without one, its default
    std::optional<int> subtitleTrack = {};
    QVariant dvd = {};  // of the last answer that had one
    bool isReplay = false;
    bool pausesAgain = false;
    std::optional<double> renewedAt = {};  // the position at which addresses last expired
    double playedSince = 0;                // seconds, without the leaps of seeks
    MXEPrerequestManager::Prepared prepared = {};
  };

  // The session takes these only while the feature plays, so they are given again at each start.
  struct Settings {
    std::optional<double> speed;
    std::optional<bool> subtitlesOn;
    std::optional<QString> subtitleUrl;
    std::optional<double> subtitleOffset;
  };

  struct Switch {
    QVariantMap keys;
    Model before;
    bool hasReachedCore = false;
    bool hasNoPicture = false;  // the old stream has ended, and the new one hasn't begun
  };

  // In seconds.
  struct Lengths {
    double whole = 0;
    double untilTail = 0;
  };

  // Reports. Those that answer tell whether it is still the same play.
  bool enter(const QString& to, const QVariantMap& userInfo = {});
  void updatePlaybackState();
  void laterInThisPlay(std::function<void()> step);
  void logState(const QString& from) const;

  // The start.
  bool beginCall(const QString& id, const QString& qualityWish, uint64_t scheme,
                 const QVariantMap& extraInfo);
  void beginPlay(bool isLocal);
  MXEPrerequestManager::Wish wishOf(const QString& id, const QString& qualityWish,
                                    const QVariantMap& extraInfo) const;
  void requestAndPlay(const QString& sequence);
  void request(const HLPPlayService::Query& query,
               std::function<void(const PlayInfoExchange&, const Model&)> done);
  Model modelOf(const PlayInfoExchange& exchange);
  Model readModel(QVariantMap data, const QString& askedId);
  void takeFirstAnswer(const PlayInfoExchange& exchange, const Model& model);
  void playAnswer(const Model& model);
  void adopt(const Model& model);
  void startCore();
  void startFeature(const Lengths& lengths);
  Lengths coreLengths() const;
  void takeLengths(const Lengths& lengths);
  void takeLengthsAndGiveSettings(const Lengths& lengths);
  void giveSubtitleSwitch();

  // The end.
  void end(int code, QVariantMap keys = {}, const QString& userAction = "tune");
  void refuse(int code);
  void finishEnding();
  void takeStop(int code, const QVariantList& errorInfo);
  void replay(int code, QVariantMap keys);
  void offerRenewal(const MXEUpsNodeStreamModel& stream);
  void renewAddress();
  void takeNewAddress(const PlayInfoExchange& exchange);
  double trialLimit() const;

  // Switches.
  bool maySwitch() const;
  bool beginSwitch(const QString& userAction, QString& current, const QString& target,
                   const QVariantMap& keys);
  void switchTo(const Model& model);
  void switchWithNewAnswer(const QString& id);
  void finishSwitch(const Lengths& lengths);
  bool endSwitch(bool succeeded);

  // The core's events.
  void handleLater(std::function<void()> handler);
  template <class... Parameters, class... Arguments>
  void tellExperience(void (Experience::*news)(MXEnginePlayState*, Parameters...),
                      Arguments... arguments);
  void takePosition(double seconds);
  void shareLine(double ahead);
  void startAdvertisement(int showType, int64_t index);
  bool playsFeature() const;

  // The statistics, any of which may be absent.
  NPVIzudirEngineStatisticsModule* statistics() const;
  void stamp(const char* event) const;
  void closeStall(const QString& userAction);
  void closeSeek(const QString& userAction);
  bool closeStallAndSeek(const QString& userAction);

  MXEnginePlayer& mFace;
  MXEngineController& mController;
  const std::unique_ptr<MXCorePlayer> mCore;
  const std::unique_ptr<Readings> mReadings;
  QPointer<MXEngineControllerView> mView;
  bool mIsDeinited = false;
  Settings mSettings;

  uint64_t mPlayNumber = 0;  // rises with each start, stop and end
  Call mCall;
  http::Operation mRequest;
  Model mModel;
  std::unique_ptr<RenewableAddress> mAddress;  // of a playlist of the service
  std::optional<Switch> mSwitch;
  bool mHasPicture = false;
  bool mFeatureHasStarted = false;
  double mTailDuration = 0;  // the core forgets it at a stop
  double mLoadedTime = 0;
  bool mLineIsIdle = false;
  // What is left of an end. A receiver that needs it finished runs the rest.
  std::deque<std::function<void()>> mEndSteps;
};
