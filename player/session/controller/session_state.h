#pragma once

#include <cstdint>
#include <string>

namespace MirvoPlayerNS {

enum SessionState : int {
  MIRVOPLAYER_STATE_END,  // all items played, or released
  MIRVOPLAYER_STATE_IDLE,
  MIRVOPLAYER_STATE_STOPPING,
  MIRVOPLAYER_STATE_INITIALIZED,
  MIRVOPLAYER_STATE_PREPARING,
  MIRVOPLAYER_STATE_PREPARED,
  MIRVOPLAYER_STATE_STARTED,       // no picture yet
  MIRVOPLAYER_STATE_LOOP_PENDING,  // between two loops
  MIRVOPLAYER_STATE_PLAYING,
  MIRVOPLAYER_STATE_PAUSED,
  MIRVOPLAYER_STATE_SEEKING,
  MIRVOPLAYER_STATE_SEEKING_PAUSED,
  MIRVOPLAYER_STATE_ERROR,
};

// Something that happened to a core player. `msg` is a DispatchCode, or MEDIA_EVENT_INFO_EXTEND
// with the info's code in `ext1`.
struct CoreEvent {
  int id = -1;
  int msg = 0;
  int ext1 = 0;
  int ext2 = 0;
  std::string str{};
};

// The keys of getPlayerInfoByKey.
enum PlayerInfoKey : int {
  ZPLAYER_INFO_KEY_ALL = -1,
  ZPLAYER_INFO_KEY_TOTAL_DOWNLOAD_SIZE,
  ZPLAYER_INFO_KEY_CONSUMED_SIZE,
  ZPLAYER_INFO_KEY_HLS_PLAY_INFO,
  ZPLAYER_INFO_KEY_ABR_INFO,
  ZPLAYER_INFO_KEY_VPM_URL,
  ZPLAYER_INFO_KEY_STORAGE_CACHED_SIZE,
  ZPLAYER_INFO_KEY_BUFFER_ADAPT_INFO,
  ZPLAYER_INFO_KEY_CLASSIFIED_DOWNLOAD_SIZE,
  ZPLAYER_INFO_KEY_FILM_TRACKS,  // as in film_tracks.h
};

}  // namespace MirvoPlayerNS
