#pragma once

// How a CorvaPlayer's owner hears of its sources. Every callback runs on the facade's notify
// thread, one at a time and in the order of the reports. It may call the facade, but must not
// delete it. `id` names the data source; -1 for trace lines. A listener outlives its registration.

#include <cstdint>

#include "media/player_types/param.h"
#include "media/player_types/player_codes.h"
#include "media/player_types/subtitle_data.h"

class CorvaPlayer;

namespace corvaplayer {

class Listener {
 public:
  virtual ~Listener() = default;
};

class OnPreparedListener : public Listener {
 public:
  virtual void onPrepared(CorvaPlayer* player, int32_t id) = 0;
};

class OnCompletionListener : public Listener {
 public:
  virtual void onCompletion(CorvaPlayer* player, int32_t id) = 0;
};

class OnBufferingUpdateListener : public Listener {
 public:
  virtual void onBufferingUpdate(CorvaPlayer* player, int32_t id, int32_t percent) = 0;
};

class OnSeekCompleteListener : public Listener {
 public:
  virtual void onSeekComplete(CorvaPlayer* player, int32_t id) = 0;
};

class OnVideoSizeChangedListener : public Listener {
 public:
  virtual void onVideoSizeChanged(CorvaPlayer* player, int32_t id, int32_t width,
                                  int32_t height) = 0;
};

class OnSubtitleDataListener : public Listener {
 public:
  virtual void onSubtitleData(CorvaPlayer* player, int32_t id, const SubtitleData& data) = 0;
};

class OnErrorListener : public Listener {
 public:
  virtual void onError(CorvaPlayer* player, int32_t id, int32_t what, int32_t extra) = 0;
};

class OnInfoListener : public Listener {
 public:
  virtual void onInfo(CorvaPlayer* player, int32_t id, int32_t what, int32_t extra,
                      Param param) = 0;
};

class OnInfoExtendListener : public Listener {
 public:
  virtual void onInfoExtend(CorvaPlayer* player, int32_t id, int32_t what, int32_t extra,
                            Param param) = 0;
};

// Hears every event, after the listener of its kind.
class OnNotifyListener : public Listener {
 public:
  virtual void onNotify(CorvaPlayer* player, int32_t id, int32_t event, int32_t what, int32_t extra,
                        Param param) = 0;
};

}  // namespace corvaplayer
