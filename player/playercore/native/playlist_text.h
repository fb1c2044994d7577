#pragma once

#include <QStringList>

#include "player/playercore/contracts/player_items.h"

// The text that tells a native session what to play: a header, two lines for each item, an end
// line. Each of these answers a null text when there is nothing to play.

// Pre-rolls, VIP pre-rolls, the quick-start slice, and the slices of the feature.
QString MXCoreSoftwarePlayerBuildPlayList(const MXCoreSchemePlayerItem& item, bool isLivePlaying);
QString midRollPlaylist(const MXCoreURLItems& advertisements);
// Slices whose lengths are not known.
QString urlListPlaylist(const QStringList& urls);
