#pragma once

#include <QPointer>

#include "player/playercore/contracts/scheme_player.h"

// Performs a scheme player's events on the facade, later and in their order. An event is dropped
// when its sender has been replaced or reset by then. Main thread only.
class MXCorePlayerMsgManager : public QObject, public MXCoreSchemePlayerNotify {
 public:
  void sendAction(MXCoreSchemePlayerFeature* sender, Action action) override;

  kit::Weak<MXCoreSchemePlayerDelegate> delegate;
  QPointer<MXCoreSchemePlayerFeature> currentInternalPlayer;
};
