#pragma once

#include "media/player_types/param.h"
#include "media/player_types/source_options.h"
#include "player/session/playlist/playlist_item.h"
#include "player/session/tuning/session_settings.h"

// What the core player of one item is told.
namespace MirvoPlayerNS {

// Also settles the item's hardware decoding and accurate seek. `movieSeconds` is the length of the
// session's movie.
void fillSourceOptions(SourceOptions& options, PlaylistItemInfo& item,
                       const SessionSettings& settings, int64_t movieSeconds);
// Preparing may take as long as all attempts to connect and read; a loading twice that.
void fillTimeouts(PlaylistItemInfo& item, const SessionSettings& settings);

// The place of a quality in the lists that have eight values.
int hdToBufferIndex(int hd);
int playingBufferTime(const SessionSettings& settings, int hd);
// Seconds.
int maxBufferDuration(const SessionSettings& settings, int hd);
// The items of KEY_PARAMETER_HAL_BUFFER_TIME.
Param bufferTimeList(const SessionSettings& settings);

}  // namespace MirvoPlayerNS
