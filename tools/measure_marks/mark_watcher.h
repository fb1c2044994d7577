#pragma once

#include <atomic>
#include <mutex>
#include <span>

#include "media/platform/audio_queue.h"
#include "player/corvaplayer/film/film.h"

// In the place of window and sound card: notes when each flash is shown and each beep is played.
class MarkWatcher final : public FilmWindow, public corvaplayer::OnPreparedListener {
 public:
  using Clock = std::chrono::steady_clock;
  using Milliseconds = std::chrono::duration<double, std::milli>;

  // For each flash since the last call, how much later than it the nearest beep began.
  std::vector<Milliseconds> TakeOffsets();

  std::atomic<bool> prepared{false};

 private:
  void onPrepared(CorvaPlayer*, int32_t) override { prepared = true; }
  void OnPicture(const FrameDescriptor& picture) override;
  void Hear(std::span<const int16_t> samples, int32_t sampleRate);

  std::mutex mLock;  // guards the marks and the count
  std::vector<Clock::time_point> mFlashes;
  std::vector<Clock::time_point> mBeeps;
  int64_t mQuietFrames = 0;
  const WithoutSoundCard mNoCard{SoundListener(std::bind_front(&MarkWatcher::Hear, this))};
};
