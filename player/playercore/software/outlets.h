/*
 * Delivers one event to the direct delegate first and then through the notify channel, skipping
 * whichever is not set.
 */
#pragma once

#include "player/playercore/contracts/scheme_player_delegate.h"
#include "player/playercore/software/software_player.h"

// How the software player's events leave it; for its own sources only.

template <class News, class... Arguments>
void MXCoreSoftwarePlayer::send(News news, Arguments... arguments) {
  if (!notifyDelegate) return;
  // Arguments are captured by value, so the closure refers to none of this call's locals.
  notifyDelegate->sendAction(this, [=, this](MXCoreSchemePlayerDelegate& receiver) {
    (receiver.*news)(this, arguments...);
  });
}

template <class News, class... Arguments>
void MXCoreSoftwarePlayer::raise(News news, Arguments... arguments) {
  if (delegate) (delegate.get()->*news)(this, arguments...);
  send(news, arguments...);
}
