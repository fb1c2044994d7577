#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "media/platform/audio_queue.h"
#include "player/session/controller/mirvo_player.h"
#include "tests/session_rig/recording_listener.h"

namespace rig {

// The lines before the entries, for a movie of this length.
inline std::string playlistHead(int seconds) {
  return "#PLSEXTM3U\n#EXT-X-TARGETDURATION:" + std::to_string(seconds * 1000) + "\n";
}

// A session on the real facade and network cache, with a window that remembers its pictures.
class RealViewing {
 public:
  struct Picture {
    int64_t shownUs;  // steady clock
    int64_t timeMs;
    int height;
  };

  RealViewing();

  // Sets the source and begins to prepare it.
  void open(const std::string& source, const MirvoPlayerNS::ParamMap& params = {});
  // Opens it, and starts it once it is prepared.
  [[nodiscard]] bool play(const std::string& source, const MirvoPlayerNS::ParamMap& params = {});
  std::vector<Picture> pictures() const;
  // Of sound that was not silence. None reaches a sound card.
  double secondsHeard() const;

 private:
  static void onRender(void* self, int event, void* record);
  void onSound(std::span<const int16_t> samples, int32_t sampleRate);

  mutable std::mutex mLock;
  std::vector<Picture> mPictures;
  double mSecondsHeard = 0;
  WithoutSoundCard mSound{[this](auto samples, int32_t rate) { onSound(samples, rate); }};

 public:
  // Last, so that the session goes before its window.
  const std::shared_ptr<RecordingListener> heard = std::make_shared<RecordingListener>();
  MirvoPlayerNS::MirvoPlayer session;
};

}  // namespace rig
