#pragma once

#include "app/PlayCenter/cast_player/wireless_player_view.h"
#include "app/PlayCenter/cast_support/base_wireless_player.h"
#include "player/playercore/contracts/casting_player.h"
#include "player/playercore/contracts/scheme_player_delegate.h"

// How the player's side casts: it drives the one casting engine, keeps the overlay, and relays the
// engine's events to wirelessDelegate. The instance that began the latest cast gets them. Making
// the first one starts the UPnP stack. Main thread only.
class MXCoreWirelessPlayer : public MXCoreCastingPlayer,
                             public MXCoreWirelessPlayerDelegate,
                             public MXCoreWirelessPlayerViewDelegate {
 public:
  // The code of the stop event when the viewer has left the cast.
  static constexpr uint64_t kStoppedByViewer = 101;

  static MXCoreWirelessPlayer* shardeInstance();
  static MXCoreBaseWirelessPlayer* InternalPlayerClass();

  MXCoreWirelessPlayer() : mPlayer(InternalPlayerClass()) {}
  ~MXCoreWirelessPlayer() override;

  // There is an overlay afterwards, also when the engine refused.
  void playWithUrl(const QString& url, const QVariantMap& deviceInfo, const QVariantMap& videoInfo,
                   double start, double end, const SuccessBlock& successBlock) override;
  void play() override { mPlayer->play(); }
  void pause() override { mPlayer->pause(); }
  // Only ends the events: the renderer plays on.
  void stop() override { mPlayer->stop(); }
  // The renderer plays, but nobody has heard of it since.
  bool playsUnfollowed() const { return mPlayer->isPlaying() && !mPlayer->delegate; }
  // The events come again.
  void rejoin();
  void stopEx(bool stopRenderer) override { mPlayer->stopEx(stopRenderer); }
  void quit() { mPlayer->quit(); }
  using MXCoreCastingPlayer::seekToTime;
  void seekToTime(double seconds) override { mPlayer->seekTo(seconds); }
  void setVolume(float volume) override { mPlayer->changeVolume(volume); }
  float volume() const override { return 1; }
  double currentTime() const override { return mPlayer->played(); }
  double duration() override { return mPlayer->duration(); }
  bool isPlaying() const override { return mPlayer->isPlaying(); }
  bool isWirelessPlaying() const { return isPlaying(); }
  bool isPausing() const override { return mPlayer->isPausing(); }
  bool isSeeking() const override { return mPlayer->isSeeking(); }
  bool isLivePlaying() const override { return mIsLivePlaying; }
  void setIsLivePlaying(bool isLive) override { mIsLivePlaying = isLive; }
  void clearProjState() override { mPlayer->clearProjState(); }
  bool isNeedDisableAd() const override { return mPlayer->isNeedDisableAd(); }
  QString getHttpFileUrl(const QString& path) { return mPlayer->getHttpFileUrl(path); }

  QVariantMap currentPlayDeviceInfo() const override { return mPlayer->currentDeviceInfo(); }
  // Starts a search too.
  QVariantList deviceInfoList() const override { return mPlayer->deviceInfoList(); }
  QVariantList rcsDeviceInfoList() const { return mPlayer->rcsDeviceInfoList(); }
  void beginSearchDevices() override { mPlayer->startSearchDevice(); }
  void endSearchDevices() override { mPlayer->stopSearchDevice(); }
  void notifyShowDeviceListEvent() const;

  // Null before the first cast. Its host gives it a parent and a size.
  MXCoreWirelessPlayerView* view() const override { return mPlayerView; }
  void createPlayerViewWithDeviceName(QString name, int64_t playerType = 1);
  // Any thread may call it.
  void destroPlayerView();
  // From then on it casts nothing.
  void destroPlayer();

  void wirelessPlayerPreparing(Engine) override;
  void wirelessPlayerBeginPlay(Engine) override;
  void wirelessPlayerEndPlay(Engine) override;
  void wirelessPlayerPausePlay(Engine) override;
  void wirelessPlayerContinuePlay(Engine) override;
  void wirelessPlayerUpdatePosition(Engine, double seconds) override;
  void wirelessPlayerSeekDone(Engine) override;
  void wirelessPlayerUpdateDevices(Engine) override;
  // Only the overlay shows it: the delegate hears nothing until the viewer stops or retries.
  void wirelessPlayerError(Engine, int64_t code) override;

  void wirelessPlayerExtend(const QVariantMap& info) override;
  void wirelessStopPlay() override;
  void wirelessChangeVolume(double volume) override { mPlayer->changeVolume(volume); }
  void wirelessRetryPlay() override { mPlayer->retryPlay(); }

 private:
  using Event = MXCoreSchemeWirelesslayerDelegate::WirelessEvent;

  bool hasEngine() const { return mPlayer != MXCoreBaseWirelessPlayer::shardeInstance(); }
  bool isAnswered(Event event) const {
    return wirelessDelegate && wirelessDelegate->answers(event);
  }
  void showMode(MXCoreWirelessPlayerView::Mode mode);

  MXCoreBaseWirelessPlayer* mPlayer;               // after destroPlayer the inert base
  QPointer<MXCoreWirelessPlayerView> mPlayerView;  // it dies with a host that goes first
  bool mIsLivePlaying = false;
};
