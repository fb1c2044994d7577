#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

// The system's default output, playing 16-bit stereo.
class SoundCard {
 public:
  // Fills all of the samples, on the card's own thread, and must not wait.
  using Source = std::function<void(std::span<int16_t> samples)>;

  // Starts paused. Null when the machine has no card, or the card refuses.
  static std::unique_ptr<SoundCard> Open(int32_t sampleRate, Source source);
  // This and SetPaused wait for a source that is running.
  ~SoundCard();
  SoundCard(const SoundCard&) = delete;
  SoundCard& operator=(const SoundCard&) = delete;

  void SetPaused(bool paused);
  // It was unplugged, or its sound server has gone. What it is given is not heard any more.
  bool IsLost() const;

 private:
  explicit SoundCard(Source source) : mSource(std::move(source)) {}

  const Source mSource;
  uint32_t mDevice = 0;
};
