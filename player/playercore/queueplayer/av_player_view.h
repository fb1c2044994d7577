#pragma once

#include <QPointer>
#include <QWidget>

#include "player/playercore/contracts/player_codes.h"
#include "player/playercore/contracts/scheme_player_view.h"

class QueuePlayer;

// The view of the platform scheme. The queue player draws into its layer by itself, so the
// operations of rendering and of panoramas do nothing. The mouse passes through it.
class MXCoreAVPlayerView : public QWidget, public MXCoreSchemePlayerView {
 public:
  MXCoreAVPlayerView();

  // Null until a player is shown.
  QWidget* playerLayer() const { return mAVPlayerLayer; }
  void setMPlayer(QueuePlayer& player);

  void setGravity(uint64_t gravity) override;
  // Also when it is the gravity it has.
  void setFocusGravity(uint64_t gravity);

  QRectF eaglFrameRect() const override { return mLastRect; }
  void notifyDelegateRectChange();
  QRectF absoluteRectFromRelativeRect(const QRectF& rect) const { return rect.translated(pos()); }

  void setSpheer(bool on) override { mIsPanorama = on; }
  void setGyroscope(bool on) override { mGyroscope = on; }
  void setEAGLLayer() {}
  void flushLastFrame() {}
  void initAudioPlayerLogo() {}

  bool isLiveVideo = false;

 protected:
  void resizeEvent(QResizeEvent*) override;

 private:
  void doInit();
  QRectF videoRect() const;

  QWidget* mAVPlayerLayer = nullptr;
  QPointer<QueuePlayer> mAVPlayer;
  bool mIsPanorama = false;
  bool mGyroscope = false;
  uint64_t mGravity = kGravityAspectFit;
  QRectF mLastRect;
};
